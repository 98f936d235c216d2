/*
 * Offers one choice out of several as checkable buttons whose shape and colours follow from one
 * look. ChoiceGroup makes the buttons, lets its layout ask columnsFor how many stand side by side,
 * and keeps the chosen index in m_current beside an exclusive QButtonGroup. A press arrives
 * through idClicked and is passed on as a signal, while setCurrent changes the checks without one.
 * Each button runs an animation between 0 and 1, from which backdrop and paintEvent mix its tint,
 * border and marks.
 */
#include "ui/common/choice_group.h"

#include "ui/common/flow_layout.h"
#include "ui/common/system_look.h"
#include "ui/common/text_label.h"

#include <QButtonGroup>
#include <QHBoxLayout>
#include <QPainter>

namespace vossik {

constexpr int cardsAcrossFrom = 620;

static bool isUpright(ChoiceLook look) {
    return look == ChoiceLook::bottomBar;
}

// Except for cards and the default case, the chosen title is heavier and so may be wider than
// before; sizeHint makes up for this in tabs.
static TextStyle titleStyle(ChoiceLook look, bool isChosen) {
    switch (look) {
    case ChoiceLook::bottomBar:
        return {12, isChosen ? 600 : 400, 1.25, &AppPalette::textSecondary};
    case ChoiceLook::tabs:
        return {14, isChosen ? 600 : 500, 1.3,
                isChosen ? &AppPalette::textPrimary : &AppPalette::textSecondary};
    case ChoiceLook::cards:
        return {14, 600, 1.4};
    case ChoiceLook::sideBar:
        return {14, isChosen ? 600 : 500, 1.4, &AppPalette::textSecondary};
    default:
        return {14, 600, 1.3, &AppPalette::textSecondary};
    }
}

ChoiceButton::ChoiceButton(ChoiceLook look, const Choice& choice, const UiText& groupName)
    : m_look(look)
    , m_title(new TextLabel(titleStyle(look, false), choice.title)) {
    // "Language: English. What it means"
    setText([=](const AppLocalizations& strings) {
        const QString name = groupName.in(strings), about = choice.description.in(strings);
        // An empty name or description takes its separator with it, so a title alone is read as
        // just that title.
        return (name.isEmpty() ? name : name + QStringLiteral(": ")) + choice.title.in(strings) +
               (about.isEmpty() ? about : QStringLiteral(". ") + about);
    });
    setObjectName(choice.key);
    setCheckable(true);
    setAutoExclusive(true); // screen readers call it one of several
    setSizePolicy(QSizePolicy::Preferred, QSizePolicy::Preferred);
    setRadius(look == ChoiceLook::cards ? 14 : 10);

    auto* row = new QBoxLayout(isUpright(look) ? QBoxLayout::TopToBottom : QBoxLayout::LeftToRight, this);
    const int side = isUpright(look) ? 2 : look == ChoiceLook::tabs ? 8 : 16;
    // Only the looks with a side margin of 16 get 10 above and below; the bottom bar (2) and tabs
    // (8) get 6.
    const int above = side < 16 ? 6 : 10;
    row->setContentsMargins(side, above, side, above);
    row->setSpacing(isUpright(look) ? 4 : 12);
    if (choice.icon != Icon::none) {
        m_icon = new IconLabel(choice.icon, look == ChoiceLook::cards || isUpright(look) ? 22 : 18);
        if (look == ChoiceLook::bottomBar)
            m_icon->setObjectName(choice.key + QStringLiteral("_indicator"));
        row->addWidget(m_icon, 0, isUpright(look) ? Qt::AlignHCenter : Qt::Alignment());
    }
    auto* texts = new QVBoxLayout;
    texts->setSpacing(2);
    texts->addWidget(m_title);
    if (!choice.description.isEmpty()) {
        m_description = new TextLabel({13, 400, 1.4, &AppPalette::textSecondary}, choice.description);
        m_description->setMaximumLines(look == ChoiceLook::cards ? 0 : 1);
        texts->addWidget(m_description);
    }
    const bool isCentred = look != ChoiceLook::cards && look != ChoiceLook::sideBar;
    if (isCentred) {
        m_title->setAlignment(Qt::AlignCenter);
        if (m_description)
            m_description->setAlignment(Qt::AlignCenter);
    }
    row->addLayout(texts, 1);
    if (look == ChoiceLook::cards) {
        m_check = new IconLabel(Icon::check, 18, &AppPalette::accent);
        auto* top = new QHBoxLayout;
        // The title leaves the column before it joins the row with the check mark, since a widget
        // belongs in one layout at a time. Index 0 keeps that row above the description.
        texts->insertLayout(0, top);
        texts->removeWidget(m_title);
        top->addWidget(m_title, 1);
        top->addWidget(m_check);
        texts->addStretch(); // titles of cards side by side stand on one line
    }
    // Presses on the labels go through to the button. This has to follow the layout work above,
    // because findChildren sees only what is already a child of the button.
    for (QWidget* child : findChildren<QWidget*>())
        child->setAttribute(Qt::WA_TransparentForMouseEvents);

    m_on.setStartValue(0.0);
    m_on.setEndValue(1.0);
    m_on.setEasingCurve(QEasingCurve::OutCubic);
    connect(&m_on, &QVariantAnimation::valueChanged, this, qOverload<>(&QWidget::update));
    connect(this, &QAbstractButton::toggled, this, &ChoiceButton::showState);
    showState();
}

// Brings the looks in line with isChecked. The constructor calls it once for the unchecked state,
// and after that each toggle does.
void ChoiceButton::showState() {
    const bool isOn = isChecked();
    // Without a duration the animation jumps to its end, so what is set before the button is in
    // sight does not fade in later. If it is still running, start does nothing and the new
    // direction turns it back from where it is.
    m_on.setDuration(isVisible() ? reducedMotionDuration(150) : 0);
    m_on.setDirection(isOn ? QVariantAnimation::Forward : QVariantAnimation::Backward);
    m_on.start();
    m_title->setTextStyle(titleStyle(m_look, isOn));
    const bool isTinted = m_look != ChoiceLook::cards && m_look != ChoiceLook::tabs;
    if (isTinted && isOn)
        m_title->setColor(&AppPalette::accent);
    if (m_icon)
        m_icon->setColor([isOn, this](const AppPalette& palette) {
            // The icon lies on the button's tint, which in turn lies on what is behind the button,
            // so the accent is shaded until it has the contrast of text against both together.
            return isOn ? readableShade(palette.accent, layered(backdrop(palette), backgroundBehind(this)))
                        : palette.textSecondary;
        });
    if (m_check)
        m_check->setVisible(isOn);
}

QSize ChoiceButton::sizeHint() const {
    const QSize hint = TappableSurface::sizeHint();
    // The hint is raised to a least size: 64 by 44 for chips, 48 by 56 for the bottom bar, and 48
    // by 44 for the others.
    if (m_look != ChoiceLook::tabs)
        return hint.expandedTo({m_look == ChoiceLook::chips ? 64 : 48, isUpright(m_look) ? 56 : 44});
    // As wide as when it is chosen, so that nothing moves.
    const int chosen =
        QFontMetrics(appFont(titleStyle(m_look, true)), this).horizontalAdvance(m_title->text());
    // 30 is the icon of 18 and the spacing of 12. The 24 added below covers the two side margins
    // of 8 and leaves 8 over, so a title of 40 with an icon asks for 94.
    const int icon = m_icon ? 30 : 0;
    return {chosen + icon + 24, std::max(hint.height(), 48)};
}

QColor ChoiceButton::backdrop(const AppPalette& palette) const {
    // The tint follows the animation: at a share of 0.5 a chip has an opacity of 0.06, which
    // colorWithAlpha turns into alpha 15. Tabs and the bottom bar have no tint here, as paintEvent
    // marks them with a line or a patch.
    const double share = m_on.currentValue().toDouble();
    const QColor accent = visibleOn(this, palette.accent);
    switch (m_look) {
    case ChoiceLook::tabs:
    case ChoiceLook::bottomBar:
        return Qt::transparent;
    case ChoiceLook::cards:
        return colorWithAlpha(accent, 0.08 * share);
    default:
        return colorWithAlpha(accent, 0.12 * share);
    }
}

void ChoiceButton::paintEvent(QPaintEvent*) {
    AppPalette palette = appPaletteOf(this);
    palette.accent = visibleOn(this, palette.accent);
    const double share = m_on.currentValue().toDouble();
    QPainter painter(this);
    painter.setOpacity(isEnabled() ? 1 : 0.5);
    Surface surface{.background = backdrop(palette), .radius = 10};
    if (m_look == ChoiceLook::chips || m_look == ChoiceLook::cards) {
        surface.border = blendColors(palette.border, palette.accent, share);
        surface.borderWidth = isChecked() ? 1.25 : 1;
        surface.radius = m_look == ChoiceLook::cards ? 14 : 10;
    }
    paintBox(painter, surface, palette.accent);
    if (m_look == ChoiceLook::tabs && share > 0) {
        // The line grows outwards from the middle of the title: at a share of 0.5, a title 60 wide
        // has a line of 30.
        const double width = (m_title->width()) * share;
        paintSurface(painter, {m_title->geometry().center().x() + 0.5 - width / 2, height() - 3.0, width, 2},
                     {.background = palette.accent, .radius = 1});
    }
    if (m_look == ChoiceLook::bottomBar && m_icon && share > 0)
        paintSurface(painter, QRectF(m_icon->geometry()).adjusted(-16, -4, 16, 4),
                     {.background = colorWithAlpha(palette.accent, 0.1 * share), .radius = 12});
}

ChoiceGroup::ChoiceGroup(ChoiceLook look, const UiText& name, QWidget* parent)
    : QWidget(parent)
    , m_look(look)
    , m_name(name)
    , m_layout(new FlowLayout(look == ChoiceLook::bottomBar                                 ? 0
                              : look == ChoiceLook::segments || look == ChoiceLook::sideBar ? 4
                                                                                            : 8,
                              this))
    , m_group(new QButtonGroup(this)) {
    // Chips are given no number of columns, so each takes its own width and the rows break where
    // they must.
    if (look != ChoiceLook::chips)
        m_layout->setColumns([this](int width) { return columnsFor(width); });
    if (look == ChoiceLook::segments)
        m_layout->setContentsMargins(4, 4, 4, 4);
    // idClicked comes of clicks and not of setChecked, which is why setCurrent tells nobody. The
    // group has moved the check by then, so m_current still holds the earlier index and shows
    // whether the press changed anything.
    connect(m_group, &QButtonGroup::idClicked, this, [this](int index) {
        if (index == m_current) {
            Q_EMIT pressedAgain(index);
        } else {
            m_current = index;
            placeTabStop();
            Q_EMIT chosen(index);
        }
    });
}

QColor ChoiceGroup::backdrop(const AppPalette& palette) const {
    return m_look == ChoiceLook::segments ? palette.raisedSurface : QColor(Qt::transparent);
}

void ChoiceGroup::paintEvent(QPaintEvent*) {
    if (m_look != ChoiceLook::segments)
        return;
    const AppPalette palette = appPaletteOf(this);
    QPainter painter(this);
    paintSurface(painter, rect(), {.background = backdrop(palette), .border = palette.border, .radius = 13});
}

int ChoiceGroup::columnsFor(int width) const {
    if (m_look == ChoiceLook::sideBar || (m_look == ChoiceLook::cards && width < cardsAcrossFrom))
        return 1;
    if (m_look == ChoiceLook::tabs) // stay on one line, cut where they have to be
        return width < m_layout->naturalWidth() ? count() : 0;
    if (m_look != ChoiceLook::segments)
        return count();
    int widest = 1;
    for (const ChoiceButton* button : m_buttons)
        widest = std::max(widest, button->sizeHint().width());
    // Segments stand in one row or in one column, nothing between. The row is kept until it is 24
    // short of what the widest asks for in every column: three of 80 with a spacing of 4 need 3 *
    // 84 = 252, which is at most width + 28 from a width of 224 on.
    return count() * (widest + m_layout->spacing()) <= width + m_layout->spacing() + 24 ? count() : 1;
}

void ChoiceGroup::setChoices(const QList<Choice>& choices) {
    const int before = m_current;
    // The list is emptied before the new buttons come, so that count() starts again at 0.
    for (ChoiceButton* button : std::exchange(m_buttons, {})) {
        button->setParent(nullptr);
        button->deleteLater(); // it may be what was pressed
    }
    for (const Choice& choice : choices) {
        auto* button = new ChoiceButton(m_look, choice, m_name);
        button->setEnabled(choice.isEnabled);
        // count() is the index of this button as long as it is not yet in m_buttons. Adding it to
        // the list first would shift the ids that idClicked reports by one.
        m_group->addButton(button, count());
        m_buttons += button;
        m_layout->addWidget(button);
    }
    m_current = -1;
    // The choice is kept by position and not by key: with index 2 chosen before, a list of two
    // falls back to 0. An empty list ends at -1, as setCurrent finds no index in range.
    setCurrent(before >= 0 && before < count() ? before : 0);
}

int ChoiceGroup::current() const {
    return m_current;
}

void ChoiceGroup::setCurrent(int index) {
    m_current = index >= 0 && index < count() ? index : -1;
    m_group->setExclusive(false); // or else none could not be chosen
    for (int i = 0; i < count(); ++i)
        m_buttons[i]->setChecked(i == m_current);
    m_group->setExclusive(true);
    placeTabStop();
}

// Gives StrongFocus to one button, so that Tab enters the group once; ClickFocus keeps the others
// out of the Tab order. Where the chosen one is disabled or there is none, the first enabled
// button takes its place: with nothing chosen and button 0 disabled, that is button 1.
void ChoiceGroup::placeTabStop() {
    const auto canStop = [this](int index) { return index >= 0 && m_buttons[index]->isEnabled(); };
    int stop = m_current;
    for (int i = 0; i < count() && !canStop(stop); ++i)
        stop = i;
    for (int i = 0; i < count(); ++i)
        m_buttons[i]->setFocusPolicy(i == stop ? Qt::StrongFocus : Qt::ClickFocus);
}

// The index must be in range. The Tab stop is placed anew because the button may have held it, but
// the choice stays as it is even when its button is disabled.
void ChoiceGroup::setChoiceEnabled(int index, bool isEnabled) {
    m_buttons.at(index)->setEnabled(isEnabled);
    placeTabStop();
}

} // namespace vossik
