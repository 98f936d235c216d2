/*
 * Calls the exported functions of the core library's variants and checks their return codes, JSON
 * answers and error texts. A Core can begin an engine at once, while a bare Library has to be
 * given its folder by setup first. control() scripts what later calls do, and runtime_status and
 * standin_report show what the library holds. Last errors belong to the calling thread and are
 * gone once read, so each is read right after the call, on the same thread.
 */
#include "library.h"
#include "server.h"
#include <gmock/gmock.h>
#include <openssl/evp.h>
#include <regex>

using namespace std::chrono_literals;
using testing::HasSubstr;

namespace {

// Wraps the step for one function as control() takes it: "vlk_qd" and a step S give
// {"calls":{"vlk_qd":S}}.
PlainJson control(const char* function, const PlainJson& step) {
    return {{"calls", {{function, step}}}};
}
} // namespace

TEST(Functions, EachVariantExportsItsOwn) {
    // Each variant with the functions it must lack. A name listed here is only checked if it is
    // also in the loop below.
    const std::pair<const char*, std::vector<const char*>> missing[] = {
        {VLKCORE_full, {"vlk_debug_panic"}},
        {VLKCORE_qa, {}},
        {VLKCORE_required,
         {"vlk_debug_panic", "vlk_capabilities", "vlk_ping_ex", "vlk_tun_native_start",
          "vlk_tun_health_wait"}},
        {VLKCORE_without_qlog, {"vlk_debug_panic", "vlk_qlog"}},
        {VLKCORE_without_capabilities, {"vlk_debug_panic", "vlk_capabilities"}},
        {VLKCORE_older_tun_name, {"vlk_debug_panic", "vlk_tun_native_start"}},
    };
    for (const auto& [file, names] : missing) {
        const Library library(file);
        // Checked both ways: a listed name must be absent and every other one present, so the qa
        // variant has to export all seven.
        for (const char* name : {"vlk_begin", "vlk_qlog", "vlk_capabilities", "vlk_ping_ex",
                                 "vlk_tun_native_start", "vlk_tun_health_wait", "vlk_debug_panic"})
            EXPECT_EQ(library.has(name), std::ranges::count(names, std::string(name)) == 0)
                << file << " " << name;
    }
}

TEST(Functions, AnswerTheClientsTestsBeforeTheSetup) {
    const Library core(VLKCORE_without_capabilities);
    // A tag that no outbound has is refused even before there is an engine.
    EXPECT_NE(core.VLK(set_active_outbound)("unloaded"), 0);
    EXPECT_THAT(core.lastError(), HasSubstr("not found"));
    // Reading the error has cleared it.
    EXPECT_EQ(core.lastError(), "");
    // Null names no outbound and is accepted, unlike an unknown tag.
    EXPECT_EQ(core.VLK(set_active_outbound)(nullptr), 0);
    EXPECT_EQ(core.VLK(terminate_outbound_sessions)("unloaded"), -1);
    EXPECT_EQ(core.VLK(cored_listening_port)(), -1);
    EXPECT_EQ(core.VLK(lifecycle_state)(), 0);
    // Without setup even an empty configuration gets no further than this error.
    EXPECT_NE(core.VLK(begin)("{}"), 0);
    EXPECT_EQ(core.lastError(), "runtime not initialized");
    // This variant accepts the very tag that the other refused above.
    EXPECT_EQ(Library(VLKCORE_careless_swap).VLK(set_active_outbound)("unloaded"), 0);
}

