/*
 * Receives quick-login links, holds one back while the gate cannot say who is signed in, and
 * passes each of the others to a single handler. The handler parses the link and then either signs
 * this computer in or confirms the sign-in of another, both after a question to the user. The
 * session is noted before the question and compared after it, so an answer counts only for the
 * session in which it was asked. A link is remembered as handled only after the service call for
 * it has returned, so a declined or failed one can be opened again.
 */
#include "shell/login_links.h"

#include "base/regex.h"
#include "base/text.h"
#include "foundation/refusals.h"
#include "shell/client_services.h"
#include "ui/common/dialogs.h"
#include "ui/common/feedback_toast.h"

namespace vossik {

LoginLinks::LoginLinks(ClientServices& services, AuthGate& gate, QWidget& window)
    : m_services(services)
    , m_gate(gate)
    , m_window(window)
    , m_gateChange(gate.observe([this](const AuthGateState& state) {
        const bool isKnown =
            state.screen == AuthGate::Screen::signIn || state.screen == AuthGate::Screen::shell;
        // The exchange empties m_pendingLink before the handler is called, so a further change of
        // the gate cannot start the same link twice.
        if (isKnown && !m_pendingLink.isEmpty())
            handleQuickLoginLink(std::exchange(m_pendingLink, {})).detach();
    })) {}

void LoginLinks::listen(DeepLinks& links) {
    m_links = links.links.listen([this](const QString& link) { take(link); });
    if (const QString launchLink = links.launchLink(); !launchLink.isEmpty())
        take(launchLink);
}

// Only one link can wait: a second that comes while the gate is still checking or shows an issue
// replaces the first. Links that come while the gate is leaving are dropped.
void LoginLinks::take(const QString& link) {
    if (m_gate.isLeaving())
        return;
    const AuthGate::Screen screen = m_gate.state().screen;
    if (screen == AuthGate::Screen::checking || screen == AuthGate::Screen::issue)
        m_pendingLink = link;
    else
        handleQuickLoginLink(link).detach();
}

// Takes the link by value because the task is detached and may outlive the caller's string.
ScopedTask LoginLinks::handleQuickLoginLink(QString link) {
    if (m_isLinkConfirmInProgress) {
        tell(u"已有登录确认正在处理中，请先处理当前弹窗",
             u"Another sign-in is waiting for your answer. Answer it first.");
        co_return;
    }
    std::optional<QuickLoginLink> parsed;
    try {
        parsed = QuickLoginLink::parse(link);
    } catch (const FormatError&) {
        tell(u"无效的链接", u"This link is not valid.");
    }
    // A bad link has been reported by now, while a repeat of the last handled link is passed over
    // without a word.
    if (link == m_lastHandledLink || !parsed)
        co_return;
    // Nothing is awaited between the test of this flag and this line, so two links cannot both get
    // through to a question.
    m_isLinkConfirmInProgress = true;
    try {
        if (parsed->kind == QuickLoginKind::tokenLogin)
            co_await loginWithQrToken(*parsed, link);
        else
            co_await confirmDesktopLoginFromLink(*parsed, link);
    } catch (const std::exception&) {
        // A cancelled call is told as a change of the sign-in, not as a failure.
        if (isCancellation(std::current_exception()))
            tellChange();
        else
            showFailure(&m_window, std::current_exception(), u"quick-login");
    }
    // Reached after success, a refusal by the user and a caught failure alike; if the flag stayed
    // set, every later link would be turned away.
    m_isLinkConfirmInProgress = false;
}

LoginLinks::Session LoginLinks::session() const {
    return {m_services.road.session.current(), m_services.account.session.accountId()};
}

bool LoginLinks::hasChanged(const Session& before) {
    if (before == session())
        return false;
    tellChange();
    return true;
}

void LoginLinks::tellChange() {
    tell(u"登录状态已变化，请重新打开链接", u"The sign-in has changed meanwhile. Open the link again.");
}

ScopedTask LoginLinks::loginWithQrToken(QuickLoginLink parsed, QString link) {
    // The account id is tested too, since it can be there before the gate reports the sign-in.
    if (m_gate.isSignedIn() || !session().account.isEmpty()) { // or is about to be
        tell(u"当前已登录，请先退出当前账号后再使用扫码登录",
             u"You are signed in. Sign out before you sign in with a code.");
        co_return;
    }
    const Session before = session();
    const bool isConfirmed = co_await showConfirmDialog(
        &m_window, {.title = {u"确认登录", u"Confirm sign-in"},
                    .message = {u"是否通过此链接登录当前账号？", u"Sign in with this link?"},
                    .confirmLabel = &AppLocalizations::confirm,
                    .cancelLabel = &AppLocalizations::cancel,
                    .isFromOutside = true});
    // hasChanged() stands last because it also shows a message: a user who declined, or who is
    // leaving, is told nothing.
    if (!isConfirmed || m_gate.isLeaving() || hasChanged(before))
        co_return;
    // Compared before the token is sent, so a token meant for another airport does not reach this
    // one.
    if (parsed.airportId != m_services.road.airport.effectiveAirportId()) {
        tell(u"当前客户端不支持跨机场登录，请使用对应机场客户端",
             u"This link belongs to the client of another provider.");
        co_return;
    }
    const Json user = co_await m_services.account.auth.tokenLogin(parsed.token, parsed.airportId);
    if (m_gate.isLeaving())
        co_return;
    m_services.road.airportService.reload().detach();
    // Set before completeLogin(), so a token that the service has already taken is not tried again
    // if that step fails.
    m_lastHandledLink = link;
    co_await m_gate.completeLogin();
    const QString email = textOf(member(user, "email")).value_or(QString());
    showAppSnackBar(&m_window,
                    email.isEmpty() ? UiText(u"登录成功", u"Signed in")
                                    : UiText(QString(QStringLiteral("登录成功：") + email),
                                             QString(QStringLiteral("Signed in: ") + email)),
                    SnackBarKind::success);
}

// What a link tells of the other computer. Anybody can write it, so it must not pass for the client's own
// words.
static QString quoted(const QString& claim) {
    // Line breaks and runs of spaces shrink to one space first; then control and format characters
    // and quotation marks go, so the claim cannot close the quotes put around it. The claim
    // "Bob’s", a line break and "PC" becomes “Bobs PC”. The cut to 32 code points comes after
    // that, and nothing left gives an empty string without quotes.
    static const QRegularExpression unfit = regex(uR"([\p{C}\p{Pi}\p{Pf}"„＂「-』〝-〟])");
    const QString text = trimmed(cutCodePoints(wellFormed(claim).simplified().remove(unfit), 32));
    return text.isEmpty() ? QString() : u'“' + text + u'”';
}

