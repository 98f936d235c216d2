#include "identity/identifier_rule.h"

#include "base/error.h"

#include <QRegularExpression>
#include <algorithm>

namespace vossik {

bool isIdentifier(QStringView text, qsizetype maximumBytes) {
    const auto isControl = [](QChar character) { return character.category() == QChar::Other_Control; };
    return !text.isEmpty() && !text.front().isSpace() && !text.back().isSpace() &&
           text.toUtf8().size() <= maximumBytes && std::ranges::none_of(text, isControl);
}

void requireIdentifier(QStringView text, qsizetype maximumBytes, const char* field) {
    if (!isIdentifier(text, maximumBytes))
        throw ArgumentError(QString::fromLatin1(field));
}

bool isOperationId(QStringView text) {
    static const QRegularExpression form(
        QStringLiteral("\\A[0-9a-f]{8}-[0-9a-f]{4}-4[0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12}\\z"));
    return form.match(text.toString()).hasMatch();
}

} // namespace vossik