TEST(Functions, KeepLastErrorsAndTextsApart) {
    const Core core;
    EXPECT_NE(core.VLK(bundle_activate)("nothing"), 0);
    // Another thread sees no error, and its reading leaves the one of this thread in place for the
    // next line. The join keeps the two reads in order.
    std::thread([&] { EXPECT_EQ(core.lastError(), ""); }).join();
    EXPECT_THAT(core.lastError(), HasSubstr("not staged"));

    // Held on purpose, so that the report finds exactly one open text; it does not count its own.
    char* held = core.VLK(ver)();
    PlainJson report = core.json(core.VLK(standin_report)());
    EXPECT_EQ(report["texts"], PlainJson({{"open", 1}, {"released_wrongly", 0}}));
    EXPECT_EQ(report["calls"]["vlk_bundle_activate"], 1);
    core.VLK(frs)(held);
    // The second release of the same text is counted as wrong; releasing null below is not. Hence
    // 0 open and 1 released wrongly.
    core.VLK(frs)(held);
    core.VLK(frs)(nullptr);
    report = core.json(core.VLK(standin_report)());
    EXPECT_EQ(report["texts"], PlainJson({{"open", 0}, {"released_wrongly", 1}}));
}

TEST(Functions, AStartThatFailsSaysWhy) {
    // Its port is in use for the whole test, which makes the listener of the first case fail.
    const Server server;
    const Core core;
    const auto status = [&] { return core.json(core.VLK(runtime_status)()); };
    const PlainJson ports = {{{"t", "b2"}, {"p", server.port()}, {"l", "127.0.0.1"}, {"c", "b2"}}};
    // Each row replaces one part of a configuration that otherwise starts, so there is a single
    // reason to fail. The second, for instance, routes to "p7", which no outbound is called.
    const std::tuple<PlainJson, std::string, std::string> cases[] = {
        {{{"I", ports}}, "listener_failed", "address already in use"},
        {{{"R", {{"rl", {{{"ip", {"::/0"}}, {"ot", "p7"}}}}}}},
         "fatal_config",
         "routing.rules[0] names the unknown"},
        {{{"R", {{"rl", {{{"do", {"regexp:("}}, {"ot", "x0"}}}}}}}, "fatal_config", "regular expression"},
        {{{"O", {nodeAt(443, {{"c", "zz"}})}}}, "fatal_config", "no outbound has the code \"zz\""},
        {{{"O", {nodeAt(70000)}}}, "fatal_config", "\"a2.s.vn.p\" is no port"},
        {{{"O", {nodeAt(443, {{"ss", {{"sc", "tls"}, {"alpn", "h2"}}}})}}}, "fatal_config", "unknown member"},
        {{{"O", {nodeAt(443, {{"ss", {{"sc", "reality"}}}})}}}, "fatal_config", "REALITY"},
        {{{"O", PlainJson::array()}}, "fatal_config", "there is no outbound"}};
    for (const auto& [changes, errorClass, text] : cases) {
        // begin() reports failure by throwing, so the line after it is reached only if the start
        // wrongly succeeds.
        try {
            core.begin(changes);
            ADD_FAILURE() << text;
        } catch (const std::runtime_error& failure) {
            EXPECT_THAT(failure.what(), HasSubstr(text));
        }
        // The reason must also stay readable in the status, for those who did not make the call.
        EXPECT_EQ(status()["last_error_class"], errorClass);
        EXPECT_THAT(status()["last_error_message"].get<std::string>(), HasSubstr(text));
        EXPECT_NE(core.VLK(state)(), 1);
    }
    // The failed starts must leave nothing behind: this one succeeds and wipes the last error from
    // the status.
    core.begin();
    EXPECT_FALSE(status().contains("last_error_class"));
    EXPECT_EQ(core.VLK(lifecycle_state)(), 2);
    // A second start is refused while the engine runs; the first has to be ended before.
    EXPECT_THROW(core.begin(), std::runtime_error);
    EXPECT_EQ(core.VLK(end)(), 0);
    EXPECT_EQ(core.VLK(lifecycle_state)(), 0);
    EXPECT_TRUE(core.json(core.VLK(capabilities)())["inbound_family"]["active_listeners"].empty());
}

