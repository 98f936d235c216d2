/*
 * Holds the built-in colours for light and dark and works out the palettes that screens draw with.
 * paletteFromScheme() starts from the built-in palette of the scheme's brightness and puts in
 * colours of the scheme, either few or many. The lerp functions mix two themes, and the readable
 * functions choose between accent and text colour for a background. The built-in tables are
 * function statics, made on first use and handed out by reference, so they last until the program
 * ends.
 */
#include "ui/common/palette.h"

namespace vossik {

// The alpha comes first, and fromRgba() keeps it, where the QColor constructor for a QRgb would
// ignore it: 0x1A5B59C9 is 0x5B59C9 at 26 of 255, about a tenth.
static QColor argb(QRgb value) {
    return QColor::fromRgba(value);
}

// paletteFromScheme() works on a copy, so a scheme does not change these values.
static const AppPalette& defaultPalette(bool isLight) {
    static const AppPalette light{
        .canvas = argb(0xFFF2F7FB),
        .surface = argb(0xFFFFFFFF),
        .card = argb(0xFFFFFFFF),
        .raisedSurface = argb(0xFFF7FAFC),
        .border = argb(0xFFDCE6EE),
        .textPrimary = argb(0xFF111827),
        .textSecondary = argb(0xFF6B7280),
        .textTertiary = argb(0xFF667085),
        .accent = argb(0xFF5B59C9),
        .info = argb(0xFF5B59C9),
        .success = argb(0xFF10B981),
        .warning = argb(0xFFF59E0B),
        .danger = argb(0xFFEF4444),
    };
    static const AppPalette dark{
        .canvas = argb(0xFF0B0D11),
        .surface = argb(0xFF111419),
        .card = argb(0xFF111419),
        .raisedSurface = argb(0xFF191D24),
        .border = argb(0xFF272C35),
        .textPrimary = argb(0xFFF4F6F8),
        .textSecondary = argb(0xFF9299A5),
        .textTertiary = argb(0xFF7D8591),
        .accent = argb(0xFF5B59C9),
        .info = argb(0xFF7AA2F7),
        .success = argb(0xFF3CCB8C),
        .warning = argb(0xFFE5A84B),
        .danger = argb(0xFFEF6A78),
    };
    return isLight ? light : dark;
}

// Both schemes fill the optional colours raisedSurface, onSurfaceMuted and outline, so with them
// the fallbacks in paletteFromScheme() are not used.
const BrandColorScheme& defaultScheme(bool isLight) {
    static const BrandColorScheme light{
        .isLight = true,
        .accent = argb(0xFF5B59C9),
        .onAccent = argb(0xFFFFFFFF),
        .accentContainer = argb(0xFFEEF2FF),
        .onAccentContainer = argb(0xFF5B59C9),
        .second = argb(0xFF06B6D4),
        .onSecond = argb(0xFFFFFFFF),
        .secondContainer = argb(0xFFE0F7FA),
        .onSecondContainer = argb(0xFF006064),
        .third = argb(0xFFD946EF),
        .onThird = argb(0xFFFFFFFF),
        .thirdContainer = argb(0xFFFDE8FF),
        .onThirdContainer = argb(0xFF86198F),
        .error = argb(0xFFEF4444),
        .onError = argb(0xFFFFFFFF),
        .errorContainer = argb(0xFFFEE2E2),
        .onErrorContainer = argb(0xFF991B1B),
        .background = argb(0xFFF2F7FB),
        .onBackground = argb(0xFF111827),
        .surface = argb(0xFFFFFFFF),
        .onSurface = argb(0xFF111827),
        .raisedSurface = argb(0xFFF7FAFC),
        .onSurfaceMuted = argb(0xFF6B7280),
        .outline = argb(0xFFDCE6EE),
        .outlineFaint = argb(0xFFE8EFF4),
        .shadow = argb(0xFF000000),
        .scrim = argb(0xFF000000),
        .inverseSurface = argb(0xFF111827),
        .onInverseSurface = argb(0xFFFFFFFF),
    };
    // The containers and outlines are translucent here and take on what lies below them. With
    // `derive` the border of the palette is therefore white at 26 of 255, where the built-in dark
    // palette has an opaque one.
    static const BrandColorScheme dark{
        .isLight = false,
        .accent = argb(0xFF5B59C9),
        .onAccent = argb(0xFFFFFFFF),
        .accentContainer = argb(0x1A5B59C9),
        .onAccentContainer = argb(0xFFC084FC),
        .second = argb(0xFF06B6D4),
        .onSecond = argb(0xFFFFFFFF),
        .secondContainer = argb(0x1A06B6D4),
        .onSecondContainer = argb(0xFF22D3EE),
        .third = argb(0xFFD946EF),
        .onThird = argb(0xFFFFFFFF),
        .thirdContainer = argb(0x1AD946EF),
        .onThirdContainer = argb(0xFFF0ABFC),
        .error = argb(0xFFEF4444),
        .onError = argb(0xFFFFFFFF),
        .errorContainer = argb(0x1AEF4444),
        .onErrorContainer = argb(0xFFF87171),
        .background = argb(0xFF0B0D11),
        .onBackground = argb(0xFFF4F6F8),
        .surface = argb(0xFF111419),
        .onSurface = argb(0xFFF4F6F8),
        .raisedSurface = argb(0xFF191D24),
        .onSurfaceMuted = argb(0xFF9299A5),
        .outline = argb(0x1AFFFFFF),
        .outlineFaint = argb(0x0DFFFFFF),
        .shadow = argb(0xFF000000),
        .scrim = argb(0xFF000000),
        .inverseSurface = argb(0xFFE8ECF2),
        .onInverseSurface = argb(0xFF111419),
    };
    return isLight ? light : dark;
}

// The backdrop has three colours, the other gradients two, so painting must go by the length of
// the list.
const AppGradients& defaultGradients(bool isLight) {
    static const AppGradients light{
        .brandGradient = {argb(0xFF5B59C9), argb(0xFF06B6D4)},
        .accentGradient = {argb(0xFF5B59C9), argb(0xFFD946EF)},
        .backdropGradient = {argb(0xFFF8F8FC), argb(0xFFF0F0F8), argb(0xFFE8E8F4)},
        .glassGradient = {argb(0xCCFFFFFF), argb(0x99FFFFFF)},
        .glassBorder = argb(0xB3FFFFFF),
        .glassColors = {argb(0xCCFFFFFF), argb(0x99FFFFFF)},
        .faintShadow = argb(0x14000000),
        .highlight = argb(0xD9FFFFFF),
        .faintLine = argb(0x1A000000),
        .mutedText = argb(0xFF6B7280),
        .successBackground = argb(0xFFD1FAE5),
        .successBorder = argb(0xFF6EE7B7),
        .successForeground = argb(0xFF059669),
        .warningBackground = argb(0xFFFEF3C7),
        .warningBorder = argb(0xFFFCD34D),
        .warningForeground = argb(0xFFD97706),
        .cyanBackground = argb(0xFFCFFAFE),
        .cyanBorder = argb(0xFF67E8F9),
        .cyanForeground = argb(0xFF0891B2),
        .violetBackground = argb(0xFFF3E8FF),
        .violetBorder = argb(0xFFD8B4FE),
        .violetForeground = argb(0xFF7C3AED),
        .neutralBackground = argb(0xFFF3F4F6),
        .neutralBorder = argb(0xFFE5E7EB),
        .neutralForeground = argb(0xFF7A7A9A),
    };
    // The backgrounds of states are tints at alpha 0x1A with stronger borders, 0x4D or for neutral
    // 0x26, while those of the light set are opaque.
    static const AppGradients dark{
        .brandGradient = {argb(0xFF5B59C9), argb(0xFF06B6D4)},
        .accentGradient = {argb(0xFF5B59C9), argb(0xFFD946EF)},
        .backdropGradient = {argb(0xFF0B0D11), argb(0xFF111419), argb(0xFF0F1217)},
        .glassGradient = {argb(0x0DFFFFFF), argb(0x05FFFFFF)},
        .glassBorder = argb(0x1AFFFFFF),
        .glassColors = {argb(0x1AFFFFFF), argb(0x0DFFFFFF)},
        .faintShadow = argb(0x26FFFFFF),
        .highlight = argb(0x1AFFFFFF),
        .faintLine = argb(0x26FFFFFF),
        .mutedText = argb(0xFFA8B0BC),
        .successBackground = argb(0x1A10B981),
        .successBorder = argb(0x4D10B981),
        .successForeground = argb(0xFF34D399),
        .warningBackground = argb(0x1AF59E0B),
        .warningBorder = argb(0x4DF59E0B),
        .warningForeground = argb(0xFFFBBF24),
        .cyanBackground = argb(0x1A06B6D4),
        .cyanBorder = argb(0x4D06B6D4),
        .cyanForeground = argb(0xFF22D3EE),
        .violetBackground = argb(0x1A5B59C9),
        .violetBorder = argb(0x4D5B59C9),
        .violetForeground = argb(0xFFC084FC),
        .neutralBackground = argb(0x1AFFFFFF),
        .neutralBorder = argb(0x26FFFFFF),
        .neutralForeground = argb(0xFFA8B0BC),
    };
    return isLight ? light : dark;
}

AppPalette paletteFromScheme(const BrandColorScheme& scheme, bool derive) {
    // textTertiary, success and warning keep these built-in values in either case, as the scheme
    // has no colours for them.
    AppPalette palette = defaultPalette(scheme.isLight);
    palette.accent = scheme.accent;
    // In the built-in light palette info equals the accent, and it stays so with a new one; in the
    // dark palette it keeps its own colour.
    if (scheme.isLight)
        palette.info = scheme.accent;
    if (derive) {
        palette.canvas = scheme.background;
        palette.surface = palette.card = scheme.surface;
        // A scheme may lack raisedSurface, outline and onSurfaceMuted, and a required colour then
        // takes their place. Without an outline the border gets the full strength of onBackground.
        palette.raisedSurface = scheme.raisedSurface.value_or(scheme.surface);
        palette.border = scheme.outline.value_or(scheme.onBackground);
        palette.textPrimary = scheme.onSurface;
        palette.textSecondary = scheme.onSurfaceMuted.value_or(scheme.onSurface);
        palette.danger = scheme.error;
    }
    return palette;
}

AppPalette lerpPalette(const AppPalette& from, const AppPalette& to, double share) {
    using P = AppPalette;
    AppPalette result = from;
    // Goes over the members by pointer. A colour added to AppPalette must be added here too, or it
    // keeps the value of `from` even at a share of 1.
    for (const auto color :
         {&P::canvas, &P::surface, &P::card, &P::raisedSurface, &P::border, &P::textPrimary,
          &P::textSecondary, &P::textTertiary, &P::accent, &P::info, &P::success, &P::warning, &P::danger})
        result.*color = blendColors(from.*color, to.*color, share);
    return result;
}

AppGradients lerpGradients(const AppGradients& from, const AppGradients& to, double share) {
    using G = AppGradients;
    // The lists and the pair glassColors are not mixed but switch halfway: 0.49 still has those of
    // `from`, 0.5 those of `to`.
    AppGradients result = share < 0.5 ? from : to;
    // Single colours are mixed all the way; one missing from this list would jump at 0.5 as the
    // gradients do.
    for (const auto color :
         {&G::glassBorder,       &G::faintShadow,       &G::highlight,         &G::faintLine,
          &G::mutedText,         &G::successBackground, &G::successBorder,     &G::successForeground,
          &G::warningBackground, &G::warningBorder,     &G::warningForeground, &G::cyanBackground,
          &G::cyanBorder,        &G::cyanForeground,    &G::violetBackground,  &G::violetBorder,
          &G::violetForeground,  &G::neutralBackground, &G::neutralBorder,     &G::neutralForeground})
        result.*color = blendColors(from.*color, to.*color, share);
    return result;
}

// The accent is the first choice, textPrimary the fallback. The background must be the one really
// painted, or the choice is made for another contrast.
QColor readableOn(const AppPalette& palette, const QColor& background) {
    return pickReadable(palette.accent, background, palette.textPrimary);
}

QColor readableOnCard(const AppPalette& palette) {
    return readableOn(palette, palette.card);
}

// Apart from readableOnCard() because the two backgrounds can differ, so that the accent may be
// readable on only one of them.
QColor readableOnRaisedSurface(const AppPalette& palette) {
    return readableOn(palette, palette.raisedSurface);
}

} // namespace vossik
