// Draws the toolkit's own elements in the client's theme, and holds that theme for all others.
#pragma once

#include "ui/common/theme.h"

#include <QProxyStyle>
#include <QVariantAnimation>

namespace vossik {

// The application's style; set once, before the first window is made.
class AppStyle : public QProxyStyle {
    Q_OBJECT

public:
    // The theme must not be null: theme() and the drawing functions dereference it without a test.
    explicit AppStyle(std::shared_ptr<const AppTheme> theme);

    // During a change each step replaces the object, so the reference must not be kept; ask again
    // at each painting.
    const AppTheme& theme() const { return *m_shown; }
    // Everything on the screen changes to the theme within 200 ms.
    void setTheme(std::shared_ptr<const AppTheme> theme);

    void polish(QApplication* application) override;
    void polish(QWidget* widget) override;
    void drawPrimitive(PrimitiveElement element, const QStyleOption* option, QPainter* painter,
                       const QWidget* widget) const override;
    void drawControl(ControlElement element, const QStyleOption* option, QPainter* painter,
                     const QWidget* widget) const override;
    void drawComplexControl(ComplexControl control, const QStyleOptionComplex* option, QPainter* painter,
                            const QWidget* widget) const override;
    QRect subElementRect(SubElement element, const QStyleOption* option,
                         const QWidget* widget) const override;
    QRect subControlRect(ComplexControl control, const QStyleOptionComplex* option, SubControl part,
                         const QWidget* widget) const override;
    QSize sizeFromContents(ContentsType type, const QStyleOption* option, const QSize& size,
                           const QWidget* widget) const override;
    int pixelMetric(PixelMetric metric, const QStyleOption* option, const QWidget* widget) const override;
    int styleHint(StyleHint hint, const QStyleOption* option, const QWidget* widget,
                  QStyleHintReturn* returned) const override;

protected:
    // Installed on the application by polish(), hence called for other objects' events, not this
    // one's.
    bool eventFilter(QObject* watched, QEvent* event) override;

private:
    void drawMenuItem(const class QStyleOptionMenuItem& item, QPainter& painter) const;
    // Makes a theme, final or blended, the current one and repaints. It does not touch m_to or the
    // animation.
    void show(std::shared_ptr<const AppTheme> theme);

    // What is on the screen now: a blend while a change runs, otherwise the same object as m_to.
    std::shared_ptr<const AppTheme> m_shown;
    // Null until the first change; read only by the animation's steps, which setTheme() starts
    // after setting it.
    std::shared_ptr<const AppTheme> m_from;
    // The theme asked for last, which setTheme() compares with.
    std::shared_ptr<const AppTheme> m_to;
    // Runs from 0 to 1; its value is the share of m_to in the blend.
    QVariantAnimation m_change;
};

} // namespace vossik
