#include "support/legacy_pictures.h"

#include "base/async/worker.h"
#include "base/text.h"

namespace vossik {

// Such a service cannot tell a repeat from a new picture.
Task<Json> LegacyPictures::uploadImage(QByteArray picture, QString conversation, QString /*occasion*/) {
    Json parameters = {{"session_uuid", conversation}};
    parameters["image_b64"] =
        co_await onWorker([picture = std::move(picture)] { return picture.toBase64().toStdString(); });
    co_return co_await m_calls.request(QStringLiteral("cs.send_image"), std::move(parameters));
}

Task<QByteArray> LegacyPictures::downloadImage(QString conversation, std::int64_t number) {
    if (number <= 0)
        co_return QByteArray();
    const Json answer = co_await m_calls.request(QStringLiteral("cs.get_image"),
                                                 {{"session_uuid", conversation}, {"seq", number}});
    const QString text = textOf(member(answer, "image_b64")).value_or(QString());
    const std::optional<QByteArray> picture =
        co_await onWorker([text] { return decodeBase64(text.toLatin1()); });
    if (!picture)
        m_print(QStringLiteral("[CsChat] image base64 decode failed (seq=%1)").arg(number));
    co_return picture.value_or(QByteArray());
}

} // namespace vossik
