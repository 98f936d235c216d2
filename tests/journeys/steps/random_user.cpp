/*
 * Does one random but weighted deed at a time in a window: a choice in an open menu, a key, or a
 * press on a widget with some typing after it. For a press, the widgets are ranked by errand,
 * novelty and earlier presses, and the first one that a click would really hit is taken. Two
 * things carry over from deed to deed: the rest of the errand, which presses shorten from its
 * front, and the press counts, which the caller passes in and can read back. The choices are drawn
 * from the one random source, so an added or moved draw changes what follows for the same seed.
 */
#include "tests/journeys/steps/random_user.h"

#include "tests/support/async.h"

#include <QAbstractButton>
#include <QApplication>
#include <QLabel>
#include <QLineEdit>
#include <QMenu>
#include <QPlainTextEdit>
#include <QRegularExpression>
#include <QScrollArea>

namespace vossik {

namespace {

// How a story calls it.
QString nameOf(const QWidget& widget) {
    QString name = widget.objectName();
    // Names with "qt_" are those that Qt gives to its inner widgets, so they tell as little as an
    // empty one.
    if (name.isEmpty() || name.startsWith(u"qt_"))
        name = widget.accessibleName();
    if (const auto* button = qobject_cast<const QAbstractButton*>(&widget); button && name.isEmpty())
        name = button->text();
    // What the editor of a field is for, only the field knows.
    if (name.isEmpty() && widget.parentWidget())
        name = widget.parentWidget()->objectName();
    return name.isEmpty() ? QString::fromLatin1(widget.metaObject()->className()) : name;
}

// The same for all rows of a list, in every language.
QString kindOf(const QWidget& widget) {
    const QWidget* named = &widget;
    while (named->parentWidget() && (named->objectName().isEmpty() || named->objectName().startsWith(u"qt_")))
        named = named->parentWidget();
    // "node_card_12" becomes "node_card_", and an unnamed QToolButton inside it
    // "node_card_/QToolButton". Press counts are kept under this, so pressing one row makes its
    // neighbours less interesting too.
    QString kind = named->objectName().remove(QRegularExpression(QStringLiteral("[0-9]+")));
    if (named != &widget)
        kind += u'/' + QString::fromLatin1(widget.metaObject()->className());
    return kind;
}

// What he comes for, and where he presses for it: the beginnings of their names.
using Errand = std::vector<const char*>;
// The order within an errand matters, since a later entry counts as further on. Connecting stands
// here twice to be drawn twice as often, in 2 of 14 cases.
const Errand errands[] = {
    {"sidebar_nav_connect", "home_connect_button"},
    {"sidebar_nav_connect", "home_connect_button"},
    {"sidebar_nav_connect", "home_selected_route", "node_card_"},
    {"sidebar_nav_connect", "route_mode_"},
    {"sidebar_nav_subscription", "plan_store_card_", "checkout_submit", "payment_method_", "payment_verify"},
    {"sidebar_nav_subscription", "plan_store_card_", "checkout_submit"},
    {"sidebar_nav_subscription", "subscription_view_orders", "order_pay_", "payment_method_",
     "payment_verify"},
    {"sidebar_settings", "settings_toggle_"},
    {"sidebar_settings", "settings_toggle_kill_switch"},
    {"sidebar_settings", "settings_lan_share", "lan_exposure_switch", "lan_exposure_save"},
    {"sidebar_nav_connect", "home_manage_routing_rules", "rule_subscription_file_import", "rule_default_",
     "rule_import_confirm"},
    {"sidebar_nav_connect", "home_manage_routing_rules", "sub-", "rule_detail_edit", "add-rule-entry",
     "add_rule_host", "add_rule_confirm"},
    {"sidebar_nav_profile", "profile_customer_service", "cs_chat_editor", "cs_chat_send_button"},
    {"sidebar_nav_profile", "profile_logout_button"},
};

} // namespace

RandomUser::RandomUser(QWidget& window, RandomSource& random, Mind mind, Presses presses)
    : m_window(window)
    , m_random(random)
    , m_mind(std::move(mind))
    , m_presses(std::move(presses)) {}

void RandomUser::act() {
    if (qobject_cast<QMenu*>(QApplication::activePopupWidget()))
        return chooseInMenu();
    if (m_random.below(12) == 0)
        return pressKey();
    if (m_errand.empty() || m_random.below(10) == 0) { // he may forget it half way
        const Errand& next = errands[m_random.below(std::size(errands))];
        m_errand.assign(next.begin(), next.end());
    }
    // He goes on while presses bring him further: an errand of three may shrink from 3 to 2 to 1
    // to 0 within one deed. A press that leaves its length as it was ends the deed, and the wait
    // is asked for only when another press would follow.
    std::size_t left = 0;
    do {
        left = m_errand.size();
        pressSomething();
    } while (!m_errand.empty() && m_errand.size() < left && m_mind.wait());
}

void RandomUser::pressSomething() {
    // The list is left right after the press, because a click may delete widgets that it still
    // points to.
    for (QWidget* widget : whatCanBePressed())
        if (reach(*widget))
            return press(*widget);
    pressKey();
}

// All buttons, and whatever else the keyboard reaches; first what he has come for, then what is new to him,
// and what he has not pressed so often.
QList<QWidget*> RandomUser::whatCanBePressed() {
    constexpr double purpose = 20;
    constexpr double curiosity = 5;
    // What he would rather press does not depend on what else is there, such as a notice that just goes.
    const auto mood = std::size_t(m_random.below(1'000'000'000));
    QHash<QString, int> namesakes;
    std::vector<std::pair<double, QWidget*>> found;
    for (QWidget* widget : m_window.findChildren<QWidget*>()) {
        if (!widget->isVisible() || !widget->isEnabled() ||
            !(qobject_cast<QAbstractButton*>(widget) || widget->focusPolicy() & Qt::TabFocus))
            continue;
        const QString name = nameOf(*widget);
        const auto presses = m_presses.constFind(kindOf(*widget));
        // The second widget of a name is hashed with mood + 1, as otherwise rows of the same name
        // would tie.
        const double liking = double(qHash(name, mood + std::size_t(namesakes[name]++)) % 1'000'000);
        const std::size_t way = nextOnErrand(name);
        // The steps of an errand weigh 20, 80, 180 and so on. A kind not seen before weighs 5, one
        // seen but not pressed 1, and one pressed three times 1 / (1 + 3) = 0.25. As the liking is
        // a factor too, an errand is likely to win but not certain to.
        const double weight = way > 0                         ? purpose * double(way * way)
                              : qobject_cast<QLabel*>(widget) ? 0.01 // there is little to press at a text
                              : presses == m_presses.cend()   ? curiosity
                                                              : 1.0 / (1 + *presses);
        found.emplace_back(liking * weight, widget);
    }
    if (std::ranges::none_of(found,
                             [this](const auto& entry) { return nextOnErrand(nameOf(*entry.second)); }))
        m_errand.clear(); // it leads nowhere from here
    // Only the weights are compared. The pointers would bring in addresses, which differ from run
    // to run.
    std::ranges::sort(found, std::ranges::greater(), [](const auto& entry) { return entry.first; });
    QList<QWidget*> widgets;
    for (const auto& [weight, widget] : found) {
        widgets += widget;
        // Adding 0 marks the kind as seen. It waits until the weights are settled, so that several
        // widgets of a new kind are all new in this look.
        m_presses[kindOf(*widget)] += 0;
    }
    return widgets;
}

// How far it brings him; 0 for what has nothing to do with his errand.
std::size_t RandomUser::nextOnErrand(const QString& name) const {
    // The search runs from the end, so the furthest match wins. With "sidebar_nav_connect",
    // "home_selected_route" and "node_card_" left, "node_card_7" gives 3.
    std::size_t way = m_errand.size();
    while (way > 0 && !name.startsWith(QLatin1StringView(m_errand[way - 1])))
        --way;
    return way;
}

std::optional<QPoint> RandomUser::reach(QWidget& widget) {
    for (QWidget* around = widget.parentWidget(); around; around = around->parentWidget())
        if (auto* const page = qobject_cast<QScrollArea*>(around))
            page->ensureWidgetVisible(&widget);
    const QPoint place = widget.mapTo(&m_window, widget.rect().center());
    // A hit on a child counts as well, such as a label inside a card. Nothing is hit when the
    // centre lies outside the window.
    const QWidget* const hit = m_window.childAt(place);
    return hit && (hit == &widget || widget.isAncestorOf(hit)) ? std::optional(place) : std::nullopt;
}

void RandomUser::press(QWidget& widget) {
    const QString name = nameOf(widget);
    ++m_presses[kindOf(widget)];
    // Steps that he has skipped go too: a press with way 3 removes three entries, one with way 0
    // none.
    m_errand.erase(m_errand.begin(), m_errand.begin() + std::ptrdiff_t(nextOnErrand(name)));
    // There must be a place: pressSomething() comes here right after reach() has found one, and no
    // events run in between.
    const QPoint place = *reach(widget);
    // Of 20 draws, 0 asks for the menu, 1 and 2 click twice, and the rest click once.
    const auto way = m_random.below(20);
    if (way == 0) {
        m_mind.tell(QStringLiteral("asks for the menu of ") + name);
        m_person.clickAt(place, Qt::RightButton);
        return settle();
    }
    const bool isImpatient = way < 3;
    m_mind.tell(QStringLiteral("presses %1%2").arg(name, isImpatient ? u" twice" : u""));
    // The click may delete the widget; the pointer is then null and nothing is typed.
    const QPointer<QWidget> pressed = &widget;
    m_person.clickAt(place);
    if (isImpatient)
        m_person.clickAt(place);
    settle();
    if (pressed)
        type(*pressed, name);
}

void RandomUser::type(QWidget& editor, const QString& name) {
    auto* const line = qobject_cast<QLineEdit*>(&editor);
    auto* const area = qobject_cast<QPlainTextEdit*>(&editor);
    if ((!line || line->isReadOnly()) && (!area || area->isReadOnly()))
        return;
    const QString text = m_mind.think(kindOf(editor) + u' ' + name);
    const bool isSubmitted = m_random.below(3) == 0;
    m_mind.tell(QStringLiteral("types \"%1\"%2").arg(text.left(40), isSubmitted ? u" and Enter" : u""));
    if (line) {
        // With everything selected, the insertion replaces the old text instead of adding to it.
        line->selectAll();
        line->insert(text);
    } else {
        area->selectAll();
        area->insertPlainText(text);
    }
    if (!isSubmitted)
        return;
    m_person.press(Qt::Key_Return, QStringLiteral("\r"));
    m_errand.clear(); // that was it
}

void RandomUser::pressKey() {
    constexpr QKeyCombination keys[] = {
        Qt::Key_Escape,         Qt::Key_Escape,       Qt::Key_Tab,          Qt::Key_Tab,
        Qt::Key_Space,          Qt::Key_Return,       Qt::Key_Down,         Qt::Key_End,
        Qt::Key_Left,           Qt::Key_PageDown,     Qt::Key_Delete,       Qt::ALT | Qt::Key_Left,
        Qt::CTRL | Qt::Key_A,   Qt::CTRL | Qt::Key_C, Qt::CTRL | Qt::Key_V, Qt::CTRL | Qt::Key_Z,
        Qt::SHIFT | Qt::Key_Tab};
    const QKeyCombination key = keys[m_random.below(std::size(keys))];
    // It is told before it is done, so the story names the key even if pressing it ends the run.
    m_mind.tell(QStringLiteral("presses the key ") + QKeySequence(key).toString());
    m_person.press(key.key(), {}, key.keyboardModifiers());
}

void RandomUser::chooseInMenu() {
    for (auto down = m_random.below(6); down > 0; --down)
        m_person.press(Qt::Key_Down);
    settle();
    // The menu is looked up anew, since it may have closed by now. Without a highlighted entry, as
    // may happen after no press of Down, he leaves with Escape.
    const auto* menu = qobject_cast<const QMenu*>(QApplication::activePopupWidget());
    const QString entry = menu && menu->activeAction() ? menu->activeAction()->text() : QString();
    m_mind.tell(QStringLiteral("chooses \"%1\" in a menu").arg(entry));
    m_person.press(entry.isEmpty() ? Qt::Key_Escape : Qt::Key_Return);
}

} // namespace vossik