TEST(Functions, FollowTheScriptOfATest) {
    const Core core;
    // The scripted start takes 300 ms, which leaves time to look at the library in between, and
    // then fails with 7.
    core.control(control("vlk_begin", {{"result", 7}, {"error", "scripted"}, {"delay_ms", 300}}));
    // The start blocks its caller, so it needs a thread of its own. The error is read there too,
    // as no other thread would see it.
    std::thread slow([&] {
        EXPECT_EQ(core.VLK(begin)("{}"), 7);
        EXPECT_EQ(core.lastError(), "scripted");
    });
    // Waits until the start is really under way; otherwise the calls below could come before it.
    EXPECT_TRUE(soon([&] { return core.VLK(lifecycle_state)() == 1; }));
    EXPECT_EQ(core.VLK(setup)(core.folder().c_str()), 0); // does not wait for the start
    EXPECT_EQ(core.VLK(lifecycle_state)(), 1);
    EXPECT_EQ(core.VLK(end)(), 0); // does
    EXPECT_EQ(core.VLK(lifecycle_state)(), 0);
    slow.join();

    // Results are used up in order and the last one repeats: 100, 5, 5.
    core.control(control("vlk_qd", {{"results", {100, 5}}}));
    EXPECT_EQ(core.VLK(qd)(), 100);
    EXPECT_EQ(core.VLK(qd)(), 5);
    EXPECT_EQ(core.VLK(qd)(), 5);

    // A text is handed out as it is, JSON or not; false becomes a null pointer; an object is
    // written out as JSON.
    core.control(control("vlk_tun_probe", {{"results", {"no JSON", false, {{"can_start", false}}}}}));
    EXPECT_EQ(core.text(core.VLK(tun_probe)()), "no JSON");
    EXPECT_EQ(core.VLK(tun_probe)(), nullptr);
    EXPECT_EQ(core.text(core.VLK(tun_probe)()), R"({"can_start":false})");

    core.control(
        {{"capabilities", {{"routing", {{"regex_supported", false}}}}}, {"engine_dies_after_ms", 50}});
    EXPECT_EQ(core.json(core.VLK(capabilities)())["routing"]["regex_supported"], false);
    core.begin();
    // The engine ends by itself 50 ms after its start, without a call to end.
    EXPECT_TRUE(soon([&] { return core.VLK(state)() == 0; }));
    // An empty script lifts the earlier one; the next engine would die as well otherwise.
    core.control(PlainJson::object());
    core.begin(); // a dead engine leaves nothing behind that bars the next one
}

TEST(Functions, EndTheProcessWhereAsked) {
    // In this style the child process starts the program again and runs this test from its
    // beginning, instead of going on from a fork that has lost the other threads.
    testing::GTEST_FLAG(death_test_style) = "threadsafe";
    // The library is loaded and scripted within the statement that dies, so this happens in the
    // child only.
    const auto run = [](const char* end) {
        const Core core;
        core.control(control("vlk_ver", {{"end", end}}));
        core.VLK(ver)();
    };
    EXPECT_EXIT(run("after"), testing::ExitedWithCode(86), "");

    // The process that is to die runs this test anew, and is to use the same folder.
    const QTemporaryDir crashes;
    // The child inherits the variable set below and so takes the parent's folder. With a folder of
    // its own, the parent would find no crash file.
    const std::string folder = qEnvironmentVariable("STANDIN_CRASHES", crashes.path()).toStdString();
    qputenv("STANDIN_CRASHES", folder.c_str());
    const Library core(VLKCORE_qa);
    EXPECT_EQ(core.VLK(set_crash_dir)(folder.c_str()), 0);
    EXPECT_DEATH(core.VLK(debug_panic)(), "");
    // Has to stop the test here, since the iterator below may not be dereferenced for an empty
    // folder.
    ASSERT_FALSE(std::filesystem::is_empty(folder));
    EXPECT_THAT(std::filesystem::directory_iterator(folder)->path().filename().string(),
                testing::StartsWith("rust-panic-"));
}

