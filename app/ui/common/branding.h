// The name, logo and colours that the service gives the client, and those that the user sets.
#pragma once

#include "base/async/notifier.h"
#include "base/async/scoped_task.h"
#include "foundation/airport_profile.h"
#include "foundation/user_theme_colors.h"
#include "ui/common/palette.h"

#include <QImage>
#include <QString>
#include <QWidget>

class QUrl;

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

    // Told when an input is another than before.
    [[nodiscard]] Subscription observe(std::function<void()> changed);

private:
    bool isUntouched() const { return !m_brand && m_user == UserThemeColors(); }

    std::optional<AirportBranding> m_brand;
    UserThemeColors m_user;
    Stream<std::monostate> m_changes;
};

using FetchImage = std::function<Task<QByteArray>(QUrl link)>;

// The logo, or the first letter of the name for as long as there is none.
class BrandLogo : public QWidget {
    Q_OBJECT

public:
    struct Look {
        int size = 48;
        double radius = 14;
        double letterSize = 22;
    };

    explicit BrandLogo(FetchImage fetch, Look look = {48, 14, 22}, QWidget* parent = nullptr);

    void show(const QString& logoLink, const QString& name);
    TaskScope& taskScope() { return m_scope; }

protected:
    void paintEvent(QPaintEvent* event) override;

private:
    ScopedTask load(QUrl link);

    FetchImage m_fetch;
    Look m_look;
    QString m_link;
    QString m_name;
    QImage m_logo;
    TaskScope m_scope;
};

// What stands on the screen while the client starts: logo and name, dark in every theme.
class BootBrandScreen : public QWidget {
    Q_OBJECT

public:
    BootBrandScreen(const BrandingStore& store, FetchImage fetch, QWidget* parent = nullptr);

protected:
    void paintEvent(QPaintEvent* event) override;
};

} // namespace vossik
