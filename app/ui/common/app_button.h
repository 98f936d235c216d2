// A button with a text, an icon or both, in one of the theme's kinds or with a look of its own.
#pragma once

#include "ui/common/icons.h"
#include "ui/common/panel.h"
#include "ui/common/progress_ring.h"
#include "ui/common/tappable_surface.h"

namespace vossik {

class AppButton : public TappableSurface, public Backdrop {
    Q_OBJECT

public:
    using Look = std::function<ButtonStyle(const AppTheme&)>;

    explicit AppButton(ButtonKind kind, const UiText& text = {}, QWidget* parent = nullptr);
    explicit AppButton(Look look, const UiText& text = {}, QWidget* parent = nullptr);
    // An icon alone; the name is its tooltip and what assistive technology reads.
    AppButton(Icon icon, const UiText& name, QWidget* parent = nullptr);

    void setIcon(Icon icon, int size = 20, IconFill fill = IconFill::lines);
    // In place of the text's colour.
    void setIconColor(PaletteColor color);
    void setName(const UiText& name) { m_name.set(name); }
    // Of what it stands for, such as the page that is open: tinted in the accent.
    void setChosen(bool isChosen);
    // A ring turns in place of the icon, or of the text where there is no icon.
    void setBusy(bool isBusy) override;

    QSize sizeHint() const override;
    QSize minimumSizeHint() const override { return sizeHint(); }
    QColor backdrop(const AppPalette& palette) const override;

protected:
    bool event(QEvent* event) override;
    void paintEvent(QPaintEvent* event) override;
    void resizeEvent(QResizeEvent* event) override;
    void nextCheckState() override {} // the page says what is chosen

private:
    struct Places {
        QRect icon;
        QRect label;
        QString text; // cut where it does not fit
    };
    Places places() const;
    ButtonStyle currentStyle() const;

    Look m_look;
    Icon m_icon = Icon::none;
    int m_iconSize = 20;
    IconFill m_iconFill = IconFill::lines;
    PaletteColor m_iconColor;
    bool m_isChosen = false;
    ProgressRing* m_ring = nullptr;
    FollowingText m_name{this, [this](const QString& name) {
                             setToolTip(name);
                             setAccessibleName(name);
                         }};
};

// The buttons of dialogs: the one that acts is filled, the other outlined.
class DialogButton : public AppButton {
    Q_OBJECT

public:
    explicit DialogButton(const UiText& label, bool isFilled = false, bool isDestructive = false,
                          QWidget* parent = nullptr);
    QSize minimumSizeHint() const override { return {48, 48}; }
};

// The last line of a dialog: its buttons, the one that acts last: side by side in equal widths, or one above
// the other where their labels need more room.
class DialogButtons : public QWidget {
    Q_OBJECT

public:
    explicit DialogButtons(const QList<AppButton*>& buttons, QWidget* parent = nullptr);

    bool hasHeightForWidth() const override { return true; }
    int heightForWidth(int width) const override;
    QSize sizeHint() const override;
    QSize minimumSizeHint() const override { return {0, heightForWidth(width())}; }

protected:
    bool event(QEvent* event) override;
    void resizeEvent(QResizeEvent* event) override;

private:
    QList<AppButton*> shown() const;
    bool isStacked(int width) const;
    void place();

    const QList<AppButton*> m_buttons;
};

} // namespace vossik