TEST(Functions, TheNativeTunIsPlayed) {
    const Core core;
    const auto state = [&] { return core.json(core.VLK(runtime_status)())["tun_data_plane"]["state"]; };
    // -1 while no tun runs; once it does, -2 stands for a list that is not accepted, here for its
    // IPv6 address.
    EXPECT_EQ(core.VLK(update_bypass_ips)(R"(["1.2.3.4"])"), -1);
    EXPECT_EQ(core.VLK(tun_native_start)(R"(["1.2.3.4"])"), 0);
    EXPECT_EQ(state(), "running");
    EXPECT_EQ(core.VLK(update_bypass_ips)(R"(["1.2.3.4","5.6.7.8"])"), 0);
    EXPECT_EQ(core.VLK(update_bypass_ips)(R"(["::1"])"), -2);
    core.VLK(tun_native_stop)();
    EXPECT_EQ(state(), "inactive");

    const int64_t good = core.VLK(tun_native_start_async)("[]");
    // A bad list still yields a handle. The failure shows only when its status is asked for.
    const int64_t bad = core.VLK(tun_native_start_async)("{}");
    EXPECT_EQ(core.VLK(tun_native_start_status)(good), 1);
    // The error goes to the thread that asks for the status, not to the one that made the start.
    std::thread([&] {
        EXPECT_EQ(core.VLK(tun_native_start_status)(bad), -1);
        EXPECT_THAT(core.lastError(), HasSubstr("bypass list"));
    }).join();
    core.VLK(tun_native_start_forget)(good);
    // A forgotten handle gives -2, which sets it apart from the -1 of a failed start.
    EXPECT_EQ(core.VLK(tun_native_start_status)(good), -2);

    // With no time to wait, this returns the current generation, the starting point for the waits
    // below.
    const uint64_t generation = core.VLK(tun_health_wait)(0, 0);
    // Nothing changes within 20 ms, so the same number comes back.
    EXPECT_EQ(core.VLK(tun_health_wait)(generation, 20), generation);
    // The fault comes 100 ms later, when the wait below should already be blocking. It raises the
    // generation by one, and 5000 ms leave ample room for that.
    std::thread fault([&] {
        std::this_thread::sleep_for(100ms);
        core.control({{"tun_faults", 1}});
    });
    EXPECT_EQ(core.VLK(tun_health_wait)(generation, 5000), generation + 1);
    fault.join();
}

TEST(Functions, ProbesMeasureTheNodesServer) {
    const Server server;
    const Core core;
    const auto node = [](int port) { return nodeAt(port).dump(); };
    const PlainJson good = core.json(core.VLK(ping_ex)(node(server.port()).c_str(), 2000));
    EXPECT_EQ(good["ok"], true) << good;
    EXPECT_GE(good["returned_ms"], 0);
    EXPECT_GE(core.VLK(ping)(node(server.port()).c_str(), 2000), 0);

    boost::asio::io_context loop;
    // Port 0 lets the system choose a free one. Closed again, it has no listener, so dialling it
    // is refused.
    standin::tcp::acceptor closed(loop, {boost::asio::ip::address_v4::loopback(), 0});
    const int port = closed.local_endpoint().port();
    closed.close();
    const PlainJson refused = core.json(core.VLK(ping_ex)(node(port).c_str(), 2000));
    EXPECT_EQ(refused["failure_kind"], "transport_failed");
    EXPECT_EQ(refused["failure_stage"], "dial");
    EXPECT_LT(core.VLK(ping)(node(port).c_str(), 2000), 0);
    // An empty node fails before any connection is tried, so the stage is "build" and not "dial".
    EXPECT_EQ(core.json(core.VLK(ping_ex)("{}", 2000))["failure_stage"], "build");

    const int64_t handle = core.VLK(ping_ex_async)(node(server.port()).c_str(), 2000);
    std::string text;
    // The poll gives an empty text until the result is there. The lambda keeps the text that ended
    // the waiting, so it need not be asked for again.
    EXPECT_TRUE(soon([&] { return !(text = core.text(core.VLK(ping_ex_poll)(handle))).empty(); }));
    EXPECT_THAT(text, HasSubstr("\"ok\":true"));
    // A finished probe can still be cancelled without error, because its handle is known until it
    // is forgotten.
    EXPECT_EQ(core.VLK(ping_ex_cancel)(handle), 0);
    core.VLK(ping_ex_forget)(handle);
    EXPECT_EQ(core.VLK(ping_ex_cancel)(handle), -1);
}

