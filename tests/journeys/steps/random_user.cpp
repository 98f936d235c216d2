#include "tests/journeys/steps/random_user.h"

#include "tests/support/async.h"

#include <QAbstractButton>
#include <QApplication>
#include <QLineEdit>
#include <QMenu>
#include <QPlainTextEdit>
#include <QScrollArea>

namespace vossik {

namespace {

// How a story calls it.
QString nameOf(const QWidget& widget) {
    QString name = widget.objectName();
    if (name.isEmpty() || name.startsWith(u"qt_"))
        name = widget.accessibleName();
    if (const auto* button = qobject_cast<const QAbstractButton*>(&widget); button && name.isEmpty())
        name = button->text();
    // What the editor of a field is for, only the field knows.
    if (name.isEmpty() && widget.parentWidget())
        name = widget.parentWidget()->objectName();
    return name.isEmpty() ? QString::fromLatin1(widget.metaObject()->className()) : name;
}

} // namespace

RandomUser::RandomUser(QWidget& window, RandomSource& random, Mind mind)
    : m_window(window)
    , m_random(random)
    , m_mind(std::move(mind)) {}

void RandomUser::act() {
    if (qobject_cast<QMenu*>(QApplication::activePopupWidget()))
        return chooseInMenu();
    if (m_random.below(12) == 0)
        return pressKey();
    for (QWidget* widget : whatCanBePressed())
        if (reach(*widget))
            return press(*widget);
    pressKey();
}

// All buttons, and whatever else the keyboard reaches; first what is new to him, and what he has not pressed
// so often.
QList<QWidget*> RandomUser::whatCanBePressed() {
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
        const auto presses = m_presses.constFind(name);
        const double liking = double(qHash(name, mood + std::size_t(namesakes[name]++)) % 1'000'000);
        found.emplace_back(liking * (presses == m_presses.cend() ? curiosity : 1.0 / (1 + *presses)), widget);
    }
    std::ranges::sort(found, std::ranges::greater(), [](const auto& entry) { return entry.first; });
    QList<QWidget*> widgets;
    for (const auto& [weight, widget] : found) {
        widgets += widget;
        m_presses[nameOf(*widget)] += 0;
    }
    return widgets;
}

std::optional<QPoint> RandomUser::reach(QWidget& widget) {
    for (QWidget* around = widget.parentWidget(); around; around = around->parentWidget())
        if (auto* const page = qobject_cast<QScrollArea*>(around))
            page->ensureWidgetVisible(&widget);
    const QPoint place = widget.mapTo(&m_window, widget.rect().center());
    const QWidget* const hit = m_window.childAt(place);
    return hit && (hit == &widget || widget.isAncestorOf(hit)) ? std::optional(place) : std::nullopt;
}

void RandomUser::press(QWidget& widget) {
    const QString name = nameOf(widget);
    ++m_presses[name];
    m_mind.tell(QStringLiteral("presses ") + name);
    const QPointer<QWidget> pressed = &widget;
    m_person.clickAt(*reach(widget));
    settle();
    if (pressed)
        type(*pressed, name);
}

void RandomUser::type(QWidget& editor, const QString& name) {
    auto* const line = qobject_cast<QLineEdit*>(&editor);
    auto* const area = qobject_cast<QPlainTextEdit*>(&editor);
    if ((!line || line->isReadOnly()) && (!area || area->isReadOnly()))
        return;
    const QString text = m_mind.think(name);
    const bool isSubmitted = m_random.below(3) == 0;
    m_mind.tell(QStringLiteral("types \"%1\"%2").arg(text.left(40), isSubmitted ? u" and Enter" : u""));
    if (line) {
        line->selectAll();
        line->insert(text);
    } else {
        area->selectAll();
        area->insertPlainText(text);
    }
    if (isSubmitted)
        m_person.press(Qt::Key_Return, QStringLiteral("\r"));
}

void RandomUser::pressKey() {
    constexpr Qt::Key keys[] = {Qt::Key_Escape, Qt::Key_Escape, Qt::Key_Tab,  Qt::Key_Space,   Qt::Key_Return,
                                Qt::Key_Down,   Qt::Key_End,    Qt::Key_Left, Qt::Key_PageDown};
    const Qt::Key key = keys[m_random.below(std::size(keys))];
    m_mind.tell(QStringLiteral("presses the key ") + QKeySequence(key).toString());
    m_person.press(key);
}

void RandomUser::chooseInMenu() {
    for (auto down = m_random.below(6); down > 0; --down)
        m_person.press(Qt::Key_Down);
    settle();
    const auto* menu = qobject_cast<const QMenu*>(QApplication::activePopupWidget());
    const QString entry = menu && menu->activeAction() ? menu->activeAction()->text() : QString();
    m_mind.tell(QStringLiteral("chooses \"%1\" in a menu").arg(entry));
    m_person.press(entry.isEmpty() ? Qt::Key_Escape : Qt::Key_Return);
}

} // namespace vossik
