/*
 * Draws one chat message as a bubble with either a text or a picture, and sizes it on request.
 * After setImage() or showPictureFailure() the owner has to call fit(), which fixes the content's
 * size and gives back the height for the row. A picture without an image paints a placeholder and
 * asks once for the image; dropImage() makes way for the next request.
 */
#include "ui/account/support_message_row.h"

#include "ui/common/app_button.h"
#include "ui/common/text_label.h"

#include <QPainter>
#include <QPainterPath>
#include <QVBoxLayout>

namespace vossik {

constexpr int widestBubble = 520;
constexpr int padding = 14;

SupportPicture::SupportPicture(QWidget* parent)
    : TappableSurface({u"图片", u"Picture"}, parent) {
    setRadius(10);
    setFixedSize(m_natural);
}

void SupportPicture::setImage(const QImage& image) {
    m_image = image;
    // In layout units: 1016x508 pixels at a ratio of 2 are 508x254.
    m_natural = (QSizeF(image.size()) / image.devicePixelRatio()).toSize();
    update();
}

// 508x254 in a width of 300 becomes 300x150. Tiny pictures get a surface of at least 24x24, and
// paintEvent() centres them in it without enlarging them.
void SupportPicture::fit(int widest) {
    const QSize size = m_natural.width() > widest
                           ? m_natural.scaled(widest, m_natural.height(), Qt::KeepAspectRatio)
                           : m_natural;
    setFixedSize(size.expandedTo({24, 24}));
}

// m_natural stays, so the rows below do not move. Clearing m_isAwaited lets the next paint ask
// again.
void SupportPicture::dropImage() {
    m_image = {};
    m_isAwaited = false;
}

void SupportPicture::paintEvent(QPaintEvent* event) {
    QPainter painter(this);
    if (m_image.isNull()) {
        const AppPalette& palette = appThemeOf(this).palette;
        paintSurface(painter, rect(),
                     {.background = colorWithAlpha(palette.textPrimary, 0.08), .radius = 10});
        paintIcon(painter, QRectF(rect().center() - QPoint(12, 12), QSizeF(24, 24)), Icon::image,
                  palette.textTertiary);
        // Set with the first request, so that repaints during the loading do not ask again.
        if (!std::exchange(m_isAwaited, true))
            Q_EMIT imageNeeded();
    } else {
        painter.setRenderHints(QPainter::Antialiasing | QPainter::SmoothPixmapTransform);
        QPainterPath shape;
        shape.addRoundedRect(rect(), 10, 10);
        painter.setClipPath(shape);
        QRect place({}, m_natural.boundedTo(size()));
        place.moveCenter(rect().center());
        painter.drawImage(place, m_image);
    }
    // A widget takes one painter at a time, and the base class may begin its own.
    painter.end();
    TappableSurface::paintEvent(event);
}

SupportMessageRow::SupportMessageRow(const SupportChatMessage& message, QWidget* parent)
    : QWidget(parent)
    , m_message(message)
    , m_bubble(new Panel([this](const AppPalette& palette) { return surface(palette); })) {
    auto* content = new QVBoxLayout(m_bubble);
    if (message.isPicture()) {
        m_picture = new SupportPicture;
        content->setContentsMargins(6, 6, 6, 6);
        content->addWidget(m_picture);
    } else {
        m_text = new TextLabel({15, 400, 1.45}, message.text);
        m_text->setSelectable();
        m_text->setFocusPolicy(Qt::ClickFocus); // Tab would stop at each of them
        // White goes with the accent fill in surface(), which a failed message does not get.
        if (message.isOwn() && !message.hasFailed())
            m_text->setColor([](const AppPalette&) { return QColor(Qt::white); });
        content->setContentsMargins(padding, 10, padding, 10);
        content->addWidget(m_text);
    }
    auto* row = new QHBoxLayout(this);
    row->setContentsMargins({});
    row->setSpacing(4);
    // A stretch in front pushes own messages to the far side; the others get it behind them.
    if (message.isOwn())
        row->addStretch(1);
    if (message.hasFailed()) {
        auto* again = new AppButton(Icon::refresh, {u"重试发送", u"Retry send"});
        again->setObjectName(QStringLiteral("cs_chat_retry_button"));
        again->setIconColor(&AppPalette::danger);
        connect(again, &QPushButton::clicked, this, &SupportMessageRow::sendAgainRequested);
        row->addWidget(again, 0, Qt::AlignVCenter);
    }
    row->addWidget(m_bubble, 0, Qt::AlignTop);
    if (!message.isOwn())
        row->addStretch(1);
}

Surface SupportMessageRow::surface(const AppPalette& palette) const {
    if (m_message.hasFailed())
        return {.background = layered(colorWithAlpha(palette.danger, 0.1), palette.card),
                .border = colorWithAlpha(palette.danger, 0.6),
                .radius = 16};
    if (m_message.isOwn())
        return {.background = palette.accent, .radius = 16};
    return {.background = palette.surface, .border = palette.border, .radius = 16};
}

void SupportMessageRow::showPictureFailure() {
    // With m_picture null, fit() measures the text instead, and a late loadPicture() for this row
    // returns at once.
    delete std::exchange(m_picture, nullptr);
    m_text = new TextLabel({14, 400, 1.45}, {u"[图片加载失败]", u"[Image failed to load]"});
    m_text->setColor(&AppPalette::danger);
    m_bubble->layout()->addWidget(m_text);
}

int SupportMessageRow::fit(int listWidth) {
    const QMargins margins = m_bubble->layout()->contentsMargins();
    // In a window 600 wide, with a list no narrower than the bubble, the bubble gets at most 450.
    // A text has 422 of it within the paddings, or 370 when failed, as the retry button stands in
    // the same row. Shorter texts keep their natural width, longer ones wrap.
    const int most = std::min(widestBubble, window()->width() * 3 / 4);
    const int widest =
        std::min(most, listWidth) - margins.left() - margins.right() - (m_message.hasFailed() ? 52 : 0);
    if (m_picture)
        m_picture->fit(widest);
    if (m_text) {
        const int natural = m_text->fontMetrics().size(0, m_text->text()).width() + 2;
        const int width = std::min(natural, widest);
        m_text->setFixedSize(width, m_text->heightForWidth(width));
    }
    const QWidget* content = m_text ? static_cast<QWidget*>(m_text) : m_picture;
    return std::max(content->height() + margins.top() + margins.bottom(), m_message.hasFailed() ? 48 : 0);
}

} // namespace vossik
