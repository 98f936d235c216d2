// Moves the pictures of the support chat as texts in ordinary actions, for a service that knows no other way.
#pragma once

#include "base/log_line.h"
#include "foundation/service_calls.h"
#include "support/picture_exchange.h"

namespace vossik {

class LegacyPictures final : public PictureExchange {
public:
    LegacyPictures(ServiceCalls& calls, LogLine print)
        : m_calls(calls)
        , m_print(std::move(print)) {}

    Task<Json> uploadImage(QByteArray picture, QString conversation, QString occasion) override;
    Task<QByteArray> downloadImage(QString conversation, std::int64_t number) override;

private:
    ServiceCalls& m_calls;
    const LogLine m_print;
};

} // namespace vossik