TEST(Functions, ATransactionalSwitchSurvivesTheProcess) {
    const Core core;
    core.control({{"transactional_egress", {{"enabled", true}}}});
    EXPECT_EQ(core.VLK(transactional_egress_build_capability_v1)(), 1);
    EXPECT_EQ(core.json(core.VLK(capabilities)())["transactional_egress_switch"].size(), 5);
    const std::string scope = "sha256:" + std::string(64, 'a');
    const PlainJson common = {
        {"schema_version", 1}, {"scope_id", scope}, {"protocol_scope", "xray_outbound@1"}};
    // Adds the members that the requests share. In a clash those of "common" win, as update()
    // overwrites.
    const auto with = [&](PlainJson more) {
        more.update(common);
        return more.dump();
    };
    const std::string configure =
        with({{"contract", "host_replay@1"}, {"preflight_profile", "operator_default@1"}});
    // The same outbounds go into the identity and into the switch, so that the fingerprint armed
    // below fits what is switched to.
    const PlainJson outbounds = {nodeAt(444), {{"c", "b3"}, {"t", "d0"}, {"s", {{"ds", "ui"}}}}};
    const PlainJson target = {
        {"operation_id", "op-1"}, {"outbound", outbounds}, {"connection_session_id", "s2"}};

    EXPECT_EQ(
        core.json(core.VLK(transactional_egress_configure)(configure.c_str()))["result"]["switch_ready"],
        true);
    const PlainJson identity =
        core.json(core.VLK(transactional_egress_identity)(outbounds.dump().c_str()))["result"];
    const std::string fingerprint = identity["config_fingerprint"];
    EXPECT_TRUE(std::regex_match(fingerprint, std::regex("hmac-sha256:[0-9a-f]{64}")));
    const std::string armText = with({{"operation_id", "op-1"}, {"config_fingerprint", fingerprint}});
    // Takes the library as a parameter and always sends the same text, so a second call is a true
    // repetition.
    const auto arm = [&](const Library& library) {
        return library.json(library.VLK(transactional_egress_arm)(armText.c_str()));
    };
    PlainJson armed = arm(core)["result"];
    EXPECT_EQ(armed["status"], "armed");
    // Arming the same operation twice is no error and is answered as such.
    EXPECT_EQ(arm(core)["result"]["status"], "already_armed");
    const auto go = [&] { return core.json(core.VLK(transactional_egress_switch)(target.dump().c_str())); };
    // The refusal does not use up the arming: the same request is committed below, once an engine
    // runs, under the generation that arming gave.
    EXPECT_EQ(go()["result"]["status"], "data_plane_unavailable"); // no engine runs
    core.begin();
    EXPECT_EQ(go()["result"], PlainJson({{"status", "committed"},
                                         {"operation_id", "op-1"},
                                         {"generation_id", armed["generation_id"]}}));
    EXPECT_EQ(core.json(core.VLK(egress_traffic)("p0"))["connection_session_id"], "s2");

    // Another process finds the switch as it was left.
    const Library next(VLKCORE_qa);
    // The same folder is what carries the switch over to this library.
    ASSERT_EQ(next.VLK(setup)(core.folder().c_str()), 0);
    next.text(next.VLK(transactional_egress_configure)(configure.c_str()));
    PlainJson found = next.json(next.VLK(transactional_egress_recovery)())["result"];
    // Committed but never acknowledged, so the client is told to replay it.
    EXPECT_EQ(found["required_action"], "replay");
    EXPECT_EQ(found["config_fingerprint"], fingerprint);
    const auto acknowledge = [&](const char* disposition, const PlainJson& generation) {
        const std::string request = with({{"operation_id", "op-1"},
                                          {"config_fingerprint", fingerprint},
                                          {"generation_id", generation},
                                          {"disposition", disposition}});
        return next.json(next.VLK(transactional_egress_ack)(request.c_str()));
    };
    // A wrong generation is turned down and changes nothing, as the right one is still accepted on
    // the next line.
    EXPECT_EQ(acknowledge("applied", 99)["error_code"], "generation_mismatch");
    EXPECT_EQ(acknowledge("applied", armed["generation_id"])["result"]["status"], "acknowledged");
    // The acknowledgement closes the operation: nothing is left to recover and the next switch may
    // come.
    found = next.json(next.VLK(transactional_egress_recovery)())["result"];
    EXPECT_EQ(found, PlainJson({{"status", "clean"}, {"switch_ready", true}}));
}

