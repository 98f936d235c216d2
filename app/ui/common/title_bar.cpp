/*
 * Keeps a window's title bar in dynamic properties of the window itself, so that whoever holds the
 * window can ask for the bar's height or make another one, without knowing the window's class.
 */
#include "ui/common/title_bar.h"

#include <QVariant>
#include <QWidget>

namespace vossik {

constexpr char makerProperty[] = "vossik_title_bar";
constexpr char heightProperty[] = "vossik_title_bar_height";

void setTitleBar(QWidget& window, std::function<QWidget*()> make) {
    window.setProperty(makerProperty, QVariant::fromValue(std::move(make)));
}

void setTitleBarHeight(QWidget& window, int height) {
    window.setProperty(heightProperty, height);
}

int titleBarBottom(const QWidget& window) {
    const int height = window.property(heightProperty).toInt();
    return height == 0 ? 0 : window.contentsRect().top() + height;
}

QWidget* makeTitleBar(const QWidget& window) {
    // A window without the property yields an empty function, and so null.
    const auto make = window.property(makerProperty).value<std::function<QWidget*()>>();
    return make ? make() : nullptr;
}

} // namespace vossik