static UiText questionFor(const QuickLoginLink& link) {
    const QString name = quoted(link.deviceName);
    QStringList description{name, quoted(link.platform)};
    // Empty claims are taken out so that no separator stands alone: “PC” and “Windows” give “PC” ·
    // “Windows”, but without a name only “Windows” remains.
    description.removeAll(QString());
    const QString device = u'\n' + description.join(QStringLiteral(" · "));
    if (name.isEmpty())
        return {QString(QStringLiteral("是否允许当前已登录账号在桌面端完成登录？") + device),
                QString(QStringLiteral("Let another computer sign in with your account?") + device)};
    // The device line is added after arg() has run, so a percent sign in it is not read as a
    // placeholder.
    return {QString(QStringLiteral("是否允许当前已登录账号在 %1 上完成登录？").arg(name) + device),
            QString(QStringLiteral("Let %1 sign in with your account?").arg(name) + device)};
}

// The reverse of loginWithQrToken(): this one needs somebody signed in, and it compares the
// airport before it asks.
ScopedTask LoginLinks::confirmDesktopLoginFromLink(QuickLoginLink parsed, QString link) {
    if (!m_gate.isSignedIn()) {
        tell(u"请先登录手机端账号后再确认桌面登录",
             u"Sign in first, then confirm the sign-in of the other computer.");
        co_return;
    }
    if (parsed.airportId != m_services.road.airport.effectiveAirportId()) {
        tell(u"当前登录机场与二维码不匹配", u"This code belongs to the client of another provider.");
        co_return;
    }
    const Session before = session();
    const bool isConfirmed =
        co_await showConfirmDialog(&m_window, {.title = {u"确认登录", u"Confirm sign-in"},
                                               .message = questionFor(parsed),
                                               .confirmLabel = &AppLocalizations::confirm,
                                               .cancelLabel = &AppLocalizations::cancel,
                                               .isFromOutside = true});
    if (!isConfirmed || m_gate.isLeaving() || hasChanged(before))
        co_return;
    co_await m_services.account.auth.confirmDesktopLogin(parsed.sid, parsed.airportId);
    if (m_gate.isLeaving())
        co_return;
    m_lastHandledLink = link;
    showAppSnackBar(&m_window, {u"桌面端登录已确认", u"The other computer is signed in"},
                    SnackBarKind::success);
}

void LoginLinks::tell(const char16_t* chinese, const char16_t* english) {
    showAppSnackBar(&m_window, {chinese, english}, SnackBarKind::warning);
}

} // namespace vossik
