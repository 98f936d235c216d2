// The service behind sealed messages, which answers each action as its test tells.
#pragma once

#include "foundation/failures.h"
#include "identity/sealed_query.h"
#include "tests/support/async.h"

namespace vossik {

struct FakeSealedQuery final : SealedQuery {
    Task<Json> query(QString, Json request, KeyServer::Headers, IdentityKey) override {
        requests.push_back(request);
        co_await nextTurn();
        if (const int code = std::exchange(refusal, 0))
            throw EncryptedHttpException(code, QStringLiteral("no"));
        co_return Json({{"v", 2}, {"c", 0}, {"m", ""}, {"d", answers[*textOf(member(request, "a"))]}});
    }

    std::map<QString, Json> answers;
    std::vector<Json> requests;
    int refusal = 0; // of the next request
};

} // namespace vossik
