#include "api/geo_capabilities.h"

#include "base/text.h"

namespace vossik {

namespace {

Json recordOf(const std::optional<QString>& hash, bool hasRegex) {
    if (!hash || hash->size() != 64 || !decodeHex(hash->toLatin1()))
        return Json::object();
    return {{"geosite_sha256", hash->toLower()}, {"geosite_regex_v1", hasRegex}, {"regexp_v1", hasRegex}};
}

} // namespace

Json currentGeoCaps(const std::optional<Json>& coreCapabilities, const std::optional<QString>& siteDataHash) {
    const Json* geo = coreCapabilities ? member(*coreCapabilities, "geo") : nullptr;
    const Json* site = geo ? member(*geo, "site") : nullptr;
    if (site && site->is_object()) {
        if (boolOf(member(*site, "loaded")) == true)
            return recordOf(textOf(member(*site, "sha256")), boolOf(member(*site, "regex_v1")) == true);
        const Json* size = member(*site, "size_bytes");
        const bool comesLater =
            boolOf(member(*site, "deferred")) == true && size && size->is_number() && *size > 0;
        if (!comesLater)
            return Json::object();
    }
    return recordOf(siteDataHash, true);
}

} // namespace vossik
