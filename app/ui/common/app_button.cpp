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
    : QPushButton(text, parent)
    , m_look(std::move(look)) {
    setAttribute(Qt::WA_Hover);
    setCursor(Qt::PointingHandCursor);
    setIconSize({20, 20});
}

QSize AppButton::sizeHint() const {
    const ButtonStyle style = m_look(appThemeOf(this));
    const QFontMetrics metrics(labelFont(style), this);
    QSize content(text().isEmpty() ? 0 : metrics.horizontalAdvance(text()), metrics.height());
    if (!icon().isNull()) {
        content.rwidth() += iconSize().width() + (text().isEmpty() ? 0 : iconGap);
        content.setHeight(std::max(content.height(), iconSize().height()));
    }
    return (content + 2 * style.padding).expandedTo(style.minimumSize);
}

void AppButton::paintEvent(QPaintEvent*) {
    const AppTheme& theme = appThemeOf(this);
    const ButtonStyle style = m_look(theme);
    const QColor foreground = isEnabled() ? style.foreground : style.disabledForeground;

    QPainter painter(this);
    paintSurface(painter, rect(),
                 {.background = isEnabled() ? style.background : style.disabledBackground,
                  .border = style.border,
                  .radius = style.radius});
    if (isEnabled() && (isDown() || underMouse()))
        paintSurface(
            painter, rect(),
            {.background = colorWithAlpha(foreground, isDown() ? 0.14 : 0.08), .radius = style.radius});
    if (hasFocus() && window()->testAttribute(Qt::WA_KeyboardFocusChange))
        paintSurface(painter, rect(),
                     {.border = theme.palette.textPrimary, .borderWidth = 2, .radius = style.radius});

    const QFont font = labelFont(style);
    const QFontMetrics metrics(font, this);
    QRect content = rect().adjusted(4, 0, -4, 0);
    const int iconWidth = icon().isNull() ? 0 : iconSize().width() + (text().isEmpty() ? 0 : iconGap);
    const QString label = metrics.elidedText(text(), Qt::ElideRight, content.width() - iconWidth);
    const int width = iconWidth + metrics.horizontalAdvance(label);
    content = QStyle::alignedRect(layoutDirection(), Qt::AlignCenter, {width, content.height()}, content);
    if (!icon().isNull()) {
        const QRect place =
            QStyle::alignedRect(layoutDirection(), Qt::AlignLeft | Qt::AlignVCenter, iconSize(), content);
        icon().paint(&painter, place, Qt::AlignCenter, isEnabled() ? QIcon::Normal : QIcon::Disabled);
    }
    painter.setFont(font);
    painter.setPen(foreground);
    painter.drawText(QStyle::alignedRect(layoutDirection(), Qt::AlignRight | Qt::AlignVCenter,
                                         {width - iconWidth, content.height()}, content),
                     Qt::AlignCenter | Qt::TextSingleLine, label);
}

} // namespace vossik
