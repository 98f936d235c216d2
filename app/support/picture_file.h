// Makes pictures small enough for the support chat.
#pragma once

#include "base/error.h"

#include <QByteArray>

namespace vossik {

class PictureTooLarge : public Error {
public:
    PictureTooLarge();
    QString typeName() const override { return QStringLiteral("PictureTooLarge"); }
};

// All of these take their time: call them on a worker.

// Fails with a SystemError, or a PictureTooLarge for what nobody could send anyway.
QByteArray readPictureFile(const QString& path);

// What is sent in place of a large picture: a JPEG whose longer side is at most 1920 pixels. Small ones, and
// what is no picture, stay as they are. Fails with a PictureTooLarge when that is still too much.
QByteArray fitPicture(const QByteArray& picture);

} // namespace vossik
