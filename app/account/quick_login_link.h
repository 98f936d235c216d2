// Links that other programs hand to the client: one signs in here, the other lets another computer sign in.
#pragma once

#include <QString>
#include <optional>

namespace vossik {

enum class QuickLoginKind { tokenLogin, desktopConfirm };

struct QuickLoginLink {
    QuickLoginKind kind = QuickLoginKind::tokenLogin;
    QString airportId;
    QString token;      // of a token login; a secret
    QString sid;        // of a confirmation
    QString deviceName; // these two describe the other computer, and may be empty
    QString platform;

    // None for a link of any other kind. Fails with a FormatError when it lacks something.
    static std::optional<QuickLoginLink> parse(const QString& link);
};

} // namespace vossik
