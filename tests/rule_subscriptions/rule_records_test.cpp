// What is read of the service's answers, in all the forms that they may have.
#include "rule_subscriptions/rule_packs.h"
#include "rule_subscriptions/rule_sync.h"
#include "tests/identity/fake_service_calls.h"
#include "tests/support/async.h"

#include <gtest/gtest.h>

namespace vossik {

// Errors of the parser and of the record both pass through, so a test can expect either.
static RuleSubscription read(const char* json) {
    return RuleSubscription::fromJson(parseJsonOrThrow(json));
}

TEST(RuleSubscriptionRecord, IsReadWhateverFormItsMembersHave) {
    const RuleSubscription plain = read(R"({"id":" x "})");
    // Equality with a record that has just an id shows two things: the blanks around the id are
    // cut off, and all other members keep their defaults.
    EXPECT_EQ(plain, (RuleSubscription{.id = QStringLiteral("x")}));
    // What toJson() writes has to be read back as the same record.
    EXPECT_EQ(read(jsonBytes(plain.toJson()).constData()), plain);

    // Upper case and the hyphen in User-Managed do not matter. The blank message gives way to the
    // code, hence "error 7"; "yes" is no boolean, so can_edit decides; 12.9 is cut to 12.
    const RuleSubscription odd = read(R"({"id":"x","default_action":"Block","source":"User-Managed",
        "source_format":"surge","last_error":{"message":" ","code":7},"editable":"yes","can_edit":false,
        "sha256":" ABCD ","entry_count":12.9})");
    EXPECT_EQ(odd.defaultAction, RuleAction::block);
    EXPECT_EQ(odd.source, RuleSubscriptionSource::user_managed);
    EXPECT_EQ(odd.format, RuleSourceFormat::surge);
    EXPECT_EQ(odd.lastError, QStringLiteral("error 7"));
    EXPECT_EQ(odd.editable, false);
    EXPECT_EQ(odd.sha256, QStringLiteral("abcd"));
    EXPECT_EQ(odd.entryCount, 12);
    // Unlike the members above, an id or a switch of the wrong type is an error.
    EXPECT_THROW(read(R"({"id":5})"), TypeError);
    EXPECT_THROW(read(R"({"id":"x","enabled":"yes"})"), TypeError);
}

TEST(RuleSubscriptionRecord, CostsTheListNothingThatCannotBeRead) {
    const RuleMetadataResponse metadata = RuleMetadataResponse::fromJson(parseJsonOrThrow(
        R"({"subscriptions":[{"id":"a","entry_count":"12","priority":"7","action_breakdown":[]},
                             {"id":5},"b",{"id":"c"},{"id":"d","enabled":1}],
            "quota_entry_count":"100","quota_subscriptions":[],
            "default_groups":[{"group_id":"g","enabled":"yes"},{"group_id":"h"}]})"));
    // Of five rows a and c remain. The number 5 is no id, "b" is no object and 1 is no boolean.
    // Row a stays, with its numbers read from text and its array in place of a breakdown passed
    // over.
    ASSERT_EQ(metadata.subscriptions.size(), 2);
    EXPECT_EQ(metadata.subscriptions[0].entryCount, 12);
    EXPECT_EQ(metadata.subscriptions[1].id, QStringLiteral("c"));
    EXPECT_EQ(metadata.subscriptions[0].priority, 7);
    // The group g is dropped for its switch "yes", while h stays.
    EXPECT_EQ(metadata.defaultGroups.size(), 1);
    EXPECT_EQ(metadata.maxEntries, 100);
    EXPECT_TRUE(metadata.unreadable.contains(QStringLiteral("d"))) << "what is known of it still holds";
}

TEST(RuleSubscriptionRecord, OfADefaultGroupMayBeABareDescription) {
    const auto group = [](const char* json) {
        return RuleSubscription::fromDefaultGroupJson(parseJsonOrThrow(json));
    };
    const RuleSubscription bare =
        group(R"({"group_id":"airport_block","name":"Ads","category":"Block","entry_count":12})");
    // The id is made from the group's key with "default:" in front. Without a breakdown, all 12
    // entries count under the action that the category names.
    EXPECT_EQ(bare.id, QStringLiteral("default:airport_block"));
    EXPECT_EQ(bare.ruleGroupKey(), QStringLiteral("airport_block"));
    EXPECT_EQ(bare.defaultAction, RuleAction::block);
    EXPECT_EQ(bare.actions.block, 12);
    EXPECT_TRUE(bare.isAirportDefault() && bare.isConvertible() && !bare.isEditable() && !bare.isDeletable());
    const RuleSubscription full =
        group(R"({"group_id":"g","sha256":"ab","category":"proxy","entry_count":3})");
    EXPECT_EQ(full.sha256, QStringLiteral("ab"));
    EXPECT_EQ(full.actions.proxy, 3);
    EXPECT_TRUE(full.isAirportDefault());
    // The other way round, the key is what follows "default:" in the id.
    EXPECT_EQ(group(R"({"id":"default:airport_proxy"})").ruleGroupKey(), QStringLiteral("airport_proxy"));
}

