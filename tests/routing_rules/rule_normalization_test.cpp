/*
 * Checks how a server's normalization plan is tested against the batch of hosts it answers for,
 * and how it is then applied to rule entries. The first test gives raw JSON to parsePlan and
 * expects no plan when counts, indexes and groups do not add up. The second drives negotiate
 * through a sender whose reply is changed between calls, then applies one accepted plan both to
 * the batch it fits and to a different one. Its log gathers in one list, so the counters in the
 * expected lines depend on the order of the calls.
 */
#include "routing_rules/rule_normalization.h"

#include "base/error.h"
#include "tests/support/async.h"

#include <gtest/gtest.h>

using namespace vossik;

namespace {

// Plan indexes are positions in this list, so its order and its length of four are tied to the
// JSON in both tests.
const QStringList hosts{QStringLiteral("a.test"), QStringLiteral("b.test"), QStringLiteral("c.test"),
                        QStringLiteral("d.test")};

QList<RuleEntry> entriesOf(const QStringList& hosts) {
    QList<RuleEntry> entries;
    for (const QString& host : hosts)
        entries += {host};
    return entries;
}

// Both counters are running totals, and the text must match the logged line to the letter.
QString fallback(const QString& reason, int negotiated, int fellBack) {
    return QStringLiteral("[RuleNormalization] 归一化协商不可用，回落到客户端镜像去重：%1 (negotiated=%2 "
                          "fellBack=%3) —— "
                          "含中文域名 / IPv6 等价写法的规则文件在此模式下仍可能被服务端判为重复而整单 4201")
        .arg(reason)
        .arg(negotiated)
        .arg(fellBack);
}

} // namespace

TEST(RuleNormalization, APlanThatDisagreesWithItsBatchIsDiscarded) {
    // With four hosts the indexes run from 0 to 3, and accepted_count must be what remains after
    // the rejected and folded ones. The group cases break further rules: a fold into a later
    // entry, an empty index list, an index named twice or past the end, a message that is no
    // string, one entry both rejected and folded, and folds into an entry that is itself rejected
    // or folded.
    const char* unusable[] = {
        R"({"entry_count":3,"accepted_count":3})",
        R"({"entry_count":4})",
        R"({"entry_count":4,"accepted_count":3})",
        R"({"entry_count":4,"accepted_count":3,"fold":[{"into":2,"indexes":[1]}]})",
        R"({"entry_count":4,"accepted_count":4,"fold":[{"into":2,"indexes":[]}]})",
        R"({"entry_count":4,"accepted_count":3,"reject":[{"indexes":[1,1]}]})",
        R"({"entry_count":4,"accepted_count":3,"reject":[{"indexes":[4]}]})",
        R"({"entry_count":4,"accepted_count":3,"reject":[{"indexes":[1],"message":5}]})",
        R"({"entry_count":4,"accepted_count":3,"reject":[{"indexes":[1]}],"fold":[{"into":0,"indexes":[1]}]})",
        R"({"entry_count":4,"accepted_count":2,"reject":[{"indexes":[0]}],"fold":[{"into":0,"indexes":[1]}]})",
        R"({"entry_count":4,"accepted_count":2,"fold":[{"into":0,"indexes":[1]},{"into":1,"indexes":[2]}]})",
        R"({"entry_count":4,"accepted_count":4,"reject":{}})",
        "[]",
    };
    for (const char* answer : unusable)
        EXPECT_FALSE(RuleNormalization::parsePlan(parseJsonOrThrow(answer), hosts)) << answer;

    // Entries 1 and 2 are rejected and 3 is folded, so 4 - 3 = 1 matches accepted_count. A
    // rejection without a message gets a text made from its code; a given message is trimmed.
    const auto plan = RuleNormalization::parsePlan(
        parseJsonOrThrow(R"({"entry_count":4,"accepted_count":1,"reject":[{"indexes":[1],"code":4203},)"
                         R"({"indexes":[2],"message":" no "}],"fold":[{"into":0,"indexes":[3]}]})"),
        hosts);
    ASSERT_TRUE(plan);
    EXPECT_EQ(plan->rejected[1], QStringLiteral("服务端拒收（4203）"));
    EXPECT_EQ(plan->rejected[2], QStringLiteral("no"));
    EXPECT_EQ(plan->folded[3], 0);
}

TEST(RuleNormalization, NegotiatesOrFallsBackWithALogLine) {
    QStringList log;
    Json answer{{"entry_count", 4}, {"accepted_count", 3}, {"fold", {{{"into", 0}, {"indexes", {3}}}}}};
    // The sender holds answer by reference, so each later edit shapes the next reply. A null
    // answer stands for a timeout.
    RuleNormalization normalization(
        [&answer](QStringList sent) -> Task<Json> {
            EXPECT_EQ(sent, hosts);
            Completer<Json> completer;
            if (answer.is_null())
                completer.fail(std::make_exception_ptr(TimeoutError(QStringLiteral("no answer"))));
            else
                completer.complete(answer);
            return completer.task();
        },
        [&log](const QString& line) { log += line; });

    const auto plan = await(normalization.negotiate(hosts));
    // Entry 3 is folded into entry 0, which leaves the first three in their order.
    EXPECT_EQ(normalization.applyPlan(entriesOf(hosts), plan), entriesOf(hosts.first(3)));
    EXPECT_EQ(log, QStringList());

    // The count of 3 still adds up here; the plan fails only because entry 1 would be folded into
    // the later entry 2.
    answer["fold"][0] = {{"into", 2}, {"indexes", {1}}};
    EXPECT_FALSE(await(normalization.negotiate(hosts)));
    answer = nullptr;
    EXPECT_FALSE(await(normalization.negotiate(hosts)));
    // Also four entries, so the plan's size fits but its hosts do not, and the client's own
    // deduplication takes over. The second entry means the same as the first and goes, while the
    // two keywords differ in case and both stay.
    const QStringList others{QStringLiteral("domain:A.test"), QStringLiteral("DOMAIN-SUFFIX,a.test"),
                             QStringLiteral("keyword:a b"), QStringLiteral("keyword:A b")};
    QStringList distinct = others;
    distinct.removeAt(1);
    EXPECT_EQ(normalization.applyPlan(entriesOf(others), plan), entriesOf(distinct));
    // Without a plan the result is the same, but no further line is logged: the mismatch line
    // comes from the call before.
    EXPECT_EQ(normalization.applyPlan(entriesOf(others), std::nullopt), entriesOf(distinct));

    const QStringList expected{
        fallback(QStringLiteral("响应缺字段或不满足不变式（该 action 未上线 / web 通道未放行时即为此形态）"),
                 1, 1),
        fallback(QStringLiteral("no answer"), 1, 2),
        fallback(QStringLiteral("协商结果与本批条目不对齐（planHosts=4 batch=4）"), 1, 3)};
    EXPECT_EQ(log, expected);
}
