// The road of the support chat's pictures to the service and back.
#pragma once

#include "base/async/task.h"
#include "base/json.h"

namespace vossik {

class PictureExchange {
public:
    virtual ~PictureExchange() = default;

    // Gives the data of the answer. With the same `occasion` a repeat is the same operation for the service.
    virtual Task<Json> uploadImage(QByteArray picture, QString conversation, QString occasion) = 0;
    // Empty when the message has no picture.
    virtual Task<QByteArray> downloadImage(QString conversation, std::int64_t number) = 0;
};

} // namespace vossik
