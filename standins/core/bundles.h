// Keeps the policy bundles that the client hands over, unsigned as they are, and judges their kill switches.
#pragma once

#include "support.h"
#include <map>
#include <mutex>

namespace standin {

class Bundles {
public:
    int loadMany(const std::string& envelopes);
    void activate(const std::string& bundle);
    void setIdentity(const std::string& identity);
    void setSessionKey(const std::string& hex);
    void setKillSwitch(bool engaged);
    void clearRemoteKillSwitch(const std::string& switchId, uint64_t sequence);
    Json status(bool running) const;
    static Json capability();

private:
    const Json* engaged() const;

    mutable std::mutex m_mutex;
    std::map<std::string, Json> m_staged;
    std::map<std::string, Json> m_active;       // by payload kind and bundle
    std::map<std::string, Json> m_killSwitches; // engaged ones by switch, of whatever scope
    Json m_identity = Json::object();
    std::string m_lastBundle;
    std::string m_lastResult = "None";
    int64_t m_lastActivation = 0;
};

} // namespace standin
