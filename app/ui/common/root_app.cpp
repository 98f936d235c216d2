#include "ui/common/root_app.h"

#include "l10n/localization.h"
#include "ui/common/dialogs.h"
#include "ui/common/system_look.h"

#include <QApplication>
#include <QMouseEvent>
#include <QVBoxLayout>
#include <QWindow>

namespace vossik {

RootApp::RootApp(SettingsService& settings, AirportConfig& airport, BrandingStore& store, QWidget* parent)
    : QWidget(parent)
    , m_settings(settings)
    , m_store(store) {
    auto* layout = new QVBoxLayout(this);
    layout->setContentsMargins({});
    const auto takeInputs = [this, &airport] {
        const auto& profile = airport.current();
        m_store.setInputs(profile ? std::optional(profile->branding) : std::nullopt,
                          m_settings.current().themeColors);
    };
    takeInputs();
    m_style = new AppStyle(currentTheme());
    QApplication::setStyle(m_style);
    setWindowTitle(m_store.displayName());
    showLanguage();

    m_storeChange = store.observe([this] {
        showTheme();
        setWindowTitle(m_store.displayName());
    });
    m_airportChange = airport.listen([takeInputs](const auto&) { takeInputs(); });
    m_settingsChange = settings.observe([this](const auto&) {
        // After a sign-out the branding stays until there is another one.
        m_store.setInputs(m_store.brand(), m_settings.current().themeColors);
        showTheme();
        showLanguage();
    });
    qApp->installEventFilter(this);
}

RootApp::~RootApp() = default;

void RootApp::setScreen(QWidget* screen) {
    for (auto* dialog : window()->findChildren<DialogBarrier*>(Qt::FindDirectChildrenOnly))
        dialog->close();
    if (m_screen) {
        m_screen->hide();
        m_screen->deleteLater(); // it may be what asks for the other one
    }
    m_screen = screen;
    layout()->addWidget(screen);
    screen->lower(); // dialogs and notices stay above it
}

std::shared_ptr<const AppTheme> RootApp::currentTheme() {
    const AppThemeMode mode = m_settings.current().themeMode;
    const bool isLight = mode == AppThemeMode::system ? systemIsLight() : mode == AppThemeMode::light;
    return m_themes.cachedAppTheme(m_store.schemeForBrightness(isLight),
                                   m_store.gradientsForBrightness(isLight),
                                   m_store.backgroundForBrightness(isLight));
}

void RootApp::showTheme() {
    m_style->setTheme(currentTheme());
}

void RootApp::showLanguage() {
    const QString& setting = m_settings.current().language;
    if (setting == m_language)
        return;
    m_language = setting;
    const auto chosen = localeFromLanguageSetting(setting);
    const Locale locale = resolveLocale(chosen ? QList{*chosen} : systemLocales());
    m_toolkitTexts = std::make_unique<ToolkitTexts>(locale);
    QCoreApplication::installTranslator(m_toolkitTexts.get());
    // Dialogs and notices stand in the window itself, beside the frame.
    showInLocale(*window(), locale);
}

// Who presses twice by habit means what he has seen. What his first press has brought to that place, such as
// the button that pays, must not take the second one, nor must what stood below the menu that he chose from.
bool RootApp::isForWhatWasThere(const QObject* target, const QMouseEvent& press) {
    const bool isHere = target == window()->windowHandle();
    const auto pause = press.timestamp() - m_press.time;
    const QPointF way = press.globalPosition() - m_press.place;
    // One that closes a menu comes again at the same time, for what stands below.
    const bool isSame = pause == 0 && press.type() == QEvent::MouseButtonPress;
    const bool isRepeated = !isSame && pause < quint64(QApplication::doubleClickInterval()) &&
                            way.manhattanLength() < 3 * QApplication::startDragDistance(); // fingers stray
    m_press.time = press.timestamp();
    if (isHere && isRepeated && window()->childAt((press.position() - way).toPoint()) != m_press.met)
        return false;
    m_press.place = press.globalPosition();
    m_press.met = isHere ? window()->childAt(press.position().toPoint()) : nullptr;
    return true;
}

bool RootApp::eventFilter(QObject* watched, QEvent* event) {
    const QEvent::Type type = event->type();
    // A window inside the runner's does not hear of every change of the system's look.
    if (watched == window() && (type == QEvent::ThemeChange || type == QEvent::WindowActivate))
        showTheme();
    return (type == QEvent::MouseButtonPress || type == QEvent::MouseButtonDblClick) &&
           watched->isWindowType() && !isForWhatWasThere(watched, *static_cast<QMouseEvent*>(event));
}

} // namespace vossik
