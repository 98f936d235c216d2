// The name, logo and colours that the service gives the client, and those that the user sets.
#pragma once

#include "base/async/notifier.h"
#include "foundation/airport_profile.h"
#include "foundation/user_theme_colors.h"
#include "ui/common/panel.h"
#include "ui/common/service_image.h"

#include <QString>
#include <QWidget>

namespace vossik {

// "#" and six hexadecimal digits, in either case.
std::optional<QColor> parseBrandColor(const QString& text);

// Colours that are absent or no colours leave the built-in ones as they are.
class BrandingStore {
public:
    void setInputs(const std::optional<AirportBranding>& brand, const UserThemeColors& user);

    const std::optional<AirportBranding>& brand() const { return m_brand; }
    // What the client calls itself.
    QString displayName() const;

    BrandColorScheme schemeForBrightness(bool isLight) const;
    AppGradients gradientsForBrightness(bool isLight) const;
    QColor backgroundForBrightness(bool isLight) const;
    // Of the bars that lead from page to page; transparent unless the user has chosen one.
    QColor navigationForBrightness(bool isLight) const;

    // Told when an input is another than before.
    [[nodiscard]] Subscription observe(std::function<void()> changed);

private:
    bool isUntouched() const { return !m_brand && m_user == UserThemeColors(); }

    std::optional<AirportBranding> m_brand;
    UserThemeColors m_user;
    Stream<std::monostate> m_changes;
};

// The client's logo.
class BrandLogo : public ServiceImage {
    Q_OBJECT

public:
    explicit BrandLogo(FetchImage fetch, Look look = {}, QWidget* parent = nullptr);
};

// What stands on the screen while the client starts: logo and name, dark in every theme.
class BootBrandScreen : public QWidget, public Backdrop {
    Q_OBJECT

public:
    BootBrandScreen(const BrandingStore& store, FetchImage fetch, QWidget* parent = nullptr);

    QColor backdrop(const AppPalette&) const override;

protected:
    void paintEvent(QPaintEvent* event) override;
};

} // namespace vossik
