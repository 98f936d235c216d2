/*
 * Reads pictures from the disk and makes large ones small enough to send. readPictureFile() bounds
 * how much is held in memory, and fitPicture() recodes what is over 1 MiB and refuses what then
 * still exceeds 4 MiB. Nothing is kept between calls.
 */
#include "support/picture_file.h"

#include <QBuffer>
#include <QFile>
#include <QImageReader>
#include <QPainter>

namespace vossik {

namespace {

constexpr qint64 largestFile = 64 * 1024 * 1024;
constexpr qsizetype fittedFrom = 1024 * 1024;
constexpr qsizetype largestSent = 4 * 1024 * 1024;
constexpr int longestSide = 1920;
constexpr int quality = 82;

QByteArray reencoded(const QByteArray& picture) {
    QBuffer source;
    source.setData(picture);
    QImageReader reader(&source);
    reader.setAutoTransform(true); // a JPEG of ours does not tell how the camera was held
    const QSize size = reader.size();
    // 4000x3000 becomes 1920x1440. A strip of 10000x1 would get a height of 0, which expandedTo()
    // lifts to 1.
    if (size.width() > longestSide || size.height() > longestSide)
        reader.setScaledSize(
            size.scaled(longestSide, longestSide, Qt::KeepAspectRatio).expandedTo(QSize(1, 1)));
    QImage image = reader.read();
    if (image.isNull())
        return picture;
    // JPEG knows no transparency, so see-through parts are laid on white first.
    if (image.hasAlphaChannel()) {
        QImage opaque(image.size(), QImage::Format_RGB32);
        opaque.fill(Qt::white);
        QPainter(&opaque).drawImage(0, 0, image);
        image = std::move(opaque);
    }
    QBuffer result;
    result.open(QBuffer::WriteOnly);
    return image.save(&result, "JPEG", quality) ? result.data() : picture;
}

} // namespace

PictureTooLarge::PictureTooLarge()
    : Error(QStringLiteral("图片太大,压缩后仍超过 4MB")) {}

QByteArray readPictureFile(const QString& path) {
    QFile file(path);
    if (!file.open(QFile::ReadOnly))
        throw SystemError(QStringLiteral("%1: %2").arg(path, file.errorString()));
    if (file.size() > largestFile)
        throw PictureTooLarge();
    // One byte more than allowed is asked for, so that a longer source shows itself in the check
    // below.
    QByteArray picture = file.read(largestFile + 1); // what is no ordinary file tells no size
    if (picture.size() > largestFile)
        throw PictureTooLarge();
    return picture;
}

QByteArray fitPicture(const QByteArray& picture) {
    QByteArray fitted = picture.size() > fittedFrom ? reencoded(picture) : picture;
    if (fitted.size() > largestSent)
        throw PictureTooLarge();
    return fitted;
}

} // namespace vossik
