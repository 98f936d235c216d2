#include "ui/common/system_look.h"

#include <QPalette>
#include <QStyle>
#include <QStyleFactory>
#include <memory>

namespace vossik {

// The desktops have no common setting for it.
bool systemReducesMotion() {
    return false;
}

bool systemIsLight() {
    // The toolkit's own style follows the desktop.
    const std::unique_ptr<QStyle> style(QStyleFactory::create(QStringLiteral("fusion")));
    return style->standardPalette().window().color().lightness() > 127;
}

} // namespace vossik
