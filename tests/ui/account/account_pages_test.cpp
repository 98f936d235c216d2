#include "account/device_manager.h"
#include "tests/account/account_bench.h"
#include "ui/account/announcements_page.h"
#include "ui/account/change_password_dialog.h"
#include "ui/account/device_management_page.h"
#include "ui/account/profile_page.h"
#include "ui/common/form_fields.h"
#include "ui/common/notices.h"
#include "ui/common/page_column.h"

#include <QScrollBar>

namespace vossik {

using namespace std::chrono_literals;

namespace {

struct AccountPagesTest : AccountBench {
    AccountPagesTest() {
        showInLocale(window, {QStringLiteral("en"), {}});
        window.resize(1000, 720);
        calls.answers[QStringLiteral("device.list")] = {
            {"max_devices", 5},
            {"devices",
             {{{"device_id", "a"}, {"device_name", "Desk"}, {"is_current", true}, {"is_online", true}},
              {{"device_id", "b"}, {"device_name", "Old phone"}, {"device_type", "android"}}}}};
        calls.answers[QStringLiteral("user.info")] = {
            {"email", "a@example.com"}, {"plan_id", 1}, {"plan_name", "Pro"}, {"total", 5}};
    }
    void show(QWidget* page) {
        page->setParent(&window);
        page->resize(window.size());
        window.show();
        page->show();
        settle();
    }
    QString textOf(const char16_t* name) {
        return part<QLabel>(name) ? part<QLabel>(name)->text() : QString();
    }
    template <class T = QWidget>
    T* part(const char16_t* name) {
        return window.findChild<T*>(QString::fromUtf16(name));
    }
    bool shows(const QString& text) {
        return std::ranges::any_of(window.findChildren<QLabel*>(), [&text](const QLabel* label) {
            return label->isVisible() && label->text().contains(text);
        });
    }
    Task<DeviceRemovalResult> removeLate(QString id, Completer<> answering) {
        co_await answering.task();
        co_return co_await devices.removeDevice(id);
    }
    void press(const char16_t* name) {
        part<QPushButton>(name)->click();
        settle();
    }

