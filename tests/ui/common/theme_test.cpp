/*
 * Covers the look of the program from colour arithmetic up to painted controls. A brand scheme and
 * its gradients go through buildAppTheme into an AppTheme, which AppStyle shares with the widgets
 * that ask for their palette. QApplication::setStyle acts on the whole process and takes ownership
 * of the style, so a style stays in force for later tests until another one replaces it. The tests
 * of text labels and layout need no particular theme and measure plain numbers instead.
 */
#include "ui/common/app_button.h"
#include "ui/common/app_style.h"
#include "ui/common/branding.h"
#include "ui/common/choice_group.h"
#include "ui/common/layout.h"
#include "ui/common/text_label.h"

#include "tests/support/async.h"

#include <gtest/gtest.h>

using namespace vossik;

namespace {

// The scheme's own surface serves as the background, so the palette can be compared with the
// scheme directly.
AppTheme defaultTheme(bool isLight) {
    const BrandColorScheme& scheme = defaultScheme(isLight);
    return buildAppTheme(scheme, defaultGradients(isLight), scheme.surface);
}

} // namespace

TEST(Colors, AlphaIsAFractionOrAByte) {
    const QColor accent(0x5B, 0x59, 0xC9);
    // Up to 1 the value is a fraction: 0.5 of 255 is 127.5, rounded to 128. Above 1 it is a byte:
    // 1.5 rounds to 2, and 300 is held at 255. Negative values end at 0.
    const struct {
        double opacity;
        int alpha;
    } cases[] = {{1, 255}, {1.5, 2}, {-1, 0}, {0.5, 128}, {300, 255}};
    for (const auto& c : cases)
        EXPECT_EQ(colorWithAlpha(accent, c.opacity).alpha(), c.alpha) << c.opacity;
}

TEST(Colors, PicksWhatCanBeRead) {
    const QColor accent(0x5B, 0x59, 0xC9), light(0xF4, 0xF6, 0xF8);
    EXPECT_EQ(pickReadable(accent, Qt::white), accent);
    // The first colour is the wanted one and the second the background. A colour on itself cannot
    // be read, so the third is taken, or white when none is given.
    EXPECT_EQ(pickReadable(accent, accent, light), light);
    EXPECT_EQ(pickReadable(accent, accent), QColor(Qt::white));
    // The ratio adds 0.05 to both luminances: 1.05 / 0.05 = 21, the largest there is.
    EXPECT_NEAR(contrastRatio(Qt::white, Qt::black), 21, 0.001);
}

TEST(Theme, DerivesItsPaletteFromTheScheme) {
    const AppPalette dark = defaultTheme(false).palette;
    EXPECT_EQ(dark.border.rgba(), 0x1AFFFFFFu);
    EXPECT_EQ(dark.danger.rgba(), 0xFFEF4444u);
    // Border and danger are the two colours that the dark theme does not take from the scheme.
    // Copying them over lets one comparison cover the rest of the palette.
    AppPalette rest = paletteFromScheme(defaultScheme(false));
    rest.border = dark.border;
    rest.danger = dark.danger;
    EXPECT_EQ(dark, rest);
    EXPECT_EQ(defaultTheme(true).palette, paletteFromScheme(defaultScheme(true)));
}

TEST(Theme, IsBuiltAgainOnlyForOtherColours) {
    ThemeCache cache;
    const auto build = [&cache](const QColor& background) {
        return cache.cachedAppTheme(defaultScheme(false), defaultGradients(false), background);
    };
    const auto first = build(Qt::black);
    EXPECT_EQ(build(Qt::black), first);
    const auto second = build(Qt::red);
    EXPECT_EQ(second->palette.surface, QColor(Qt::red));
    // Red took the place of black in the cache, so black has to be built a second time. The cache
    // does not collect a theme for each background it has seen.
    EXPECT_NE(build(Qt::black), first);
}

