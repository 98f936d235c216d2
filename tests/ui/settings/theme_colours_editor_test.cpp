#include "tests/support/plain_error_sources.h"
#include "tests/support/refused_file.h"
#include "tests/ui/settings/settings_bench.h"
#include "ui/common/text_fields.h"
#include "ui/common/value_slider.h"

namespace vossik {

using testing::HasSubstr;

struct ThemeColoursEditorTest : SettingsBench {
    ThemeColoursEditorTest() {
        setErrorDisplay(root, errors);
        press(QStringLiteral("settings_theme_colors"));
    }
    static QString key(const char* what) {
        return QStringLiteral("personal_theme_color_") + QLatin1String(what);
    }
    void type(const char* slot, const QString& text) {
        QLineEdit& editor = find<FormTextField>(key("input_") + QLatin1String(slot))->editor();
        editor.selectAll();
        QKeyEvent event(QEvent::KeyPress, 0, Qt::NoModifier, text);
        QCoreApplication::sendEvent(&editor, &event);
    }
    void slide(const char* letter, int value) {
        auto* slider = find<ValueSlider>(key("slider_") + QLatin1String(letter));
        slider->setValue(value);
        Q_EMIT slider->changed(value);
    }
    bool canApply() const { return find(key("apply"))->isEnabled(); }

    PlainErrorSources sources;
    ErrorDisplay errors{sources, clock, random};
};

TEST_F(ThemeColoursEditorTest, KeepsTheLastColorWhileTheTextIsNone) {
    type("primary", QStringLiteral("#FF0000"));
    for (const char16_t* wrong : {u"#12345g", u"123456", u"#12"}) {
        type("primary", QString::fromUtf16(wrong));
        EXPECT_THAT(textsOf(key("primary")), HasSubstr("Use #RRGGBB"));
        EXPECT_FALSE(canApply());
    }
    slide("G", 128); // of the last colour
    EXPECT_EQ(find<FormTextField>(key("input_primary"))->text(), u"#FF8000");
    type("lightBackground", QStringLiteral("#404040"));
    EXPECT_THAT(textsOf(key("lightBackground")), HasSubstr("Not enough text contrast"));
    EXPECT_FALSE(canApply());
    for (const char* letter : {"R", "G", "B"})
        slide(letter, 0);
    EXPECT_EQ(find<FormTextField>(key("input_lightBackground"))->text(), u"#000000");
    const auto typeOwn = [this](const char* slot) {
        type(slot, find<FormTextField>(key("input_") + QLatin1String(slot))->text());
    };
    press(key("reset_lightBackground"));
    for (const char* slot : {"lightBackground", "darkBackground"}) {
        typeOwn(slot);
        EXPECT_TRUE(canApply()) << "refuses what the client has by itself";
        press(key("reset_") + QLatin1String(slot));
    }
    press(key("apply"));
    EXPECT_EQ(settings.current().themeColors, UserThemeColors{.primary = QStringLiteral("#FF8000")});
    EXPECT_EQ(branding.schemeForBrightness(true).accent, QColor(0xFF, 0x80, 0));

    press(QStringLiteral("settings_theme_colors"));
    type("darkNavigation", QStringLiteral("red"));
    press(key("reset_all"));
    EXPECT_EQ(settings.current().themeColors, UserThemeColors());
}

TEST_F(ThemeColoursEditorTest, SaysThatTheDiskRefusesTheColors) {
    ASSERT_TRUE(refuseFile(preferencesFile));
    type("primary", QStringLiteral("#FF0000"));
    press(key("apply"));
    EXPECT_EQ(settings.current().themeColors, UserThemeColors());
    EXPECT_THAT(notice(), HasSubstr("Could not save colors. Try again."));
}

} // namespace vossik
