// Opens links in the program that the user has chosen for them.
#pragma once

#include <QObject>
#include <QUrl>

namespace vossik {

class UrlLauncher : public QObject {
    Q_OBJECT

public:
    virtual bool open(const QUrl& link) = 0;
};

} // namespace vossik
