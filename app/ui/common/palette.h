// The colours that screens draw with, and the colour scheme that they are derived from.
#pragma once

#include "ui/common/colors.h"

#include <QList>
#include <functional>
#include <utility>

namespace vossik {

struct AppPalette {
    QColor canvas;        // page background
    QColor surface;       // window
    QColor card;          // cards and dialogs
    QColor raisedSurface; // input fields, hover panels, toasts, outlined buttons
    QColor border;
    QColor textPrimary;
    QColor textSecondary;
    QColor textTertiary; // hints and captions
    QColor accent;       // brand colour: selection, focus, progress
    QColor info;
    QColor success;
    QColor warning;
    QColor danger;

    bool operator==(const AppPalette&) const = default;
};

// A colour that follows the theme: &AppPalette::danger, or a sum of several.
using PaletteColor = std::function<QColor(const AppPalette&)>;

// Gradients, which all run from the top left to the bottom right, and decorative colours.
struct AppGradients {
    QList<QColor> brandGradient;
    QList<QColor> accentGradient;
    QList<QColor> backdropGradient;
    QList<QColor> glassGradient;
    QColor glassBorder;
    std::pair<QColor, QColor> glassColors;
    QColor faintShadow, highlight, faintLine, mutedText;
    QColor successBackground, successBorder, successForeground;
    QColor warningBackground, warningBorder, warningForeground;
    QColor cyanBackground, cyanBorder, cyanForeground;
    QColor violetBackground, violetBorder, violetForeground;
    QColor neutralBackground, neutralBorder, neutralForeground;

    bool operator==(const AppGradients&) const = default;
};

// The colours of one brightness, which branding and the user can replace.
struct BrandColorScheme {
    bool isLight;
    QColor accent, onAccent, accentContainer, onAccentContainer;
    QColor second, onSecond, secondContainer, onSecondContainer;
    QColor third, onThird, thirdContainer, onThirdContainer;
    QColor error, onError, errorContainer, onErrorContainer;
    QColor background, onBackground, surface, onSurface;
    std::optional<QColor> raisedSurface, onSurfaceMuted, outline;
    QColor outlineFaint, shadow, scrim, inverseSurface, onInverseSurface;

    bool operator==(const BrandColorScheme&) const = default;
};

const BrandColorScheme& defaultScheme(bool isLight);
const AppGradients& defaultGradients(bool isLight);

// The built-in palette of the scheme's brightness in the scheme's accent; with `derive` all that the scheme
// has a colour for comes from it.
AppPalette paletteFromScheme(const BrandColorScheme& scheme, bool derive = false);

// On the way from one theme to another; `share` runs from 0 to 1.
AppPalette lerpPalette(const AppPalette& from, const AppPalette& to, double share);
AppGradients lerpGradients(const AppGradients& from, const AppGradients& to, double share);

// The accent where it can be read on the background, or else a text colour.
QColor readableOn(const AppPalette& palette, const QColor& background);
// The same on the backgrounds that most text stands on, for use as a PaletteColor.
QColor readableOnCard(const AppPalette& palette);
QColor readableOnRaisedSurface(const AppPalette& palette);

} // namespace vossik