TEST(Functions, AKillSwitchHoldsForWhomItIsMeant) {
    const Core core;
    const auto engaged = [&] { return core.json(core.VLK(bundle_status)())["kill_switch_engaged"] == true; };
    // The first envelope carries a switch for the node "a:1" alone, the second a persona that has
    // nothing to do with it.
    const PlainJson envelopes = {
        {{"bundle_id", "b1"},
         {"payload_kind", "kill_switch"},
         {"sequence", 4},
         {"payload", {{"switch_id", "k"}, {"engaged", true}, {"scope", "node"}, {"scope_value", "a:1"}}}},
        {{"bundle_id", "b2"},
         {"payload_kind", "flow_persona"},
         {"sequence", 2},
         {"payload", {{"persona_id", "quiet"}}}}};
    EXPECT_EQ(core.VLK(bundle_load_many)(envelopes.dump().c_str()), 2);
    // Loading only stages the envelopes; they take effect when activated.
    EXPECT_FALSE(engaged());
    EXPECT_EQ(core.VLK(bundle_activate)("b1"), 0);
    EXPECT_EQ(core.VLK(bundle_activate)("b2"), 0);
    EXPECT_EQ(core.json(core.VLK(bundle_status)())["flow_personas"][0]["persona_id"], "quiet");
    // Active by now, but the client has not said which node it is on, so the scope matches
    // nothing.
    EXPECT_FALSE(engaged());
    core.VLK(bundle_set_client_identity)(R"({"node_id":"a:1"})");
    EXPECT_TRUE(engaged());
    EXPECT_EQ(core.json(core.VLK(bundle_status)())["kill_switch_policy"]["sequence"], 4);
    // The switch follows the identity: it lets go on another node and holds again on return to
    // "a:1", without being loaded anew.
    core.VLK(bundle_set_client_identity)(R"({"node_id":"b:1"})");
    EXPECT_FALSE(engaged());
    EXPECT_EQ(core.VLK(bundle_clear_remote_kill_switch)("other", 1), 0); // nothing holds this client
    core.VLK(bundle_set_client_identity)(R"({"node_id":"a:1"})");
    // A switch that holds can only be cleared under its own name. The refusal names the holder in
    // the error text, from which the caller learns the id and the sequence 4 used below.
    EXPECT_EQ(core.VLK(bundle_clear_remote_kill_switch)("other", 1), 1);
    EXPECT_EQ(
        core.lastError(),
        R"(remote_kill_switch_owner:{"scope":"node","scope_value":"a:1","sequence":4,"switch_id":"k"})");
    EXPECT_EQ(core.VLK(bundle_clear_remote_kill_switch)("k", 4), 0);
    EXPECT_FALSE(engaged());
    // The key is expected in hex digits, which "none" is not.
    EXPECT_EQ(core.VLK(bundle_set_session_key)("00ff"), 0);
    EXPECT_EQ(core.VLK(bundle_set_session_key)("none"), -1);
}

