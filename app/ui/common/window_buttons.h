// The buttons that minimise, maximise and close the window.
#pragma once

#include "ui/common/hover_animation.h"
#include "ui/common/icons.h"
#include "ui/common/tappable_surface.h"

namespace vossik {

// A small coloured circle that shows its icon below the pointer. The key becomes its object name.
class WindowDotButton : public TappableSurface {
    Q_OBJECT

public:
    WindowDotButton(const QString& key, const QString& label, const QColor& color, Icon icon,
                    QWidget* parent = nullptr);

protected:
    void paintEvent(QPaintEvent* event) override;

private:
    QColor m_color;
    Icon m_icon;
    HoverAnimation m_hover;
};

struct CaptionButtonColors {
    PaletteColor hover; // background below the pointer
    PaletteColor icon;
    PaletteColor hoverIcon; // as `icon` when absent
};

class WindowCaptionButton : public TappableSurface {
    Q_OBJECT

public:
    WindowCaptionButton(const QString& label, Icon icon, CaptionButtonColors colors,
                        QWidget* parent = nullptr);

protected:
    void paintEvent(QPaintEvent* event) override;

private:
    Icon m_icon;
    CaptionButtonColors m_colors;
    HoverAnimation m_hover;
};

} // namespace vossik
