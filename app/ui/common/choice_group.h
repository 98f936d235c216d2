// One of several, in every form that the screens offer it: for settings, and to move between pages.
//
//   auto* periods = new ChoiceGroup(ChoiceLook::chips, &AppLocalizations::billingPeriod);
//   periods->setChoices({{.title = &AppLocalizations::monthly, .description = QStringLiteral("¥10")}, …});
//   connect(periods, &ChoiceGroup::chosen, this, &CheckoutPage::showAmount);
#pragma once

#include "ui/common/icons.h"
#include "ui/common/panel.h"
#include "ui/common/tappable_surface.h"

class QButtonGroup;

namespace vossik {

class FlowLayout;
class TextLabel;

enum class ChoiceLook {
    segments,  // a few short ones in equal widths
    chips,     // as many as there are, in several rows
    cards,     // with icon and description; one below the other where the page is narrow
    tabs,      // the chosen one is underlined
    bottomBar, // icons above their names
    sideBar,   // one below the other
};

struct Choice {
    UiText title;
    UiText description; // of chips and cards
    Icon icon = Icon::none;
    QString key; // the object name
    bool isEnabled = true;
};

class ChoiceButton;

class ChoiceGroup : public QWidget, public Backdrop {
    Q_OBJECT

public:
    // The name says what is chosen; screen readers tell it before each choice.
    explicit ChoiceGroup(ChoiceLook look, const UiText& name = {}, QWidget* parent = nullptr);

    // The first is chosen unless it is told otherwise.
    void setChoices(const QList<Choice>& choices);
    int count() const { return int(m_buttons.size()); }

    // -1 for none. Setting it tells nobody.
    int current() const;
    void setCurrent(int index);
    void setChoiceEnabled(int index, bool isEnabled);

    QColor backdrop(const AppPalette& palette) const override;

Q_SIGNALS:
    // The user has chosen another one.
    void chosen(int index);
    // The user has pressed the one that was chosen already.
    void pressedAgain(int index);

protected:
    void paintEvent(QPaintEvent* event) override;

private:
    int columnsFor(int width) const;
    // Tab reaches the one that is chosen, and the arrow keys the others.
    void placeTabStop();

    ChoiceLook m_look;
    UiText m_name;
    FlowLayout* m_layout;
    QButtonGroup* m_group;
    QList<ChoiceButton*> m_buttons;
    int m_current = -1;
};

// One of the choices; made by the group.
class ChoiceButton : public TappableSurface, public Backdrop {
    Q_OBJECT

public:
    ChoiceButton(ChoiceLook look, const Choice& choice, const UiText& groupName);

    QSize sizeHint() const override;
    QColor backdrop(const AppPalette& palette) const override;

protected:
    void paintEvent(QPaintEvent* event) override;

private:
    void showState();

    ChoiceLook m_look;
    TextLabel* m_title;
    TextLabel* m_description = nullptr;
    IconLabel* m_icon = nullptr;
    IconLabel* m_check = nullptr;
    QVariantAnimation m_on; // 0 not chosen, 1 chosen
};

} // namespace vossik
