// Somebody looks around: every page opens, has its content, looks right in small and large windows, can be
// read by who knows no Chinese, and leads back.
#include "rule_subscriptions/pending_rule_changes.h"
#include "tests/journeys/client_life.h"
#include "tools/gallery/faults.h"

namespace vossik {

// Whatever somebody reads, hears or points at. Languages have their own names.
static QStringList chineseTexts(const QWidget& window) {
    const QStringList languages{QStringLiteral("简体中文"), QStringLiteral("繁體中文")};
    QStringList found;
    for (const QWidget* widget : window.findChildren<QWidget*>())
        for (const char* part : {"text", "placeholderText", "toolTip", "accessibleName"}) {
            // A widget without such a property gives an invalid value and so an empty text, which
            // lets one loop serve widgets of different classes.
            QString text = widget->property(part).toString();
            for (const QString& language : languages)
                text.remove(language);
            if (widget->isVisible() &&
                std::ranges::any_of(text, [](QChar c) { return c.script() == QChar::Script_Han; }))
                found += widget->objectName() + u'.' + QLatin1StringView(part) + QStringLiteral(": ") + text;
        }
    return found;
}

// The variable is set in the constructor because the tests start the client later, in their
// bodies. It is removed again so that other tests in this process do not inherit it.
struct Tour : ClientLife {
    Tour() { qputenv("VOSSIK_REDUCED_MOTION", "1"); } // nothing is on its way when he looks
    ~Tour() override { qunsetenv("VOSSIK_REDUCED_MOTION"); }

    // The way must be on the screen when this is called, and the content must be something that
    // appears only after the click, or the wait proves nothing.
    void look(const char* way, const char* content) {
        SCOPED_TRACE(way);
        person->click(way);
        person->waitFor(content);
        QWidget& window = *client->view.root().window();
        // The large size comes last, so the window is left at the 1280 x 800 with which both tests
        // begin.
        for (const QSize size : {QSize(800, 600), QSize(1280, 800)}) {
            window.resize(size);
            settle();
            // The picture is taken before the checks and is there when they fail. Its name is, for
            // example, "tour sidebar_settings 800".
            person->takePicture(QStringLiteral("tour %1 %2").arg(QLatin1StringView(way)).arg(size.width()));
            // The faults are compared as text with an empty one, so a failure prints them.
            EXPECT_EQ(findFaults(window).join(u'\n').toStdString(), "");
            EXPECT_EQ(chineseTexts(window).join(u'\n').toStdString(), "");
        }
    }
    // What is opened from a page, and leads back to it.
    void lookFrom(const char* page, std::initializer_list<std::pair<const char*, const char*>> ways) {
        // The next way is clicked once the page is back, so a page that Escape does not lead back
        // to fails here and not at a later click.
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
    // The same card is the sign that the page is back and the way to the checkout.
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

TEST_F(Tour, LeadsThroughTheRules) {
    // The service has this subscription before the client starts, so it is there by the time he
    // signs in.
    service.control({{"event", "subscribe_to_rules"},
                     {"email", email},
                     {"url", "https://rules.example/ads.list"},
                     {"name", "Ads"},
                     {"default_action", "REJECT"}});
    const QString file = folder.filePath(QStringLiteral("mine.list"));
    // The lines differ in kind: a full rule, one in another notation without a target, a
    // catch-all, and one that is no rule.
    writeFileDurably(file, "DOMAIN,a.example,DIRECT\nkeyword:only here\nMATCH,DIRECT\nno rule\n");
    start();
    signIn();
    // The fake answers for the file dialog, so its path must be set before the import button is
    // pressed.
    client->fakes.fileSelection.path = file;
    client->view.root().window()->resize(1280, 800);
    person->click("home_manage_routing_rules");
    // What one look waits for is what the next one clicks, so these calls cannot change places.
    look("rule_subscription_file_import", "rule_default_direct");
    look("rule_default_direct", "rule_import_confirm");
    look("rule_import_summary_toggle", "rule_import_summary_details");
    person->click("rule_import_confirm");
    RuleSubscriptions& rules = client->services.rules.subscriptions;
    QString mine;
    runUntil([&] {
        // The id of the imported group is not known beforehand. It is taken from a group that can
        // be edited and is no local rule file; if several fit, the last one counts.
        for (const RuleSubscription& group : rules.shown().subscriptions)
            if (group.isEditable() && !isLocalRuleFile(group.id))
                mine = group.id;
        return !mine.isEmpty();
    });
    // What tells of it has gone.
    runUntil([this] {
        return !client->view.root().window()->findChild<QWidget*>(QStringLiteral("app_feedback_dismiss"));
    });
    // The temporary byte array lives until the end of the whole statement, so the pointer into it
    // holds throughout look().
    look(("rule_delete_" + mine.toUtf8()).constData(), "app_dialog_surface");
    // Escape has to close the question without deleting, because the same group is opened next.
    person->press(Qt::Key_Escape);

    look(("sub-" + mine.toUtf8()).constData(), "rule_detail_edit");
    look("rule_detail_delete", "app_dialog_surface");
    person->press(Qt::Key_Escape);
    look("rule_detail_edit", "rule_entries");
    look("add-rule-entry", "add_rule_dialog");
    person->press(Qt::Key_Escape);
}

} // namespace vossik
