#include "ui/common/trace_id.h"

#include "base/regex.h"
#include "l10n/localization.h"

namespace vossik {

std::optional<QString> extractTraceId(const QString& text) {
    static const QRegularExpression pattern =
        regex(u"(?:关联ID|Trace ID)\\s*:\\s*([A-Za-z0-9][A-Za-z0-9_.:-]*)");
    const auto match = pattern.match(text);
    return match.hasMatch() ? std::optional(match.captured(1)) : std::nullopt;
}

QString traceIdLabel(const QObject* context) {
    return pickZhEn(context, QStringLiteral("关联ID"), QStringLiteral("Trace ID"));
}

QString copyTraceIdLabel(const QObject* context) {
    return pickZhEn(context, QStringLiteral("复制关联ID"), QStringLiteral("Copy trace ID"));
}

} // namespace vossik
