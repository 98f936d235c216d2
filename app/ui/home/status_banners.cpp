/*
 * Builds the banners and the one covering card that tell the user of an exceptional state, each
 * from plain values handed in; nothing here watches the connection. A banner function returns a
 * new Banner that is not yet placed anywhere: the caller puts it above the pages and deletes it
 * when the state ends. ServicePausedCard works differently: its constructor turns a
 * ServicePauseRecord into emoji, text, scope and incident number, opens the card itself and then
 * settles its order among the other dialogs. Until it is closed or deleted, the card keeps the
 * keyboard focus inside whenever its place in the stack changes.
 */
#include "ui/home/status_banners.h"

#include "ui/common/text_label.h"

#include <QPainter>
#include <QVBoxLayout>

namespace vossik {

// No alpha byte is needed: QColor ignores the alpha of a QRgb and makes the colour opaque.
constexpr QRgb warningBar = 0xB37B00;

// Wraps a fixed colour as a PaletteColor that ignores the palette it is given, so these bars look
// the same in the light and the dark theme. The colour is captured by value because the function
// is called long after this one has returned.
static PaletteColor always(QRgb color) {
    return [color](const AppPalette&) { return QColor(color); };
}

// The callback is moved into the click handler, which then owns it for as long as the button's
// connection lasts. The banner is the context of that connection, so deleting the banner also
// drops the handler.
Banner* reconnectingBanner(std::function<void()> disconnect) {
    auto* banner = new Banner(always(0x3A3A3A), Icon::refresh,
                              {u"连接已断开，正在自动重连…", u"Connection lost, reconnecting…"}, {},
                              Banner::Fill::solid);
    banner->setObjectName(QStringLiteral("reconnecting_banner"));
    banner->setWorking();
    // It goes on for as long as the computer has no network.
    QObject::connect(banner->addAction(&AppLocalizations::disconnectLabel), &QPushButton::clicked, banner,
                     [disconnect = std::move(disconnect)] { disconnect(); });
    return banner;
}

// isReconnecting only picks the body text; title, colour, object name and button are the same
// either way. StatusNotices keeps the two forms as separate banners, so going from waiting to
// reconnecting replaces one with the other instead of changing a text in place.
Banner* killSwitchBanner(bool isReconnecting, std::function<void()> disconnect) {
    const UiText reconnecting{u"VPN 连接已断开。为防止 IP / 流量泄漏，所有联网已被阻断，正在自动重连…\n"
                              u"不使用系统代理的应用无法被阻断。",
                              u"VPN dropped. All traffic is blocked to prevent leaks while reconnecting…\n"
                              u"Apps that ignore the system proxy cannot be blocked."};
    const UiText waiting{
        u"没有连接。为防止 IP / 流量泄漏，所有联网已被阻断，直到您重新连接。\n"
        u"不使用系统代理的应用无法被阻断。",
        u"There is no connection. All traffic is blocked to prevent leaks until you connect.\n"
        u"Apps that ignore the system proxy cannot be blocked."};
    auto* banner = new Banner(always(0xB00020), Icon::warning, isReconnecting ? reconnecting : waiting,
                              {u"断网保护已启用", u"Kill switch active"}, Banner::Fill::solid);
    banner->setObjectName(QStringLiteral("kill_switch_banner"));
    QObject::connect(banner->addAction({u"断开并恢复上网", u"Disconnect (go online)"}), &QPushButton::clicked,
                     banner, [disconnect = std::move(disconnect)] { disconnect(); });
    return banner;
}

// Has no button, since the way out is to choose another node on the page. StatusNotices shows it
// only while the computer is online, so that a missing network is not blamed on the node.
Banner* silentNodeBanner() {
    auto* banner =
        new Banner(always(warningBar), Icon::warning,
                   {u"当前节点没有响应。请换一个节点。", u"This node does not respond. Try another one."}, {},
                   Banner::Fill::solid);
    banner->setObjectName(QStringLiteral("silent_node_banner"));
    return banner;
}

// The text is passed as a pointer to an AppLocalizations member and not as a string, so the
// translation is looked up there and both languages need not be written here.
Banner* noNetworkBanner() {
    auto* banner = new Banner(always(warningBar), Icon::warning, &AppLocalizations::offlineNoInternet, {},
                              Banner::Fill::solid);
    banner->setObjectName(QStringLiteral("no_network_banner"));
    return banner;
}

Banner* missingTunBanner() {
    auto* banner =
        new Banner(always(warningBar), Icon::warning,
                   {u"TUN 无法启动。只有使用系统代理的应用经过节点。",
                    u"TUN could not start. Only apps that use the system proxy go through the node."},
                   {}, Banner::Fill::solid);
    banner->setObjectName(QStringLiteral("missing_tun_banner"));
    return banner;
}

static QString manualProxyText(const ManualProxy& proxy, const AppLocalizations& strings) {
    if (!proxy.httpPort)
        return UiText(
                   u"系统代理未生效或暂时无法确认，现有连接已保留。请检查浏览器/应用代理设置",
                   u"System proxy is inactive or could not be verified. Existing connections are retained. "
                   u"Please check your app proxy settings.")
            .in(strings);
    if (proxy.socksPort)
        return strings.systemProxyInactiveManualPorts(*proxy.httpPort, *proxy.socksPort);
    return UiText(
               u"系统代理未生效或暂时无法确认，现有连接已保留。请手动设置代理：",
               u"System proxy is inactive or could not be verified. Connections are retained. Set your app "
               u"proxy manually: ")
               .in(strings) +
           QStringLiteral("HTTP 127.0.0.1:%1").arg(*proxy.httpPort);
}

// What the client notes of its own checks, in the user's words; other reasons as they are.
static UiText manualProxyReason(const QString& reason) {
    // Both comparisons are for the whole string, so a reason with anything added to it falls
    // through and is passed on unchanged.
    if (reason == u"system proxy observation=mismatch")
        return {u"系统代理设置已被更改", u"the system's proxy settings were changed"};
    if (reason == u"system proxy observation=unknown")
        return {u"无法读取系统代理设置", u"the system's proxy settings could not be read"};
    return reason;
}

// The body is a function and not a finished text, because ports and reason have to be put together
// in the language of the strings it receives. It captures its own copy of proxy, so the caller's
// may be gone by then.
Banner* manualProxyNotice(const ManualProxy& proxy) {
    auto* banner = new Banner(
        always(warningBar), Icon::warning,
        [proxy](const AppLocalizations& strings) {
            QString text = manualProxyText(proxy, strings);
            // Works on the finished text and so covers the localized sentence as well as the ones
            // written here. It runs before the reason is appended, which leaves the reason's own
            // spaces alone.
            for (const QString& kind : {QStringLiteral("HTTP"), QStringLiteral("SOCKS")})
                text.replace(kind + u' ', kind + QChar::Nbsp); // stays in one line with its address
            // A reason goes on a line of its own; without one there must be no trailing line
            // break.
            return proxy.reason.isEmpty()
                       ? text
                       : text + u'\n' + strings.reason(manualProxyReason(proxy.reason).in(strings));
        },
        &AppLocalizations::connectedManualProxyNeeded, Banner::Fill::solid);
    banner->setObjectName(QStringLiteral("manual_proxy_notice"));
    banner->setClosable();
    return banner;
}

// The names are joined once, when the notice is built: "Office" and "Home" give "Office, Home". A
// changed list therefore needs a new notice, which StatusNotices makes. There is a single arg()
// call for each language, so a percent sign within a name is inserted as it is and not taken for a
// placeholder.
Banner* lostProxyEntriesNotice(const QStringList& names) {
    const QString list = names.join(QStringLiteral(", "));
    auto* banner = new Banner(
        always(warningBar), Icon::warning,
        {QStringLiteral("以下 VPN/拨号连接的代理设置无法恢复，请在 Windows 中检查：%1").arg(list),
         QStringLiteral(
             "The proxy settings of these VPN or dial-up connections could not be restored. Please "
             "check them in Windows: %1")
             .arg(list)},
        {u"代理设置未完全恢复", u"Proxy settings not fully restored"}, Banner::Fill::solid);
    banner->setObjectName(QStringLiteral("lost_proxy_entries_notice"));
    banner->setClosable();
    return banner;
}

// One row of the table below. Plain character pointers let the table be constexpr; they become
// QString only where a text is shown.
struct PauseReason {
    const char16_t* code;
    const char16_t* emoji;
    const char16_t* chinese;
    const char16_t* english;
};
// The last entry has to stay last, because reasonOf falls back to it. New codes go above it.
constexpr PauseReason pauseReasons[] = {
    {u"abuse", u"🚫", u"检测到账户存在异常使用,服务已暂停。如有疑问请联系客服。",
     u"Unusual account activity detected. Service is paused. Contact support if you have questions."},
    {u"compliance", u"⚖️", u"由于合规原因,服务暂时不可用。如有疑问请联系客服。",
     u"Service temporarily unavailable for compliance reasons. Contact support if you have questions."},
    {u"fraud", u"🛑", u"账户安全保护已激活。请联系客服核实身份。",
     u"Account protection enabled. Please contact support to verify your identity."},
    {u"ops_emergency", u"⚠️", u"服务正在紧急维护中,请稍后重试。",
     u"Service is under emergency maintenance. Please try again later."},
    {u"user_request", u"👋", u"账户已在其他设备上停用。如需恢复请联系客服。",
     u"Account disabled from another device. Contact support to restore."},
    {u"", u"⚠️", u"管理员暂停了此账户的服务。请稍后重试或联系客服。",
     u"Administrator has paused this account. Please try again later or contact support."}};

// Compares the code with each row in turn: "fraud" gives the row with 🛑, while a code that is not
// in the table gives the last row. The reference points into the static table, so it stays valid
// after the record is gone.
static const PauseReason& reasonOf(const ServicePauseRecord& pause) {
    for (const PauseReason& reason : pauseReasons)
        if (pause.reason == QStringView(reason.code))
            return reason;
    return *std::rbegin(pauseReasons);
}

// Known scopes get a fixed label, and for an airport or a node the target is added: "node" with
// target "hk-01" gives "Node lockdown: hk-01". A scope not known here is still shown, by its raw
// name: "region" with target "eu" gives "Scope: region (eu)". The constructor calls this only for
// a scope that is not empty.
static UiText scopeText(const ServicePauseRecord& pause) {
    const auto named = [&](QStringView chinese, QStringView english) {
        const QString end =
            pause.scopeTarget.isEmpty() ? QString() : QStringLiteral(": ") + pause.scopeTarget;
        return UiText(chinese.toString() + end, english.toString() + end);
    };
    if (pause.scope == u"global")
        return {u"全局封禁", u"Global lockdown"};
    if (pause.scope == u"airport")
        return named(u"线路封禁", u"Airport lockdown");
    if (pause.scope == u"user")
        return {u"账号封禁", u"Account lockdown"};
    if (pause.scope == u"node")
        return named(u"节点封禁", u"Node lockdown");
    // Both values go into one arg() call, which fills the places in a single pass; with two
    // chained calls, a "%2" inside the scope would be replaced too.
    const QString text = pause.scopeTarget.isEmpty()
                             ? pause.scope
                             : QStringLiteral("%1 (%2)").arg(pause.scope, pause.scopeTarget);
    return {QStringLiteral("封禁范围: ") + text, QStringLiteral("Scope: ") + text};
}

// A message sent with the pause takes the place of the built-in text in both languages, so it
// reads the same in either. The hint about updating is added after whichever text was taken.
static UiText pauseText(const ServicePauseRecord& pause) {
    const PauseReason& reason = reasonOf(pause);
    QString chinese = pause.message.isEmpty() ? QString::fromUtf16(reason.chinese) : pause.message;
    QString english = pause.message.isEmpty() ? QString::fromUtf16(reason.english) : pause.message;
    if (pause.needsCoreUpdate) {
        chinese += QStringLiteral(" 请更新客户端内核后重试解除。");
        english += QStringLiteral(" Update the client core to release this policy.");
    }
    return {chinese, english};
}

ServicePausedCard::ServicePausedCard(const QWidget* context, const ServicePauseRecord& pause)
    : DialogBarrier(context, false, [] {}) {
    const UiText title(u"服务暂停", u"Service paused");
    setObjectName(QStringLiteral("kill_switch_banner_barrier_noblur"));
    setAccessibleName(title.in(context));
    // Hands back its argument with its own type, so that a part can be named in the middle of a
    // layout call.
    const auto named = [](auto* part, const char16_t* name) {
        part->setObjectName(QString::fromUtf16(name));
        return part;
    };
    auto* card = named(new DialogSurface, u"kill_switch_banner_card");
    card->setPreferredWidth(520);
    QVBoxLayout& column = card->content();
    auto* emoji = named(centredText({44, 400, 1}, QString::fromUtf16(reasonOf(pause).emoji)),
                        u"kill_switch_banner_emoji");
    // The radius is half the size, 40 of 80, which makes the surface a full circle.
    column.addWidget(named(new Badge(emoji, &AppPalette::danger, {.size = 80, .radius = 40}),
                           u"kill_switch_banner_reason_surface"),
                     0, Qt::AlignHCenter);
    column.addSpacing(20);
    column.addWidget(named(centredText(appTextTheme::dialogTitle, title), u"kill_switch_banner_title"));
    column.addSpacing(10);
    column.addWidget(
        named(centredText(appTextTheme::dialogContent, pauseText(pause)), u"kill_switch_banner_body"));
    // The spacing is added together with the part, here and for the incident number, so an absent
    // one leaves no gap.
    if (!pause.scope.isEmpty()) {
        column.addSpacing(16);
        column.addWidget(
            named(new StatusChip(scopeText(pause), &AppPalette::danger), u"kill_switch_banner_scope_badge"),
            0, Qt::AlignHCenter);
    }
    if (!pause.incidentId.isEmpty()) {
        auto* incident = named(centredText({12, 400, 1.5, &AppPalette::textSecondary, 0, true},
                                           {QStringLiteral("事件编号: ") + pause.incidentId,
                                            QStringLiteral("Incident ID: ") + pause.incidentId}),
                               u"kill_switch_banner_switch_id");
        // Lets the user copy the number, for instance into a message to support.
        incident->setSelectable();
        column.addSpacing(12);
        column.addWidget(incident);
    }
    column.addSpacing(24);
    auto* acknowledge =
        named(new DialogButton({u"知道了", u"I understand"}, true), u"kill_switch_banner_acknowledge");
    // This is connected before close, and Qt calls handlers in the order of their connection, so
    // acknowledged goes out while the card is still open.
    connect(acknowledge, &QPushButton::clicked, this, &ServicePausedCard::acknowledged);
    // Any other stays until the service lets the client work again, whatever the user has understood.
    if (pause.isForOneNode)
        connect(acknowledge, &QPushButton::clicked, this, &ServicePausedCard::close);
    column.addWidget(acknowledge);
    open(card);
    setFocus(); // and no button: it opens by itself, while the user may be typing
    if (!pause.needsCoreUpdate) {
        keepOnTop(this);
        return;
    }
    // Only a newer client gets him out of it, so what offers one stays in reach.
    for (auto* dialog : window()->findChildren<DialogBarrier*>(Qt::FindDirectChildrenOnly))
        if (dialog != this) {
            // The barriers are raised in the order they are found, so the last one ends on top and
            // has the keyboard. This comes after the card's own open and setFocus, which would
            // otherwise take both back.
            dialog->raise();
            dialog->setFocus();
        }
}

// Qt sends ZOrderChange to a widget when its place among its siblings changes. The focus is taken
// only if it lies outside the card, so a user who has moved to the button inside keeps it there.
bool ServicePausedCard::event(QEvent* event) {
    // What has opened below it must not keep the keyboard.
    if (event->type() == QEvent::ZOrderChange && !isAncestorOf(window()->focusWidget()))
        setFocus();
    return DialogBarrier::event(event);
}

// Does not call the base class, so this fill is the whole backdrop. The surface colour is read at
// each painting, so a change of theme shows with the next one.
void ServicePausedCard::paintEvent(QPaintEvent*) {
    QPainter painter(this);
    painter.fillRect(rect(), blendColors(appThemeOf(this).palette.surface, Qt::black, 0.82));
}

} // namespace vossik
