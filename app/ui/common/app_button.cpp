/*
 * Paints buttons whose look is a function of the theme, asked again when they are measured or
 * painted, and arranges the buttons of a dialog side by side or stacked. currentStyle() makes the
 * foreground readable against what lies behind; places() positions icon and label, and the
 * painting, the progress ring and the tooltip go by it. DialogButtons has no layout: it works out
 * its height for a width and sets the geometry itself when it is resized or a child asks for a new
 * layout.
 */
#include "ui/common/app_button.h"

#include <QHelpEvent>
#include <QPainter>
#include <QToolTip>

namespace vossik {

constexpr int iconGap = 8;
constexpr int ringSize = 18;
constexpr int dialogGap = 12;
constexpr int aboveButtons = 16;

static QFont labelFont(const ButtonStyle& style) {
    return appFont({14, style.fontWeight});
}

AppButton::AppButton(ButtonKind kind, const UiText& text, QWidget* parent)
    : AppButton([kind](const AppTheme& theme) { return appButtonStyle(theme, kind); }, text, parent) {}

AppButton::AppButton(Look look, const UiText& text, QWidget* parent)
    : TappableSurface(text, parent)
    , m_look(std::move(look)) {
    setSizePolicy(QSizePolicy::Minimum, QSizePolicy::Fixed);
}

AppButton::AppButton(Icon icon, const UiText& name, QWidget* parent)
    : AppButton(ButtonKind::icon, {}, parent) {
    setSizePolicy(QSizePolicy::Fixed, QSizePolicy::Fixed);
    setIcon(icon);
    setName(name);
}

void AppButton::setIcon(Icon icon, int size, IconFill fill) {
    m_icon = icon;
    m_iconFill = fill;
    m_iconSize = size;
    // The icon counts in sizeHint(), so the layout has to ask again.
    updateGeometry();
    update();
}

void AppButton::setIconColor(PaletteColor color) {
    m_iconColor = std::move(color);
    update();
}

void AppButton::setChosen(bool isChosen) {
    m_isChosen = isChosen;
    setCheckable(true); // screen readers tell it
    setChecked(isChosen);
    update();
}

void AppButton::setBusy(bool isBusy) {
    TappableSurface::setBusy(isBusy);
    // Made with the first use and then kept. Its colour goes through currentStyle(), so it follows
    // the theme and setChosen().
    if (isBusy && !m_ring) {
        const auto color = [this](const AppPalette&) { return currentStyle().foreground; };
        m_ring = new ProgressRing(ringSize, 1.8, color, this);
        m_ring->setTrack([color](const AppPalette& palette) { return colorWithAlpha(color(palette), 0.25); });
    }
    if (m_ring) {
        m_ring->setVisible(isBusy);
        // Without an icon, places().icon is the whole content, so the ring stands in the middle of
        // the label.
        m_ring->move(places().icon.center() - m_ring->rect().center());
    }
}

ButtonStyle AppButton::currentStyle() const {
    const AppTheme& theme = appThemeOf(this);
    ButtonStyle style = m_look(theme);
    const QColor behind = backgroundBehind(this);
    // The order matters: the tint is made from the adjusted accent, and the last step then fits
    // the foreground to that tint as it looks on what lies behind.
    if (m_isChosen) {
        style.foreground = readableShade(theme.palette.accent, behind, outlineContrast);
        style.background = colorWithAlpha(style.foreground, 0.12);
    }
    style.foreground = readableShade(style.foreground, layered(style.background, behind));
    return style;
}

QColor AppButton::backdrop(const AppPalette&) const {
    const ButtonStyle style = currentStyle();
    // The same choice as in paintEvent(): a busy button keeps its ordinary colours even while it
    // is disabled.
    return isEnabled() || isBusy() ? style.background : style.disabledBackground;
}

QSize AppButton::sizeHint() const {
    // m_look is enough here, as currentStyle() alters nothing but colours.
    const ButtonStyle style = m_look(appThemeOf(this));
    const QFontMetrics metrics(labelFont(style), this);
    QSize content(text().isEmpty() ? 0 : metrics.horizontalAdvance(text()), metrics.height());
    if (m_icon != Icon::none) {
        content.rwidth() += m_iconSize + (text().isEmpty() ? 0 : iconGap);
        content.setHeight(std::max(content.height(), m_iconSize));
    }
    return (content + 2 * style.padding).expandedTo(style.minimumSize);
}

// The style's padding plays no part here, just 4 at each side, so a tight button uses up its
// padding before the label is elided. At 120 wide, an icon of 16 and a label of 60 make a content
// of 84: the icon begins at 18 and the label at 42. Left and right change places in a
// right-to-left layout.
AppButton::Places AppButton::places() const {
    const QFontMetrics metrics(labelFont(m_look(appThemeOf(this))), this);
    const QRect all = rect().adjusted(4, 0, -4, 0);
    const int iconWidth = m_icon == Icon::none ? 0 : m_iconSize + (text().isEmpty() ? 0 : iconGap);
    Places result;
    result.text = metrics.elidedText(text(), Qt::ElideRight, all.width() - iconWidth);
    const int width = iconWidth + metrics.horizontalAdvance(result.text);
    const auto place = [this](Qt::Alignment alignment, QSize size, const QRect& area) {
        return QStyle::alignedRect(layoutDirection(), alignment | Qt::AlignVCenter, size, area);
    };
    const QRect content = place(Qt::AlignHCenter, {width, all.height()}, all);
    result.icon = m_icon == Icon::none ? content : place(Qt::AlignLeft, {m_iconSize, m_iconSize}, content);
    result.label = place(Qt::AlignRight, {width - iconWidth, content.height()}, content);
    return result;
}

bool AppButton::event(QEvent* event) {
    // The full label is told when it was elided and the button has no tooltip of its own.
    if (event->type() == QEvent::ToolTip && toolTip().isEmpty() && places().text != text()) {
        QToolTip::showText(static_cast<QHelpEvent*>(event)->globalPos(), text(), this);
        return true;
    }
    return TappableSurface::event(event);
}

void AppButton::resizeEvent(QResizeEvent*) {
    if (m_ring)
        m_ring->move(places().icon.center() - m_ring->rect().center());
}

// Light below the pointer, unless the label could no longer be read on it.
static QColor highlightOn(const QColor& background, const QColor& foreground) {
    // Tries the label's colour at 14 % over the background. White on a middling blue makes the
    // blue lighter and the label fainter; black is then taken, which darkens it.
    const QColor pressed = layered(colorWithAlpha(foreground, 0.14), background);
    return contrastRatio(foreground, pressed) < textContrast ? blackOrWhiteOn(foreground) : foreground;
}

void AppButton::paintEvent(QPaintEvent*) {
    const AppTheme& theme = appThemeOf(this);
    const ButtonStyle style = currentStyle();
    const bool isActive = isEnabled() || isBusy();
    const QColor foreground = isActive ? style.foreground : style.disabledForeground;

    QPainter painter(this);
    paintBox(painter,
             {.background = isActive ? style.background : style.disabledBackground,
              .border = style.border,
              .radius = style.radius},
             highlightOn(layered(style.background, backgroundBehind(this)), foreground));

    const Places at = places();
    // While busy, the ring takes the icon's place and the label stays; without an icon the label
    // gives way.
    if (m_icon != Icon::none && !isBusy())
        paintIcon(painter, at.icon, m_icon,
                  m_iconColor && isEnabled() ? m_iconColor(theme.palette) : foreground, m_iconFill);
    if (m_icon == Icon::none && isBusy())
        return;
    painter.setFont(labelFont(style));
    painter.setPen(foreground);
    painter.drawText(at.label, Qt::AlignCenter | Qt::TextSingleLine, at.text);
}

static ButtonStyle dialogButtonStyle(const AppTheme& theme, bool isFilled, bool isDestructive) {
    ButtonStyle style = appButtonStyle(theme, isFilled ? ButtonKind::filled : ButtonKind::outlined);
    style.fontWeight = isFilled ? 700 : 500;
    if (!isFilled) {
        style.background = style.disabledBackground = theme.palette.raisedSurface;
    } else if (isDestructive) {
        style.foreground = theme.scheme.onError;
        // The label has to be readable on it.
        style.background = readableShade(theme.palette.danger, style.foreground);
    }
    return style;
}

DialogButton::DialogButton(const UiText& label, bool isFilled, bool isDestructive, QWidget* parent)
    : AppButton([=](const AppTheme& theme) { return dialogButtonStyle(theme, isFilled, isDestructive); },
                label, parent) {}

DialogButtons::DialogButtons(const QList<AppButton*>& buttons, QWidget* parent)
    : QWidget(parent)
    , m_buttons(buttons) {
    QSizePolicy policy(QSizePolicy::Expanding, QSizePolicy::Fixed);
    policy.setHeightForWidth(true);
    setSizePolicy(policy);
    for (AppButton* button : m_buttons)
        button->setParent(this);
}

QList<AppButton*> DialogButtons::shown() const {
    QList<AppButton*> shown = m_buttons;
    // Not !isVisible(), which would leave out the buttons while the dialog itself is not yet
    // shown.
    shown.removeIf([](const AppButton* button) { return button->isHidden(); });
    return shown;
}

bool DialogButtons::isStacked(int width) const {
    const QList<AppButton*> buttons = shown();
    // Two buttons in 300 get (300 + 12) / 2 - 12 = 144 each and stack when one wants more than
    // 160, as 16 less than the hint is put up with. The divisor is at least 1 for when no button
    // is shown.
    const int share = (width + dialogGap) / std::max(int(buttons.size()), 1) - dialogGap;
    return std::ranges::any_of(
        buttons, [share](const AppButton* button) { return button->sizeHint().width() > share + 16; });
}

// Each row brings a gap and the last gap is taken off: two stacked buttons of 44 need 16 + 2 * 56
// - 12 = 116, side by side 60. The tallest counts even when it is hidden.
int DialogButtons::heightForWidth(int width) const {
    int highest = 0;
    for (const AppButton* button : m_buttons)
        highest = std::max(highest, button->sizeHint().height());
    const int rows = isStacked(width) ? int(shown().size()) : 1;
    return aboveButtons + rows * (highest + dialogGap) - dialogGap;
}

QSize DialogButtons::sizeHint() const {
    return {240, heightForWidth(std::max(width(), 240))};
}

bool DialogButtons::event(QEvent* event) {
    // A child whose size hint changes causes the request; without a layout this widget has to act
    // on it itself.
    if (event->type() == QEvent::LayoutRequest || event->type() == QEvent::LayoutDirectionChange) {
        updateGeometry();
        place();
    }
    return QWidget::event(event);
}

void DialogButtons::resizeEvent(QResizeEvent*) {
    place();
}

void DialogButtons::place() {
    const QList<AppButton*> buttons = shown();
    const int count = int(buttons.size());
    const bool stacked = isStacked(width());
    const int across = stacked ? 1 : std::max(count, 1);
    const int down = stacked ? count : 1;
    // The added gap makes up for the one that the last cell lacks: at 300 for two, the cells start
    // at 0 and 156 and are 144 wide. Both divisors are at least 1, since without buttons
    // isStacked() is false.
    const double cellWidth = (width() + dialogGap) / double(across);
    const double cellHeight = (height() - aboveButtons + dialogGap) / double(down);
    for (int i = 0; i < count; ++i) {
        // Stacked, the one that acts stands on top.
        const int column = stacked ? 0 : i, row = stacked ? count - 1 - i : 0;
        const QRect cell(int(column * cellWidth), aboveButtons + int(row * cellHeight),
                         int(cellWidth) - dialogGap, int(cellHeight) - dialogGap);
        buttons[i]->setGeometry(QStyle::visualRect(layoutDirection(), rect(), cell));
    }
}

} // namespace vossik
