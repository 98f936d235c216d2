#include "shell/external_links.h"

#include "engine/plugins/url_launcher.h"

namespace vossik {

static bool isLocal(const QString& host) {
    return host == u"localhost" || host.startsWith(u"127.") || host.startsWith(u"192.168.") ||
           host.startsWith(u"10.");
}

Task<bool> openInBrowser(UrlLauncher* launcher, CommandRunner* commands, QUrl link) {
    if (launcher->open(link))
        co_return true;
    const std::optional<Command> command = commandThatOpens(link);
    if (!command)
        co_return false;
    try {
        co_await commands->run(*command);
        co_return true;
    } catch (const std::exception&) {
        co_return false;
    }
}

Task<bool> ExternalLinks::open(QString name, std::optional<QString> link) {
    if (!link || link->isEmpty()) {
        log(name + QStringLiteral(" not configured by middleware"));
        co_return false;
    }
    const QUrl url(*link);
    if (!url.isValid() || url.host().isEmpty()) // browsers find one in "https:/10.0.0.1/" too
        co_return false;
    if (url.scheme() != u"https") {
        log(QStringLiteral("Blocked non-HTTPS URL: ") + *link);
        co_return false;
    }
    if (isLocal(url.host().toLower())) {
        log(QStringLiteral("Blocked local URL: ") + *link);
        co_return false;
    }
    co_return co_await openInBrowser(&m_launcher, &m_commands, url);
}

} // namespace vossik
