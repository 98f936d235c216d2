// The colours with which a user replaces those of the airport.
#pragma once

#include "base/json.h"

namespace vossik {

// Texts like "#5B59C9"; an empty one leaves the colour as it is.
struct UserThemeColors {
    QString primary, lightBackground, lightNavigation, darkBackground, darkNavigation;

    bool operator==(const UserThemeColors&) const = default;

    // With trimmed texts and capital digits. An ArgumentError names the colour that is none.
    UserThemeColors normalized() const;

    // The stored record. What is none is a FormatError.
    static UserThemeColors fromJsonText(const QString& text);
    QString toJsonText() const;

    // "#RRGGBB", or none when the text is no colour.
    static std::optional<QString> normalizeThemeColor(const QString& text);
};

} // namespace vossik
