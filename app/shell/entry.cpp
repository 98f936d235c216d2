#include "base/async/scoped_task.h"
#include "engine/application.h"
#include "engine/engine.h"
#include "engine/plugins/displays.h"
#include "engine/plugins/window_manager.h"
#include "engine/view.h"
#include "ui/common/app_style.h"
#include "ui/common/text_label.h"
#include <QApplication>
#include <QVBoxLayout>

namespace vossik {

static std::shared_ptr<const AppTheme> themeFor(bool isDark) {
    const BrandColorScheme& scheme = defaultScheme(!isDark);
    return std::make_shared<const AppTheme>(buildAppTheme(scheme, defaultGradients(!isDark), scheme.surface));
}

namespace {

class Client final : public Application {
public:
    Client(Engine& engine, const Plugins& plugins)
        : m_window(plugins.windowManager) {
        auto* style = new AppStyle(themeFor(plugins.displays.prefersDarkTheme.value()));
        QApplication::setStyle(style);
        m_themeChanges = plugins.displays.prefersDarkTheme.observe(
            [style](bool isDark) { style->setTheme(themeFor(isDark)); });

        auto* layout = new QVBoxLayout(&engine.view().root());
        layout->setSpacing(8);
        layout->addStretch();
        const auto addLine = [layout](const TextStyle& style, const QString& text) {
            layout->addWidget(new TextLabel(style, text), 0, Qt::AlignHCenter);
        };
        addLine(appTextTheme::displayLarge, QStringLiteral("vossik"));
        addLine(appTextTheme::bodyMedium,
                QStringLiteral("Version " VOSSIK_VERSION " (" VOSSIK_BUILD_NUMBER ")"));
        layout->addStretch();
        showWindow();
    }

    TaskScope& taskScope() { return m_scope; }

private:
    ScopedTask showWindow() {
        m_window.ensureInitialized();
        co_await m_window.waitUntilReadyToShow({.size = {1000, 720},
                                                .minimumSize = {800, 600},
                                                .center = true,
                                                .title = QStringLiteral("vossik")});
        m_window.show();
        m_window.focus();
    }

    WindowManager& m_window;
    Subscription m_themeChanges;
    TaskScope m_scope;
};

} // namespace

} // namespace vossik

extern "C" vossik::Application* vossikMain(vossik::Engine& engine, const vossik::Plugins& plugins,
                                           const std::vector<std::string>&) {
    return new vossik::Client(engine, plugins);
}
