#include "engine/plugins/clipboard.h"

#include "base/async/worker.h"
#include "engine/plugins/register_plugins.h"
#include "engine/registrar.h"
#include <QBuffer>
#include <QClipboard>
#include <QGuiApplication>
#include <QImage>

namespace vossik {

namespace {

class SystemClipboard final : public Clipboard {
public:
    void setText(const QString& text) override { QGuiApplication::clipboard()->setText(text); }

    QString text() const override { return QGuiApplication::clipboard()->text(); }

    Task<QByteArray> image() const override {
        // A picture of the whole screen takes a while.
        return onWorker([image = QGuiApplication::clipboard()->image()] {
            QBuffer png;
            image.save(&png, "PNG");
            return png.data();
        });
    }
};

} // namespace

void registerClipboard(Registrar& registrar) {
    registrar.publish(std::make_unique<SystemClipboard>());
}

} // namespace vossik
