// Somebody who presses what he finds and types what comes to his mind.
#pragma once

#include "base/random.h"
#include "tests/journeys/person.h"

#include <QHash>

namespace vossik {

class RandomUser {
public:
    struct Mind {
        std::function<QString(const QString& field)> think; // of a text to type there
        std::function<void(const QString& story)> tell;     // what he is about to do
        std::function<bool()> wait; // for the page that he has opened; false when he has no time now
    };
    // Of each kind; 0 for what he has only seen.
    using Presses = QHash<QString, int>;
    RandomUser(QWidget& window, RandomSource& random, Mind mind, Presses presses);

    // Does one thing; for what he has come for, he goes from page to page.
    void act();
    const Presses& presses() const { return m_presses; }

private:
    void pressSomething();
    void pressKey();
    void chooseInMenu();
    void press(QWidget& widget);
    void type(QWidget& editor, const QString& name);
    QList<QWidget*> whatCanBePressed();
    std::size_t nextOnErrand(const QString& name) const;
    // Scrolls there first; none when something else lies above it.
    std::optional<QPoint> reach(QWidget& widget);

    QWidget& m_window;
    RandomSource& m_random;
    const Mind m_mind;
    const Person m_person{m_window};
    Presses m_presses;
    std::vector<const char*> m_errand; // what is left of it
};

} // namespace vossik
