/*
 * Acts on a window as somebody at the screen would: it finds widgets by object name or by shown
 * text and sends mouse and key events in at the level of the native window. The lookups look once
 * and give null when nothing visible fits. Clicks and waits repeat such a lookup through
 * waitUntil(), which turns a timeout into a picture and an error that tells what could be read
 * instead. Keys do not wait, so whoever presses one must first have waited for what is to receive
 * it.
 */
#include "tests/journeys/person.h"

#include "base/error.h"
#include "tests/support/async.h"
#include "ui/common/system_look.h"

#include <QAbstractButton>
#include <QApplication>
#include <QDeadlineTimer>
#include <QDir>
#include <QLabel>
#include <QMenu>
#include <QScrollArea>
#include <QWindow>

// Of the toolkit's own tests: events as the display would send them.
QT_BEGIN_NAMESPACE
Q_GUI_EXPORT void qt_handleMouseEvent(QWindow* window, const QPointF& local, const QPointF& global,
                                      Qt::MouseButtons state, Qt::MouseButton button, QEvent::Type type,
                                      Qt::KeyboardModifiers modifiers, int timestamp);
Q_GUI_EXPORT void qt_handleKeyEvent(QWindow* window, QEvent::Type type, int key,
                                    Qt::KeyboardModifiers modifiers, const QString& text, bool isRepeated,
                                    ushort count);
QT_END_NAMESPACE

namespace vossik {

// Reads the labels beneath the widget, so neither its own text nor that of buttons is in the
// result.
static QString textsIn(const QWidget& widget) {
    QStringList texts;
    for (const QLabel* label : widget.findChildren<QLabel*>())
        if (label->isVisible() && !label->text().isEmpty())
            texts += label->text();
    return texts.join(u' ');
}

Person::Person(QWidget& window)
    : m_window(window) {
    qApp->setProperty("noticesGo", true); // they may cover what he presses next
}

void Person::waitUntil(const std::function<bool()>& condition, const QString& what) const {
    try {
        runUntil(condition);
    } catch (const TimeoutError&) {
        // Taken before the error leaves, while the window still shows what was there. The name is
        // the same for each miss, so a later one replaces the picture.
        takePicture(QStringLiteral("missed"));
        throw TimeoutError(QStringLiteral("There never was %1, but: %2").arg(what, textsIn(m_window)));
    }
}

QWidget* Person::find(const char* name) const {
    for (QWidget* widget : m_window.findChildren<QWidget*>(QString::fromUtf8(name)))
        if (widget->isVisible())
            return widget;
    return nullptr;
}

// Part of a text is enough, and labels go before buttons: where both carry it, the label is
// returned.
QWidget* Person::findText(const QString& text) const {
    for (QLabel* label : m_window.findChildren<QLabel*>())
        if (label->isVisible() && label->text().contains(text))
            return label;
    for (QAbstractButton* button : m_window.findChildren<QAbstractButton*>())
        if (button->isVisible() && button->text().contains(text))
            return button;
    return nullptr;
}

// Does not wait, and a missing widget reads the same as one without labels. Call waitFor() first
// where the difference matters.
QString Person::read(const char* name) const {
    const QWidget* const widget = find(name);
    return widget ? textsIn(*widget) : QString();
}

void Person::waitFor(const char* name) const {
    waitUntil([&] { return find(name) != nullptr; }, QString::fromUtf8(name));
}

void Person::waitForText(const QString& text) const {
    waitUntil([&] { return sees(text); }, QStringLiteral("the text \"%1\"").arg(text));
}

void Person::click(const std::function<QWidget*()>& find, const QString& what) const {
    // What is covered, or still on its way, cannot be hit.
    QPoint place;
    waitUntil(
        [&] {
            // Looked up anew in each round, as the page may have replaced the widget since the
            // last one.
            QWidget* const widget = find();
            if (!widget || !widget->isEnabled())
                return false;
            // Goes up through all parents, because scroll areas may lie in one another and each
            // has to bring the widget into view. The place is measured after that.
            for (QWidget* around = widget->parentWidget(); around; around = around->parentWidget())
                if (auto* const page = qobject_cast<QScrollArea*>(around))
                    page->ensureWidgetVisible(widget);
            place = widget->mapTo(&m_window, widget->rect().center());
            const QWidget* hit = m_window.childAt(place);
            // childAt() passes over widgets that let the mouse through, so such a label is never
            // hit itself. What lies under it has to be its parent or further up.
            if (widget->testAttribute(Qt::WA_TransparentForMouseEvents))
                return hit && hit->isAncestorOf(widget); // the button that it is the label of
            return hit && (hit == widget || widget->isAncestorOf(hit));
        },
        what + QStringLiteral(" to click at"));
    clickAt(place);
}

void Person::clickAt(QPoint place, Qt::MouseButton pressed) const {
    QWindow* const window = m_window.windowHandle();
    const auto send = [&](Qt::MouseButtons buttons, Qt::MouseButton button, QEvent::Type type) {
        // Shared by all clicks. The first sends its events at 1000, 2000 and 3000, the second
        // presses at 5000.
        static int time = 0;
        time += 1000; // so that two clicks are never a double click
        qt_handleMouseEvent(window, place, m_window.mapToGlobal(place), buttons, button, type, {}, time);
    };
    send({}, Qt::NoButton, QEvent::MouseMove);
    send(pressed, pressed, QEvent::MouseButtonPress);
    send({}, pressed, QEvent::MouseButtonRelease);
}

void Person::click(const char* name) const {
    click([&] { return find(name); }, QString::fromUtf8(name));
}

void Person::clickText(const QString& text) const {
    click([&] { return findText(text); }, QStringLiteral("\"%1\"").arg(text));
}

void Person::press(Qt::Key key, const QString& text, Qt::KeyboardModifiers held) const {
    // An open menu is a window of its own and holds the keyboard, so the keys have to go there.
    const QWidget* popup = QApplication::activePopupWidget();
    QWindow* const window = (popup ? popup : &m_window)->windowHandle();
    for (const QEvent::Type type : {QEvent::KeyPress, QEvent::KeyRelease})
        qt_handleKeyEvent(window, type, key, held, text, false, 1);
}

void Person::choose(const QString& entry) const {
    waitUntil(
        [&] {
            const auto* menu = qobject_cast<const QMenu*>(QApplication::activePopupWidget());
            if (menu && menu->activeAction() && menu->activeAction()->text() == entry)
                return true;
            // One step down per round, and the next round looks where that led. An entry that is
            // not in the menu ends in the timeout.
            if (menu)
                press(Qt::Key_Down);
            return false;
        },
        entry + QStringLiteral(" in a menu"));
    press(Qt::Key_Return);
}

void Person::type(const char* name, const QString& text) const {
    // The click gives the field the keyboard. What already stands in it is not cleared.
    click(name);
    write(text);
}

void Person::write(const QString& text) const {
    // Key codes of letters are those of the capitals: "a" goes as Key_A with the text "a". No
    // Shift is sent with a capital, the text alone tells the two apart.
    for (const QChar letter : text)
        press(Qt::Key(letter.toUpper().unicode()), letter);
}

void Person::takePicture(const QString& name) const {
    // Lets what moves come to its end. Nothing but the picture depends on it.
    const QDeadlineTimer patience(50 + reducedMotionDuration(350));
    runUntil([&] { return patience.hasExpired(); });
    const QDir folder(QStringLiteral(PICTURE_FOLDER));
    // Creates the folder itself, with its parents, since save() would not.
    folder.mkpath(QStringLiteral("."));
    m_window.grab().save(folder.filePath(name + QStringLiteral(".png")));
}

} // namespace vossik
