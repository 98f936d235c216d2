// The system's clipboard: texts to put there and to read, and images to read.
#pragma once

#include <QObject>

namespace vossik {

class Clipboard : public QObject {
    Q_OBJECT

public:
    virtual void setText(const QString& text) = 0;
    virtual QString text() const = 0;
    // A PNG file's bytes, or none.
    virtual QByteArray image() const = 0;
};

} // namespace vossik
