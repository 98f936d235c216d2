// The boxes that pages lay their content out in.
#pragma once

#include "ui/common/hover_animation.h"
#include "ui/common/theme.h"

#include <QScrollArea>

class QVBoxLayout;

namespace vossik {

// What text stands on, if it has a colour of its own: every widget that fills its background derives from it,
// so that texts on it can be read.
class Backdrop {
public:
    virtual QColor backdrop(const AppPalette& palette) const = 0;

protected:
    ~Backdrop() = default;
};

// The colour behind a widget: that of the backdrops it stands on, or else of the page.
QColor backgroundBehind(const QWidget* widget);
// The colour, or a shade of it, in which an icon, an outline or a mark of the widget can be seen.
QColor visibleOn(const QWidget* widget, const QColor& color);

// A box with the look of a card, or another one.
class Panel : public QWidget, public Backdrop {
    Q_OBJECT

public:
    using Look = std::function<Surface(const AppPalette&)>;

    explicit Panel(QWidget* parent = nullptr);
    explicit Panel(Look look, QWidget* parent = nullptr);

    void setLook(Look look);
    QColor backdrop(const AppPalette& palette) const override { return m_look(palette).background; }

protected:
    void paintEvent(QPaintEvent* event) override;

private:
    Look m_look;
};

struct BadgeLook {
    int size = 64;
    double radius = 32;
    double fill = 0.1;   // share of the tone in the background
    double border = 0.0; // and in the border
};

// A small box tinted in one colour, around an icon.
class Badge : public Panel {
    Q_OBJECT

public:
    Badge(QWidget* content, PaletteColor tone, BadgeLook look = {}, QWidget* parent = nullptr);
};

// Draws the shadows of a widget below it, on the widget's parent, because they reach beyond the widget.
class ShadowLayer : public QWidget {
    Q_OBJECT

public:
    ShadowLayer(QWidget* owner, double radius);

    void setShadows(const QList<Shadow>& shadows);
    void setOpacity(double opacity);

protected:
    void paintEvent(QPaintEvent* event) override;
    bool eventFilter(QObject* watched, QEvent* event) override;

private:
    void follow();

    QWidget* m_owner;
    double m_radius;
    QList<Shadow> m_shadows;
    double m_opacity = 1;
};

// A card that lifts off the page in the light theme, and glows below the pointer.
class HoverLiftCard : public Panel {
    Q_OBJECT

public:
    explicit HoverLiftCard(double radius = 18, QWidget* parent = nullptr);

    // For cards on which nothing can be pressed.
    void setGlowing(bool isGlowing) { m_isGlowing = isGlowing; }

protected:
    void paintEvent(QPaintEvent* event) override;

private:
    ShadowLayer* m_shadow;
    HoverAnimation m_hover;
    bool m_isGlowing = true;
};

// A page's content, one thing below the other, which scrolls when it is taller than the page.
class ScrollColumn : public QScrollArea {
    Q_OBJECT

public:
    explicit ScrollColumn(QWidget* parent = nullptr);

    QVBoxLayout& content() const { return *m_content; }

private:
    QVBoxLayout* m_content;
};

} // namespace vossik
