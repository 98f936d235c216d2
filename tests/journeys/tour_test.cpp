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
    look("sidebar_nav_invite", "page_content_invite");
    look("sidebar_nav_announcement", "page_content_announcement");

    look("sidebar_nav_profile", "profile_user_summary");
    for (const char* way : {"profile_devices", "profile_customer_service"}) {
        look(way, "page_content_subpage");
        person->press(Qt::Key_Escape);
        person->waitFor("profile_user_summary");
    }

    look("sidebar_settings", "settings_language");
    for (const char* way : {"settings_rule_subscription", "settings_tools", "settings_bundle_runtime"}) {
        look(way, "page_content_subpage");
        person->press(Qt::Key_Escape);
        person->waitFor("settings_language");
    }
    look("sidebar_nav_connect", "home_connect_button");
}

} // namespace vossik
