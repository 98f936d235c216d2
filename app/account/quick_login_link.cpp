#include "account/quick_login_link.h"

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
    if (link.airportId.isEmpty())
        return std::nullopt;
    if (target == u"login") {
        link.token = parameter("token");
        return link.token.isEmpty() ? std::nullopt : std::optional(link);
    }
    if (target == u"confirm-desktop") {
        link.kind = QuickLoginKind::desktopConfirm;
        link.sid = parameter("sid");
        link.deviceName = parameter("name");
        link.platform = parameter("platform");
        return link.sid.isEmpty() ? std::nullopt : std::optional(link);
    }
    return std::nullopt;
}

} // namespace vossik
