// Answers named actions as a test says.
#pragma once

#include "foundation/failures.h"
#include "foundation/service_calls.h"

#include <functional>
#include <map>

namespace vossik {

// Stands in for the service and runs a request in a fixed order. It is noted in sent, gives up one
// turn and runs onRequest; then the entry of failures for its action is thrown, or that of answers
// is returned. An action with neither gets an empty object.
class FakeServiceCalls final : public ServiceCalls {
public:
    using ServiceCalls::request;
    Task<Json> request(QString action, Json parameters, AcceptAnswer accept) override {
        sent.emplace_back(action, parameters);
        co_await nextTurn();
        // Comes before both lookups, so what it changes already counts for this request.
        if (onRequest)
            onRequest(action);
        if (const auto failure = failures.find(action); failure != failures.end())
            std::rethrow_exception(failure->second);
        // operator[] would add an entry for an unknown action, hence the question first.
        const Json answer = answers.contains(action) ? answers[action] : Json::object();
        if (accept)
            co_await accept(answer);
        co_return answer;
    }

    void refuse(const QString& action, std::int64_t code, const QString& message = QStringLiteral("no")) {
        EncryptedHttpException error(code, message);
        // Has to be set before the error is copied into the pointer.
        error.isBusinessError = true;
        failures[action] = std::make_exception_ptr(error);
    }
    int count(const QString& action) const {
        return static_cast<int>(std::ranges::count(sent, action, &std::pair<QString, Json>::first));
    }

    std::vector<std::pair<QString, Json>> sent;
    std::map<QString, Json> answers;
    std::map<QString, std::exception_ptr> failures;
    std::function<void(const QString&)> onRequest; // may throw, or change what is answered
};

} // namespace vossik
