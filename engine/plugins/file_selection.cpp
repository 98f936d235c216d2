/*
 * Opens a file dialog over the root widget and returns at once with a task, which the dialog's
 * finished signal completes later. Each call makes its own dialog, which deletes itself when
 * closed.
 */
#include "engine/plugins/file_selection.h"

#include "engine/engine.h"
#include "engine/plugins/register_plugins.h"
#include "engine/registrar.h"
#include "engine/view.h"
#include <QFileDialog>

namespace vossik {

namespace {

class DialogFileSelection final : public FileSelection {
public:
    explicit DialogFileSelection(QWidget& root)
        : m_root(root) {}

    Task<QString> chooseFile(FileType type) override {
        // The label Images with png and jpg becomes "Images (*.png *.jpg)", so extensions come
        // without a dot.
        QStringList patterns;
        for (const QString& extension : type.extensions)
            patterns << QStringLiteral("*.") + extension;
        auto* dialog = new QFileDialog(&m_root);
        dialog->setAttribute(Qt::WA_DeleteOnClose);
        dialog->setFileMode(QFileDialog::ExistingFile);
        dialog->setNameFilter(QStringLiteral("%1 (%2)").arg(type.label, patterns.join(u' ')));
        Completer<QString> chosen;
        QObject::connect(dialog, &QFileDialog::finished, [dialog, chosen](int result) {
            // value(0) gives an empty text for an empty list, where first() would need an entry.
            chosen.complete(result == QDialog::Accepted ? dialog->selectedFiles().value(0) : QString());
        });
        dialog->open();
        return chosen.task();
    }

private:
    QWidget& m_root;
};

} // namespace

void registerFileSelection(Registrar& registrar) {
    registrar.publish(std::make_unique<DialogFileSelection>(registrar.engine().view().root()));
}

} // namespace vossik
