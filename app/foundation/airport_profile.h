// What the service tells about an airport, a provider of the proxy service: who it is, what it offers and how
// it looks.
#pragma once

#include "base/json.h"

#include <QStringList>

namespace vossik {

struct AirportFeatures {
    bool isRegistrationEnabled = true;
    bool isPaymentEnabled = true;
    bool isInvitationEnabled = true;
    std::int64_t maximumDevices = 3;
    double latencyMultiplier = 1.0;
    bool isCheckInEnabled = true;
    bool isTransferEnabled = false;
    bool isEmailVerificationRequired = false;
    bool isRecaptchaEnabled = false;
    QString recaptchaSiteKey;
    bool isCustomerServiceEnabled = false;

    static AirportFeatures fromJson(const Json& object);
    Json toJson() const;
    bool operator==(const AirportFeatures&) const = default;
};

// Colours are the texts that the service sends, such as "#5B59C9".
struct AirportBranding {
    QString appName = QStringLiteral("App");
    std::optional<QString> logoUrl;
    std::int64_t themeVersion = 1;
    QString primaryColor = QStringLiteral("#5B59C9");
    std::optional<QString> secondaryColor;
    std::optional<QString> accentColor;
    std::optional<QString> gradientStart;
    std::optional<QString> gradientEnd;
    std::optional<QString> surfaceColor;
    std::optional<QString> cardColor;
    std::optional<QString> sidebarColor;
    std::optional<QString> lightCanvasColor;
    std::optional<QString> lightSurfaceColor;
    std::optional<QString> lightSurfaceRaisedColor;
    std::optional<QString> lightBorderColor;
    std::optional<QString> textPrimaryColor;
    std::optional<QString> textSecondaryColor;
    std::optional<QString> successColor;
    std::optional<QString> warningColor;
    std::optional<QString> errorColor;
    std::optional<QString> latencyLowColor;
    std::optional<QString> latencyMediumColor;
    std::optional<QString> latencyHighColor;
    QString buttonStyle = QStringLiteral("default");
    QString homeLayout = QStringLiteral("default");
    std::optional<QString> supportUrl;
    std::optional<QString> websiteUrl;
    std::optional<QString> telegramUrl;
    std::optional<QString> qqGroup;
    std::optional<QString> helpUrl;
    std::optional<QString> termsUrl;
    std::optional<QString> privacyUrl;

    static AirportBranding fromJson(const Json& object);
    Json toJson() const;
    bool operator==(const AirportBranding&) const = default;
};

struct AirportSubscriptionPolicy {
    std::int64_t updateInterval = 3600; // seconds
    QStringList formats = {QStringLiteral("clash"), QStringLiteral("v2ray")};
    bool isUpdateAutomatic = true;

    static AirportSubscriptionPolicy fromJson(const Json& object);
    Json toJson() const;
    bool operator==(const AirportSubscriptionPolicy&) const = default;
};

struct AirportAnnouncement {
    std::int64_t id = 0;
    QString content;
    std::optional<QString> title;
    std::int64_t updatedAt = 0;
    bool isImportant = false;

    static AirportAnnouncement fromJson(const Json& object);
    Json toJson() const;
    bool operator==(const AirportAnnouncement&) const = default;
};

struct AirportProfile {
    QString airportId;
    QString airportName;
    QString panelType = QStringLiteral("sspanel");
    std::optional<QString> inviteDomain;
    QStringList dnsList;
    QStringList apiDomains;
    AirportFeatures features;
    AirportBranding branding;
    AirportSubscriptionPolicy subscription;
    std::optional<AirportAnnouncement> announcement;
    std::optional<Json> providerV3Contract;   // an object
    std::optional<Json> providerApiSelection; // an object

    // A value of the wrong type anywhere is a TypeError, and no part of the document counts.
    static AirportProfile fromJson(const Json& object);
    Json toJson() const;
    bool operator==(const AirportProfile&) const = default;

    // An address of the API is none that a person can be invited to.
    static bool isUsableInviteDomain(const std::optional<QString>& domain);
};

} // namespace vossik
