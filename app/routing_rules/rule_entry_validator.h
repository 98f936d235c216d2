// Decides whether a rule entry can be kept by the service's cloud groups, which drop or cut some texts that
// work on this device.
#pragma once

#include "base/enumeration.h"

namespace vossik {

VOSSIK_ENUMERATION(LocalOnlyCause, none, emptyDomain, longDomain, characterInDomain, emptyLabel, longLabel,
                   emptyKeyword, longKeyword, spaceInKeyword, characterInKeyword, emptyExpression,
                   longExpression, controlInExpression, emptyGeoip, longGeoip, invalidGeoip, invalidGeosite,
                   commentSign, emptyEntry, firstCharacter, controlCharacter, longEntry);

// Why an entry stays on this device. What is to blame is the character or the part that the cause is about.
struct LocalOnlyReason {
    LocalOnlyCause cause = LocalOnlyCause::none;
    QString blamed;

    bool operator==(const LocalOnlyReason&) const = default;
};

struct LocalOnlyRule {
    QString rule;
    LocalOnlyReason reason;

    bool operator==(const LocalOnlyRule&) const = default;
};

// Either the text that the service stores and compares, or why the entry stays on this device.
struct UploadCheck {
    QString serviceForm;
    LocalOnlyReason reason;

    bool isUploadable() const { return reason.cause == LocalOnlyCause::none; }
};

struct RuleEntryValidator {
    // `value` is the entry's match form, or `raw` itself when it has none; `raw` is the entry as written.
    static UploadCheck checkUploadable(QStringView value, QStringView raw);

    // The same for an entry as written, in any dialect.
    static UploadCheck checkHost(const QString& host);

    // Why the service would not read this line as a rule, if so.
    static LocalOnlyReason checkRawEntry(QStringView raw);
    static UploadCheck serviceForm(QStringView value);
};

} // namespace vossik
