#include "ui/home/node_texts.h"

#include "base/text.h"
#include "nodes/latency_test.h"

#include <QRegularExpression>
#include <cmath>

namespace vossik {

std::optional<QString> formatTrafficMultiplier(double value) {
    if (!std::isfinite(value) || value <= 0 || std::abs(value - 1) < 0.0001)
        return std::nullopt;
    QString text = fixedDecimals(value, 2);
    while (text.endsWith(u'0'))
        text.chop(1);
    if (text.endsWith(u'.'))
        text.chop(1);
    return text + u'x';
}

static std::optional<QString> labelOf(QString number) {
    const std::optional<double> value = parseReal(number.replace(u',', u'.'));
    return value ? formatTrafficMultiplier(*value) : std::nullopt;
}

std::optional<QString> parseMultiplierFromName(const QString& text) {
    static const QRegularExpression before(QStringLiteral(R"((^|[^\d.])(\d+(?:[\.,]\d+)?)\s*(?:[xX倍]))")),
        after(QStringLiteral(R"((?:[xX倍])\s*(\d+(?:[\.,]\d+)?))"));
    if (const auto match = before.match(text); match.hasMatch())
        return labelOf(match.captured(2));
    const auto match = after.match(text);
    return match.hasMatch() ? labelOf(match.captured(1)) : std::nullopt;
}

static std::optional<QString> multiplierOf(const Json& value) {
    if (value.is_number())
        return formatTrafficMultiplier(value.get<double>());
    const QString text = trimmed(textForm(value));
    const auto label = parseMultiplierFromName(text);
    return label ? label : labelOf(text);
}

std::optional<QString> multiplierFromNodeFields(const Json& fields) {
    for (const char* name : {"rate", "node_rate", "nodeRate", "transfer_rate", "transferRate",
                             "traffic_multiplier", "trafficMultiplier", "traffic_ratio", "trafficRatio",
                             "traffic_rate", "trafficRate", "ratio", "倍率"})
        if (const Json* value = member(fields, name))
            if (const auto label = multiplierOf(*value))
                return label;
    return std::nullopt;
}

std::optional<QString> nodeMultiplierLabel(const ServerNode& node) {
    const auto label = multiplierFromNodeFields(node.settings());
    return label ? label : parseMultiplierFromName(node.name());
}

QString protocolLine(const ServerNode& node, const QString& end) {
    QStringList parts{node.type().toUpper(), end};
    parts.removeAll({});
    return parts.join(QStringLiteral("  ·  "));
}

LatencyLabel latencyLabel(const ServerNode& node, const AirportConfig& airport, QStringView unit) {
    const NodeProbeResults& results = node.probeResults();
    const std::optional<std::int64_t> latency = displayLatencyMs(results.latencyMs, airport);
    if (!latency)
        return {};
    if (*latency >= 0)
        return {.text = QString::number(*latency) + unit.toString()};
    if (results.probeDegraded)
        return {.text = &AppLocalizations::nodeUnstable, .color = &AppPalette::warning};
    if (results.targetSideFailure)
        return {.text = &AppLocalizations::nodeLimited, .color = &AppPalette::warning};
    return {.text = &AppLocalizations::timeout, .color = &AppPalette::danger, .isUnreachable = true};
}

} // namespace vossik
