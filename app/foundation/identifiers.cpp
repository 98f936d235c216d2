#include "foundation/identifiers.h"

#include "base/regex.h"
#include "base/text.h"

#include <QUuid>

namespace vossik {

QString randomUuid(RandomSource& random) {
    QByteArray bytes = random.bytes(16);
    bytes[6] = static_cast<char>((bytes[6] & 0x0F) | 0x40);
    bytes[8] = static_cast<char>((bytes[8] & 0x3F) | 0x80);
    return QUuid::fromRfc4122(bytes).toString(QUuid::WithoutBraces);
}

QString makeIdentifier(QStringView prefix, RandomSource& random, int longestPrefix) {
    static const QRegularExpression others = regex(u"[^a-z0-9_-]+");
    static const QRegularExpression outerHyphens = regex(u"^-+|-+$");
    QString word = trimmed(prefix).toLower().replace(others, QStringLiteral("-")).remove(outerHyphens);
    word = word.left(longestPrefix).remove(outerHyphens);
    return word.isEmpty() ? randomUuid(random) : word + u'-' + randomUuid(random);
}

} // namespace vossik
