// Lets the user choose a file.
#pragma once

#include <QObject>
#include <QStringList>
#include <functional>

namespace vossik {

struct FileType {
    QString label;
    QStringList extensions;
};

class FileSelection : public QObject {
    Q_OBJECT

public:
    // Gives the chosen file's path, or an empty text when the user chose none.
    virtual void chooseFile(const FileType& type, std::function<void(const QString& path)> onDone) = 0;
};

} // namespace vossik
