/*
 * Drives a list of a thousand numbered rows with key and mouse events and judges it mostly by
 * which row has the focus afterwards. A callback fills the rows from names, so a test that changes
 * names calls setCount again to have them filled anew. The list reorders nothing itself: it
 * signals moved, and the receiver changes names.
 */
#include "ui/common/row_list.h"

#include "tests/support/async.h"
#include "ui/common/choice_group.h"

#include <QApplication>
#include <QScrollBar>
#include <gmock/gmock.h>

using namespace vossik;

namespace {

class RowListTest : public testing::Test {
protected:
    RowListTest() {
        // Each name equals its index, so the text of a row tells where it stood before anything
        // was moved.
        for (int i = 0; i < 1000; ++i)
            names += QString::number(i);
        list->resize(300, 320); // five rows
        list->setCount(names.size());
        window.show();
        window.activateWindow();
        // Until the window is active, QApplication::focusWidget() is null and press() would have
        // no receiver.
        runUntil([this] { return window.isActiveWindow(); });
    }

    void press(int key, Qt::KeyboardModifiers modifiers = Qt::NoModifier) {
        QKeyEvent event(QEvent::KeyPress, key, modifiers);
        QCoreApplication::sendEvent(QApplication::focusWidget(), &event);
    }

    static QString focused() {
        // Buttons inside a row are found as well as rows; a focused widget of another kind gives
        // an empty string.
        const auto* row = qobject_cast<QPushButton*>(QApplication::focusWidget());
        return row ? row->text() : QString();
    }

    // The list's callback reads names whenever it fills a row, so names is declared before window
    // and outlives the list in it.
    QStringList names;
    QWidget window;
    RowList* list =
        RowList::of<TextRow>([this](TextRow& row, int index) { row.setTexts(names[index]); }, &window);
    QLineEdit* after = new QLineEdit(&window);
};

} // namespace

TEST_F(RowListTest, MovesByKeyboardWithAFewRowsAndLeavesWithTab) {
    list->goTo(0);
    // Each step starts where the one before ended: Up on row 0 stays there, and Page Down goes
    // from 1 by the five visible rows to 6.
    const struct {
        int key;
        const char* row;
    } steps[] = {{Qt::Key_Up, "0"},    {Qt::Key_Down, "1"}, {Qt::Key_PageDown, "6"},
                 {Qt::Key_End, "999"}, {Qt::Key_Up, "998"}, {Qt::Key_Home, "0"}};
    for (const auto& step : steps) {
        press(step.key);
        EXPECT_EQ(focused().toStdString(), step.row);
    }
    EXPECT_LT(list->findChildren<ListRow*>().size(), 20);

    // What is focused scrolls away: the keyboard stays in the list, and comes back to its place.
    list->verticalScrollBar()->setValue(20'000);
    EXPECT_TRUE(list->hasFocus());
    // Down counts from the remembered row 0, not from the part now in view.
    press(Qt::Key_Down);
    EXPECT_EQ(focused(), QStringLiteral("1"));
    press(Qt::Key_Tab);
    EXPECT_TRUE(after->hasFocus()) << "Tab went through the rows";
}

TEST_F(RowListTest, LeadsTabThroughOneRowAlone) {
    struct ChoiceRow : ListRow {
        ChoiceRow()
            : choice(new ChoiceGroup(ChoiceLook::segments, QStringLiteral("Action"), this)) {
            choice->setChoices({{.title = QStringLiteral("a")}, {.title = QStringLiteral("b")}});
        }
        ChoiceGroup* choice;
    };
    QWidget page(&window);
    // Row 1 gets choice 1 % 2 = 1, which is "b", so the first Tab must land there.
    auto* rows =
        RowList::of<ChoiceRow>([](ChoiceRow& row, int index) { row.choice->setCurrent(index % 2); }, &page);
    QLineEdit next(&page);
    rows->resize(300, 320);
    page.show();
    rows->setCount(5);
    rows->setCount(5); // each row is filled anew
    rows->goTo(1);
    press(Qt::Key_Tab);
    EXPECT_EQ(focused(), QStringLiteral("Action: b"));
    press(Qt::Key_Tab);
    EXPECT_TRUE(next.hasFocus()) << "Tab went on to another row";
}

TEST_F(RowListTest, AsksForMoreOnceAtTheEnd) {
    int asked = 0;
    QObject::connect(list, &RowList::endReached, [&asked] { ++asked; });
    list->goTo(500);
    settle();
    EXPECT_EQ(asked, 0);
    list->goTo(999);
    // Both calls come before the event loop runs again, and together they may ask once.
    list->goTo(998);
    settle();
    EXPECT_EQ(asked, 1);
}

TEST_F(RowListTest, TellsWhatIsPressedAndMoved) {
    QList<int> activated;
    QObject::connect(list, &RowList::activated, [&](int index) { activated += index; });
    // The receiver does the move, and setCount makes the rows show the new order.
    QObject::connect(list, &RowList::moved, [&](int from, int to) {
        names.move(from, to);
        list->setCount(names.size());
    });
    list->goTo(3);
    press(Qt::Key_Return);
    EXPECT_EQ(activated, QList<int>({3}));
    press(Qt::Key_Down, Qt::AltModifier);
    EXPECT_EQ(names[3], QStringLiteral("3")) << "nobody made it reorderable";
    list->setReorderable(true);
    list->goTo(3);
    press(Qt::Key_Down, Qt::AltModifier);
    // Row 3 moved to 4, so "4" closed the gap, and the focus went along with "3".
    EXPECT_EQ(names.mid(3, 2), QStringList({QStringLiteral("4"), QStringLiteral("3")}));
    EXPECT_EQ(focused(), QStringLiteral("3"));

    const auto mouse = [](QEvent::Type type, QWidget* row, QPoint at) {
        const QPoint screen = row->mapToGlobal(at);
        QMouseEvent event(type, at, screen, Qt::LeftButton, Qt::LeftButton, {});
        QCoreApplication::sendEvent(row, &event);
    };
    list->goTo(0);
    QWidget* first = QApplication::focusWidget();
    mouse(QEvent::MouseButtonPress, first, {10, 10});
    // Two rows of 64 pixels down from the point of the press takes row 0 to index 2.
    mouse(QEvent::MouseMove, first, {10, 2 * 64 + 10});
    mouse(QEvent::MouseButtonRelease, first, {10, 10});
    EXPECT_EQ(names.mid(0, 3), QStringList({QStringLiteral("1"), QStringLiteral("2"), QStringLiteral("0")}));
    EXPECT_EQ(activated.size(), 1) << "what was dragged was also pressed";

    list->goTo(3);
    QWidget* held = QApplication::focusWidget();
    mouse(QEvent::MouseButtonPress, held, {10, 10});
    mouse(QEvent::MouseMove, held, {10, -64});
    names = names.mid(0, 2);
    list->setCount(2); // a search ends while the user holds a row
    // The held row had index 3, which two names no longer have; a moved signal now would send
    // names.move out of range.
    mouse(QEvent::MouseButtonRelease, held, {10, 10});
    EXPECT_EQ(names, QStringList({QStringLiteral("1"), QStringLiteral("2")}));
    press(Qt::Key_Up);
    EXPECT_EQ(focused(), QStringLiteral("1"));
}
