/*
 * Gives stored records to readScopedIdentityEntries, case by case, and compares the entries as
 * JSON text or expects a StateError.
 */
#include "identity/scoped_identity_entries.h"

#include "base/error.h"

#include <gtest/gtest.h>

using namespace vossik;

TEST(ScopedIdentityEntries, AreReadInAllTheirForms) {
    const QString pending = QStringLiteral("security_client_identity_pending_operation");
    // Versions 2 and 4 hand out their entries as they are, while 3 is refused although it has
    // some. A record without a version is one entry, and its key is the JSON array of airport and
    // device: A and D give ["A","D"]. An empty device is refused.
    const struct {
        const char* record;
        bool isPending;
        const char* entries; // null: a failure
    } cases[] = {
        {R"({"storage_version":4,"entries":{"k":{}}})", false, R"({"k":{}})"},
        {R"({"storage_version":2,"entries":{"k":{}}})", false, R"({"k":{}})"},
        {R"({"storage_version":4})", false, nullptr},
        {R"({"storage_version":3,"entries":{}})", false, nullptr},
        {R"({"airport":"A","device":"D"})", false, R"({"[\"A\",\"D\"]":{"airport":"A","device":"D"}})"},
        {R"({"airport":"A","device":""})", false, nullptr},
        {R"({"airport":"A","device":"D"})", true, nullptr},
        {R"({"airport_id":"A","device_id":"D"})", true,
         R"({"[\"A\",\"D\"]":{"airport_id":"A","device_id":"D"}})"},
    };
    for (const auto& c : cases) {
        const Json record = parseJsonOrThrow(QByteArrayView(c.record));
        // The pending key wants the names airport_id and device_id, and refuses airport and
        // device.
        const QString storageKey = c.isPending ? pending : QStringLiteral("other");
        if (c.entries)
            EXPECT_EQ(jsonBytes(readScopedIdentityEntries(&record, storageKey)).toStdString(), c.entries);
        else
            EXPECT_THROW(readScopedIdentityEntries(&record, storageKey), StateError) << c.record;
    }
    EXPECT_TRUE(readScopedIdentityEntries(nullptr, pending).empty());
}