TEST(Theme, GradientsChangeHalfWay) {
    const AppGradients &light = defaultGradients(true), &dark = defaultGradients(false);
    // Gradients are not mixed: below 0.5 the first set holds, from 0.5 on the second. Palette
    // colours are mixed, so at 0.5 the canvas lies midway between the light and the dark one.
    EXPECT_EQ(lerpGradients(light, dark, 0.49).backdropGradient, light.backdropGradient);
    EXPECT_EQ(lerpGradients(light, dark, 0.5).backdropGradient, dark.backdropGradient);
    EXPECT_EQ(lerpGradients(light, dark, 1), dark);
    EXPECT_EQ(lerpPalette(defaultTheme(true).palette, defaultTheme(false).palette, 0.5).canvas.rgb(),
              qRgb(0x7F, 0x82, 0x86));
}

TEST(Theme, ChangesOnTheWholeScreen) {
    const auto light = std::make_shared<AppTheme>(defaultTheme(true));
    const auto dark = std::make_shared<AppTheme>(defaultTheme(false));
    // The application owns the style once it is set, so the pointer is not deleted here.
    auto* style = new AppStyle(light);
    QApplication::setStyle(style);
    QWidget window;
    QWidget child(&window);
    EXPECT_EQ(appPaletteOf(&child), light->palette);
    // A raised surface has two shadows in the light theme and one in the dark theme, so the count
    // shows which theme a widget draws with.
    EXPECT_EQ(elevationShadows(&child, true).size(), 2);

    style->setTheme(dark);
    // The new theme need not be there when setTheme returns, so the test waits for the child to
    // report exactly the dark palette.
    runUntil([&] { return appPaletteOf(&child) == dark->palette; });
    // Widgets take the toolkit's palette over in a later turn of the event loop.
    runUntil([&] { return child.palette().window().color() == dark->palette.canvas; });
    EXPECT_EQ(elevationShadows(&child, true).size(), 1);
}

TEST(AppStyle, MarksTheKeyboardsPlaceOnlyForTheKeyboard) {
    QApplication::setStyle(new AppStyle(std::make_shared<AppTheme>(defaultTheme(true))));
    QPushButton button;
    // Set by hand, as if the keyboard had moved the focus last; the mouse press has to take it
    // away again.
    button.setAttribute(Qt::WA_KeyboardFocusChange);
    QMouseEvent press(QEvent::MouseButtonPress, {}, {}, Qt::LeftButton, Qt::LeftButton, Qt::NoModifier);
    QCoreApplication::sendEvent(&button, &press);
    EXPECT_FALSE(button.testAttribute(Qt::WA_KeyboardFocusChange));
}

TEST(Surface, ShadowsHaveNoSeamsAtFractionalScales) {
    // At a scale of 1.25 these heights are 250, 251.25, 252.5 and 253.75 device pixels, so each
    // quarter of a pixel occurs once.
    for (const int height : {200, 201, 202, 203}) {
        QImage image(500, 500, QImage::Format_ARGB32_Premultiplied);
        image.setDevicePixelRatio(1.25);
        image.fill(Qt::white);
        QPainter painter(&image);
        painter.translate(0, height - 200);
        paintSurface(painter, QRect(100, 100, 200, height),
                     {.radius = 18, .shadows = {{Qt::black, {0, 11}, 26, -6}}});
        // Pixel 120 is 96 in the painter's units, 4 to the left of the box at 100. Without this
        // line a missing shadow would pass, since a white column has no seams either.
        EXPECT_NE(image.pixelColor(120, 260), QColor(Qt::white));
        for (int y = 230; y < 305; ++y) // beside the box, away from its corners
            EXPECT_EQ(image.pixel(120, y), image.pixel(120, 260)) << height << ' ' << y;
    }
}

