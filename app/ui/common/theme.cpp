/*
 * Turns brand colours into what widgets paint with: palettes, fonts, outlines, button styles and
 * shadows. appThemeOf() is where a widget gets its theme, from the AppStyle it wears or else from
 * a built-in pair; appPaletteOf() and elevationShadows() go through it. The functions for surfaces
 * and buttons take a palette or theme from their caller and keep no state. ThemeCache holds on to
 * the last theme built.
 */
#include "ui/common/theme.h"

#include "ui/common/app_style.h"

namespace vossik {

AppTheme buildAppTheme(const BrandColorScheme& scheme, const AppGradients& gradients,
                       const QColor& background) {
    AppTheme theme{scheme, gradients, paletteFromScheme(scheme, true)};
    // Replaces the surface after the palette is derived, so the other colours still follow from
    // the scheme alone.
    theme.palette.surface = background;
    return theme;
}

// Keeps one theme. Equal arguments give the same object again, and whoever still holds an earlier
// one keeps it alive by its shared pointer.
std::shared_ptr<const AppTheme> ThemeCache::cachedAppTheme(const BrandColorScheme& scheme,
                                                           const AppGradients& gradients,
                                                           const QColor& background) {
    if (!m_theme || m_theme->scheme != scheme || m_theme->gradients != gradients ||
        m_background != background) {
        m_theme = std::make_shared<const AppTheme>(buildAppTheme(scheme, gradients, background));
        m_background = background;
    }
    return m_theme;
}

const AppTheme& appThemeOf(const QWidget* context) {
    if (const auto* style = qobject_cast<const AppStyle*>(context->style()))
        return style->theme();
    const auto builtIn = [](bool isLight) {
        const BrandColorScheme& scheme = defaultScheme(isLight);
        return AppTheme{scheme, defaultGradients(isLight), paletteFromScheme(scheme)};
    };
    // Built at the first need and kept until the program ends, so references to them stay valid.
    static const AppTheme light = builtIn(true), dark = builtIn(false);
    // Lightness runs from 0 to 255: a white window gets the light theme, one of #202020 with
    // lightness 32 the dark one.
    return context->palette().window().color().lightness() > 127 ? light : dark;
}

AppPalette appPaletteOf(const QWidget* context) {
    return appThemeOf(context).palette;
}

QFont appFont(const TextStyle& style) {
    QFont font;
    if (style.isMonospaced)
        font.setFamilies({QStringLiteral("Consolas"), QStringLiteral("DejaVu Sans Mono"),
                          QStringLiteral("Microsoft YaHei UI"), QStringLiteral("monospace")});
    else
        font.setFamilies({QStringLiteral("Segoe UI"), QStringLiteral("Microsoft YaHei UI"),
                          QStringLiteral("Microsoft YaHei"), QStringLiteral("Noto Sans SC"),
                          QStringLiteral("sans-serif")});
    // In pixels and not points, because TextLabel works out its line height from the same number.
    font.setPixelSize(style.size);
    font.setWeight(QFont::Weight(style.weight));
    font.setLetterSpacing(QFont::AbsoluteSpacing, style.letterSpacing);
    return font;
}

Surface cardSurface(const AppPalette& palette) {
    return {.background = palette.card, .border = palette.border, .radius = 18};
}

Surface inputFieldTheme(const AppPalette& palette, FieldState state) {
    Surface field{.background = palette.raisedSurface, .border = palette.border, .radius = 12};
    // Comes first, so a disabled field shows neither focus nor error. Otherwise an error decides
    // the colour and the focus the width: a wrong field with the focus is outlined in the danger
    // colour, 1.5 wide.
    if (!state.enabled) {
        field.border = colorWithAlpha(palette.border, palette.border.alphaF() * 0.6);
    } else if (state.focused || state.wrong) {
        field.border =
            readableShade(state.wrong ? palette.danger : palette.accent, field.background, outlineContrast);
        field.borderWidth = state.focused ? 1.5 : 1;
    }
    return field;
}

ButtonStyle appButtonStyle(const AppTheme& theme, ButtonKind kind) {
    // What the kinds share; a case below changes just what differs. The text kind therefore gets
    // neither background nor border.
    ButtonStyle style{.foreground = theme.palette.textSecondary,
                      .disabledForeground = colorWithAlpha(theme.palette.textPrimary, 0.38)};
    switch (kind) {
    case ButtonKind::icon:
        style.padding = {12, 12};
        break;
    case ButtonKind::text:
        style.foreground = theme.palette.textPrimary;
        break;
    case ButtonKind::outlined:
        style.foreground = theme.palette.textPrimary;
        style.border = theme.palette.border;
        style.fontWeight = 600;
        break;
    case ButtonKind::filled:
        style.background = theme.palette.accent;
        // Stands on the accent colour, where the palette's text colours need not be readable.
        style.foreground = theme.scheme.onAccent;
        style.disabledBackground = colorWithAlpha(theme.palette.textPrimary, 0.1);
        style.fontWeight = 600;
        break;
    }
    return style;
}

// Without `visible` there is no glow either. A light theme has two neutral shadows, a dark one a
// single stronger one; the glow comes last, in the accent colour.
QList<Shadow> elevationShadows(const QWidget* context, bool visible, bool glow) {
    if (!visible)
        return {};
    const AppTheme& theme = appThemeOf(context);
    const QColor& accent = theme.palette.accent;
    QList<Shadow> shadows;
    if (theme.scheme.isLight) {
        shadows = {{colorWithAlpha(Qt::black, 0.07), {0, 2}, 7, -2},
                   {colorWithAlpha(QColor(0x34, 0x40, 0x54), 0.16), {0, 11}, 26, -6}};
        if (glow)
            shadows += Shadow{colorWithAlpha(accent, 0.16), {0, 10}, 30, -8};
    } else {
        shadows = {{colorWithAlpha(Qt::black, 0.28), {0, 6}, 18, -2}};
        if (glow)
            shadows += Shadow{colorWithAlpha(accent, 0.14), {0, 8}, 24, -7};
    }
    return shadows;
}

} // namespace vossik
