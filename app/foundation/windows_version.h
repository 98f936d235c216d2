// Which Windows the client runs on.
#pragma once

#include <QString>

namespace vossik {

struct WindowsVersion {
    int major = 10;
    int minor = 0;
    int build = 0;

    // "Windows 11"
    QString name() const;
    bool operator==(const WindowsVersion&) const = default;
};

// Reads it from the system's own text, as MachineFacts has it. Whatever hides its version is taken for a
// present one.
WindowsVersion windowsVersionOf(const QString& systemText);

} // namespace vossik
