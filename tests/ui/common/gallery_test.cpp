// What holds for every element, tried on all sheets of the gallery.
#include "tests/support/async.h"
#include "tools/gallery/sheets.h"
#include "ui/common/app_style.h"
#include "ui/common/branding.h"
#include "ui/common/panel.h"
#include "ui/common/text_label.h"

#include <QAbstractScrollArea>
#include <QAccessible>
#include <QApplication>
#include <gmock/gmock.h>

using namespace vossik;

// Builds each sheet in a window of its own, so no focus or widget carries over from one to the
// next.
TEST(Gallery, EverythingThatTheKeyboardReachesHasAName) {
    for (const Sheet& sheet : gallerySheets()) {
        QWidget window;
        showInLocale(window, {QStringLiteral("en"), {}});
        window.resize(900, 900);
        QWidget* page = sheet.build(&window);
        page->resize(window.size());
        window.show();
        // Visibility is checked below, so showing and layout must be finished first.
        settle();
        for (QWidget* widget : window.findChildren<QWidget*>()) {
            // Tests the Tab bit, which Qt::StrongFocus contains as well; widgets that take the
            // focus by click alone are skipped.
            if (!widget->isVisible() || !(widget->focusPolicy() & Qt::TabFocus))
                continue;
            QAccessibleInterface* interface = QAccessible::queryAccessibleInterface(widget);
            ASSERT_TRUE(interface);
            // Trimming makes a name of mere spaces fail too. The output gives sheet, class and
            // height, since many widgets have no object name.
            EXPECT_FALSE(interface->text(QAccessible::Name).trimmed().isEmpty())
                << sheet.name.toStdString() << ": " << widget->metaObject()->className() << " at "
                << widget->mapTo(&window, QPoint()).y();
        }
    }
}
