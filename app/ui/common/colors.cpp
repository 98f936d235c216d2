/*
 * Mixes colours channel by channel and measures how well they can be told apart. readableShade and
 * pickReadable try their candidates with contrastRatio and fall back to black or white, so they
 * return a colour even when no candidate passes. Translucent colours have to go through layered
 * before they are measured, since relativeLuminance leaves alpha out.
 */
#include "ui/common/colors.h"

#include <cmath>

namespace vossik {

static double relativeLuminance(const QColor& color) {
    const auto linear = [](double channel) {
        return channel <= 0.03928 ? channel / 12.92 : std::pow((channel + 0.055) / 1.055, 2.4);
    };
    return 0.2126 * linear(color.redF()) + 0.7152 * linear(color.greenF()) + 0.0722 * linear(color.blueF());
}

QColor colorWithAlpha(const QColor& color, double opacity) {
    // Exactly 1 is still a fraction and means opaque, not alpha byte 1. 0.5 gives 128, and 138
    // stays 138.
    const double alpha = std::round(opacity <= 1 ? opacity * 255 : opacity);
    return QColor(color.red(), color.green(), color.blue(), int(std::clamp(alpha, 0.0, 255.0)));
}

QColor blendColors(const QColor& from, const QColor& to, double share) {
    const auto channel = [share](int a, int b) {
        return std::clamp(int(std::lround(a + (b - a) * share)), 0, 255);
    };
    return QColor(channel(from.red(), to.red()), channel(from.green(), to.green()),
                  channel(from.blue(), to.blue()), channel(from.alpha(), to.alpha()));
}

double contrastRatio(const QColor& a, const QColor& b) {
    const auto [darker, lighter] = std::minmax({relativeLuminance(a), relativeLuminance(b)});
    return (lighter + 0.05) / (darker + 0.05);
}

QColor blackOrWhiteOn(const QColor& background) {
    // Near a luminance of 0.179 black and white do equally well: 1.05 / 0.229 and 0.229 / 0.05 are
    // both about 4.58.
    return relativeLuminance(background) > 0.179 ? QColor(Qt::black) : QColor(Qt::white);
}

QColor readableShade(const QColor& color, const QColor& background, double contrast) {
    const QColor end = blackOrWhiteOn(background);
    // Steps of a twentieth towards black or white, of which the first that passes is taken, so the
    // colour changes little more than it must.
    for (double share = 0; share < 1; share += 0.05)
        if (const QColor shade = blendColors(color, end, share);
            contrastRatio(layered(shade, background), background) >= contrast)
            return shade;
    return end;
}

QColor layered(const QColor& color, const QColor& below) {
    return blendColors(below, QColor(color.red(), color.green(), color.blue()), color.alphaF());
}

QColor pickReadable(const QColor& candidate, const QColor& background, const std::optional<QColor>& second) {
    if (contrastRatio(candidate, background) >= textContrast)
        return candidate;
    if (second && contrastRatio(*second, background) >= textContrast)
        return *second;
    return blackOrWhiteOn(background);
}

} // namespace vossik
