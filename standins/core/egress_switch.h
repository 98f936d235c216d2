// Moves a running connection to another node in steps that survive the end of the process. One switch can be
// under way; its state lies in a file of the data folder until the client has acknowledged the outcome.
#pragma once

#include "support.h"
#include <filesystem>
#include <functional>
#include <mutex>

namespace standin {

class EgressSwitch {
public:
    // Puts the outbound in place: outbound, connection session, generation, operation.
    using Apply = std::function<void(const Json&, const std::string&, int64_t, const std::string&)>;

    void setFolder(const std::filesystem::path& folder);

    // Each gives the whole answer, also for a request that is refused.
    Json configure(const std::string& request);
    Json identity(const std::string& outbounds);
    // Of the two forms of an outbound, the "list" or its "first" element, only this one is known from now on;
    // both, when it is empty.
    void knowOnly(const std::string& form);
    Json arm(const std::string& request);
    Json acknowledge(const std::string& request);
    Json recovery();
    // A status given by a test comes in the place of "committed".
    Json perform(const std::string& request, const std::string& scriptedStatus, const Apply& apply);

private:
    Json answer(const std::function<Json()>& step);
    std::string fingerprint(const Json& outbounds) const;
    void write(const Json& slot);
    void demandConfigured() const;

    std::mutex m_mutex;
    std::filesystem::path m_file;
    std::string m_scope; // set by configure
    std::string m_onlyForm;
    Json m_slot; // {"key", "generation", "state", "scope_id", "operation_id", "config_fingerprint"}
};

} // namespace standin
