/*
 * Runs the support conversation: shows the cached one, opens it at the service, then polls for
 * news every three seconds while the page is open, visible and the conversation has not ended.
 * Answers go through askForNews() to take(), which extends the list and moves m_lastNumber, from
 * which the next poll asks on. Sending sets m_isSending, and a message that fails stays in the
 * list until it is sent again or dropArrived() finds it in the history. Since everything may
 * change during an await, methods compare the visit, session or scope they began with before
 * touching shared state.
 */
#include "support/support_chat.h"

#include "base/async/worker.h"
#include "base/text.h"
#include "foundation/failures.h"
#include "foundation/identifiers.h"
#include "foundation/product_settings.h"
#include "support/picture_file.h"

namespace vossik {

using namespace std::chrono_literals;

namespace {

constexpr qsizetype mostMessages = 200;
constexpr auto pollInterval = 3s;
// In UTF-16 units, as QString counts them.
constexpr qsizetype longestFlows = 8192;

void put(Json& object, const char* name, const QString& text) {
    if (!text.isEmpty())
        object[name] = text;
}

} // namespace

Json SupportContext::parameters() const {
    Json context = Json::object();
    put(context, "node_name", nodeName);
    put(context, "network_type", networkType);
    put(context, "connection_status", connectionStatus);
    put(context, "last_error_message", errorMessage);
    put(context, "diagnostic_code", diagnosticCode);
    if (failedAt)
        context["failed_at"] = *failedAt;
    // Longer flows are left out whole, not cut: 8192 units still go, 8193 do not.
    if (recentFlows.size() <= longestFlows)
        put(context, "recent_flows", recentFlows);

    Json parameters = Json::object();
    put(parameters, "platform", platform);
    put(parameters, "app_version", product::version.toString());
    put(parameters, "device_os_version", systemVersion);
    put(parameters, "diag_node_id", nodeName);
    put(parameters, "diag_last_error_class", errorClass);
    // Without a single known detail the whole diag_context is missing, not empty.
    if (!context.empty())
        parameters["diag_context"] = std::move(context);
    return parameters;
}

SupportChat::SupportChat(Services services)
    : AccountBound(services.accountBound)
    , m_services(std::move(services)) {}

// --- The page ---

Task<> SupportChat::open() {
    // Each opening and closing takes a new number. An earlier open() that wakes from an await sees
    // that its number is old and stops.
    const int visit = ++m_visits;
    const RequestScope scope(m_services.session, m_services.airport);
    // Another account or airport has come since the last opening, so neither its messages nor its
    // draft may be shown.
    if (m_scope && !m_scope->isCurrent())
        forget();
    m_scope = scope;
    m_isOpen = true;
    m_isReady = false;
    m_isLoading = true;
    m_openFailure = nullptr;
    if (hasEnded())
        m_status.clear(); // it may go on since
    changed();
    m_openedAt = m_services.clock.steady();
    // The cache comes first, so that there is something to read while the service answers. It may
    // also set m_session and m_lastNumber, which the steps below build on.
    co_await showCached(visit);
    if (visit != m_visits)
        co_return;
    const Task<QString> opening = openSession();
    // Waits for the end without throwing; the result is taken further down, where it is known to
    // exist.
    const std::exception_ptr failure = co_await opening.failure();
    if (visit != m_visits || !scope.isCurrent())
        co_return;
    m_isLoading = false;
    if (failure) {
        m_services.log(QStringLiteral("[CsChat] session open/boot failed: ") + errorText(failure));
        m_openFailure = failure;
        changed();
        // The conversation that is shown may still go on.
        m_isReady = !m_session.isEmpty();
        co_return followWhenSeen();
    }
    const QString session = co_await opening;
    const qint64 openedAfter = sinceOpening();
    m_services.cache.writeLastSessionUuid(session).detach();
    // When the service names the cached conversation again, its messages and m_lastNumber stay,
    // and the poll below asks only for newer ones.
    if (session != m_session)
        enter(session);
    m_isReady = true;
    changed();
    co_await pollAnew();
    print(QStringLiteral("boot done: open=%1ms total=%2ms").arg(openedAfter).arg(sinceOpening()));
    // The page may have closed or opened anew during the poll; the timer then is not for this
    // visit to start.
    if (visit == m_visits)
        followWhenSeen();
}

qint64 SupportChat::sinceOpening() const {
    return std::chrono::floor<std::chrono::milliseconds>(m_services.clock.steady() - m_openedAt).count();
}

void SupportChat::close() {
    // Makes a waiting open() stop at its next check. Messages and draft stay for the next opening.
    ++m_visits;
    m_isOpen = false;
    m_polling.cancel();
}

void SupportChat::setVisible(bool isVisible) {
    if (isVisible == std::exchange(m_isVisible, isVisible))
        return;
    if (!isVisible)
        return m_polling.cancel();
    // News may have piled up while the page was hidden, so one poll goes out at once beside the
    // timer.
    if (m_isOpen && m_isReady && !hasEnded() && !m_polling.isActive())
        poll().detach();
    followWhenSeen();
}

void SupportChat::followWhenSeen() {
    // An active timer is left alone, so calling this repeatedly does not start a second one.
    if (m_isOpen && m_isReady && m_isVisible && !hasEnded() && !m_polling.isActive())
        m_polling = m_services.clock.every(pollInterval, [this] { poll().detach(); });
}

// --- The conversation ---

Task<> SupportChat::showCached(int visit) {
    // A conversation already in memory, failed messages included, is not replaced by the stored
    // one.
    if (!m_messages.isEmpty())
        co_return;
    const QString session = co_await m_services.cache.readLastSessionUuid();
    if (session.isEmpty())
        co_return;
    const QList<SupportChatMessage> messages = co_await m_services.cache.loadCachedMessages(session);
    // Both reads above took time: the page may have closed, the account changed or messages
    // arrived, and then the stored ones must not overwrite anything.
    if (messages.isEmpty() || visit != m_visits || !m_messages.isEmpty() || !m_scope->isCurrent())
        co_return;
    m_session = session;
    m_messages = messages.last(std::min(mostMessages, messages.size()));
    // If the highest stored number is 57, the first poll asks since 57.
    for (const SupportChatMessage& message : m_messages)
        m_lastNumber = std::max(m_lastNumber, message.number);
    m_isLoading = false;
    print(QStringLiteral("cache hit: %1 msgs, lastSeq=%2 in %3ms")
              .arg(m_messages.size())
              .arg(m_lastNumber)
              .arg(sinceOpening()));
    changed();
}

Task<QString> SupportChat::openSession() {
    const SupportContext context = co_await m_services.readContext();
    const Json answer = co_await m_services.calls.request(QStringLiteral("cs.open"), context.parameters());
    const QString session = textOf(member(answer, "session_uuid")).value_or(QString());
    if (session.isEmpty())
        throw Error(QStringLiteral("开客服会话失败"));
    print(QStringLiteral("session opened uuid=%1 in %2ms node=%3 errClass=%4 os=%5 net=%6")
              .arg(session, QString::number(sinceOpening()), context.nodeName, context.errorClass,
                   context.systemVersion, context.networkType));
    co_return session;
}

// What the user wrote and nobody has read comes along.
void SupportChat::enter(const QString& session) {
    m_session = session;
    // Failed messages stay and can be sent in the new conversation, as send() gives them its
    // session. The numbers start over, so m_lastNumber and m_answered must go too. The empty
    // status tells send() that no history has been seen yet.
    m_messages.removeIf([](const SupportChatMessage& message) { return !message.hasFailed(); });
    m_lastNumber = 0;
    m_answered.clear();
    m_status.clear();
}

void SupportChat::forget() {
    enter({});
    m_messages.clear();
    draft.clear();
    m_isReady = false;
    // A sending still under way returns early once its scope has changed and does not clear this
    // flag itself.
    m_isSending = false;
    m_failedPolls = 0;
}

Task<> SupportChat::leaveAccount() {
    // The page is emptied and told before the cache is cleared, so nobody waits for the disk to
    // stop seeing the old messages.
    close();
    forget();
    changed();
    return m_services.cache.clear();
}

Task<std::exception_ptr> SupportChat::poll() {
    if (m_session.isEmpty())
        co_return nullptr;
    // Callers that come while a poll is running share its result. The session is fixed when the
    // request begins, so askForNews() can tell whether it has changed.
    co_return co_await m_poll.run([this] { return askForNews(m_session); });
}

// One that is under way may have asked for another conversation, or too early for a message just sent.
Task<std::exception_ptr> SupportChat::pollAnew() {
    // Only after the running one has ended does poll() start a fresh request instead of joining
    // it.
    if (const std::optional<Task<std::exception_ptr>> early = m_poll.running())
        co_await early->end();
    co_return co_await poll();
}

Task<std::exception_ptr> SupportChat::askForNews(QString session) {
    const Task<Json> asking = m_services.calls.request(QStringLiteral("cs.history"),
                                                       {{"session_uuid", session}, {"since", m_lastNumber}});
    const std::exception_ptr failure = co_await asking.failure();
    if (session != m_session || !m_scope->isCurrent())
        co_return nullptr; // it is about another conversation
    if (!failure) {
        take(co_await asking);
        co_return nullptr;
    }
    print(QStringLiteral("poll FAILED since=%1: %2").arg(m_lastNumber).arg(errorText(failure)));
    // Observers hear of it once, when isUnstable() turns true: the first and second failure are
    // silent, and so are the fourth and later ones.
    if (++m_failedPolls == 3)
        changed();
    co_return failure;
}

void SupportChat::take(const Json& answer) {
    const QList<SupportChatMessage> messages = supportMessagesIn(member(answer, "messages"));
    const QString status = textOf(member(answer, "status")).value_or(QStringLiteral("open"));
    QStringList roles;
    for (const SupportChatMessage& message : messages)
        roles += message.role;
    print(
        QStringLiteral("poll since=%1 → %2 new msg(s), status=%3")
            .arg(QString::number(m_lastNumber), QString::number(messages.size()), status) +
        (roles.isEmpty() ? QString() : QStringLiteral(" roles=[%1]").arg(roles.join(QStringLiteral(", ")))));
    // Must be read before the counter is reset, or the recovery would go untold when no message
    // came with it.
    const bool wasUnstable = isUnstable();
    m_failedPolls = 0;
    bool isNews = !messages.isEmpty() || status != m_status || wasUnstable;
    m_status = status;
    for (const SupportChatMessage& message : messages) {
        m_messages += message;
        m_lastNumber = std::max(m_lastNumber, message.number);
    }
    isNews |= dropArrived();
    // The oldest go first: of 205 messages the first five are removed.
    m_messages.remove(0, std::max<qsizetype>(0, m_messages.size() - mostMessages));
    if (!messages.isEmpty())
        m_services.cache.saveCachedMessages(m_session, m_messages).detach();
    if (hasEnded())
        m_polling.cancel();
    if (isNews)
        changed();
}

// A text may have arrived although its sending seemed to fail. Then the history brings it, and it need not
// stand there twice. Each message of the history stands for one text. Gives whether something has gone.
bool SupportChat::dropArrived() {
    if (m_isSending)
        return false; // whose message it is shows when that has ended
    // A copy, because the loop below removes from m_messages.
    QList<SupportChatMessage> failed;
    std::ranges::copy_if(m_messages, std::back_inserter(failed), [this](const SupportChatMessage& message) {
        return message.hasFailed() && !message.isPicture() && message.conversation == m_session;
    });
    bool hasDropped = false;
    for (const SupportChatMessage& text : std::as_const(failed)) {
        // A text sent when 12 was the last known number matches an own message 13 of the same
        // words, but not an older 9. If two equal texts failed and only 13 arrived, the first uses
        // it up through m_answered and the second stays.
        const auto arrived =
            std::ranges::find_if(std::as_const(m_messages), [&](const SupportChatMessage& own) {
                return own.isOwn() && !own.hasFailed() && own.text == text.text &&
                       own.number > text.numberBefore && !m_answered.contains(own.number);
            });
        if (arrived == m_messages.cend())
            continue;
        // The number is noted before the removal, which makes the iterator invalid.
        m_answered += arrived->number;
        hasDropped = m_messages.removeOne(text);
    }
    return hasDropped;
}

// --- Sending ---

Task<std::exception_ptr> SupportChat::sendText(QString text) {
    // The fresh occasion names this operation for every later repeat. It also makes hasFailed()
    // true, should the message end up in the list.
    return send({.text = trimmed(text), .occasion = randomUuid(m_services.random)}, "sendText");
}

Task<std::exception_ptr> SupportChat::sendPicture(QByteArray picture) {
    if (!canSend() || picture.isEmpty())
        co_return nullptr;
    const RequestScope scope = *m_scope;
    // Holds off other sendings while the worker recodes.
    m_isSending = true;
    changed();
    const Task<QByteArray> fitting = onWorker([picture] { return fitPicture(picture); });
    const std::exception_ptr failure = co_await fitting.failure();
    // forget() has already reset the flag for the new account, so it is not touched here.
    if (!scope.isCurrent())
        co_return nullptr;
    // Has to be cleared before send(), which does nothing while canSend() is false.
    m_isSending = false;
    if (!failure)
        co_return co_await send({.contentType = QStringLiteral("image"),
                                 .occasion = randomUuid(m_services.random),
                                 .picture = co_await fitting},
                                "sendImage");
    changed();
    co_return failure;
}

Task<std::exception_ptr> SupportChat::sendAgain(SupportChatMessage failed) {
    if (!canSend())
        co_return nullptr;
    std::exception_ptr failure;
    // dropArrived() compares texts only, so for a picture asking the history first would decide
    // nothing.
    if (!failed.isPicture()) { // which the history could show
        const RequestScope scope = *m_scope;
        m_isSending = true;
        changed();
        failure = co_await pollAnew();
        if (!scope.isCurrent())
            co_return nullptr;
        // While the flag is set, dropArrived() does nothing, even when take() calls it during the
        // poll. That is why it runs again here.
        m_isSending = false;
        dropArrived();
    }
    // If the message is no longer in the list, the history has shown that it arrived, and nothing
    // is sent. If the poll failed, it stays in the list for another try.
    if (failure || !canSend() || !m_messages.removeOne(failed)) {
        changed();
        co_return failure;
    }
    // Goes out with its old occasion, so the service can recognise the repeat.
    co_return co_await send(std::move(failed), "retry send");
}

Task<std::exception_ptr> SupportChat::send(SupportChatMessage message, const char* step) {
    if (!canSend() || (message.text.isEmpty() && message.picture.isEmpty()))
        co_return nullptr;
    const RequestScope scope = *m_scope;
    message.conversation = m_session;
    // Before the first history nobody knows which texts are older.
    const bool hadHistory = !m_status.isEmpty();
    // With the largest number no history message counts as newer, so dropArrived() leaves such a
    // text alone until it is sent again.
    message.numberBefore = hadHistory ? m_lastNumber : std::numeric_limits<std::int64_t>::max();
    m_isSending = true;
    changed();
    std::exception_ptr failure;
    try {
        const Json answer = co_await m_services.send(message, message.conversation);
        const Json* number = member(answer, "seq");
        if (!number || !number->is_number()) {
            print(QStringLiteral("cs.send* returned non-numeric seq: ") + asText(number).value_or(QString()));
        } else if (message.conversation == m_session) {
            // If 40 was the last known number and the answer says 1, the count has restarted.
            // Polling since 40 would miss this message, so enter() resets it to 0. The number is
            // noted only afterwards, because enter() clears m_answered.
            const std::int64_t own = asInt(number).value_or(0);
            // One that has begun to count anew would tell neither of this message nor of the reply.
            if (hadHistory && own > 0 && own <= message.numberBefore)
                enter(m_session);
            m_answered += own;
        }
    } catch (const std::exception&) {
        failure = std::current_exception();
    }
    if (!scope.isCurrent())
        co_return nullptr;
    m_isSending = false;
    if (!failure) {
        dropArrived();
        changed();
        // The sent message is not added here; this poll brings it with the number the service gave
        // it.
        co_await pollAnew();
        co_return nullptr;
    }
    m_services.log(QStringLiteral("[CsChat] %1 failed: %2").arg(QLatin1StringView(step), errorText(failure)));
    message.role = QStringLiteral("user");
    message.createdAt = utcDateTime(m_services.clock.now()).toLocalTime().toString(Qt::ISODateWithMs);
    // A poll during the sending may already have brought this text. Then dropArrived() takes it
    // out again and the caller gets null instead of the failure.
    m_messages += message;
    dropArrived();
    changed();
    co_return m_messages.contains(message) ? failure : nullptr;
}

Task<QByteArray> SupportChat::picture(SupportChatMessage message) {
    if (message.hasFailed())
        co_return message.picture;
    // Kept from before the awaits, since m_session may change while they wait.
    const QString session = m_session;
    const std::int64_t number = message.number;
    QByteArray picture = co_await m_services.cache.picture(session, number);
    if (!picture.isEmpty())
        co_return picture;
    picture = co_await m_services.downloadPicture(session, number);
    // Nothing is stored for a conversation that has been left meanwhile. An empty answer is not
    // stored either, so the next call asks again.
    if (!picture.isEmpty() && session == m_session)
        m_services.cache.savePicture(session, number, picture).detach();
    co_return picture;
}

} // namespace vossik
