// Turns while something is under way and its end cannot be told.
#pragma once

#include "ui/common/palette.h"

#include <QVariantAnimation>
#include <QWidget>

namespace vossik {

class ProgressRing : public QWidget {
    Q_OBJECT

public:
    ProgressRing(int size, double stroke, PaletteColor color = &AppPalette::accent,
                 QWidget* parent = nullptr);

protected:
    void paintEvent(QPaintEvent* event) override;
    void showEvent(QShowEvent* event) override;
    void hideEvent(QHideEvent* event) override;

private:
    double m_stroke;
    PaletteColor m_color;
    QVariantAnimation m_turn; // degrees
};

} // namespace vossik
