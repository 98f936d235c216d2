/*
 * Registers the store, invite, checkout and order history pages. The store and the checkout are
 * built apart from each other and share one plan record: choosing a plan writes it, and the
 * checkout reads it when it is built. Finishing the checkout leads to the connect tab.
 */
#include "shell/external_links.h"
#include "shell/pages/subjects.h"
#include "ui/shop/checkout_page.h"
#include "ui/shop/invite_page.h"
#include "ui/shop/order_history_page.h"
#include "ui/shop/subscription_page.h"

namespace vossik {

// Gathers references and callbacks afresh for each page that asks; the pages still work on the
// same commerce services.
static ShopServices shopServices(PageSources sources) {
    ClientServices& services = sources.services;
    return {.commerce = services.commerce.service,
            .purchases = services.commerce.purchases,
            .airport = services.road.airport,
            .fetchImage = services.fetchImage,
            .openLink = [&services](QUrl link) {
                return openInBrowser(&services.plugins.urlLauncher, &services.storage.commands, link);
            }};
}

namespace {

// Keeps the store page's usage figures in step with the account: when the observed account
// changes, its usage is passed on to the base page.
class ClientSubscription : public SubscriptionPage {
public:
    ClientSubscription(PageSources sources, Actions actions)
        : SubscriptionPage(sources.services.commerce.service, sources.services.clock, std::move(actions))
        , m_change(sources.work.account.observe(
              [this](const ShownAccount& account) { setUsage(account.usage()); })) {}

private:
    // The callback captures `this`, so the subscription belongs to the page and has to end with
    // it.
    Subscription m_change;
};

} // namespace

void addShopPages(ShellPages& pages, PageSources sources) {
    // Made once for both pages and kept alive by the lambdas that copy the pointer. Until a plan
    // is chosen it holds a default record.
    const auto plan = std::make_shared<PlanRecord>(); // that is being bought
    pages[ShellTab::subscription] = {
        .name = "Subscription",
        .title = &AppLocalizations::store,
        .make =
            [sources, plan](Navigation& navigation) {
                return new ClientSubscription(
                    sources,
                    {.loadUsage = [sources] { return sources.work.account.loadUsage(); },
                     .buy =
                         [plan, &navigation](const PlanRecord& chosen) {
                             *plan = chosen;
                             // Comes after the plan is stored, since opening the checkout may
                             // build it at once, and it would then get the plan chosen before.
                             navigation.openSubPage(ShellSubPage::checkout);
                         },
                     .openOrders = [&navigation] { navigation.openSubPage(ShellSubPage::orderHistory); }});
            },
        .offer = ShellPage::Offer::asTab,
        .key = "subscription",
        .icon = Icon::store};
    pages[ShellTab::invite] = {
        .name = "Invite",
        .title = &AppLocalizations::invite,
        .make = [sources](Navigation&) { return new InvitePage(shopServices(sources)); },
        .offer = ShellPage::Offer::asTab,
        .key = "invite",
        .icon = Icon::gift};
    pages[ShellSubPage::checkout] = {
        .name = "Checkout",
        .title = &AppLocalizations::buyNow,
        .make = [sources, plan](Navigation& navigation) {
            // `*plan` is read here, when the page is made, and not when the pages are registered.
            // If plan A is chosen, then left, then plan B, a checkout made after that starts from
            // B.
            return openCheckout(
                shopServices(sources), *plan,
                {.finish = [&navigation] { navigation.switchTab(ShellTab::connect); },
                 .openOrders = [&navigation] { navigation.openSubPage(ShellSubPage::orderHistory); }});
        }};
    pages[ShellSubPage::orderHistory] = {
        .name = "OrderHistory",
        .title = &AppLocalizations::orderHistoryTitle,
        .make = [sources](Navigation&) { return new OrderHistoryPage(shopServices(sources)); }};
}

} // namespace vossik
