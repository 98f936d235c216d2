#include "identity/scoped_identity_entries.h"

#include "base/error.h"

namespace vossik {

Json readScopedIdentityEntries(const Json* record, QStringView storageKey) {
    if (!record || record->is_null())
        return Json::object();
    if (const Json* version = member(*record, "storage_version")) {
        const Json* entries = member(*record, "entries");
        const auto number = intOf(version);
        // Written as 2; some stored records say 4 and are the same.
        if ((number == 2 || number == 4) && entries && entries->is_object())
            return *entries;
        throw StateError(QStringLiteral("unknown identity storage version"));
    }
    const bool hasLongNames = storageKey == u"security_client_identity_pending_operation" ||
                              storageKey == u"security_desktop_qr_login_operation";
    const auto airport = textOf(member(*record, hasLongNames ? "airport_id" : "airport"));
    const auto device = textOf(member(*record, hasLongNames ? "device_id" : "device"));
    if (!airport || airport->isEmpty() || !device || device->isEmpty())
        throw StateError(QStringLiteral("scoped identity storage malformed"));
    return Json::object({{key(jsonText(Json::array({*airport, *device}))), *record}});
}

} // namespace vossik
