/*
 * Finds trace identifiers in messages, cuts them out and names them for the user. Finding and
 * cutting share one pattern, so both agree on what an identifier is.
 */
#include "ui/common/trace_id.h"

#include "base/regex.h"
#include "base/text.h"
#include "l10n/localization.h"

namespace vossik {

static const QRegularExpression& traceIdPattern() {
    static const QRegularExpression pattern =
        regex(u"(?:关联ID|Trace ID)\\s*:\\s*([A-Za-z0-9][A-Za-z0-9_.:-]*)");
    return pattern;
}

std::optional<QString> extractTraceId(const QString& text) {
    // "Failed. Trace ID: ab-12" gives "ab-12"; of several, the first.
    const auto match = traceIdPattern().match(text);
    return match.hasMatch() ? std::optional(match.captured(1)) : std::nullopt;
}

QString withoutTraceId(const QString& text) {
    // Works on a copy, since remove() changes the string in place, and takes out each match.
    const QString rest = trimmed(QString(text).remove(traceIdPattern()));
    return rest.isEmpty() ? text : rest;
}

QString traceIdLabel(const QObject* context) {
    return pickZhEn(context, QStringLiteral("关联ID"), QStringLiteral("Trace ID"));
}

QString copyTraceIdLabel(const QObject* context) {
    return pickZhEn(context, QStringLiteral("复制关联ID"), QStringLiteral("Copy trace ID"));
}

} // namespace vossik
