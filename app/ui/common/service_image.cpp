/*
 * Shows a linked picture in a square, with an icon or a letter while there is none, and paints QR
 * codes. A new link first clears the old picture; load() then fetches the bytes, has them decoded
 * on a worker and passes the result to setPicture(), which repaints and announces the change.
 * m_link ties these steps together, as it tells a finished load whether its picture is still
 * wanted. The QR widget stores one pixel per module and scales them up when it paints.
 */
#include "ui/common/service_image.h"

#include "base/async/worker.h"
#include "base/text.h"
#include "ui/common/painted_part.h"
#include "ui/common/theme.h"

#include <QBuffer>
#include <QImageReader>
#include <QPainter>
#include <QPainterPath>
#include <QUrl>
#include <qrcodegen/qrcodegen.hpp>

namespace vossik {

// 4 MiB, or 4,194,304 bytes, compared after the fetch and before decoding.
constexpr qsizetype mostBytes = 4 << 20;
constexpr qint64 mostPixels = 32'000'000;

ServiceImage::ServiceImage(FetchImage fetch, Look look, QWidget* parent)
    : QWidget(parent)
    , m_fetch(std::move(fetch))
    , m_look(std::move(look)) {
    setFixedSize(m_look.size, m_look.size);
}

// Call it while no picture is shown: the parts start out in the letter's state, and pictureChanged
// alone swaps them later.
void ServiceImage::nameParts(const QByteArray& prefix) {
    auto* picture = new PaintedPart(this, prefix + "_logo");
    auto* letter = new PaintedPart(this, prefix + "_fallback");
    new PaintedPart(letter, prefix + "_fallback_surface");
    picture->hide();
    connect(this, &ServiceImage::pictureChanged, picture, &QWidget::setVisible);
    connect(this, &ServiceImage::pictureChanged, letter, &QWidget::setHidden);
}

void ServiceImage::show(const QString& imageLink, const QString& name) {
    m_name = name;
    setAccessibleName(name);
    update();
    // The same link keeps its picture or its running load, so a new name costs no fetch. A link
    // that failed is not tried again until another has been shown.
    if (imageLink == m_link)
        return;
    m_link = imageLink;
    setPicture({});
    const QUrl link(imageLink);
    if (link.isValid() && !link.host().isEmpty() && (link.scheme() == u"https" || link.scheme() == u"http"))
        load(link);
}

static QImage decode(QByteArray bytes, int pixels) {
    QBuffer buffer(&bytes);
    QImageReader reader(&buffer);
    const QSize size = reader.size();
    // The size is known before the pixels are decoded, so a huge picture is refused early. 8000 by
    // 4000 is exactly the limit and passes; the 64-bit product cannot overflow.
    if (qint64(size.width()) * size.height() > mostPixels)
        return {};
    // Keeps the proportions: 4000 by 2000 with pixels at 96 is read as 96 by 48.
    reader.setScaledSize(size.scaled(pixels, pixels, Qt::KeepAspectRatio));
    return reader.read();
}

ScopedTask ServiceImage::load(QUrl link) {
    const QString asked = m_link;
    // In screen pixels, so that the picture is sharp on dense screens: a size of 48 at a ratio of
    // 1.5 gives 72.
    const int pixels = std::clamp(int(std::ceil(m_look.size * devicePixelRatioF())), 2, 512);
    QImage image;
    try {
        const QByteArray bytes = co_await m_fetch(link);
        // The worker gets copies and does not touch the widget. Bytes over the limit leave the
        // image null, which keeps the letter.
        if (bytes.size() <= mostBytes)
            image = co_await onWorker([bytes, pixels] { return decode(bytes, pixels); });
    } catch (const std::exception&) {
        co_return; // the letter stays
    }
    // show() may have run during the waits; a late result must not replace the picture of a newer
    // link.
    if (asked != m_link)
        co_return;
    setPicture(image);
}

void ServiceImage::setPicture(QImage image) {
    m_image = std::move(image);
    update();
    Q_EMIT pictureChanged(!m_image.isNull());
}

void ServiceImage::paintEvent(QPaintEvent*) {
    QPainter painter(this);
    painter.setRenderHints(QPainter::Antialiasing | QPainter::SmoothPixmapTransform);
    painter.setOpacity(isEnabled() ? 1 : 0.5);
    QPainterPath shape;
    shape.addRoundedRect(rect(), m_look.radius, m_look.radius);
    if (!m_image.isNull()) {
        // Fits the whole picture in and centres it: 96 by 48 in a square of 48 becomes 48 by 24,
        // starting 12 down.
        const QSizeF size = QSizeF(m_image.size()).scaled(this->size(), Qt::KeepAspectRatio);
        painter.setClipPath(shape);
        painter.drawImage(QRectF({(width() - size.width()) / 2, (height() - size.height()) / 2}, size),
                          m_image);
        return;
    }
    if (m_look.icon != Icon::none) {
        paintIcon(painter, rect(), m_look.icon, appPaletteOf(this).textSecondary);
        return;
    }
    const QColor fill = m_look.fill(appPaletteOf(this));
    painter.fillPath(shape, fill);
    painter.setFont(appFont({int(std::lround(m_look.letterSize)), 800}));
    painter.setPen(blackOrWhiteOn(fill));
    painter.drawText(rect(), Qt::AlignCenter,
                     m_name.isEmpty() ? QStringLiteral("V") : cutCodePoints(m_name, 1).toUpper());
}

QrCode::QrCode(int size, QWidget* parent)
    : QWidget(parent) {
    setFixedSize(size, size);
}

void QrCode::setText(const QString& text) {
    // Cleared first, so a text that cannot be encoded leaves nothing to paint rather than the
    // previous code.
    m_modules = {};
    try {
        using qrcodegen::QrCode;
        const QrCode code = QrCode::encodeText(text.toUtf8().constData(), QrCode::Ecc::MEDIUM);
        QImage modules(code.getSize(), code.getSize(), QImage::Format_Grayscale8);
        for (int y = 0; y < modules.height(); ++y)
            for (int x = 0; x < modules.width(); ++x)
                modules.scanLine(y)[x] = code.getModule(x, y) ? 0 : 255;
        m_modules = modules;
    } catch (const qrcodegen::data_too_long&) {
        // Nothing could read it.
    }
    update();
}

void QrCode::paintEvent(QPaintEvent*) {
    if (m_modules.isNull())
        return;
    constexpr int quietZone = 4; // modules that stay white around the code
    QPainter painter(this);
    paintSurface(painter, rect(), {.background = Qt::white, .radius = 12});
    // Whole pixels of the screen, or some modules would be wider than others.
    const double ratio = devicePixelRatioF();
    // For 29 modules in a width of 200 at ratio 1, 200 / 37 is rounded down to 5. The code is then
    // 145 wide, and its edge of 27.5 is rounded to 28.
    const double module = std::floor(width() * ratio / (m_modules.width() + 2 * quietZone)) / ratio;
    const double side = module * m_modules.width();
    const double edge = std::round((width() - side) / 2 * ratio) / ratio;
    painter.drawImage(QRectF(edge, edge, side, side), m_modules);
}

} // namespace vossik
