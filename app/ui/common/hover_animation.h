// Lets a widget change smoothly when the pointer comes and goes.
#pragma once

#include <QVariantAnimation>
#include <QWidget>

namespace vossik {

class HoverAnimation : public QVariantAnimation {
    Q_OBJECT

public:
    // Repaints the widget while it changes.
    HoverAnimation(QWidget* widget, int milliseconds);

    // 0 without the pointer, 1 with it.
    double share() const { return currentValue().toDouble(); }

protected:
    bool eventFilter(QObject* watched, QEvent* event) override;

private:
    int m_milliseconds;
};

} // namespace vossik
