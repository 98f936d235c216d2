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
            person->takePicture(QStringLiteral("tour %1 %2").arg(QLatin1StringView(way)).arg(size.width()));
            EXPECT_EQ(findFaults(window).join(u'\n').toStdString(), "");
        }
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