    QWidget window;
    DeviceManager devices{{.calls = calls,
                           .storage = client.storage,
                           .installation = client.device,
                           .fingerprint = fingerprint,
                           .clock = clock,
                           .random = client.random,
                           .notifySubscriptionVersion = [](const QString&) {},
                           .log = logLine,
                           .print = logLine}};
};

struct NoHttp final : HttpClient {
    Task<HttpResponse> send(HttpRequest) override { throw StateError(QStringLiteral("nobody asked")); }
};

struct NoCore final : CoreVersionSource {
    Task<bool> ensureLoaded() override { co_return version.has_value(); }
    std::optional<Json> capabilities() override { return std::nullopt; }
    std::optional<Json> runtimeStatus() override { return std::nullopt; }
    QString binaryVersion() override { return *version; }
    std::optional<QString> version;
};

} // namespace

TEST_F(AccountPagesTest, TellsWhatTheServiceSaysAndOpensItsLinksOutside) {
    await(client.preferences.open());
    NoHttp http;
    Announcements announcements({calls, http, client.preferences, client.session, client.airport, clock});
    calls.answers[QStringLiteral("notice.list")] = {
        {"items",
         {{{"id", 1},
           {"title", "Sale"},
           {"created_at", 1'700'000'000},
           {"content", "[a](https://e.test/)\n\n" + QStringLiteral("More.\n\n").repeated(50).toStdString() +
                           "[b](mailto:x@e.test) <file:///etc/passwd>"}}}}};
    QStringList opened;
    const auto open = [&] {
        delete part(u"page");
        auto* page =
            new AnnouncementsPage(announcements, {}, [&](const QUrl& link) { opened += link.toString(); });
        page->setObjectName(QStringLiteral("page"));
        show(page);
    };
    await(announcements.fetchNotices()); // as the client does before anybody looks
    open();
    EXPECT_TRUE(shows(QStringLiteral("NEW")));
    auto* view = window.findChild<AnnouncementView*>();
    for (const char16_t* link :
         {u"https://e.test/", u"mailto:x@e.test", u"file:///etc/passwd", u"javascript:x", u"/r"})
        Q_EMIT view->anchorClicked(QUrl(QString::fromUtf16(link)));
    EXPECT_EQ(opened, QStringList({QStringLiteral("https://e.test/"), QStringLiteral("mailto:x@e.test")}));

    // By keys: Tab comes from before the text, and goes on to its next link, wherever that is.
    window.activateWindow();
    runUntil([this] { return window.isActiveWindow(); });
    const auto pressKey = [this](int key) {
        QKeyEvent event(QEvent::KeyPress, key, Qt::NoModifier);
        QCoreApplication::sendEvent(window.focusWidget(), &event);
    };
    part(u"announcement_refresh_button")->setFocus();
    opened.clear();
    for (int i = 0; i < 2; ++i) {
        pressKey(Qt::Key_Tab);
        pressKey(Qt::Key_Return);
    }
    EXPECT_EQ(opened, QStringList({QStringLiteral("https://e.test/"), QStringLiteral("mailto:x@e.test")}));
    EXPECT_TRUE(view->visibleRegion().contains(view->cursorRect().center()));

    open();
    EXPECT_EQ(calls.count(QStringLiteral("notice.list")), 1);
    EXPECT_TRUE(shows(QStringLiteral("Sale")));
    EXPECT_FALSE(shows(QStringLiteral("NEW")));
    clock.advance(61min);
    open();
    EXPECT_EQ(calls.count(QStringLiteral("notice.list")), 2);
}

TEST_F(AccountPagesTest, ThrowsAnotherDeviceOut) {
    const Completer<> answering;
    devices.setUserId(QStringLiteral("7"), [] { return true; }).detach();
    show(new DeviceManagementPage({.fetch = [this] { return devices.fetchDeviceListShared(); },
                                   .remove = [&](const QString& id) { return removeLate(id, answering); },
                                   .clock = clock}));
    EXPECT_EQ(textOf(u"device_online_count"), QStringLiteral("1 / 5"));
    const auto removals = window.findChildren<QPushButton*>(QStringLiteral("device_remove_button"));
    ASSERT_EQ(removals.size(), 1);
    removals.first()->click();
    settle();
    for (auto* button : window.findChildren<DialogButton*>())
        if (button->text() == u"Confirm")
            button->click();
    settle();
    EXPECT_TRUE(shows(QStringLiteral("Removing device")));
    clock.advance(15s);
    settle();
    EXPECT_FALSE(shows(QStringLiteral("Removing device"))) << "he may have other things to do";
    answering.complete();
    settle();
    EXPECT_EQ(calls.sent.end()[-2].second, Json({{"target_device_id", "b"}}));
    EXPECT_TRUE(shows(QStringLiteral("Old phone removed")));

    const auto now = clock.now();
    const auto seconds = unixSeconds(now);
    const struct {
        std::int64_t ago;
        const char16_t* text;
    } cases[] = {{-60, u"now"},    {59, u"now"},    {60 * 60, u"1h"},
                 {86'399, u"23h"}, {86'400, u"1d"}, {7 * 86'400 - 1, u"6d"}};
    for (const auto& c : cases)
        EXPECT_EQ(formatLastActivity(seconds - c.ago, now), QString::fromUtf16(c.text)) << c.ago;
    EXPECT_EQ(formatLastActivity(1'700'000'000, std::chrono::system_clock::time_point(1'800'000'000s)),
              QDateTime::fromSecsSinceEpoch(1'700'000'000).toString(QStringLiteral("M/d")));
}

TEST_F(AccountPagesTest, ShowsTheAccountAndWhatItOffers) {
    SettingsService settings(client.preferences, clock, logLine, logLine);
    NoCore core;
    AppRuntimeInfo versions({QStringLiteral("2.0.0"), QStringLiteral("1"), {}}, core, logLine);
    AccountOverview overview(
        session, [this] { return devices.fetchDeviceListShared(); }, client.session, client.airport);
    const auto nothing = [] {};
    const QString user = QStringLiteral("user.info");
    calls.answers[user]["expired_at"] = "soon";
    await(session.userInfo()); // before anybody looks
    show(new ProfilePage(
        {overview, settings, client.airport, versions,
         [] { return std::map<std::int64_t, QString>{{1, QStringLiteral("Gold")}}; }},
        {.openDevices = nothing, .openNetworkSettings = nothing, .openSupport = nothing, .logOut = nothing}));
    ASSERT_TRUE(part(u"profile_error_state"));
    calls.answers[user].erase("expired_at");
    calls.failures[user] = std::make_exception_ptr(StateError(QStringLiteral("away")));
    press(u"profile_retry_button");
    ASSERT_TRUE(part(u"profile_error_state"));
    EXPECT_TRUE(part(u"profile_logout_button")->isVisible()) << "with the service away he could not leave";
    EXPECT_TRUE(part(u"profile_core_version")->isVisible());
    calls.failures.clear();
    press(u"profile_retry_button");
    EXPECT_TRUE(shows(QStringLiteral("a@example.com")));
    EXPECT_TRUE(shows(QStringLiteral("Gold"))) << "in the shop the plan has another name";
    EXPECT_EQ(textOf(u"profile_core_version"), QStringLiteral("--"));
    EXPECT_FALSE(part(u"profile_customer_service"));
    EXPECT_FALSE(part(u"profile_network_settings"));

    core.version = QStringLiteral("1.2.3");
    await(versions.loadCoreVersion());
    EXPECT_EQ(textOf(u"profile_core_version"), QStringLiteral("1.2.3"));
    client.airport.setConfig({.features = {.isCustomerServiceEnabled = true}});
    settle();
    EXPECT_TRUE(part(u"profile_customer_service"));
    const auto columnsAt = [this](int width) {
        window.resize(width, 700);
        window.findChild<ProfilePage*>()->resize(window.size());
        settle();
        EXPECT_TRUE(part(u"profile_network_settings")) << "nothing else leads there";
        const auto left = [this](const char16_t* name) { return part(name)->mapTo(&window, QPoint()).x(); };
        return left(u"profile_user_summary") == left(u"profile_account_actions") ? 1 : 2;
    };
    EXPECT_EQ(columnsAt(599), 1);
    QScrollBar* place = window.findChild<PageColumn*>()->verticalScrollBar();
    place->setValue(100);
    calls.answers[user]["total"] = 6;
    await(session.fetchUserInfo(client.session.current()));
    settle();
    EXPECT_EQ(place->value(), 100) << "fresh figures took him away from where he was";
    EXPECT_EQ(columnsAt(600), 2);
    calls.answers[user]["plan_id"] = 0;
    await(session.fetchUserInfo(client.session.current()));
    settle();
    EXPECT_TRUE(shows(QStringLiteral("No plan")));
    EXPECT_FALSE(shows(QStringLiteral("VIP")));

    EXPECT_EQ(formatTraffic(0.5), QStringLiteral("512 MB"));
    EXPECT_EQ(formatTraffic(1), QStringLiteral("1.0 GB"));
    EXPECT_EQ(formatTraffic(1536), QStringLiteral("1.5 TB"));
}

TEST_F(AccountPagesTest, ChangesThePasswordOnceItIsLongEnough) {
    QStringList sent;
    bool isRefused = true;
    auto* dialog = new ChangePasswordDialog([&](const QString& current, const QString& next) -> Task<> {
        sent += current + u'|' + next;
        const Completer<> answer;
        if (isRefused)
            answer.fail(std::make_exception_ptr(StateError(QStringLiteral("Wrong password"))));
        answer.complete();
        return answer.task();
    });
    bool isChanged = false;
    QObject::connect(dialog, &ChangePasswordDialog::closeRequested, [&](bool value) { isChanged = value; });
    show(dialog);
    const auto submit = [&](const QString& next, const QString& confirmed) {
        const auto fields = dialog->findChildren<PasswordField*>();
        fields[0]->setText(QStringLiteral(" old "));
        fields[1]->setText(next);
        fields[2]->setText(confirmed);
        press(u"change_password_submit");
    };
    submit(QStringLiteral("12345"), QStringLiteral("12345"));
    submit(QStringLiteral("123456"), QStringLiteral("123456 "));
    EXPECT_EQ(sent, QStringList());
    submit(QStringLiteral("123456"), QStringLiteral("123456"));
    EXPECT_TRUE(shows(QStringLiteral("Wrong password")));
    EXPECT_FALSE(isChanged);
    isRefused = false;
    press(u"change_password_submit");
    EXPECT_TRUE(isChanged);
    EXPECT_EQ(sent, QStringList(2, QStringLiteral(" old |123456")));
}

TEST_F(AccountPagesTest, TellsWhichPasswordHoldsThoughTheDialogWasClosed) {
    auto* const page = new QWidget;
    const auto confirm = [this, page](const Completer<>& answer) {
        openPasswordChange(page, [answer](const QString&, const QString&) { return answer.task(); }).detach();
        for (PasswordField* field : window.findChildren<PasswordField*>())
            field->setText(QStringLiteral("123456"));
        press(u"change_password_submit");
    };
    const std::exception_ptr unanswered = std::make_exception_ptr(HttpOutcomeUnknown());
    const QString doubt = QStringLiteral("If your current password is refused then, the new one may hold.");
    show(page);
    const Completer<> first, second, third;
    confirm(first);
    first.fail(unanswered);
    settle();
    EXPECT_TRUE(shows(doubt));
    press(u"change_password_cancel");
    settle();
    EXPECT_FALSE(shows(doubt));

    confirm(second);
    press(u"change_password_cancel");
    second.fail(unanswered);
    settle();
    EXPECT_TRUE(shows(QStringLiteral("If the old one is refused, use the new one.")));

    confirm(third);
    delete page; // he was signed out
    settle();
    EXPECT_FALSE(part(u"change_password_submit")) << "it stands above the sign-in screen";
    EXPECT_FALSE(shows(QStringLiteral("Password changed")));
    third.complete();
    settle();
    EXPECT_TRUE(shows(QStringLiteral("Password changed")));
}

} // namespace vossik
