#include "egress_switch.h"
#include <fstream>
#include <openssl/hmac.h>

namespace standin {

namespace {
constexpr const char* contract = "host_replay@1";
constexpr const char* protocolScope = "xray_outbound@1";

struct Refusal {
    const char* code;
    std::string text;
};

// The request as an object whose members all have their expected form.
Json readRequest(const std::string& text, std::initializer_list<const char*> texts) {
    const Json request = Json::parse(text, nullptr, false);
    if (numberOf(request, "schema_version") != 1) {
        throw Refusal{"invalid_request", "expected an object of schema version 1"};
    }
    for (const char* key : texts) {
        if (textOf(request, key).empty()) {
            throw Refusal{"invalid_request", std::string(key) + " is missing"};
        }
    }
    if (textOf(request, "protocol_scope") != protocolScope) {
        throw Refusal{"unsupported_protocol_scope", textOf(request, "protocol_scope")};
    }
    return request;
}
} // namespace

void EgressSwitch::setFolder(const std::filesystem::path& folder) {
    const std::scoped_lock lock(m_mutex);
    m_file = folder / "standin-egress.json";
    std::ifstream file(m_file, std::ios::binary);
    m_slot = Json::parse(file, nullptr, false);
    if (textOf(m_slot, "key").empty() || textOf(m_slot, "state").empty()) {
        m_slot = {{"key", randomHex(32)}, {"generation", 0}, {"state", "clean"}};
    }
}

void EgressSwitch::write(const Json& slot) {
    std::filesystem::path fresh = m_file;
    fresh += ".new";
    std::ofstream file(fresh, std::ios::binary | std::ios::trunc);
    file << encode(slot);
    file.close();
    std::error_code failed;
    std::filesystem::rename(fresh, m_file, failed);
    if (!file || failed) {
        throw Refusal{"persistence_failed", "the state could not be written"};
    }
    m_slot = slot;
}

Json EgressSwitch::answer(const std::function<Json()>& step) {
    const std::scoped_lock lock(m_mutex);
    try {
        if (m_file.empty()) {
            throw Refusal{"invalid_lifecycle", "runtime not initialized"};
        }
        return {{"ok", true}, {"result", step()}};
    } catch (const Refusal& refusal) {
        return {{"ok", false}, {"error_code", refusal.code}, {"error", refusal.text}};
    }
}

void EgressSwitch::demandConfigured() const {
    if (m_scope.empty()) {
        throw Refusal{"invalid_lifecycle", "not configured"};
    }
}

void EgressSwitch::knowOnly(const std::string& form) {
    const std::scoped_lock lock(m_mutex);
    m_onlyForm = form;
}

std::string EgressSwitch::fingerprint(const Json& outbounds) const {
    if (!m_onlyForm.empty() && outbounds.is_array() != (m_onlyForm == "list")) {
        throw Refusal{"invalid_request", "expected the " + m_onlyForm + " form of the outbound"};
    }
    const Json& outbound = outbounds.is_array() && !outbounds.empty() ? outbounds.front() : outbounds;
    if (textOf(outbound, "c").empty()) {
        throw Refusal{"invalid_request", "no outbound"};
    }
    const std::string key = textOf(m_slot, "key");
    const std::string text = encode(outbound); // with sorted keys
    unsigned char digest[EVP_MAX_MD_SIZE];
    unsigned int size = 0;
    HMAC(EVP_sha256(), key.data(), static_cast<int>(key.size()),
         reinterpret_cast<const unsigned char*>(text.data()), text.size(), digest, &size);
    return "hmac-sha256:" + hexText(digest, size);
}

Json EgressSwitch::configure(const std::string& text) {
    return answer([&] {
        const Json request = readRequest(text, {"contract", "scope_id", "preflight_profile"});
        if (textOf(request, "contract") != contract) {
            throw Refusal{"invalid_request", "unknown contract"};
        }
        m_scope = textOf(request, "scope_id");
        const bool clean = m_slot["state"] == "clean";
        return Json{{"status", "configured"},
                    {"contract", contract},
                    {"protocol_scope", protocolScope},
                    {"switch_ready", clean},
                    {"recovery_required", !clean}};
    });
}

Json EgressSwitch::identity(const std::string& outbounds) {
    return answer([&] {
        const Json list = Json::parse(outbounds, nullptr, false);
        return Json{{"schema_version", 1},
                    {"protocol_scope", protocolScope},
                    {"config_fingerprint", fingerprint(list)}};
    });
}

Json EgressSwitch::arm(const std::string& text) {
    return answer([&] {
        const Json request = readRequest(text, {"operation_id", "scope_id", "config_fingerprint"});
        demandConfigured();
        if (request["scope_id"] != m_scope) {
            throw Refusal{"scope_mismatch", "configured for another scope"};
        }
        std::string status = "armed";
        if (m_slot["state"] == "clean") {
            Json slot = {{"key", m_slot["key"]},
                         {"generation", numberOf(m_slot, "generation") + 1},
                         {"state", "prepared"}};
            for (const char* key : {"scope_id", "operation_id", "config_fingerprint"}) {
                slot[key] = request[key];
            }
            write(slot);
        } else if (m_slot["operation_id"] != request["operation_id"]) {
            throw Refusal{"recovery_required", "another switch is under way"};
        } else if (m_slot["config_fingerprint"] != request["config_fingerprint"]) {
            throw Refusal{"fingerprint_mismatch", "armed for another outbound"};
        } else {
            status = m_slot["state"] == "prepared" ? "already_armed" : "already_committed";
        }
        return Json{{"status", status},
                    {"operation_id", m_slot["operation_id"]},
                    {"generation_id", m_slot["generation"]},
                    {"config_fingerprint", m_slot["config_fingerprint"]}};
    });
}

Json EgressSwitch::perform(const std::string& text, const std::string& scriptedStatus, const Apply& apply) {
    const std::scoped_lock lock(m_mutex);
    const Json request = Json::parse(text, nullptr, false);
    const std::string operation = textOf(request, "operation_id");
    std::string status = scriptedStatus.empty() ? "committed" : scriptedStatus;
    std::string error = scriptedStatus.empty() ? "" : "scripted";
    bool applied = false;
    try {
        const Json outbounds = request.is_object() ? request.value("outbound", Json()) : Json();
        if (textOf(m_slot, "state") != "prepared" || textOf(m_slot, "operation_id") != operation) {
            throw Refusal{"not_armed", "this switch is not armed"};
        }
        if (fingerprint(outbounds) != textOf(m_slot, "config_fingerprint")) {
            throw Refusal{"fingerprint_mismatch", "armed for another outbound"};
        }
        if (status.starts_with("committed")) {
            apply(outbounds.is_array() ? outbounds.front() : outbounds,
                  textOf(request, "connection_session_id"), numberOf(m_slot, "generation"), operation);
            applied = true;
            m_slot["state"] = "committed";
            write(m_slot);
        }
    } catch (const Refusal& refusal) {
        status = applied ? "committed_but_not_persisted" : "failed";
        error = std::string(refusal.code) + ": " + refusal.text;
    } catch (const Failure& failure) {
        status = "data_plane_unavailable";
        error = failure.what();
    }
    Json answer = {
        {"ok", status == "committed" || status == "committed_but_not_persisted" || status == "superseded"},
        {"result",
         {{"status", status},
          {"operation_id", operation},
          {"generation_id", std::max<int64_t>(1, numberOf(m_slot, "generation"))}}}};
    if (!error.empty()) {
        answer["error"] = error;
    }
    return answer;
}

Json EgressSwitch::acknowledge(const std::string& text) {
    return answer([&] {
        const Json request =
            readRequest(text, {"scope_id", "operation_id", "config_fingerprint", "disposition"});
        demandConfigured();
        if (m_slot["state"] == "clean" || m_slot["operation_id"] != request["operation_id"]) {
            throw Refusal{"not_armed", "this switch is not under way"};
        }
        if (m_slot["generation"] != request.value("generation_id", Json())) {
            throw Refusal{"generation_mismatch", "the switch has another generation"};
        }
        const bool applied = request["disposition"] == "applied";
        if (applied != (m_slot["state"] == "committed")) {
            throw Refusal{"invalid_lifecycle", "the disposition does not fit the state"};
        }
        Json slot = m_slot;
        slot["state"] = "clean";
        write(slot);
        return Json{{"status", "acknowledged"},
                    {"operation_id", request["operation_id"]},
                    {"generation_id", m_slot["generation"]}};
    });
}

Json EgressSwitch::recovery() {
    return answer([&] {
        if (m_slot["state"] == "clean") {
            return Json{{"status", "clean"}, {"switch_ready", !m_scope.empty()}};
        }
        return Json{{"status", m_slot["state"]},
                    {"scope_id", m_slot["scope_id"]},
                    {"operation_id", m_slot["operation_id"]},
                    {"generation_id", m_slot["generation"]},
                    {"config_fingerprint", m_slot["config_fingerprint"]},
                    {"protocol_scope", protocolScope},
                    {"required_action", m_slot["state"] == "committed" ? "replay" : "discard"}};
    });
}

} // namespace standin
