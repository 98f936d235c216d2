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

    // The circle below the arc.
    void setTrack(PaletteColor track) { m_track = std::move(track); }

protected:
    void paintEvent(QPaintEvent* event) override;
    void showEvent(QShowEvent* event) override;
    void hideEvent(QHideEvent* event) override;

private:
    double m_stroke;
    PaletteColor m_color;
    PaletteColor m_track = &AppPalette::raisedSurface;
    QVariantAnimation m_turn; // degrees
};

} // namespace vossik
