/*
 * Calls the storage helpers with fixed values, without files or a running clock, and compares what
 * they return, change or throw.
 */
#include "foundation/storage_helpers.h"

#include "base/error.h"

#include <gtest/gtest.h>

using namespace vossik;

TEST(StorageHelpers, ReadsAndMendsTextLists) {
    Json stored = {"a", 1, true};
    // The list is mended in place: 1 and true become texts in stored itself, which the next check
    // sees.
    EXPECT_EQ(readStringList(&stored),
              QStringList({QStringLiteral("a"), QStringLiteral("1"), QStringLiteral("true")}));
    EXPECT_EQ(jsonText(stored), QStringLiteral(R"(["a","1","true"])"));
    EXPECT_FALSE(readStringList(nullptr));
    Json text = "a";
    EXPECT_THROW(readStringList(&text), TypeError);
}

TEST(StorageHelpers, ReadsIdentityRecordsOfAllForms) {
    const QString pending = QStringLiteral("security_client_identity_pending_operation");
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
    // Versions 2 and 4 hand over their entries, 3 is refused. A bare record is wrapped under a key
    // made of its airport and device, so A and D give ["A","D"]. The pending operation needs the
    // names airport_id and device_id, the other key takes airport and device, and an empty device
    // is refused.
    for (const auto& c : cases) {
        const Json record = parseJsonOrThrow(QByteArrayView(c.record));
        const QString storageKey = c.isPending ? pending : QStringLiteral("other");
        if (c.entries)
            EXPECT_EQ(jsonBytes(readScopedIdentityEntries(&record, storageKey)).toStdString(), c.entries);
        else
            EXPECT_THROW(readScopedIdentityEntries(&record, storageKey), StateError) << c.record;
    }
    EXPECT_TRUE(readScopedIdentityEntries(nullptr, pending).empty());
}

TEST(StorageHelpers, TellsRuleActionsAndFreshLists) {
    // user.routing_rules must match in full, whereas user.add_rule_ may be followed by more.
    EXPECT_TRUE(isUserRoutingRuleAction(u"user.routing_rules") &&
                isUserRoutingRuleAction(u"user.add_rule_x"));
    EXPECT_FALSE(isUserRoutingRuleAction(u"user.routing_rules_x") || isUserRoutingRuleAction(u"rule_x"));
    using namespace std::chrono_literals;
    const std::chrono::system_clock::time_point now(100h);
    const std::optional list = QStringList(QStringLiteral("a"));
    // A list exactly an hour old is still fresh; a microsecond more, or no time at all, makes it
    // stale.
    EXPECT_EQ(freshCachedList(list, now - 1h, now), list);
    EXPECT_FALSE(freshCachedList(list, now - 1h - 1us, now));
    EXPECT_FALSE(freshCachedList(list, std::nullopt, now));
}