TEST(Functions, JudgeTheServicesContractAndAnswers) {
    const Core core;
    const PlainJson contract = core.json(core.VLK(provider_v3_select_v2)(
        R"({"contract_version":"7","authenticated_read_actions":["user.info"],"fallback_path":"/api/v2/query",)"
        R"("v2_fallback_allowed":true})",
        1, 0));
    EXPECT_EQ(contract["decision"], "use_v3");
    EXPECT_EQ(contract["core_abi_version"], 2);
    EXPECT_EQ(contract["fallback_path"], "/api/v2/query");
    EXPECT_EQ(contract["authenticated_read_actions"][0], "user.info");
    // Only action "a" is on offer, so any other must come back as blocked and not with a path.
    const auto mutation = [&](const char* action) {
        return core.json(core.VLK(provider_v3_select_mutation_v1)(action, R"([{"action":"a","path":"/p"}])"));
    };
    EXPECT_EQ(mutation("a")["path"], "/p");
    EXPECT_EQ(mutation("b")["decision"], "blocked");
    // Status, body, whether falling back is allowed, and the decision. Only a 503 may lead to the
    // fallback, and only where it is allowed; a 500 is rejected either way. With a 200 the body
    // decides: "v" must be 2, and a negative "c" does no harm.
    const std::tuple<int, const char*, int, const char*> answers[] = {{200, R"({"v":2,"c":-1})", 0, "accept"},
                                                                      {200, R"({"v":1,"c":0})", 1, "reject"},
                                                                      {200, "no JSON", 1, "reject"},
                                                                      {503, "", 1, "fallback_v2"},
                                                                      {503, "", 0, "reject"},
                                                                      {500, "", 1, "reject"}};
    for (const auto& [status, body, fallback, decision] : answers)
        EXPECT_EQ(
            core.json(core.VLK(provider_v3_validate_response_v1)("x", status, body, fallback))["decision"],
            decision)
            << status << body;
}

TEST(Functions, VerifyEd25519Signatures) {
    const Core core;
    // A new pair on each run, so no key has to be kept with the test.
    EVP_PKEY* pair = EVP_PKEY_Q_keygen(nullptr, nullptr, "ED25519");
    // Ed25519 has fixed sizes: 32 bytes for the raw public key and 64 for a signature.
    std::vector<unsigned char> key(32), signature(64);
    size_t size = key.size();
    EVP_PKEY_get_raw_public_key(pair, key.data(), &size);
    // The letter outside ASCII takes two bytes in UTF-8, so signer and verifier must both work on
    // bytes and not on characters.
    const std::string payload = "{\"naïve\":1}";
    EVP_MD_CTX* context = EVP_MD_CTX_new();
    // No digest is named, because Ed25519 does its own hashing; OpenSSL then signs only in one
    // call over the whole message.
    EVP_DigestSignInit(context, nullptr, nullptr, nullptr, pair);
    size = signature.size();
    EVP_DigestSign(context, signature.data(), &size, reinterpret_cast<const unsigned char*>(payload.data()),
                   payload.size());
    EVP_MD_CTX_free(context);
    EVP_PKEY_free(pair);
    // Key and signature stay the same and only the text varies, so a refusal is due to the text.
    // Both travel as JSON arrays of numbers.
    const auto verify = [&](const std::string& text) {
        const std::string request =
            PlainJson{{"key", key}, {"payload", text}, {"signature", signature}}.dump();
        return core.VLK(api_transport_verify)(reinterpret_cast<const uint8_t*>(request.data()),
                                              request.size());
    };
    EXPECT_EQ(verify(payload), 1);
    // A single added space must spoil the signature.
    EXPECT_NE(verify(payload + " "), 1);
    // A request without any of its members must not pass as verified. The length is given
    // separately, here 2.
    EXPECT_NE(core.VLK(api_transport_verify)(reinterpret_cast<const uint8_t*>("{}"), 2), 1);
}
