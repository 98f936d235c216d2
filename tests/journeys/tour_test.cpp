// Somebody looks around: every page opens, has its content, looks right in small and large windows, and leads
// back.
#include "tests/journeys/client_life.h"
#include "tools/gallery/faults.h"

namespace vossik {

struct Tour : ClientLife {
    Tour() { qputenv("VOSSIK_REDUCED_MOTION", "1"); } // nothing is on its way when he looks
    ~Tour() override { qunsetenv("VOSSIK_REDUCED_MOTION"); }

    void look(const char* way, const char* content) {
        SCOPED_TRACE(way);
        person->click(way);
        person->waitFor(content);
        QWidget& window = *client->view.root().window();
        for (const QSize size : {QSize(800, 600), QSize(1280, 800)}) {
            window.resize(size);
            settle();
            person->takePicture(QStringLiteral("tour %1 %2").arg(QLatin1StringView(way)).arg(size.width()));
            EXPECT_EQ(findFaults(window).join(u'\n').toStdString(), "");
        }
    }
    // What is opened from a page, and leads back to it.
    void lookFrom(const char* page, std::initializer_list<std::pair<const char*, const char*>> ways) {
        for (const auto& [way, content] : ways) {
            look(way, content);
            person->press(Qt::Key_Escape);
            person->waitFor(page);
        }
    }
};

TEST_F(Tour, LeadsThroughAllPages) {
    start();
    signIn();
    client->view.root().window()->resize(1280, 800);
    look("sidebar_nav_subscription", "plan_store_card_1");
    lookFrom("plan_store_card_1", {{"subscription_view_orders", "order_list_empty_state"},
                                   {"plan_store_card_1", "checkout_submit"}});
    look("sidebar_nav_invite", "invite_stats_cards");
    look("sidebar_nav_announcement", "announcement_list");
    look("sidebar_nav_profile", "profile_user_summary");
    lookFrom("profile_user_summary", {{"profile_devices", "device_online_count"},
                                      {"profile_customer_service", "cs_chat_editor"},
                                      {"profile_change_password", "change_password_submit"}});
    look("sidebar_settings", "settings_language");
    lookFrom("settings_language", {{"settings_rule_subscription", "rule_quota"},
                                   {"settings_tools", "tools_title"},
                                   {"settings_bundle_runtime", "bundle_status_surface"}});
    look("sidebar_nav_connect", "home_connect_button");
    lookFrom("home_connect_button", {{"home_selected_route", "node_card_1"},
                                     {"sidebar_connection_history", "page_content_subpage"}});
}

} // namespace vossik
