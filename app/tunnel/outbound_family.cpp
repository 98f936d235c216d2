#include "tunnel/outbound_family.h"

#include "base/text.h"

#include <algorithm>

namespace vossik {

namespace {

template <class Is>
const Json* memberOf(const Json& object, const char* name, Is is) {
    const Json* value = member(object, name);
    if (!value || value->is_null())
        return nullptr;
    if (!(value->*is)())
        throw FormatError(QStringLiteral("outbound_family: unexpected type of ") + QString::fromLatin1(name));
    return value;
}

std::int64_t countIn(const Json& family, const char* name) {
    const Json* value = memberOf(family, name, &Json::is_number);
    return value ? asInt(value).value_or(0) : 0;
}

QString textIn(const Json& entry, const char* name) {
    const Json* value = memberOf(entry, name, &Json::is_string);
    return value ? trimmed(*textOf(value)) : QString();
}

} // namespace

bool OutboundFamilySummary::hasProxy() const {
    if (!hasByTagList)
        return tcp >= 1 || udp >= 1;
    return std::ranges::any_of(byTag,
                               [](const auto& entry) { return entry.kind == QStringLiteral("proxy"); });
}

bool OutboundFamilySummary::hasUdpProxy() const {
    if (!hasByTagList)
        return udp > 0;
    return std::ranges::any_of(
        byTag, [](const auto& entry) { return entry.kind == QStringLiteral("proxy") && entry.supportsUdp; });
}

OutboundFamilySummary readOutboundFamily(const std::optional<Json>& capabilities) {
    const Json* family =
        capabilities ? memberOf(*capabilities, "outbound_family", &Json::is_object) : nullptr;
    if (!family)
        return {};
    OutboundFamilySummary summary{.tcp = countIn(*family, "tcp"),
                                  .udp = countIn(*family, "udp"),
                                  .meta = countIn(*family, "meta"),
                                  .byTag = {},
                                  .hasByTagList = false};
    if (const Json* byTag = memberOf(*family, "by_tag", &Json::is_array)) {
        summary.hasByTagList = true;
        for (const Json& entry : *byTag) {
            if (!entry.is_object())
                continue;
            const Json* supportsUdp = memberOf(entry, "supports_udp", &Json::is_boolean);
            summary.byTag.push_back({textIn(entry, "tag"), supportsUdp && supportsUdp->get<bool>(),
                                     textIn(entry, "kind").toLower()});
        }
    }
    return summary;
}

OutboundFamily::OutboundFamily(RustFfiBindings& core, LogLine log)
    : m_core(core)
    , m_log(std::move(log)) {}

OutboundFamilySummary OutboundFamily::refresh() {
    OutboundFamilySummary summary = readOutboundFamily(m_core.queryCapabilities());
    if (summary.hasProxy() && !summary.hasUdpProxy()) {
        QStringList tags;
        for (const OutboundFamilyEntry& entry : summary.byTag)
            tags += entry.tag;
        m_log(QStringLiteral(
                  "[OutboundFamily] airport has no UDP-capable proxy outbound (tcp=%1 udp=%2 tags=%3)")
                  .arg(summary.tcp)
                  .arg(summary.udp)
                  .arg(tags.join(u',')));
    }
    m_summary.set(summary);
    return summary;
}

} // namespace vossik
