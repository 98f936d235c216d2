// A button with a text, an icon or both, in one of the theme's kinds or with a look of its own.
#pragma once

#include "ui/common/icons.h"
#include "ui/common/tappable_surface.h"

namespace vossik {

class AppButton : public TappableSurface {
    Q_OBJECT

public:
    using Look = std::function<ButtonStyle(const AppTheme&)>;

    explicit AppButton(ButtonKind kind, const QString& text = {}, QWidget* parent = nullptr);
    explicit AppButton(Look look, const QString& text = {}, QWidget* parent = nullptr);
    // An icon alone; the name is its tooltip and what assistive technology reads.
    AppButton(Icon icon, const QString& name, QWidget* parent = nullptr);

    void setIcon(Icon icon, int size = 20);
    // In place of the text's colour.
    void setIconColor(PaletteColor color);
    void setName(const QString& name);

    QSize sizeHint() const override;
    QSize minimumSizeHint() const override { return sizeHint(); }

protected:
    void paintEvent(QPaintEvent* event) override;

private:
    Look m_look;
    Icon m_icon = Icon::none;
    int m_iconSize = 20;
    PaletteColor m_iconColor;
};

// The buttons of dialogs: the one that acts is filled, the other outlined.
class DialogButton : public AppButton {
    Q_OBJECT

public:
    explicit DialogButton(const QString& label, bool isFilled = false, bool isDestructive = false,
                          QWidget* parent = nullptr);
    // Two of them share the width of a dialog, however long their labels are.
    QSize minimumSizeHint() const override { return {48, 48}; }
};

} // namespace vossik
