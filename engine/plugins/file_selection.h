// Lets the user choose a file.
#pragma once

#include "base/async/task.h"
#include "engine/plugins/plugin.h"
#include <QStringList>

namespace vossik {

struct FileType {
    QString label;
    QStringList extensions;
};

class FileSelection : public Plugin {
public:
    // The chosen file's path, or an empty text when the user chose none.
    virtual Task<QString> chooseFile(FileType type) = 0;
};

} // namespace vossik
