// The screen that shows the client, and how the user wants things shown.
#pragma once

#include <QObject>
#include <QSize>

namespace vossik {

class Displays : public QObject {
    Q_OBJECT

public:
    // Of the screen that holds the window, in physical pixels.
    virtual QSize resolution() const = 0;
    virtual bool prefersDarkTheme() const = 0;
    virtual bool prefersReducedMotion() const = 0;

Q_SIGNALS:
    void preferencesChanged();
};

} // namespace vossik
