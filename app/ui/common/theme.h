// What all screens look like in one brightness: colours, type and the looks of the usual elements.
#pragma once

#include "ui/common/palette.h"
#include "ui/common/surface.h"

#include <QFont>
#include <QMargins>
#include <QSize>
#include <memory>

class QWidget;

namespace vossik {

struct AppTheme {
    BrandColorScheme scheme;
    AppGradients gradients;
    AppPalette palette;
};

AppTheme buildAppTheme(const BrandColorScheme& scheme, const AppGradients& gradients,
                       const QColor& background);

// Keeps the theme that was built last, so that asking again with the same colours costs nothing.
class ThemeCache {
public:
    std::shared_ptr<const AppTheme> cachedAppTheme(const BrandColorScheme& scheme,
                                                   const AppGradients& gradients, const QColor& background);

private:
    QColor m_background;
    std::shared_ptr<const AppTheme> m_theme;
};

// The theme that a widget is drawn in; a built-in one where the application's style is not ours. The
// reference holds until the theme changes: use it while painting.
const AppTheme& appThemeOf(const QWidget* context);
AppPalette appPaletteOf(const QWidget* context);

struct TextStyle {
    int size; // logical pixels
    int weight = 400;
    double height = 1.4; // of a line, as a multiple of the size
    QColor AppPalette::* color = &AppPalette::textPrimary;
    double letterSpacing = 0;
    bool isMonospaced = false;
};

// The type scale. Screens take a style from here unless they name sizes of their own.
namespace appTextTheme {
inline constexpr TextStyle displayLarge{28, 700, 1.15};
inline constexpr TextStyle displayMedium{24, 700, 1.2};
inline constexpr TextStyle headlineLarge{28, 700, 1.2};
inline constexpr TextStyle headlineMedium{24, 700, 1.25};
inline constexpr TextStyle headlineSmall{20, 600, 1.3};
inline constexpr TextStyle titleLarge{20, 700, 1.3};
inline constexpr TextStyle titleMedium{16, 600, 1.4};
inline constexpr TextStyle titleSmall{14, 600, 1.4};
inline constexpr TextStyle bodyLarge{16, 400, 1.55};
inline constexpr TextStyle bodyMedium{16, 400, 1.5, &AppPalette::textSecondary};
inline constexpr TextStyle bodySmall{14, 400, 1.45, &AppPalette::textTertiary};
inline constexpr TextStyle labelLarge{14, 600, 1.3};
inline constexpr TextStyle labelMedium{13, 500, 1.3, &AppPalette::textSecondary};
inline constexpr TextStyle labelSmall{12, 500, 1.3, &AppPalette::textTertiary};
inline constexpr TextStyle appBarTitle{18, 600, 1.3};
inline constexpr TextStyle dialogTitle{20, 700, 1.3};
inline constexpr TextStyle dialogContent{14, 400, 1.5, &AppPalette::textSecondary};
inline constexpr TextStyle code{13, 400, 1.5, &AppPalette::textPrimary, 0, true}; // addresses, logs
} // namespace appTextTheme

QFont appFont(const TextStyle& style);

Surface cardSurface(const AppPalette& palette);

struct FieldState {
    bool enabled = true;
    bool focused = false;
    bool wrong = false; // what was entered is refused
};
Surface inputFieldTheme(const AppPalette& palette, FieldState state);

struct ButtonStyle {
    QColor background = Qt::transparent;
    QColor foreground;
    QColor disabledBackground = Qt::transparent;
    QColor disabledForeground;
    QColor border = Qt::transparent;
    int fontWeight = 500;
    QSize padding{20, 14}; // on each side
    QSize minimumSize{48, 48};
    double radius = 12;
};

enum class ButtonKind { icon, text, outlined, filled };
ButtonStyle appButtonStyle(const AppTheme& theme, ButtonKind kind);

// Shadows of what lies above the page; `glow` adds light in the accent colour.
QList<Shadow> elevationShadows(const QWidget* context, bool visible, bool glow = false);

} // namespace vossik
