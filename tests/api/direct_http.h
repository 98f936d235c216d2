// The client's way to a server from the name to the answer, in virtual time.
#pragma once

#include "api/direct_http_client.h"
#include "api/server_connector.h"
#include "tests/support/async.h"
#include "tests/support/fake_clock.h"
#include "tests/support/http_server.h"
#include "tests/support/seeded_random.h"

namespace vossik {

// Members are built from top to bottom, and the later ones are given the earlier: connector takes
// trust and pinning, client takes pool. The lambdas hold this, so the order has to stay and the
// object must not be copied or moved.
struct DirectHttp {
    FakeClock clock;
    SeededRandom random{1};
    QStringList log;
    const LogLine logLine = [this](const QString& line) { log += line; };

    TestCertificate root = makeTestCertificate(nullptr);
    SecureSocketContextProvider trust{logLine, root.certificate.toPem()};
    CertificatePinning pinning{{}, {}, {}, logLine};
    QStringList addresses; // of every host; none: the host itself
    // The lookup is complete before its task is returned, so it adds no waiting. It reads
    // addresses when it is called, so a test can change them for later lookups.
    ServerConnector connector{[this](const QString&) -> Task<QStringList> {
                                  const Completer<QStringList> found;
                                  found.complete(addresses);
                                  return found.task();
                              },
                              trust,
                              pinning,
                              clock,
                              random,
                              logLine};
    ConnectionPool pool{
        [this](QUrl url, RequestDeadline deadline) { return connector.connect(url, deadline); }, clock,
        logLine};
    DirectHttpClient client{pool, clock, logLine};

    // The answer as "200 body", or the failure as "Type: text".
    std::string result(Task<HttpResponse> sending) {
        // Only Error becomes text; another exception leaves through await and fails the test.
        try {
            const HttpResponse response = await(std::move(sending));
            return std::to_string(response.status) + " " + response.body.toStdString();
        } catch (const Error& error) {
            return error.typeName().toStdString() + ": " + error.text().toStdString();
        }
    }
    std::string get(const QUrl& url, const HttpHeaders& headers = {}) {
        return result(client.send(HttpRequest::get(url, headers)));
    }
    // The body is fixed as {"a":1}, so a test varies only the address and the headers.
    std::string post(const QUrl& url, const HttpHeaders& headers = {}) {
        return result(client.send(HttpRequest::postJson(url, {{"a", 1}}, headers)));
    }
};

} // namespace vossik
