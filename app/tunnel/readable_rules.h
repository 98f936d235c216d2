// Lets the core start although it cannot read some of the regular expressions among the rules, which then
// stay out until the client ends.
#pragma once

#include "proxy_config/routing_section.h"
#include "tunnel/connect_wish.h"
#include "tunnel/core_runtime.h"

namespace vossik {

class ReadableRules {
public:
    struct Services {
        CoreRuntime& core;
        CoreCapabilities& capabilities;
        LogLine log;
    };
    explicit ReadableRules(Services services)
        : m_services(std::move(services)) {}

    // The configuration without what the core is known to refuse. Fails with a ConnectError when the user
    // blocks something by it in his `groups`.
    Task<QString> of(QString configuration, QList<UserRuleGroup> groups);

    // After a start that the core refused: finds out which expressions are to blame, by starting it with some
    // of them at a time. The core stands still in the end.
    Task<bool> haveChanged(QString configuration, ConnectWish wish);

    const QStringList& unreadable() const { return m_unreadable; }
    // What the user has to know of them, once.
    std::optional<QString> takeNotice();

private:
    Task<std::optional<bool>> areTaken(QString configuration, ConnectWish wish);
    bool isConfigurationRefused() const;

    const Services m_services;
    QStringList m_unreadable;
    bool m_isNoticeDue = false;
};

// The rule that such a ConnectError is about; empty for any other text.
QString unreadableRuleIn(const QString& error);
// The rules that a notice is about, in the same way.
QString unreadableRulesIn(const QString& notice);

} // namespace vossik
