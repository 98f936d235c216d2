/*
 * Turns an airport's branding and the user's own colours into the schemes, gradients and
 * backgrounds of the client, and builds the screen shown at the start. BrandingStore keeps both
 * inputs and computes results on request, so observers are only told that something changed and
 * ask again. A colour is looked up by falling through: the user's where there is one, then the
 * brand's, then a built-in one. The start screen reads the store once, when it is made, and keeps
 * its own fixed dark background.
 */
#include "ui/common/branding.h"

#include "base/regex.h"
#include "base/text.h"
#include "ui/common/progress_ring.h"
#include "ui/common/text_label.h"

#include <QPainter>
#include <QTimer>
#include <QVBoxLayout>

namespace vossik {

constexpr QColor builtInPrimary(0x5B, 0x59, 0xC9);
constexpr QColor bootBackground(0x0B, 0x0D, 0x11);

// Stricter than QColor, which would also take names such as "red" and short forms such as "#abc";
// these give nullopt here.
std::optional<QColor> parseBrandColor(const QString& text) {
    static const QRegularExpression form = regex(u"^#[0-9A-Fa-f]{6}$");
    return form.match(text).hasMatch() ? std::optional(QColor(text)) : std::nullopt;
}

// Missing and malformed texts are treated alike, so nested calls form an order of preference with
// the outermost first.
static QColor colorOr(const std::optional<QString>& text, const QColor& otherwise) {
    return parseBrandColor(text.value_or(QString())).value_or(otherwise);
}

void BrandingStore::setInputs(const std::optional<AirportBranding>& brand, const UserThemeColors& user) {
    // Equal inputs are dropped, so observers do not rebuild for nothing. The new ones are stored
    // before the signal, since observers read them back.
    if (brand == m_brand && user == m_user)
        return;
    m_brand = brand;
    m_user = user;
    m_changes.emit({});
}

Subscription BrandingStore::observe(std::function<void()> changed) {
    return m_changes.listen([changed = std::move(changed)](std::monostate) { changed(); });
}

// A name of blanks alone counts as none.
QString BrandingStore::displayName() const {
    const QString name = m_brand ? trimmed(m_brand->appName) : QString();
    return name.isEmpty() ? QStringLiteral("vossik") : name;
}

BrandColorScheme BrandingStore::schemeForBrightness(bool isLight) const {
    BrandColorScheme scheme = defaultScheme(isLight);
    if (isUntouched())
        return scheme;
    // Without a brand an empty one stands in, whose unset colours let the lookups fall through.
    const AirportBranding brand = m_brand.value_or(AirportBranding());
    scheme.accent = colorOr(m_user.primary, colorOr(brand.primaryColor, builtInPrimary));
    scheme.onAccent = blackOrWhiteOn(scheme.accent);
    scheme.second = colorOr(brand.secondaryColor, scheme.second);
    scheme.third = colorOr(brand.accentColor, QColor(0x10, 0xB9, 0x81));
    scheme.error = colorOr(brand.errorColor, scheme.error);
    if (isLight) {
        scheme.background =
            colorOr(m_user.lightBackground, colorOr(brand.lightCanvasColor, scheme.background));
        scheme.surface = colorOr(brand.lightSurfaceColor, scheme.surface);
        // The default is dereferenced even when the brand has a colour of its own, so
        // defaultScheme() must fill this field, and the outline and the muted text below.
        scheme.raisedSurface = colorOr(brand.lightSurfaceRaisedColor, *scheme.raisedSurface);
        scheme.outline = colorOr(brand.lightBorderColor, *scheme.outline);
        return scheme;
    }
    const QColor surface = colorOr(brand.surfaceColor, bootBackground);
    scheme.background = colorOr(m_user.darkBackground, surface);
    // A user who has changed nothing but the dark background keeps the default surfaces; only a
    // brand or a valid primary colour replaces them.
    if (m_brand || parseBrandColor(m_user.primary)) {
        scheme.surface = surface;
        scheme.raisedSurface = colorOr(brand.cardColor, QColor(0x11, 0x14, 0x19));
    }
    scheme.onSurface = colorOr(brand.textPrimaryColor, scheme.onSurface);
    scheme.onSurfaceMuted = colorOr(brand.textSecondaryColor, *scheme.onSurfaceMuted);
    return scheme;
}

AppGradients BrandingStore::gradientsForBrightness(bool isLight) const {
    AppGradients gradients = defaultGradients(isLight);
    if (isUntouched())
        return gradients;
    const AirportBranding brand = m_brand.value_or(AirportBranding());
    const QColor primary = schemeForBrightness(isLight).accent;
    // The user's primary colour beats even the brand's own gradient start; otherwise the gradient
    // would begin in a colour the user has replaced.
    const QColor start = parseBrandColor(m_user.primary) ? primary : colorOr(brand.gradientStart, primary);
    const QColor end =
        colorOr(brand.gradientEnd, colorOr(brand.secondaryColor, gradients.brandGradient.last()));
    gradients.brandGradient = {start, end};
    gradients.accentGradient.first() = primary;
    return gradients;
}

QColor BrandingStore::backgroundForBrightness(bool isLight) const {
    const std::optional<QString> brand = !m_brand  ? std::nullopt
                                         : isLight ? m_brand->lightSurfaceColor
                                                   : m_brand->surfaceColor;
    // The dark fallback depends on the inputs: with neither a brand nor a primary colour of the
    // user it is the lighter of the two darks.
    const QColor untouchedDark =
        m_brand || !m_user.primary.isEmpty() ? bootBackground : QColor(0x11, 0x14, 0x19);
    return colorOr(isLight ? m_user.lightBackground : m_user.darkBackground,
                   colorOr(brand, isLight ? QColor(Qt::white) : untouchedDark));
}

// Transparent stands for no colour of its own, whether the user's text is empty or malformed.
QColor BrandingStore::navigationForBrightness(bool isLight) const {
    return parseBrandColor(isLight ? m_user.lightNavigation : m_user.darkNavigation)
        .value_or(Qt::transparent);
}

BrandLogo::BrandLogo(FetchImage fetch, Look look, QWidget* parent)
    : ServiceImage(std::move(fetch), std::move(look), parent) {
    nameParts("boot_brand");
}

BootBrandScreen::BootBrandScreen(const BrandingStore& store, FetchImage fetch, QWidget* parent)
    : QWidget(parent) {
    const QString name = store.displayName();
    setAccessibleName(name);
    // In the built-in colour, like the program's icon that the user has just pressed.
    auto* logo = new BrandLogo(std::move(fetch), {.fill = [](const AppPalette&) { return builtInPrimary; }});
    logo->show(store.brand() ? store.brand()->logoUrl.value_or(QString()) : QString(), name);
    auto* label = new TextLabel({28, 700, 1.35, &AppPalette::textPrimary, -0.4}, name);
    // Fixed, like the background, because this screen is dark in a light theme too.
    label->setColor([](const AppPalette&) { return QColor(0xF4, 0xF6, 0xF8); });
    auto* row = new QHBoxLayout;
    row->setSpacing(14);
    row->addStretch();
    row->addWidget(logo);
    row->addWidget(label);
    row->addStretch();

    // A start that takes long must not look like one that hangs.
    constexpr int ringSize = 28, gap = 40;
    auto* ring = new ProgressRing(ringSize, 3);
    ring->setTrack([](const AppPalette&) { return bootBackground; });
    ring->hide();
    QSizePolicy policy = ring->sizePolicy();
    // The hidden ring keeps its place, so the logo does not jump when it appears.
    policy.setRetainSizeWhenHidden(true);
    ring->setSizePolicy(policy);
    // The ring is also the timer's context: if the screen is gone within the two seconds, the call
    // is dropped.
    QTimer::singleShot(2000, ring, &QWidget::show);
    auto* column = new QVBoxLayout(this);
    column->setContentsMargins(24, 0, 24, 0);
    column->setSpacing(0);
    column->addStretch();
    // Balances the gap and the ring below, 28 + 40 = 68 on either side, so that logo and name sit
    // in the exact middle.
    column->addSpacing(ringSize + gap);
    column->addLayout(row);
    column->addSpacing(gap);
    column->addWidget(ring, 0, Qt::AlignHCenter);
    column->addStretch();
}

// Must stay the colour that paintEvent() fills, as it is the answer to what lies behind the
// children.
QColor BootBrandScreen::backdrop(const AppPalette&) const {
    return bootBackground;
}

void BootBrandScreen::paintEvent(QPaintEvent*) {
    QPainter(this).fillRect(rect(), bootBackground);
}

} // namespace vossik
