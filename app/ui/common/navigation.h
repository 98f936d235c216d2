// How screens open other pages without knowing them; the shell implements it.
#pragma once

#include <functional>

class QWidget;

namespace vossik {

enum class ShellTab { connect, subscription, invite, announcements, profile, settings };

// Pages that open in place of a tab and lead back to it.
enum class ShellSubPage {
    none,
    deviceManagement,
    orderHistory,
    tools,
    checkout,
    planList,
    ruleSubscription,
    bundleRuntimeDetails,
    customerService,
    connectionHistory,
};

class Navigation {
public:
    virtual ~Navigation() = default;

    // Whether the client has such a page.
    virtual bool has(ShellTab tab) const = 0;
    virtual bool has(ShellSubPage page) const = 0;

    virtual void switchTab(ShellTab tab) = 0;
    virtual void openSubPage(ShellSubPage page) = 0;
    virtual void closeSubPage() = 0;
    // `goBack` is asked before the sub-page closes, for as long as `owner` lives; the last one first. True
    // when there was something else to go back from, so that the sub-page stays.
    virtual void addBackHandler(const QWidget* owner, std::function<bool()> goBack) = 0;
};

} // namespace vossik
