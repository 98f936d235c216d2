// The groups of rules that the service keeps for one account, and what its actions do with them.
#pragma once

#include "../core/support.h"

namespace standin {

class RuleGroups {
public:
    struct Surroundings {
        const Json& airportRules; // as the service answers them
        const Json& sources;      // the texts of rule lists by their addresses
        std::string airport;
        std::string origin;
        int64_t now;
        int64_t maxSubscriptions = 5; // that are switched on
    };
    // The state outlives this and is an object of its own making.
    RuleGroups(Json& state, Surroundings around);

    // The data of the answer. A refusal is a Failure with its code as status.
    Json perform(const std::string& action, const Json& parameters);

    // The bytes of the pack with this digest; empty when no group has it now.
    std::string pack(const std::string& sha256) const;

private:
    Json list(const Json& parameters);
    Json preview(const Json& parameters);
    Json add(const Json& parameters);
    Json create(const Json& parameters);
    Json change(const Json& parameters);
    Json changeEntries(const Json& parameters);
    Json remove(const Json& parameters);
    Json refresh(const Json& parameters);
    Json fork(const Json& parameters);
    Json forkDefault(const Json& parameters);
    Json switchDefault(const Json& parameters);
    Json listEntries(const Json& parameters);
    Json previewEntries(const Json& parameters);

    Json& find(const std::string& id);
    Json& insert(Json group);
    Json read(const std::string& address) const;
    Json recordOf(const Json& group) const;
    Json defaultGroups() const;
    std::string packOf(const Json& group) const;
    void entriesChanged(Json& group);
    void ensureRoom() const;

    Json& m_state;
    const Surroundings m_around;
};

} // namespace standin
