// What the page itself tells about a state: small chips, and banners that can offer something to do.
#pragma once

#include "ui/common/app_button.h"
#include "ui/common/panel.h"
#include "ui/common/text_label.h"

class QBoxLayout;
class QHBoxLayout;

namespace vossik {

// A state in a word or two, in its colour: "Active", "Paid".
class StatusChip : public Panel {
    Q_OBJECT

public:
    explicit StatusChip(const UiText& text = {}, PaletteColor tone = &AppPalette::textSecondary,
                        Icon icon = Icon::none, QWidget* parent = nullptr);

    void setState(const UiText& text, PaletteColor tone, Icon icon = Icon::none);

    // Takes a second line only where it is long; what stands beside it gives way before.
    QSize sizeHint() const override;
    QSize minimumSizeHint() const override;

protected:
    void resizeEvent(QResizeEvent* event) override;

private:
    PaletteColor m_tone;
    IconLabel* m_icon;
    TextLabel* m_text;
};

// What the user should know here and now, with what can be done about it.
class Banner : public Panel {
    Q_OBJECT

public:
    enum class Fill { tinted, solid }; // on a page, or above all pages

    Banner(PaletteColor tone, Icon icon, const UiText& text, const UiText& title = {},
           Fill fill = Fill::tinted, QWidget* parent = nullptr);

    void setText(const UiText& text) { m_text->setText(text); }
    // A ring in place of the icon, for what ends by itself.
    void setWorking();
    AppButton* addAction(const UiText& label);
    // Offers to close it, which deletes it.
    void setClosable();

protected:
    // What can be done stands below the text where both have no room beside each other.
    void resizeEvent(QResizeEvent* event) override;

private:
    AppButton* addButton(ButtonKind kind, const UiText& label);

    PaletteColor m_tone;
    Fill m_fill;
    QBoxLayout* m_outer;
    QHBoxLayout* m_row;
    QHBoxLayout* m_actions;
    QWidget* m_icon;
    TextLabel* m_text;
};

// Shows a banner above all pages of the window of `context`, dialogs included, until it is deleted. Several
// stand one below the other, below the title bar. They move down dialogs and the pages: the widget with this
// name, which begins below the title bar.
void showAbovePages(const QWidget* context, QWidget* banner);
constexpr QLatin1StringView pagesBelowBanners{"pages_below_banners"};
// 0 without any. A change of it is one of the window's dynamic properties.
int bannersBottom(const QWidget& window);

// Keeps a child of a window above the window's other children, also above those that come later. Only banners
// stay above it: they may offer the way out.
void keepOnTop(QWidget* child);

// How much of something is used or done.
class UsageBar : public QWidget {
    Q_OBJECT

public:
    explicit UsageBar(PaletteColor tone = &AppPalette::accent, QWidget* parent = nullptr);

    void setShare(double share); // 0 to 1
    // Something is under way, and nobody knows for how long.
    void setEndless();
    void setTone(PaletteColor tone);

    QSize sizeHint() const override { return {160, 6}; }
    QSize minimumSizeHint() const override { return {24, 6}; }

protected:
    void paintEvent(QPaintEvent* event) override;
    void showEvent(QShowEvent* event) override;
    void hideEvent(QHideEvent* event) override;

private:
    PaletteColor m_tone;
    double m_share = 0;
    bool m_isEndless = false;
    QVariantAnimation m_way; // of the part that moves, 0 to 1
};

} // namespace vossik
