// What the service knows and answers, without its sockets: one request in, one reply out.
#pragma once

#include "asio.h"
#include "crypto.h"
#include "faults.h"
#include "nodes.h"
#include "service.h"
#include <deque>
#include <functional>
#include <map>
#include <set>

namespace standin {

struct WebRequest {
    std::string method;
    std::string path;
    std::string query;                          // what follows "?" in the target
    std::map<std::string, std::string> headers; // names in small letters
    std::string body;

    std::string header(const std::string& name) const;
};

struct WebReply {
    std::string body;
    int status = 200;
    std::string type = "application/json";
    std::string subject; // by which faults find it: the action, else the path
    std::map<std::string, std::string> headers = {};
    bool cut = false; // the connection ends in place of an answer
};

// Fails a request with a code in clear, which any middleman could write.
struct PlainError {
    int code = 0;
    std::string message;
    Json data = nullptr;
};

// Fails an action with a code inside the sealed answer.
struct Refusal {
    int code = 0;
    std::string message;
};

class Backend;

// One action of a client, opened and checked.
struct Call {
    Backend& backend;
    std::string action;
    std::string device;
    std::string token;
    std::string operation; // its identifier when it must happen once
    Json parameters;
    std::string account; // e-mail address; empty when nobody is signed in

    Json& user() const; // of the account
};

using Handler = std::function<Json(const Call&)>;
using Handlers = std::map<std::string, Handler>;

class Backend {
public:
    Backend(const ServiceOptions& options, uint16_t port);

    Async<WebReply> answer(WebRequest request);
    Json control(const Json& command);

    int64_t now() const; // in Unix seconds
    void complain(const std::string& about);
    // Keeps what a handler has changed.
    void save();
    // Tells all who wait for a change of the account's rights.
    void raiseGeneration(Json& user);
    std::string newRefreshCredential(const std::string& device);
    Json openSession(const std::string& email, const std::string& device); // what a sign-in answers
    void endSessions(const std::string& email, const std::string& device, const std::string& state);

    void startNodes(); // afresh after each change of them
    std::string entryPoolVersion() const;
    std::string rulePackPath() const;

    const std::string airport;
    const std::string origin;
    const uint16_t port;
    // Everything that outlives a restart: "accounts" by e-mail, "sessions" by token, "keys" by device and key
    // id, "credentials", "operations" by identifier, "codes" (QR sign-ins), "login_tokens",
    // "mail_codes", "nodes", "rules", "notices" and "transport".
    Json state;
    std::string rulePack; // the rules in binary
    std::vector<std::string> complaints;

private:
    Async<WebReply> reply(WebRequest request);
    Json bootstrap() const;
    Json contract() const;
    WebReply sendRulePack(const WebRequest& request) const;
    Json exchangeKey(const WebRequest& request);
    Json registerKey(const WebRequest& request, const Json& body);
    Json refreshKey(const WebRequest& request, const Json& body);
    Json newKey(const std::string& device, const Json& body);
    std::string keyOf(const std::string& device, const std::string& id) const; // empty when there is none
    Async<WebReply> query(WebRequest request);
    Json openQuery(const WebRequest& request, const std::string& key);
    Json perform(const Call& call, const Json& query);
    Call check(const WebRequest& request, const Json& query);
    Async<> waitForChange(Call call);
    void checkTarget(const WebRequest& request);
    WebReply spoil(WebReply reply);

    const std::filesystem::path m_file;
    Handlers m_handlers;
    Faults m_faults;
    int64_t m_clockSkew = 0;
    std::set<std::string> m_nonces;
    std::deque<std::pair<int64_t, std::string>> m_nonceTimes; // when they came, the oldest first
    std::map<std::string, int> m_calls;
    std::map<std::string, std::string> m_lastAnswers;
    std::map<std::string, Json> m_sent; // the last parameters of each action
    std::optional<Nodes> m_nodes;
};

// What the actions of each subject do.
void addSignIn(Handlers& handlers);
void addAccount(Handlers& handlers);
void addSubscription(Handlers& handlers);
void addMessages(Handlers& handlers);

Json newAccount(int64_t id, const std::string& email, const std::string& password, int64_t now);
Json demoRules();
Json demoNotices(int64_t now);
// Signs it with the key that development builds trust.
Json signedTransport(const std::string& payload);

} // namespace standin
