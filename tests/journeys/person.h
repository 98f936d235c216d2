// Somebody at the client: sees what the window shows, and has a mouse and a keyboard. Each of these waits
// until it can be done, and fails when it never can.
#pragma once

#include <QString>
#include <QWidget>

namespace vossik {

class Person {
public:
    explicit Person(QWidget& window);

    // By object names.
    void waitFor(const char* name) const;
    void click(const char* name) const;
    void type(const char* name, const QString& text) const;
    // What can be read in it.
    QString read(const char* name) const;
    // Where the keyboard is, which may be a menu.
    void press(Qt::Key key, const QString& text = {}, Qt::KeyboardModifiers held = {}) const;
    void write(const QString& text) const;
    // In the menu that is open, wherever the keyboard begins.
    void choose(const QString& entry) const;

    // By their text. What lies in a dialog's shade counts too.
    bool sees(const QString& text) const { return !text.isEmpty() && findText(text); }
    void waitForText(const QString& text) const;
    void clickText(const QString& text) const;

    // Whatever is there.
    void clickAt(QPoint place, Qt::MouseButton button = Qt::LeftButton) const;

    // Leaves a picture of the window in the build folder.
    void takePicture(const QString& name) const;

private:
    QWidget* find(const char* name) const;
    QWidget* findText(const QString& text) const;
    void click(const std::function<QWidget*()>& find, const QString& what) const;
    void waitUntil(const std::function<bool()>& condition, const QString& what) const;

    QWidget& m_window;
};

} // namespace vossik
