#include "api/action_catalogue.h"
#include "api/provider_selection.h"
#include "tests/api/fake_service.h"
#include "tests/core_bridge/bridge.h"

namespace vossik {

namespace {

// What a service advertises that takes every change.
Json fullContract() {
    Json mutations = Json::array();
    for (const ActionDescriptor& descriptor : clientMutations())
        mutations.push_back({{"action", std::string(descriptor.action)},
                             {"path", std::string(descriptor.path())},
                             {"requires_session", descriptor.requiresSession()},
                             {"durable", descriptor.isDurable()},
                             {"max_response_bytes", descriptor.maxResponseBytes}});
    return {{"identity", {{"mutations", std::move(mutations)}}}};
}

class ProviderSelectionTest : public testing::Test {
protected:
    void SetUp() override { core.load(); }
    Json decide(std::optional<Json> contract, const char* device = "d") {
        return await(selection.providerV3Decision(std::move(contract), QStringLiteral("A"), text(device)));
    }

    FakeClock clock;
    Bridge core;
    ProviderSelection selection{core.bindings, clock};
};

QString refusalOf(const ProviderSelection::AnswerCheck& check, const QByteArray& answer) {
    try {
        check(answer);
        return {};
    } catch (const ProviderV3ContractIncompatibility& failure) {
        return failure.message();
    }
}

} // namespace

TEST_F(ProviderSelectionTest, KnowsTheChangesThatTheServiceTakes) {
    Json contract = fullContract();
    const Json decision = decide(contract);
    EXPECT_EQ(decision["decision"], "use_v3") << decision.dump();
    EXPECT_EQ(decision["_client_installation_id"], "d");
    for (const ActionDescriptor& descriptor : clientMutations())
        EXPECT_TRUE(isIdentityMutationAdvertised(decision, text(descriptor.action.data())))
            << descriptor.action;
    EXPECT_FALSE(isIdentityMutationAdvertised(decision, u"user.info"));

    Json& first = contract["identity"]["mutations"][0]; // auth.send_verify
    for (const auto& [member, value] : {std::pair<const char*, Json>{"path", "/api/v3/client/query"},
                                        {"requires_session", true},
                                        {"durable", false},
                                        {"max_response_bytes", 65'537}}) {
        const Json before = std::exchange(first[member], value);
        EXPECT_FALSE(isIdentityMutationAdvertised(decide(contract), u"auth.send_verify")) << member;
        first[member] = before;
    }
}

TEST_F(ProviderSelectionTest, StaysWithTheOldFormOrBlocksWhereTheCoreIsNoHelp) {
    const Json good = {{"decision", "use_v3"},     {"reason_code", "r"},
                       {"core_abi_version", 2},    {"query_path", "/api/v3/client/query"},
                       {"fallback_path", nullptr}, {"v2_fallback_allowed", false}};
    const auto with = [&good](Json changes) {
        Json record = good;
        record.update(changes);
        return record;
    };
    const struct {
        Json answer;
        const char* decision;
        const char* reason;
    } cases[] = {
        {good, "use_v3", "r"},
        {with({{"reason_code", ""}}), "blocked", "provider_v3_selector_response_invalid"},
        {with({{"core_abi_version", 1}}), "blocked", "provider_v3_core_abi_unsupported"},
        {with({{"core_abi_version", 1}, {"v2_fallback_allowed", true}, {"fallback_path", "/api/v2/query"}}),
         "use_v2", "provider_v3_core_abi_unsupported"},
    };
    for (const auto& [answer, expected, reason] : cases) {
        core.answer("vlk_provider_v3_select_v2", answer);
        const Json decision = decide(Json::object());
        EXPECT_EQ(decision["decision"], expected) << answer.dump();
        EXPECT_EQ(decision["reason_code"], reason) << answer.dump();
    }
    core.answer("vlk_provider_v3_select_v2", with({{"v2_fallback_allowed", true}}));
    EXPECT_THROW(decide(Json::object()), ProviderV3ContractIncompatibility);

    core.control(Json::object());
    const int before = core.calls("vlk_provider_v3_select_v2");
    EXPECT_EQ(decide(Json{{"a", std::string(65'528, 'x')}})["reason_code"], "provider_v3_contract_accepted");
    EXPECT_EQ(decide(Json{{"a", std::string(65'529, 'x')}})["reason_code"],
              "provider_v3_contract_input_too_large");
    EXPECT_EQ(core.calls("vlk_provider_v3_select_v2"), before + 1);
    EXPECT_EQ(decide({})["reason_code"], "provider_v3_not_advertised");
    EXPECT_EQ(decide(Json::object(), "")["reason_code"], "provider_v3_installation_identity_unknown");
}

TEST_F(ProviderSelectionTest, ChecksAnswersOfTheirLengthAndForm) {
    const auto answerOf = [](qsizetype size) {
        QByteArray answer = R"({"v":2,"c":0,"m":"","d":{"a":""}})";
        return answer.insert(answer.size() - 3, QByteArray(size - answer.size(), 'x'));
    };
    const auto info = await(selection.answerCheck(QStringLiteral("user.info")));
    EXPECT_EQ(refusalOf(info, answerOf(65'536)), QString());
    EXPECT_EQ(refusalOf(info, answerOf(65'537)), QStringLiteral("provider_v3_response_too_large"));
    EXPECT_EQ(refusalOf(await(selection.answerCheck(QStringLiteral("user.sub"))), answerOf(65'537)),
              QString());
    EXPECT_EQ(refusalOf(info, R"({"v":1})"), QStringLiteral("provider_v3_response_rejected"));
    core.answer("vlk_provider_v3_validate_response_v1", {{"decision", "later"}, {"reason_code", "r"}});
    EXPECT_EQ(refusalOf(info, answerOf(100)), QStringLiteral("provider_v3_validator_response_invalid"));
    core.control(Json::object());
    EXPECT_EQ(selection.capabilityHeaders().size(), 2);
}

TEST(ProviderSelection, AcceptsNothingUncheckedFromAnOldCore) {
    FakeClock clock;
    Bridge core(VLKCORE_required);
    core.load();
    ProviderSelection selection(core.bindings, clock);
    EXPECT_THROW(await(selection.answerCheck(QStringLiteral("user.info"))),
                 ProviderV3ContractIncompatibility);
    const Json decision =
        await(selection.providerV3Decision(Json::object(), QStringLiteral("A"), QStringLiteral("d")));
    EXPECT_EQ(decision["reason_code"], "provider_v3_core_contract_unavailable");
    EXPECT_TRUE(selection.capabilityHeaders().isEmpty());
}

} // namespace vossik
