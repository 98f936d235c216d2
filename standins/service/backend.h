// What the service knows and answers, without its sockets: one request in, one reply out.
#pragma once

#include "asio.h"
#include "crypto.h"
#include "faults.h"
#include "nodes.h"
#include "service.h"
#include <deque>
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

// What belongs together in the service, such as the shop. Each file in subjects/ makes one.
struct Subject {
    Json state = Json::object(); // its part of a new service's
    std::map<std::string, Json (*)(const Call&)> actions;
    // "GET /api/…"; one that ends with "/" stands for all below it.
    std::map<std::string, WebReply (*)(Backend&, const WebRequest&)> paths;
    // By which tests and developers make something happen.
    std::map<std::string, Json (*)(Backend&, const Json& command)> events;
};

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
    std::string keyOf(const std::string& device, const std::string& id) const; // empty when there is none
    // The account that is signed in with the request's bearer token; empty when there is none.
    std::string accountOf(const WebRequest& request) const;
    Json& accountIn(const Json& command); // that it names, or the first one

    const std::string airport;
    const bool isLegacy;
    const std::string origin;
    const uint16_t port;
    // Everything that outlives a restart: "accounts" by e-mail, "sessions" by token, "operations" by
    // identifier, and what else the subjects keep.
    Json state;
    std::vector<std::string> complaints;

private:
    Async<WebReply> reply(WebRequest request);
    void checkForm(const WebRequest& request, const Json& query);
    void add(Subject subject);
    Async<WebReply> query(WebRequest request);
    Json openQuery(const WebRequest& request, const std::string& key);
    Json perform(const Call& call);
    Call check(const WebRequest& request, const Json& query);
    Async<> waitForChange(Call call);
    void checkTarget(const WebRequest& request);
    WebReply spoil(WebReply reply);

    const std::filesystem::path m_file;
    Subject m_subjects; // all in one
    Faults m_faults;
    int64_t m_clockSkew = 0;
    std::set<std::string> m_nonces;
    std::deque<std::pair<int64_t, std::string>> m_nonceTimes; // when they came, the oldest first
    std::map<std::string, int> m_calls;
    std::map<std::string, std::string> m_lastAnswers;
    std::map<std::string, Json> m_sent; // the last parameters of each action
    std::optional<Nodes> m_nodes;
};

WebReply notFound();
Json newAccount(int64_t id, const std::string& email, const std::string& password, int64_t now);
std::string entryPoolVersion(const Backend& backend);

namespace subjects {
#define SUBJECT(name) Subject name();
#include "subjects.inc"
#undef SUBJECT
} // namespace subjects

} // namespace standin
