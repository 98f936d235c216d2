// The system's clipboard: texts to put there and to read, and images to read.
#pragma once

#include "base/async/task.h"
#include "engine/plugins/plugin.h"
#include <QByteArray>
#include <QString>

namespace vossik {

class Clipboard : public Plugin {
public:
    virtual void setText(const QString& text) = 0;
    virtual QString text() const = 0;
    // A PNG file's bytes, or none.
    virtual Task<QByteArray> image() const = 0;
};

} // namespace vossik
