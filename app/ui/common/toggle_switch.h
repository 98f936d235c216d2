// Turns one setting on and off.
#pragma once

#include <QAbstractButton>
#include <QVariantAnimation>

namespace vossik {

class ToggleSwitch : public QAbstractButton {
    Q_OBJECT

public:
    explicit ToggleSwitch(QWidget* parent = nullptr);

    QSize sizeHint() const override { return {52, 30}; }

protected:
    void paintEvent(QPaintEvent* event) override;

private:
    QVariantAnimation m_slide; // 0 off, 1 on
};

} // namespace vossik
