// Decides whether a rule entry can be kept by the service's cloud groups, which drop or cut some texts that
// work on this device.
#pragma once

#include <QString>

namespace vossik {

// Either the text that the service stores and compares, or why the entry stays on this device.
struct UploadCheck {
    QString serviceForm;
    QString reason;

    bool isUploadable() const { return reason.isEmpty(); }
};

struct RuleEntryValidator {
    // `value` is the entry's match form, or `raw` itself when it has none; `raw` is the entry as written.
    static UploadCheck checkUploadable(QStringView value, QStringView raw);

    // The same for an entry as written, in any dialect.
    static UploadCheck checkHost(const QString& host);

    // Why the service would not read this line as a rule; empty when it would.
    static QString checkRawEntry(QStringView raw);
    static UploadCheck serviceForm(QStringView value);
};

} // namespace vossik
