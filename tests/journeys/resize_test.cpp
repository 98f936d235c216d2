// Somebody pulls at the edges of the window while he works, in any language and theme, with texts from
// outside that nobody expects.
#include "tests/journeys/client_life.h"
#include "tests/support/seeded_random.h"

namespace vossik {

struct WindowAtWork : ClientLife {
    // The larger steps of one page lie between these.
    void resize() {
        // below() stays under its argument, so widths go from 800 to 1499 and heights from 600 to
        // 999.
        constexpr QSize smallest(800, 600);
        client->view.root().window()->resize(smallest +
                                             QSize(int(random.below(700)), int(random.below(400))));
    }
    void changeLook() {
        SettingsService& settings = client->services.storage.settings;
        const QList<Locale>& locales = supportedLocales();
        await(settings.setLanguage(locales[qsizetype(random.below(std::uint64_t(locales.size())))].name()));
        await(settings.setThemeMode(random.below(2) == 0 ? AppThemeMode::dark : AppThemeMode::light));
    }
    // Two looks with six pulls each make 12 settled sizes, and about half of them come right after
    // another one that the page had no time for.
    void pullAtEdges() {
        for (int look = 0; look < 2; ++look) {
            changeLook();
            for (int pull = 0; pull < 6; ++pull) {
                resize();
                if (random.below(2) == 0)
                    resize(); // before the page has followed
                settle();
            }
        }
        // Back to English and a fixed size, because the test goes on to look for English words.
        // The theme stays as it fell.
        await(client->services.storage.settings.setLanguage(QStringLiteral("en")));
        client->view.root().window()->resize(1280, 800);
        settle();
    }

    // The seed is fixed, so each run draws the same numbers and a failure can be repeated.
    SeededRandom random{1};
};

TEST_F(WindowAtWork, HoldsAtAnySize) {
    // Has to live as long as the names below, which only point into it.
    const std::string endless(2'000, 'x');
    const char* const names[][2] = {{"🇯🇵 Tokyo 01", "🇯🇵 東京 e\u0301\u0302\u0303 👨‍👩‍👧"},
                                    {"🇯🇵 Tokyo 02", "خادم طوكيو السريع 🙂\u200b"},
                                    {"🇸🇬 Singapore 01", endless.c_str()}};
    // Renamed before the client starts, so that it never knows the plain names. They bring
    // combining marks, writing from right to left, a space without width and a word of 2000
    // letters.
    for (const auto& [name, odd] : names)
        service.control({{"event", "change_nodes"}, {"name", name}, {"set", {{"name", odd}}}});
    start();
    signIn();
    client->view.root().window()->resize(1280, 800);
    connect();
    pullAtEdges();
    // Object names, which do not change with the language.
    for (const char* page : {"home_selected_route", "sidebar_connection_history", "sidebar_nav_subscription",
                             "sidebar_nav_invite", "sidebar_nav_announcement", "sidebar_nav_profile",
                             "sidebar_customer_service", "sidebar_settings"}) {
        // Adds the page to the message of a failure, which would otherwise not tell which one it
        // was.
        SCOPED_TRACE(page);
        person->click(page);
        pullAtEdges();
        // Leaves what the click may have opened on top, which would cover the next thing to click
        // at.
        person->press(Qt::Key_Escape);
    }
    person->click("sidebar_nav_connect");
    person->waitForText(QStringLiteral("Connected"));
    checkConnected();
}

} // namespace vossik
