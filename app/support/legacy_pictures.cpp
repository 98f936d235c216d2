#include "support/legacy_pictures.h"

#include "base/async/worker.h"
#include "base/text.h"

namespace vossik {

// Such a service cannot tell a repeat from a new picture. It takes few milliseconds to write one as a text;
// on a worker, another account might be there in the end.
Task<Json> LegacyPictures::uploadImage(QByteArray picture, QString conversation, QString /*occasion*/) {
    return m_calls.request(QStringLiteral("cs.send_image"),
                           {{"session_uuid", conversation}, {"image_b64", picture.toBase64().toStdString()}});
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
