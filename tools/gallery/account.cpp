// The account's pages with a service that tells much, nothing, is slow, or is away.
#include "sheets.h"

#include "tests/support/plain_error_sources.h"
#include "ui/account/announcements_page.h"
#include "ui/account/change_password_dialog.h"
#include "ui/account/device_management_page.h"
#include "ui/account/picture_viewer.h"
#include "ui/account/profile_page.h"
#include "ui/account/support_chat_page.h"

#include <QApplication>
#include <QBuffer>
#include <QLinearGradient>
#include <QPainter>
#include <QTemporaryDir>

namespace vossik {

namespace {

enum class Service { full, empty, slow, away };

// Picks the answer by action. What matches none of the three falls through to the chat history, so
// a new action needs its own branch above that. Times are counted from now, so that ages and the
// days left look alike whenever a sheet is opened.
Json answerTo(const QString& action) {
    const std::int64_t now = unixSeconds(SystemClock().now());
    if (action == u"user.info")
        return {{"email", "somebody@example.com"},
                {"plan_id", 1},
                {"plan_name", "Professional for the whole family and all its friends"},
                {"balance", 1250},
                {"u", 21'474'836'480},
                {"d", 64'424'509'440},
                {"transfer_enable", 214'748'364'800},
                {"expired_at", now + 2'600'000}};
    // The three contents differ in notation: HTML with a list, a table and pictures from two
    // hosts, then Markdown, then plain text with a line break. The last has no created_at, so the
    // page also meets a notice without a time.
    if (action == u"notice.list")
        return {
            {"items",
             {{{"id", 3},
               {"title",
                "Autumn sale: 30 % off all yearly plans until the end of the month, also for renewals"},
               {"created_at", now - 3600},
               {"content",
                "<h2>Three steps</h2><ol><li>Open the <b>store</b></li><li>Enter <code>AUTUMN30</code></li>"
                "<li>Pay</li></ol><p>More <a href=\"https://e.test\">on our pages</a>.</p>"
                "<img src=\"https://localhost/a.png\"><img src=\"https://evil.test/a.png\">"
                "<table><tr><th>Plan</th><th>Now</th></tr><tr><td>Pro</td><td>¥84</td></tr></table>"
                "<blockquote>Terms apply.</blockquote><pre>vossik --version\n2.0.0</pre>"}},
              {{"id", 2},
               {"title", "维护通知"},
               {"created_at", now - 86'400},
               {"content",
                "# Tonight\n\nSome nodes restart at **02:00**:\n\n- Tokyo\n- Osaka\n\n> Others are "
                "not touched.\n\n```\nall times are UTC\n```\n\n[Status](https://e.test)"}},
              {{"id", 1}, {"title", "Welcome"}, {"content", "Pick a node, press connect.\nHave fun!"}}}}};
    if (action == u"cs.open")
        return {{"session_uuid", "a"}};
    Json messages = Json::array();
    // The size is read before the push, so seq runs from 1 to 6 in the order of the calls below.
    const auto say = [&messages](const char* role, const char* text, const char* type = "text") {
        messages.push_back(
            {{"seq", messages.size() + 1}, {"role", role}, {"text", text}, {"content_type", type}});
    };
    say("ai", "Hello! I am the assistant. What can I do for you?");
    say("user", "Netflix does not open.");
    say("ai",
        "Which node do you use, and since when does it fail? A picture of the message helps us to see what "
        "happens, and you can paste one here.");
    say("user", "", "image");
    say("user", "Tokyo 3");
    say("agent", "谢谢，我们已经修复了这个节点。请刷新节点列表后重试。");
    return {{"status", "agent"}, {"messages", messages}};
}

// Answers requests from memory, without a network. The using line keeps the base class's other
// overloads of request visible, which the override would hide; Demo::fetchDevices needs the one
// that takes an action alone.
class DemoCalls final : public ServiceCalls {
public:
    explicit DemoCalls(Service kind)
        : kind(kind) {}

    using ServiceCalls::request;
    Task<Json> request(QString action, Json, AcceptAnswer) override {
        // Nothing completes m_never, so whoever awaits the request stays suspended here and its
        // page keeps its waiting look.
        if (kind == Service::slow)
            co_await m_never.task();
        if (kind == Service::away)
            throw RhttpNetworkException(QStringLiteral("POST"), {}, {}, true, QStringLiteral("offline"));
        // Even an empty service opens the chat session and knows the account; other actions get an
        // object without fields.
        if (kind == Service::empty && action != u"cs.open" && action != u"user.info")
            co_return Json::object();
        co_return answerTo(action);
    }

    Service kind;

private:
    const Completer<> m_never;
};

// Draws a gradient and encodes it as PNG, so that callers decode it as they would a downloaded
// file. The painter ends before the image is saved, as painting must be finished by then.
QByteArray somePicture() {
    QImage image(1200, 700, QImage::Format_RGB32);
    QPainter painter(&image);
    QLinearGradient colors(0, 0, 1200, 700);
    colors.setColorAt(0, QColor(0x5B59C9));
    colors.setColorAt(1, QColor(0x2EC4B6));
    painter.fillRect(image.rect(), colors);
    painter.end();
    QBuffer buffer;
    image.save(&buffer, "PNG");
    return buffer.data();
}

// Any address gives the same picture at once, even when the service is slow or away.
Task<QByteArray> fetchPicture(QUrl) {
    co_return somePicture();
}

struct NoHttp final : HttpClient {
    Task<HttpResponse> send(HttpRequest) override { co_return HttpResponse(); }
};

// Holds what the pages refer to. Members are built in the order they stand in and handed to later
// ones by reference, so calls, preferences and clock must stay above session, and session above
// overview. Destruction runs backwards, which keeps folder until the stores that use its path are
// gone.
struct Demo : QObject {
    explicit Demo(Service kind)
        : QObject(qApp) // the disk is at work for longer than the page is shown
        , calls(kind) {
        preferences.openInMemory();
        session.setCapabilities({{"change_pwd", true}});
        airport.setConfig({.features = {.isCustomerServiceEnabled = true},
                           .branding = {.helpUrl = QStringLiteral("https://e.test"),
                                        .termsUrl = QStringLiteral("https://e.test"),
                                        .privacyUrl = QStringLiteral("https://e.test")}});
    }

    // Away is answered here with a message in the result, where request would throw. Otherwise the
    // answer itself is dropped: the request is awaited so that a slow service holds up this list
    // as well.
    Task<DeviceListResult> fetchDevices() {
        if (calls.kind == Service::away)
            co_return DeviceListResult{.message = QStringLiteral("获取设备列表失败")};
        co_await calls.request(QStringLiteral("device.list"));
        DeviceListResult list{.isOk = true, .maxDevices = 5};
        const std::int64_t now = unixSeconds(clock.now());
        // Only full and empty get this far; empty reports success with a limit of five and no
        // devices. The three of full carry the times now, two hours ago and almost 35 days ago,
        // and the second leaves its last field empty.
        if (calls.kind == Service::full)
            list.devices = {
                {QStringLiteral("a"),
                 QStringLiteral(
                     "The computer in the living room, for the whole family and all its friends who visit"),
                 QStringLiteral("windows"), now, true, true, QStringLiteral("2.0.0")},
                {QStringLiteral("b"),
                 QStringLiteral("A phone with a name that does not fit into its row"),
                 QStringLiteral("android"),
                 now - 7200,
                 false,
                 true,
                 {}},
                {QStringLiteral("c"), QStringLiteral("旧笔记本"), QStringLiteral("macos"), now - 3'000'000,
                 false, false, QStringLiteral("1.9.2")}};
        co_return list;
    }

    const QTemporaryDir folder;
    const LogLine log = [](const QString&) {};
    SystemClock clock;
    SecureRandom random;
    DemoCalls calls;
    NoHttp http;
    PreferencesStore preferences{folder.filePath(QStringLiteral("preferences.json")), log};
    SettingsService settings{preferences, clock, log, log};
    SessionGeneration generation;
    AirportConfig airport;
    AccountSession session{generation, calls, preferences, clock, [] {}};
    Announcements announcements{{calls, http, preferences, generation, airport, clock}};
    AccountOverview overview{session, [this] { return fetchDevices(); }, generation, airport};
    struct NoCore : CoreVersionSource {
        Task<bool> ensureLoaded() override { co_return false; }
        std::optional<Json> capabilities() override { return std::nullopt; }
        std::optional<Json> runtimeStatus() override { return std::nullopt; }
        QString binaryVersion() override { return {}; }
    } core;
    AppRuntimeInfo versions{{QStringLiteral("2.0.0"), QStringLiteral("741"), {}}, core, log};
    SupportCache cache{preferences, folder.path(), []() -> Task<QString> { co_return QString(); }};
    AccountBoundList accountBound;
    SupportChat chat{{.accountBound = accountBound,
                      .calls = calls,
                      .cache = cache,
                      .session = generation,
                      .airport = airport,
                      .clock = clock,
                      .random = random,
                      .readContext = []() -> Task<SupportContext> { co_return SupportContext(); },
                      .send = [](SupportChatMessage, QString) -> Task<Json> {
                          // The co_return after the throw is never reached but makes the lambda a
                          // coroutine, so the refusal is kept in the task and comes out where that
                          // is awaited, not at the call.
                          throw StateError(QStringLiteral("refused"));
                          co_return Json();
                      },
                      .downloadPicture = [](const QString&, std::int64_t) { return fetchPicture({}); },
                      .log = log,
                      .print = log}};
    PlainErrorSources errorSources;
    ErrorDisplay errors{errorSources, clock, random};
};

QWidget* announcements(Demo& demo) {
    return new AnnouncementsPage(demo.announcements, fetchPicture, [](const QUrl&) {});
}

// The page's fetch keeps a reference to the demo. That holds because the demo belongs to the
// application and outlives the page.
QWidget* devices(Demo& demo) {
    return new DeviceManagementPage(
        {.fetch = [&demo] { return demo.fetchDevices(); },
         .remove = [](QString) -> Task<DeviceRemovalResult> { co_return DeviceRemovalResult(); },
         .clock = demo.clock});
}

QWidget* profile(Demo& demo) {
    const auto nothing = [](auto...) {};
    return new ProfilePage({demo.overview, demo.settings, demo.airport, demo.versions},
                           {.openDevices = nothing,
                            .openOrders = nothing,
                            .changePassword = nothing,
                            .openNetworkSettings = nothing,
                            .openSupport = nothing,
                            .openLink = [](const QString&, const QString&) {},
                            .checkForUpdate = nothing,
                            .editColors = nothing,
                            .logOut = nothing});
}

QWidget* chat(Demo& demo) {
    // Sent before the page is built. The send callback refuses it, so the full chat also goes
    // through a failed send. Detached, since nothing here waits for the outcome.
    if (demo.calls.kind == Service::full)
        demo.chat.sendText(QStringLiteral("Thanks!")).detach();
    return new SupportChatPage({demo.chat, []() -> Task<QByteArray> { co_return QByteArray(); },
                                []() -> Task<QString> { co_return QString(); }});
}

QWidget* passwordChange(QWidget* window) {
    auto* page = new QWidget(window);
    // The page is an empty parent for the dialog. Detaching lets it be returned without waiting
    // for the dialog's end; a new password is accepted and goes nowhere.
    openPasswordChange(page, [](QString, QString) -> Task<> { co_return; }).detach();
    return page;
}

QWidget* picture(QWidget* window) {
    auto* page = new QWidget(window);
    showPicture(page, QImage::fromData(somePicture())).detach();
    return page;
}

} // namespace

QList<Sheet> accountSheets() {
    const struct {
        const char* name;
        QWidget* (*make)(Demo& demo);
    } pages[] = {
        {"announcements", announcements}, {"devices", devices}, {"profile", profile}, {"chat", chat}};
    // These go into the sheets' names and differ from the enum for two: slow is "busy" and away is
    // "failed", as in page-chat-busy. Four pages with four kinds and the two sheets without a demo
    // make 18.
    const std::pair<const char*, Service> services[] = {{"full", Service::full},
                                                        {"empty", Service::empty},
                                                        {"busy", Service::slow},
                                                        {"failed", Service::away}};
    QList<Sheet> sheets{{QStringLiteral("page-password"), passwordChange},
                        {QStringLiteral("page-picture"), picture}};
    // The arrays end with this function while the sheets are opened later, so each lambda copies
    // its function and kind.
    for (const auto& page : pages)
        for (const auto& [name, kind] : services)
            sheets +=
                {QStringLiteral("page-%1-%2").arg(QLatin1StringView(page.name), QLatin1StringView(name)),
                 [make = page.make, kind = kind](QWidget* window) {
                     // A new demo for each opening, so sheets share no state. The error display is
                     // set before the page is made, so that it is there for errors met while the
                     // page is built.
                     auto* demo = new Demo(kind);
                     setErrorDisplay(*window, demo->errors);
                     return make(*demo);
                 }};
    return sheets;
}

} // namespace vossik
