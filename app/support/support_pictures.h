// Moves the pictures of the support chat, which travel beside the sealed messages on a path of their own.
#pragma once

#include "api/client_mutation_sender.h"
#include "foundation/http_client.h"
#include "support/picture_exchange.h"

namespace vossik {

class SupportPictures final : public PictureExchange {
public:
    static constexpr qsizetype largest = 5'242'880; // bytes

    struct Services {
        HttpClient& http;
        ClientMutationSender& mutations;
        const AirportConfig& airport;
        const SessionGeneration& session;
        std::function<Task<QString>()> deviceId;
        std::function<Task<RequestAuthority>()> authority; // of the signed-in account
        Clock& clock;
    };
    explicit SupportPictures(Services services)
        : m_services(std::move(services)) {}

    Task<Json> uploadImage(QByteArray picture, QString conversation, QString occasion) override;
    Task<QByteArray> downloadImage(QString conversation, std::int64_t number) override;

private:
    // Who may move pictures, and where they go.
    struct CsImageScope {
        RequestScope request;
        QString origin;
        QString deviceId;
        RequestAuthority authority;
    };

    Task<CsImageScope> buildScope();
    void ensureCurrent(const CsImageScope& scope) const;
    Task<HttpResponse> exchange(HttpRequest request, CsImageScope scope, QString conversation, QString proof);
    Json openAnswer(const QByteArray& body, const QByteArray& key) const;

    const Services m_services;
};

} // namespace vossik
