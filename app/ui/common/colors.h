// Sums with colours: alpha, blending, and what can be read on what.
#pragma once

#include <QColor>
#include <optional>

namespace vossik {

// With another alpha: a fraction up to 1, or an alpha byte above that.
QColor colorWithAlpha(const QColor& color, double opacity);

QColor blendColors(const QColor& from, const QColor& to, double share);

// How well two colours stand apart, 1 to 21, as the accessibility guidelines (WCAG 2) define it.
double contrastRatio(const QColor& a, const QColor& b);

QColor blackOrWhiteOn(const QColor& background);

// The colour itself where it can be read on the background, or else a darker or lighter one. Text needs a
// contrast of 4.5, outlines one of 3.
constexpr double textContrast = 4.5, outlineContrast = 3;
QColor readableShade(const QColor& color, const QColor& background, double contrast = textContrast);

// What is seen where a colour lies on an opaque one.
QColor layered(const QColor& color, const QColor& below);

// The first of the two colours that can be read on the background, or else black or white.
QColor pickReadable(const QColor& candidate, const QColor& background,
                    const std::optional<QColor>& second = std::nullopt);

} // namespace vossik
