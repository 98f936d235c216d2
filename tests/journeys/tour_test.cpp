// Somebody looks around: every page opens, has its content, and leads back.
#include "tests/journeys/client_life.h"

namespace vossik {

struct Tour : ClientLife {
    void look(const char* way, const char* content) {
        SCOPED_TRACE(way);
        person->click(way);
        person->waitFor(content);
        person->takePicture(QStringLiteral("tour ") + QString::fromLatin1(way));
    }
};

TEST_F(Tour, LeadsThroughAllPages) {
    start();
    signIn();
    client->view.root().window()->resize(1280, 800);
    look("sidebar_nav_subscription", "plan_store_card_1");
    look("sidebar_nav_invite", "invite_stats_cards");
    look("sidebar_nav_announcement", "announcement_list");

    look("sidebar_nav_profile", "profile_user_summary");
    for (const auto& [way, content] : {std::pair{"profile_devices", "device_online_count"},
                                       {"profile_customer_service", "cs_chat_editor"}}) {
        look(way, content);
        person->press(Qt::Key_Escape);
        person->waitFor("profile_user_summary");
    }

    look("sidebar_settings", "settings_language");
    for (const auto& [way, content] : {std::pair{"settings_rule_subscription", "rule_quota"},
                                       {"settings_tools", "tools_title"},
                                       {"settings_bundle_runtime", "bundle_status_surface"}}) {
        look(way, content);
        person->press(Qt::Key_Escape);
        person->waitFor("settings_language");
    }
    look("sidebar_nav_connect", "home_connect_button");
}

} // namespace vossik