TEST(RuleSubscriptionRecord, KeepsWhatAnAnswerLeavesOut) {
    RuleSubscription known = read(R"({"id":"x","name":"n","sha256":"aa","entry_count":5,"priority":3,
        "action_breakdown":{"proxy":5},"default_action":"PROXY","enabled":false})");
    known.localError = LocalRuleTrouble::notInForce;
    // An answer with the id alone changes nothing, not even the switch that is off or the local
    // trouble.
    const RuleSubscription same = known.updatedBy(read(R"({"id":"x"})"));
    EXPECT_EQ(same, known);
    // A given 0 replaces the 5, unlike a count that is left out. The new sha256 also ends the
    // local trouble, which belonged to the former pack.
    const RuleSubscription changed = known.updatedBy(read(R"({"id":"x","sha256":"bb","entry_count":0})"));
    EXPECT_EQ(changed.entryCount, 0);
    EXPECT_EQ(changed.localError, std::nullopt);
    EXPECT_FALSE(changed.isEnabled);
}

TEST(RuleEntryPages, OverlayTheEditsThatTheServiceDoesNotHave) {
    const auto entries = [](std::initializer_list<const char*> hosts, RuleAction action) {
        QList<RuleEntry> list;
        for (const char* host : hosts)
            list += {QString::fromLatin1(host), action};
        return list;
    };
    const QList<RuleEntry> page = entries({"a.example", "b.example"}, RuleAction::direct);
    // The removal names a.example with a rule type and a capital letter and must still find it.
    // Then b.example turns to block and c.example goes to the end.
    const QList<PendingRuleMutation> edits = {
        {.changes = {.remove = {QStringLiteral("DOMAIN-SUFFIX,A.example")}}},
        {.changes = {.add = entries({"c.example"}, RuleAction::proxy),
                     .update = entries({"b.example"}, RuleAction::block)}}};
    EXPECT_EQ(overlayPendingMutations(page, edits),
              entries({"b.example"}, RuleAction::block) + entries({"c.example"}, RuleAction::proxy));
    // With false the additions are left out, but updates and removals still apply.
    EXPECT_EQ(overlayPendingMutations(page, edits, false), entries({"b.example"}, RuleAction::block));

    try {
        RuleEntryPage::fromJson({{"entries", Json::array()}, {"next_cursor", 5}});
        // Reached only if the numeric cursor was accepted without an error.
        ADD_FAILURE();
    } catch (const FormatError& error) {
        EXPECT_EQ(error.text(), QStringLiteral("Unknown rule entry page next_cursor: 5"));
    }
}

TEST(RuleSubscriptionApi, FailsForNoFigureThatIsOnlyShown) {
    // One answer serves both readers: the text "7" counts as a number, and neither the empty size
    // nor the array in place of an object may make them throw.
    const Json answer = {{"total_entries", "7"}, {"size_bytes", ""}, {"action_breakdown", Json::array()}};
    EXPECT_EQ(RulePreview::fromJson(answer).totalEntries, 7);
    EXPECT_EQ(RuleEntryPage::fromJson(answer).total, 7);
}

TEST(RuleSubscriptionApi, KnowsTheRefusalsOfItsOwn) {
    FakeServiceCalls calls;
    RuleSubscriptionApi api(calls);
    const QString action = QStringLiteral("user.list_rule_subscriptions");
    // A code is taken from the text only in parentheses and within the service's range for rules:
    // "(4206)" counts, while "(4200)", "(4300)" and a bare "4206" do not. Here 0 means that the
    // error must stay a plain StateError.
    for (const auto& [text, code] :
         {std::pair("too large (4206)", 4206), {"(4200)", 0}, {"(4300)", 0}, {"4206", 0}}) {
        calls.failures[action] = std::make_exception_ptr(StateError(QString::fromLatin1(text)));
        try {
            await(api.listRuleSubscriptions());
            ADD_FAILURE();
        } catch (const RuleSubscriptionException& error) {
            EXPECT_EQ(error.code(), code) << text;
        } catch (const StateError&) {
            EXPECT_EQ(code, 0) << text;
        }
    }
    EncryptedHttpException unopened(1004, QStringLiteral("解密失败"));
    // The number 1004 alone is not enough. This one tells of a failed decryption, and it means an
    // unknown action only when it is marked as a business error.
    EXPECT_FALSE(isUnknownActionError(std::make_exception_ptr(unopened)));
    unopened.isBusinessError = true;
    EXPECT_TRUE(isUnknownActionError(std::make_exception_ptr(unopened)));
}

TEST(RuleWork, GoesToAWorkerFromTwoThousandRulesOn) {
    // With 1999 rules the work is done before the call returns, so the task is finished without an
    // await. One rule more and the result arrives later.
    const Task<int> small = workOnRules(1999, [] { return 1; });
    EXPECT_TRUE(small.isFinished());
    const Task<int> large = workOnRules(2000, [] { return 1; });
    EXPECT_FALSE(large.isFinished());
    EXPECT_EQ(await(large), 1);
}

} // namespace vossik
