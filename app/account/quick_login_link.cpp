/*
 * Turns a link's text into a checked QuickLoginLink: the scheme and target decide whether it is
 * one of ours, and only then do missing parameters count as an error.
 */
#include "account/quick_login_link.h"

#include "base/error.h"
#include "base/text.h"

#include <QUrl>
#include <QUrlQuery>

namespace vossik {

std::optional<QuickLoginLink> QuickLoginLink::parse(const QString& text) {
    const QUrl url(trimmed(text));
    if (url.scheme().toLower() != u"tolvenarx")
        return std::nullopt;
    const QString target = (url.host().isEmpty() ? url.path() : url.host()).remove(u'/').toLower();
    const QUrlQuery query(url);
    const auto parameter = [&query](const char* name) {
        return trimmed(query.queryItemValue(QString::fromLatin1(name), QUrl::FullyDecoded));
    };
    QuickLoginLink link{.airportId = parameter("airport")};
    if (target == u"login") {
        link.token = parameter("token");
    } else if (target == u"confirm-desktop") {
        link.kind = QuickLoginKind::desktopConfirm;
        link.sid = parameter("sid");
        link.deviceName = parameter("name");
        link.platform = parameter("platform");
    } else {
        return std::nullopt;
    }
    // Only the chosen kind's field was filled, so this asks for a token or a sid as the kind
    // needs.
    if (link.airportId.isEmpty() || (link.token.isEmpty() && link.sid.isEmpty()))
        throw FormatError(QStringLiteral("无效的链接"));
    return link;
}

} // namespace vossik
