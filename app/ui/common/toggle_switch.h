// Turns one setting on and off.
#pragma once

#include <QCheckBox>
#include <QVariantAnimation>

namespace vossik {

class ToggleSwitch : public QCheckBox {
    Q_OBJECT

public:
    explicit ToggleSwitch(QWidget* parent = nullptr);

    // The height holds the painted thumb of 24 with 3 above and below.
    QSize sizeHint() const override { return {52, 30}; }
    QSize minimumSizeHint() const override { return sizeHint(); }

protected:
    // A check box otherwise takes clicks only where the style places its indicator and label,
    // which is not what is painted here.
    bool hitButton(const QPoint& point) const override { return rect().contains(point); }
    void paintEvent(QPaintEvent* event) override;

private:
    QVariantAnimation m_slide; // 0 off, 1 on
};

} // namespace vossik
