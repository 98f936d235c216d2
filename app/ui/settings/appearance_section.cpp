/*
 * Lets the user choose language and theme and open the editor for his own colours. Choices travel
 * one way round: a click goes to SettingsService, and the observer brings the new settings back to
 * showSettings, which marks the current choice. Both groups speak in indexes, which the two lists
 * below translate into stored values and back.
 */
#include "ui/settings/appearance_section.h"

#include "ui/common/feedback_toast.h"
#include "ui/common/text_label.h"
#include "ui/settings/theme_colours_editor.h"

#include <QVBoxLayout>

namespace vossik {

// Has to keep the order of the choices given to m_languages in the constructor, since only the
// index links them: index 2 is "zh" here and 简体中文 there. A new language goes into both at the same
// place.
static const QStringList languages{QStringLiteral("auto"), QStringLiteral("en"), QStringLiteral("zh"),
                                   QStringLiteral("zh_TW"), QStringLiteral("ar")};
// Tied in the same way to the choices of m_themes.
static const QList<AppThemeMode> themes{AppThemeMode::system, AppThemeMode::light, AppThemeMode::dark};

// The layout makes both the label and content children of the box, so whoever owns the box owns
// them too.
static QWidget* titled(const UiText& title, QWidget* content) {
    auto* box = new QWidget;
    auto* column = new QVBoxLayout(box);
    column->setContentsMargins({});
    column->setSpacing(10);
    column->addWidget(new TextLabel({15, 500, 1.4}, title));
    column->addWidget(content);
    return box;
}

AppearanceSection::AppearanceSection(SettingsService& settings, const BrandingStore& branding,
                                     QWidget* parent)
    : SectionCard({u"偏好设置", u"Preferences"}, {}, parent)
    , m_settings(settings)
    , m_languages(new ChoiceGroup(ChoiceLook::chips, &AppLocalizations::language))
    , m_themes(new ChoiceGroup(ChoiceLook::chips, &AppLocalizations::theme))
    , m_change(settings.observe([this](const Settings& now) { showSettings(now); })) {
    const UiText followsSystem = &AppLocalizations::auto_;
    m_languages->setObjectName(QStringLiteral("settings_language"));
    m_languages->setChoices(
        {{.title = followsSystem, .key = QStringLiteral("settings_language_auto")},
         {.title = QStringLiteral("English"), .key = QStringLiteral("settings_language_en")},
         {.title = QStringLiteral("简体中文"), .key = QStringLiteral("settings_language_zh")},
         {.title = QStringLiteral("繁體中文"), .key = QStringLiteral("settings_language_zh_TW")},
         {.title = QStringLiteral("العربية"), .key = QStringLiteral("settings_language_ar")}});
    m_themes->setObjectName(QStringLiteral("settings_theme"));
    m_themes->setChoices({{.title = followsSystem, .icon = Icon::systemLook},
                          {.title = &AppLocalizations::lightMode, .icon = Icon::light},
                          {.title = &AppLocalizations::darkMode, .icon = Icon::dark}});
    auto* colors =
        new SettingRow(Icon::palette, {u"个人 RGB 配色", u"Personal RGB colors"},
                       {u"在此设备上替换机场的配色", u"Replace the airport's colors on this device"});
    colors->setObjectName(QStringLiteral("settings_theme_colors"));
    add(titled(&AppLocalizations::language, m_languages));
    add(titled(&AppLocalizations::theme, m_themes));
    addRow(colors);

    connect(m_languages, &ChoiceGroup::chosen, this, &AppearanceSection::selectLanguage);
    // Started without waiting for the result; nothing here depends on it.
    connect(m_themes, &ChoiceGroup::chosen, this,
            [this](int index) { m_settings.setThemeMode(themes[index]).detach(); });
    connect(colors, &SettingRow::clicked, this,
            [this, &branding] { openThemeColoursEditor(this, m_settings, branding).detach(); });
    // Must come after setChoices, as there is nothing to mark before.
    showSettings(settings.current());
}

// A stored value that is not in its list gives the index -1, which is passed on as it is.
void AppearanceSection::showSettings(const Settings& settings) {
    m_languages->setCurrent(int(languages.indexOf(settings.language)));
    m_themes->setCurrent(int(themes.indexOf(settings.themeMode)));
}

// The message appears only if setLanguage reports success. It shows the stored code and not the
// title, so choosing English ends in "Language set to: en".
ScopedTask AppearanceSection::selectLanguage(int index) {
    const QString language = languages[index];
    if (co_await m_settings.setLanguage(language))
        showAppSnackBar(this, QStringLiteral("Language set to: ") + language, SnackBarKind::success);
}

} // namespace vossik
