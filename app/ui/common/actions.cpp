/*
 * Paints a tile for choosing and a large button that can show progress, and fills a block with
 * error text. For the tile and the button, sizeHint() and paintEvent() measure with the same font
 * and matching spaces, so a change to one has to be made in the other, or labels are cut short.
 * The error block gets its whole state from setError().
 */
#include "ui/common/actions.h"

#include <QPainter>
#include <QVBoxLayout>

namespace vossik {

SelectableTile::SelectableTile(const UiText& label, QWidget* parent)
    : TappableSurface(label, parent) {
    setCheckable(true);
    setAutoExclusive(true); // the arrow keys choose among those beside it
    setSizePolicy(QSizePolicy::Minimum, QSizePolicy::Fixed);
}

QSize SelectableTile::sizeHint() const {
    const QFontMetricsF metrics(appFont({16, 600}), this);
    // The painted area is 32 narrower than the tile. A label of 60.3 gives a hint of 95 and an
    // area of 63, so it is not elided.
    return QSize(int(std::ceil(metrics.horizontalAdvance(text()))) + 34, 48);
}

void SelectableTile::paintEvent(QPaintEvent*) {
    const AppPalette palette = appPaletteOf(this);
    const QColor tint = colorWithAlpha(palette.accent, 0.12);
    // The label is judged against the tint as it looks on a card: the blend is the opaque
    // counterpart of the 12 % accent painted below.
    QColor color = isChecked() ? readableOn(palette, blendColors(palette.card, palette.accent, 0.12))
                               : palette.textSecondary;
    color.setAlphaF(isEnabled() ? 1 : 0.5f);

    QPainter painter(this);
    paintBox(painter,
             {.background = isChecked() ? tint : QColor(Qt::transparent),
              .border = isChecked() ? colorWithAlpha(palette.accent, 0.2) : QColor(Qt::transparent),
              .radius = 12},
             palette.accent);
    const QFont font = appFont({16, 600});
    const QRect area = rect().adjusted(16, 0, -16, 0);
    painter.setFont(font);
    painter.setPen(color);
    painter.drawText(area, Qt::AlignCenter | Qt::TextSingleLine,
                     QFontMetrics(font, this).elidedText(text(), Qt::ElideRight, area.width()));
}

PrimaryActionButton::PrimaryActionButton(const UiText& title, QWidget* parent)
    : TappableSurface(title, parent)
    , m_ring(new ProgressRing(24, 2.5, &AppPalette::textSecondary, this)) {
    m_ring->hide();
    m_ring->setTrack(&AppPalette::border);
    setSizePolicy(QSizePolicy::Minimum, QSizePolicy::Fixed);
}

void PrimaryActionButton::setBusy(bool isBusy) {
    TappableSurface::setBusy(isBusy);
    m_ring->setVisible(isBusy);
}

QSize PrimaryActionButton::sizeHint() const {
    // Arrow, gap and 24 at either side, as in paintEvent(): a title of 100 asks for 178, which
    // leaves it 100 there.
    return {QFontMetrics(appFont({17, 700}), this).horizontalAdvance(text()) + 22 + 8 + 48, 56};
}

void PrimaryActionButton::resizeEvent(QResizeEvent*) {
    m_ring->move(rect().center() - m_ring->rect().center());
}

void PrimaryActionButton::paintEvent(QPaintEvent*) {
    const AppPalette palette = appPaletteOf(this);
    const bool isActive = isEnabled();
    const QColor color = isActive ? blackOrWhiteOn(palette.accent) : palette.textTertiary;

    QPainter painter(this);
    paintBox(painter,
             {.background = isActive ? palette.accent : palette.raisedSurface,
              .border = isActive ? QColor(Qt::transparent) : palette.border,
              .radius = 12},
             isActive ? color : QColor(Qt::transparent));
    // The ring stands in the middle, in place of title and arrow.
    if (isBusy())
        return;

    constexpr int arrow = 22, gap = 8;
    const QFont font = appFont({17, 700});
    const QFontMetrics metrics(font, this);
    const QString title = metrics.elidedText(text(), Qt::ElideRight, width() - 48 - arrow - gap);
    const int titleWidth = metrics.horizontalAdvance(title);
    // alignedRect() swaps left and right in a right-to-left layout, so the arrow stays behind the
    // title. At 300 wide, a title of 100 starts at 85 and the arrow at 193.
    const auto place = [this](Qt::Alignment alignment, int width, const QRect& area) {
        return QStyle::alignedRect(layoutDirection(), alignment, {width, area.height()}, area);
    };
    const QRect content = place(Qt::AlignHCenter, titleWidth + gap + arrow, rect());
    painter.setFont(font);
    painter.setPen(color);
    painter.drawText(place(Qt::AlignLeft, titleWidth, content), Qt::AlignCenter | Qt::TextSingleLine, title);
    paintIcon(painter, place(Qt::AlignRight, arrow, content), Icon::forward, color);
}

InlineErrorBlock::InlineErrorBlock(const UiText& copyLabel, QWidget* parent)
    : QWidget(parent)
    , m_message(centredText({14, 400, 1.45, &AppPalette::danger}, {}))
    , m_copy(new AppButton(
          [](const AppTheme& theme) {
              ButtonStyle style = appButtonStyle(theme, ButtonKind::text);
              style.foreground = readableOnCard(theme.palette);
              return style;
          },
          copyLabel)) {
    m_copy->setIcon(Icon::copy, 16);
    auto* column = new QVBoxLayout(this);
    column->setSpacing(8);
    column->addWidget(m_message);
    column->addWidget(m_copy, 0, Qt::AlignHCenter);
    // m_details is read at the press, so the signal carries those of the latest error.
    connect(m_copy, &QPushButton::clicked, this, [this] { Q_EMIT copyRequested(m_details); });
    // Begins hidden and without the bottom margin.
    setError({});
}

// The button needs a message as well as details that are more than blanks; the details are handed
// on untrimmed. The bottom margin goes with the message, since a layout leaves out hidden widgets
// but not its margins.
void InlineErrorBlock::setError(const UiText& message, const QString& details) {
    m_message->setText(message);
    m_details = details;
    m_message->setVisible(!message.isEmpty());
    m_copy->setVisible(!message.isEmpty() && !details.trimmed().isEmpty());
    layout()->setContentsMargins(0, 0, 0, message.isEmpty() ? 0 : 16);
}

} // namespace vossik
