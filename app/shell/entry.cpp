#include "base/async/ui_task.h"
#include "engine/application.h"
#include "engine/engine.h"
#include "engine/plugins/window_manager.h"
#include "engine/view.h"
#include <QLabel>
#include <QVBoxLayout>

namespace vossik {

namespace {

QLabel* label(const QString& text, int pixelSize, double opacity) {
    auto* label = new QLabel(text);
    QFont font = label->font();
    font.setFamilies({QStringLiteral("Segoe UI"), QStringLiteral("Microsoft YaHei UI"),
                      QStringLiteral("Noto Sans SC"), QStringLiteral("sans-serif")});
    font.setPixelSize(pixelSize);
    label->setFont(font);
    QPalette palette = label->palette();
    QColor colour = palette.color(QPalette::WindowText);
    colour.setAlphaF(opacity);
    palette.setColor(QPalette::WindowText, colour);
    label->setPalette(palette);
    label->setAlignment(Qt::AlignHCenter);
    return label;
}

class Client final : public Application {
public:
    Client(Engine& engine, const Plugins& plugins)
        : m_window(plugins.windowManager) {
        auto* layout = new QVBoxLayout(&engine.view().root());
        layout->setSpacing(8);
        layout->addStretch();
        layout->addWidget(label(QStringLiteral("vossik"), 44, 1.0));
        layout->addWidget(
            label(QStringLiteral("Version " VOSSIK_VERSION " (" VOSSIK_BUILD_NUMBER ")"), 15, 0.6));
        layout->addStretch();
        showWindow();
    }

    UiScope& uiScope() { return m_scope; }

private:
    UiTask showWindow() {
        m_window.ensureInitialized();
        co_await m_window.waitUntilReadyToShow({.size = {1000, 720},
                                                .minimumSize = {800, 600},
                                                .center = true,
                                                .title = QStringLiteral("vossik")});
        m_window.show();
        m_window.focus();
    }

    WindowManager& m_window;
    UiScope m_scope;
};

} // namespace

} // namespace vossik

extern "C" vossik::Application* vossikMain(vossik::Engine& engine, const vossik::Plugins& plugins,
                                           const std::vector<std::string>&) {
    return new vossik::Client(engine, plugins);
}
