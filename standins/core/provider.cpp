#include "provider.h"
#include <memory>
#include <openssl/evp.h>

namespace standin {

Json selectContract(const std::string& text) {
    const Json contract = decode(text);
    if (!contract.is_object()) {
        return {{"decision", "blocked"}, {"reason_code", "provider_v3_contract_malformed"}};
    }
    Json result = {{"decision", "use_v3"},
                   {"reason_code", "provider_v3_contract_accepted"},
                   {"contract_version", nullptr},
                   {"contract_revision", nullptr},
                   {"core_abi_version", 2},
                   {"schema_version", nullptr},
                   {"authenticated_read_actions", Json::array()},
                   {"query_path", "/api/v3/client/query"},
                   {"fallback_path", nullptr},
                   {"v2_fallback_allowed", false}};
    for (auto& [key, value] : result.items()) {
        value = contract.value(key, value);
    }
    return result;
}

Json selectMutation(const std::string& action, const std::string& manifest) {
    const Json mutations = decode(manifest);
    for (const Json& mutation : mutations) {
        if (textOf(mutation, "action") == action) {
            Json result = mutation;
            result["decision"] = "use_v3";
            result["reason_code"] = "provider_v3_mutation_advertised";
            return result;
        }
    }
    return {{"decision", "blocked"}, {"reason_code", "provider_v3_mutation_not_advertised"}};
}

Json validateResponse(int status, const std::string& body, bool fallbackAllowed) {
    const Json answer = Json::parse(body, nullptr, false);
    if (status == 200 && numberOf(answer, "v") == 2 && answer.contains("c") &&
        answer["c"].is_number_integer()) {
        return {{"decision", "accept"}, {"reason_code", "provider_v3_response_valid"}};
    }
    if (fallbackAllowed && (status == 404 || status == 501 || status == 503)) {
        return {{"decision", "fallback_v2"}, {"reason_code", "provider_v3_unavailable"}};
    }
    return {{"decision", "reject"}, {"reason_code", "provider_v3_response_rejected"}};
}

bool verifySignature(const std::string& text) {
    const Json request = decode(text);
    const auto key = request.at("key").get<std::vector<unsigned char>>();
    const auto signature = request.at("signature").get<std::vector<unsigned char>>();
    const auto payload = request.at("payload").get<std::string>();
    const std::unique_ptr<EVP_PKEY, decltype(&EVP_PKEY_free)> trusted(
        EVP_PKEY_new_raw_public_key(EVP_PKEY_ED25519, nullptr, key.data(), key.size()), EVP_PKEY_free);
    const std::unique_ptr<EVP_MD_CTX, decltype(&EVP_MD_CTX_free)> context(EVP_MD_CTX_new(), EVP_MD_CTX_free);
    return trusted && signature.size() == 64 &&
           EVP_DigestVerifyInit(context.get(), nullptr, nullptr, nullptr, trusted.get()) == 1 &&
           EVP_DigestVerify(context.get(), signature.data(), signature.size(),
                            reinterpret_cast<const unsigned char*>(payload.data()), payload.size()) == 1;
}

} // namespace standin
