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
    };
    RandomUser(QWidget& window, RandomSource& random, Mind mind);

    // Does one thing.
    void act();

private:
    void pressKey();
    void chooseInMenu();
    void press(QWidget& widget);
    void type(QWidget& editor, const QString& name);
    QList<QWidget*> whatCanBePressed();
    // Scrolls there first; none when something else lies above it.
    std::optional<QPoint> reach(QWidget& widget);

    QWidget& m_window;
    RandomSource& m_random;
    const Mind m_mind;
    const Person m_person{m_window};
    QHash<QString, int> m_presses; // by name; 0 for what he has only seen
};

} // namespace vossik
