// The frame of all screens: it gives them theme, language and title, and changes these when the settings or
// the branding change.
#pragma once

#include "foundation/airport_config.h"
#include "foundation/settings_service.h"
#include "ui/common/app_style.h"
#include "ui/common/branding.h"
#include "ui/common/toolkit_texts.h"

#include <QPointer>

namespace vossik {

// Its window title is the client's name. The application has its style from here on.
class RootApp : public QWidget {
    Q_OBJECT

public:
    RootApp(SettingsService& settings, AirportConfig& airport, BrandingStore& store,
            QWidget* parent = nullptr);
    ~RootApp() override;

    // Fills the frame, in place of the screen before and of the dialogs above that.
    void setScreen(QWidget* screen);

protected:
    bool eventFilter(QObject* watched, QEvent* event) override;

private:
    struct Press {
        QPointer<QWidget> met;
        QPointF place;
        quint64 time = 0;
    };

    bool isForWhatWasThere(const QObject* target, const QMouseEvent& press);
    std::shared_ptr<const AppTheme> currentTheme();
    void showTheme();
    void showLanguage();

    SettingsService& m_settings;
    BrandingStore& m_store;
    ThemeCache m_themes;
    AppStyle* m_style; // the application owns it
    QWidget* m_screen = nullptr;
    Press m_press; // the last one
    QString m_language;
    std::unique_ptr<ToolkitTexts> m_toolkitTexts;
    Subscription m_settingsChange;
    Subscription m_airportChange;
    Subscription m_storeChange;
};

} // namespace vossik
