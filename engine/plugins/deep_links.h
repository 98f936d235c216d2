// Links of the client's own scheme that the system hands to it, such as those that log in.
#pragma once

#include <QObject>
#include <string>
#include <vector>

namespace vossik {

class DeepLinks : public QObject {
    Q_OBJECT

public:
    // The link that started the client, or an empty text.
    virtual QString launchLink() const = 0;

Q_SIGNALS:
    // A link that arrived while the client runs. It comes from outside and may hold anything.
    void linkOpened(const QString& link);
};

// The first argument that is such a link, or an empty text.
QString linkAmong(const std::vector<std::string>& arguments);

} // namespace vossik
