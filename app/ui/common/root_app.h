// The frame of all screens: it gives them theme, language and title, and changes these when the settings or
// the branding change.
#pragma once

#include "foundation/enumerations.h"
#include "ui/common/app_style.h"
#include "ui/common/branding.h"
#include "ui/common/toolkit_texts.h"

namespace vossik {

struct AppearanceSettings {
    QString language = QStringLiteral("auto");
    AppThemeMode themeMode = AppThemeMode::dark;
    UserThemeColors colors;

    bool operator==(const AppearanceSettings&) const = default;
};

// Its window title is the client's name. The application has its style from here on.
class RootApp : public QWidget {
    Q_OBJECT

public:
    RootApp(Notifier<AppearanceSettings>& settings, Notifier<std::optional<BrandTheme>>& brand,
            BrandingStore& store, QWidget* parent = nullptr);
    ~RootApp() override;

    // Fills the frame, in place of the screen before.
    void setScreen(QWidget* screen);

protected:
    bool eventFilter(QObject* watched, QEvent* event) override;

private:
    std::shared_ptr<const AppTheme> currentTheme();
    void showTheme();
    void showLanguage();

    Notifier<AppearanceSettings>& m_settings;
    BrandingStore& m_store;
    ThemeCache m_themes;
    AppStyle* m_style; // the application owns it
    QWidget* m_screen = nullptr;
    QString m_language;
    std::unique_ptr<ToolkitTexts> m_toolkitTexts;
    Subscription m_settingsChange;
    Subscription m_brandChange;
    Subscription m_storeChange;
};

} // namespace vossik
