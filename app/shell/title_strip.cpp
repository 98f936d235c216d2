#include "shell/title_strip.h"

#include "ui/common/window_buttons.h"

#include <QApplication>
#include <QHBoxLayout>
#include <QMouseEvent>

namespace vossik {

static PaletteColor foreground(double opacity) {
    return [opacity](const AppPalette& palette) { return colorWithAlpha(palette.textPrimary, opacity); };
}

QWidget* makeWindowControls(WindowManager& window) {
    auto* controls = new QWidget;
    auto* row = new QHBoxLayout(controls);
    row->setContentsMargins({});
    row->setSpacing(0);
    const auto add = [&](const char* key, const UiText& label, Icon icon, const CaptionButtonColors& colors,
                         const std::function<void()>& act) {
        auto* button = new WindowCaptionButton(label.in(&*controls), icon, colors);
        button->setObjectName(QString::fromLatin1(key));
        button->setFocusPolicy(Qt::NoFocus);
        QObject::connect(button, &WindowCaptionButton::clicked, button, act);
        row->addWidget(button);
    };
    const CaptionButtonColors usual{foreground(0.1), foreground(0.7), {}};
    const CaptionButtonColors closing{[](const AppPalette&) { return QColor(0xE8, 0x11, 0x23); },
                                      foreground(0.7), [](const AppPalette&) { return QColor(Qt::white); }};
    add("window_control_minimize", {u"最小化窗口", u"Minimize window"}, Icon::minus, usual,
        [&window] { window.minimize(); });
    add("window_control_zoom", {u"最大化或还原窗口", u"Maximize or restore window"}, Icon::maximize, usual,
        [&window] { toggleMaximize(window); });
    add("window_control_close", {u"关闭窗口", u"Close window"}, Icon::close, closing,
        [&window] { window.close(); });
    return controls;
}

void toggleMaximize(WindowManager& window) {
    if (window.isMaximized())
        window.unmaximize();
    else
        window.maximize();
}

WindowDragArea::WindowDragArea(WindowManager& window, QWidget* parent)
    : QWidget(parent)
    , m_window(window) {}

TitleStrip::TitleStrip(WindowManager& window, QWidget* parent)
    : WindowDragArea(window, parent) {
    auto* row = new QHBoxLayout(this);
    row->setContentsMargins(12, 0, 12, 0);
    row->addStretch();
    row->addWidget(makeWindowControls(window));
}

void WindowDragArea::mousePressEvent(QMouseEvent* event) {
    m_pressedAt = event->position().toPoint();
}

void WindowDragArea::mouseMoveEvent(QMouseEvent* event) {
    const int way = (event->position().toPoint() - m_pressedAt).manhattanLength();
    if (event->buttons() == Qt::LeftButton && way >= QApplication::startDragDistance() &&
        !m_window.isFullScreen())
        m_window.startDragging();
}

void WindowDragArea::mouseReleaseEvent(QMouseEvent* event) {
    const auto isInCorner = [this](QPoint place) {
        const auto* button = findChild<QWidget*>(QStringLiteral("window_control_close"));
        if (!button)
            return false;
        const QRect taken(button->mapTo(this, QPoint()), button->size());
        return place.y() <= taken.bottom() &&
               (taken.center().x() > width() / 2 ? place.x() >= taken.left() : place.x() <= taken.right());
    };
    if (event->button() == Qt::LeftButton && m_window.isMaximized() && isInCorner(m_pressedAt) &&
        isInCorner(event->position().toPoint()))
        m_window.close();
}

void WindowDragArea::contextMenuEvent(QContextMenuEvent*) {
    m_window.showMenu();
}

void WindowDragArea::mouseDoubleClickEvent(QMouseEvent* event) {
    if (event->button() == Qt::LeftButton)
        toggleMaximize(m_window);
}

} // namespace vossik
