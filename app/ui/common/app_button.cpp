#include "ui/common/app_button.h"

#include <QPainter>

namespace vossik {

constexpr int iconGap = 8;

static QFont labelFont(const ButtonStyle& style) {
    return appFont({14, style.fontWeight});
}

AppButton::AppButton(ButtonKind kind, const QString& text, QWidget* parent)
    : AppButton([kind](const AppTheme& theme) { return buttonStyle(theme, kind); }, text, parent) {}

AppButton::AppButton(Look look, const QString& text, QWidget* parent)
    : TappableSurface(text, parent)
    , m_look(std::move(look)) {
    setSizePolicy(QSizePolicy::Minimum, QSizePolicy::Fixed);
}

AppButton::AppButton(Icon icon, const QString& name, QWidget* parent)
    : AppButton(ButtonKind::icon, {}, parent) {
    setSizePolicy(QSizePolicy::Fixed, QSizePolicy::Fixed);
    setIcon(icon);
    setName(name);
}

void AppButton::setIcon(Icon icon, int size) {
    m_icon = icon;
    m_iconSize = size;
    updateGeometry();
    update();
}

void AppButton::setIconColor(PaletteColor color) {
    m_iconColor = std::move(color);
    update();
}

void AppButton::setName(const QString& name) {
    setToolTip(name);
    setAccessibleName(name);
}

QSize AppButton::sizeHint() const {
    const ButtonStyle style = m_look(appThemeOf(this));
    const QFontMetrics metrics(labelFont(style), this);
    QSize content(text().isEmpty() ? 0 : metrics.horizontalAdvance(text()), metrics.height());
    if (m_icon != Icon::none) {
        content.rwidth() += m_iconSize + (text().isEmpty() ? 0 : iconGap);
        content.setHeight(std::max(content.height(), m_iconSize));
    }
    return (content + 2 * style.padding).expandedTo(style.minimumSize);
}

void AppButton::paintEvent(QPaintEvent*) {
    const AppTheme& theme = appThemeOf(this);
    const ButtonStyle style = m_look(theme);
    const QColor foreground = isEnabled() ? style.foreground : style.disabledForeground;

    QPainter painter(this);
    paintBox(painter,
             {.background = isEnabled() ? style.background : style.disabledBackground,
              .border = style.border,
              .radius = style.radius},
             foreground);

    const QFont font = labelFont(style);
    const QFontMetrics metrics(font, this);
    QRect content = rect().adjusted(4, 0, -4, 0);
    const int iconWidth = m_icon == Icon::none ? 0 : m_iconSize + (text().isEmpty() ? 0 : iconGap);
    const QString label = metrics.elidedText(text(), Qt::ElideRight, content.width() - iconWidth);
    const int width = iconWidth + metrics.horizontalAdvance(label);
    const auto place = [this](Qt::Alignment alignment, QSize size, const QRect& area) {
        return QStyle::alignedRect(layoutDirection(), alignment | Qt::AlignVCenter, size, area);
    };
    content = place(Qt::AlignHCenter, {width, content.height()}, content);
    if (m_icon != Icon::none)
        paintIcon(painter, place(Qt::AlignLeft, {m_iconSize, m_iconSize}, content), m_icon,
                  m_iconColor && isEnabled() ? m_iconColor(theme.palette) : foreground);
    painter.setFont(font);
    painter.setPen(foreground);
    painter.drawText(place(Qt::AlignRight, {width - iconWidth, content.height()}, content),
                     Qt::AlignCenter | Qt::TextSingleLine, label);
}

static ButtonStyle dialogButtonStyle(const AppTheme& theme, bool isFilled, bool isDestructive) {
    ButtonStyle style = buttonStyle(theme, isFilled ? ButtonKind::filled : ButtonKind::outlined);
    style.fontWeight = isFilled ? 700 : 500;
    if (!isFilled) {
        style.background = style.disabledBackground = theme.palette.raisedSurface;
    } else if (isDestructive) {
        style.background = theme.palette.danger;
        style.foreground = theme.scheme.onError;
    }
    return style;
}

DialogButton::DialogButton(const QString& label, bool isFilled, bool isDestructive, QWidget* parent)
    : AppButton([=](const AppTheme& theme) { return dialogButtonStyle(theme, isFilled, isDestructive); },
                label, parent) {}

} // namespace vossik
