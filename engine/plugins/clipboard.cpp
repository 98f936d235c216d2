#include "engine/plugins/clipboard.h"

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

    QByteArray image() const override {
        const QImage image = QGuiApplication::clipboard()->image();
        if (image.isNull())
            return {};
        QBuffer png;
        image.save(&png, "PNG");
        return png.data();
    }
};

} // namespace

void registerClipboard(Registrar& registrar) {
    registrar.publish(std::make_unique<SystemClipboard>());
}

} // namespace vossik