TEST(TextLabel, TakesNoMoreLinesThanAllowed) {
    const QString text = QStringLiteral("one two three four five six seven eight nine ten\nand more");
    TextLabel label({20, 400, 1.5}, text);
    // One line is 20 * 1.5 = 30 high. Before a limit is set the label asks for one line, although
    // the text has a line break.
    EXPECT_EQ(label.sizeHint().height(), 30);
    label.setMaximumLines(2);
    // Even at 10000 pixels the line break makes two lines, 60 high; at 150 the text needs more,
    // and the limit holds it at 60.
    EXPECT_EQ(label.heightForWidth(10000), 60);
    EXPECT_EQ(label.heightForWidth(150), 60);
    // Zero lifts the limit, and the text then takes more than three lines of 30.
    label.setMaximumLines(0);
    EXPECT_GT(label.heightForWidth(150), 90);
}

TEST(TextLabel, HoldsWhateverTextComesFromOutside) {
    const struct {
        QString text;
        // The limit passed to setMaximumLines, where 0 means none.
        int lines;
    } cases[] = {{QStringLiteral("🇭🇰 Hong Kong 01"), 2},
                 {QStringLiteral("خادم e\u0301\u0302 طوكيو"), 2},
                 {QStringLiteral("Thank you 🙂\n\u200b"), 0},
                 {QStringLiteral("\u200b\u200b😀"), 1},
                 {QString(100'000, u'x'), 2},
                 {QStringLiteral("🇭🇰").repeated(30'000), 0}};
    for (const auto& c : cases) {
        TextLabel label({20, 400, 1.5}, c.text);
        label.setMaximumLines(c.lines);
        const bool isLong = c.text.size() > 1000;
        // Short texts are measured at 75 widths from 0 to 296, long ones at 150 alone, because
        // laying out 100'000 characters for each width would take too long.
        for (int width = isLong ? 150 : 0; width < 300; width += isLong ? 150 : 4) {
            const int height = label.heightForWidth(width);
            EXPECT_GE(height, 30) << c.text.left(20).toStdString() << " at " << width;
            // A long text without a limit may well be higher than 1000, so the bound is for short
            // ones.
            if (!isLong)
                EXPECT_LT(height, 1000) << c.text.toStdString() << " at " << width;
        }
        label.resize(300, 100);
        // The height cuts too: the row of flags has no line limit, but 100 pixels hold three lines
        // of 30.
        EXPECT_EQ(label.isCut(), isLong);
    }
}

TEST(TextLabel, IsMeasuredAnewWhenItChanges) {
    const auto measure = [](const TextLabel& label) {
        return std::tuple(label.sizeHint().width(), label.sizeHint().height(), label.heightForWidth(150));
    };
    const TextStyle style{20, 400, 1.5}, larger{40, 400, 1.2};
    const QString text = QStringLiteral("one two three four five six seven eight nine ten"),
                  other = text + text;
    TextLabel label(style, text);
    std::set seen{measure(label)};
    // Insertion succeeds for measures not seen before, so a label that answers with any earlier
    // result, not just the last one, fails.
    const auto differs = [&] { return seen.insert(measure(label)).second; };
    label.setText(other);
    EXPECT_TRUE(differs());
    label.setMaximumLines(0);
    EXPECT_TRUE(differs());
    label.setTextStyle(larger);
    EXPECT_TRUE(differs());
    // The font changes here without setTextStyle, and the measures must follow all the same.
    label.setFont(appFont(style));
    EXPECT_TRUE(differs());
}

TEST(Layout, FollowsTheMainWindow) {
    QWidget window;
    auto* dialog = new QDialog(&window);
    dialog->resize(100, 100);
    // The widths stand on both sides of the two borders. Spacing grows from 20 to 24 at 600,
    // padding from 16 to 24 at 900. The dialog is 100 wide throughout, so its own width would make
    // it compact in each case.
    const struct {
        int width;
        bool compact, wide;
        int padding, spacing;
    } cases[] = {{599, true, false, 16, 20},
                 {600, false, false, 16, 24},
                 {899, false, false, 16, 24},
                 {900, false, true, 24, 24}};
    for (const auto& c : cases) {
        window.resize(c.width, 500);
        EXPECT_EQ(isCompactWidth(dialog), c.compact) << c.width;
        EXPECT_EQ(isWideWidth(dialog), c.wide) << c.width;
        EXPECT_EQ(pagePadding(dialog), c.padding) << c.width;
        EXPECT_EQ(sectionSpacing(dialog), c.spacing) << c.width;
    }
}

TEST(Theme, TextsAndOutlinesStandOutInEveryColour) {
    for (const bool isLight : {true, false}) {
        for (const char16_t* colour :
             {u"", u"#5B59C9", u"#FFE000", u"#00FFC8", u"#101010", u"#FFFFFF", u"#808080"}) {
            BrandingStore store;
            const QString chosen = QString::fromUtf16(colour);
            // One colour is both the accent and the page, so the accent has no contrast of its own
            // to rely on.
            store.setInputs({}, {.primary = chosen, .lightBackground = chosen, .darkBackground = chosen});
            AppStyle* style = new AppStyle(std::make_shared<AppTheme>(
                buildAppTheme(store.schemeForBrightness(isLight), store.gradientsForBrightness(isLight),
                              store.backgroundForBrightness(isLight))));
            QApplication::setStyle(style);
            // The reference leads into the style, which the next setStyle deletes; it may not be
            // kept beyond this round.
            const AppTheme& theme = style->theme();
            const AppPalette& p = theme.palette;
            const std::string where = chosen.toStdString() + (isLight ? " light" : " dark");

            for (const QColor& background : {p.canvas, p.card, p.raisedSurface}) {
                for (const QColor& tone : {p.textPrimary, p.textSecondary, p.textTertiary, p.accent, p.info,
                                           p.success, p.warning, p.danger}) {
                    EXPECT_GE(contrastRatio(readableShade(tone, background), background), textContrast)
                        << where;
                    // A chip is tinted with 12 % of its own tone, so the text has to stand out
                    // from the mixture and not from the plain background.
                    const QColor chip = layered(colorWithAlpha(tone, 0.12), background);
                    EXPECT_GE(contrastRatio(readableShade(tone, chip), chip), textContrast) << where;
                }
            }
            for (const ButtonKind kind : {ButtonKind::filled, ButtonKind::outlined, ButtonKind::text}) {
                const ButtonStyle button = appButtonStyle(theme, kind);
                // The button's background is first laid over the card, so that one with
                // transparency is judged as it appears.
                EXPECT_GE(contrastRatio(button.foreground, layered(button.background, p.card)), textContrast)
                    << where;
            }
            // On the page itself: the edges of an empty box and of what is chosen, an icon, and a button.
            QCheckBox box;
            IconLabel icon(Icon::warning, 24, &AppPalette::accent);
            AppButton refresh(Icon::refresh, {});
            ChoiceGroup chips(ChoiceLook::chips);
            chips.setChoices({{.title = QStringLiteral("A")}});
            // The number says how many pixel columns from the left are searched: the first alone
            // where the outline must stand out, the whole width for the icon and the button.
            const std::pair<QWidget*, int> elements[] = {{&box, 1}, {&chips, 1}, {&icon, 24}, {&refresh, 48}};
            for (const auto& [element, width] : elements) {
                const QImage picture = element->grab().toImage();
                double strongest = 0;
                // The middle row is scanned for its strongest pixel, since most of an icon's area
                // may be empty.
                for (int x = 0; x < width; ++x)
                    strongest = std::max(
                        strongest, contrastRatio(picture.pixelColor(x, picture.height() / 2), p.canvas));
                EXPECT_GE(strongest, 2.9) << where << ' ' << element->metaObject()->className();
            }
        }
    }
}
