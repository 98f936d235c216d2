// What can be pressed: by pointer, by keyboard and by assistive technology alike.
#pragma once

#include "ui/common/theme.h"
#include "ui/common/ui_text.h"

#include <QPointer>
#include <QPushButton>

namespace vossik {

// A part of a page that acts as one button. What it shows is laid out in it like in any widget; its text is
// the name that assistive technology reads.
class TappableSurface : public QPushButton {
    Q_OBJECT

public:
    explicit TappableSurface(const UiText& label = {}, QWidget* parent = nullptr);

    // An "&" in the text makes no shortcut.
    void setText(const UiText& text) { m_label.set(text); }

    // While busy it shows that it works and takes no press, but keeps the keyboard's place.
    virtual void setBusy(bool isBusy);
    bool isBusy() const { return m_isBusy; }
    void setEnabled(bool isEnabled);

    void setRadius(double radius);
    // Whether it changes its colour below the pointer.
    void setHighlighted(bool highlighted) { m_isHighlighted = highlighted; }

    QSize sizeHint() const override;
    QSize minimumSizeHint() const override;

protected:
    // Without a tooltip of its own it shows the texts in it that were cut.
    bool event(QEvent* event) override;
    void paintEvent(QPaintEvent* event) override;
    void keyPressEvent(QKeyEvent* event) override;
    bool focusNextPrevChild(bool next) override;

    // The surface, the highlight of its state, and the ring that shows the keyboard's place.
    void paintBox(QPainter& painter, const Surface& surface, const QColor& highlight) const;
    bool isHovered() const { return isEnabled() && underMouse(); }

private:
    double m_radius = 8;
    bool m_isHighlighted = true;
    bool m_isBusy = false;
    bool m_isEnabledWhenIdle = true;
    FollowingText m_label{this, [this](const QString& text) {
                              QPushButton::setText(text);
                              setShortcut({});
                          }};
};

// Keeps an element busy for as long as it lives, also when a coroutine ends early:
//
//   ScopedTask save() {
//       const Busy busy(m_save);
//       co_await m_settings.save(m_name->text());
//   }
template <class Element>
class [[nodiscard]] Busy {
public:
    explicit Busy(Element* element)
        : m_element(element) {
        element->setBusy(true);
    }
    ~Busy() {
        if (m_element)
            m_element->setBusy(false);
    }
    Q_DISABLE_COPY_MOVE(Busy)

private:
    const QPointer<Element> m_element;
};

// Whether a widget has the focus and the user moves it by keyboard.
bool showsFocus(const QWidget* widget);

// Tab reaches what came late, and all in it, right after `place` and not after the whole page.
void placeInTabOrder(QWidget* place, QWidget* late);

} // namespace vossik
