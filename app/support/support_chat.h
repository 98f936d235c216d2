// The conversation with the service's support: it lives as long as the client, and follows what happens there
// while its page is open.
#pragma once

#include "base/random.h"
#include "foundation/account_bound.h"
#include "foundation/service_calls.h"
#include "identity/request_scope.h"
#include "support/support_cache.h"

#include <QSet>

namespace vossik {

// How the client stands when the user asks for help. What is empty is not told.
struct SupportContext {
    QString platform;
    QString systemVersion;
    QString networkType;
    QString nodeName;
    QString connectionStatus;
    QString errorClass;
    QString errorMessage;
    QString diagnosticCode;
    std::optional<std::int64_t> failedAt; // Unix seconds
    QString recentFlows;

    Json parameters() const;
};

class SupportChat final : public AccountBound {
public:
    struct Services {
        AccountBoundList& accountBound;
        ServiceCalls& calls;
        SupportCache& cache;
        const SessionGeneration& session;
        const AirportConfig& airport;
        Clock& clock;
        RandomSource& random;
        std::function<Task<SupportContext>()> readContext;
        // Both give the data of the answer. With the same occasion a repeat is the same operation.
        std::function<Task<Json>(SupportChatMessage message, QString session)> send;
        std::function<Task<QByteArray>(QString session, std::int64_t number)> downloadPicture;
        LogLine log;
        LogLine print; // to the console alone
    };
    explicit SupportChat(Services services);

    // For the page: it follows the conversation from its opening until it goes.
    Task<> open();
    void close();
    // Nothing is asked while nobody can see it.
    void setVisible(bool isVisible);

    const QList<SupportChatMessage>& messages() const { return m_messages; }
    // "open", "agent", "ai", "resolved" or "closed", as the service calls it; empty before it is known.
    const QString& status() const { return m_status; }
    bool hasEnded() const { return m_status == u"resolved" || m_status == u"closed"; }
    bool isLoading() const { return m_isLoading; }
    // Why there is no conversation to show.
    const std::exception_ptr& openFailure() const { return m_openFailure; }
    bool isUnstable() const { return m_failedPolls >= 3; }
    bool isSending() const { return m_isSending; }
    bool canSend() const { return !m_session.isEmpty() && !m_isSending && !hasEnded(); }
    // Told after each change of the above.
    [[nodiscard]] Subscription observe(std::function<void()> observer) const {
        return m_changes.listen([observer = std::move(observer)](std::monostate) { observer(); });
    }

    // These give what went wrong, and null when the service has the message; otherwise it stands in the list
    // and can be sent again, unless the history shows that it has arrived after all. Nothing happens while
    // canSend() is false.
    Task<std::exception_ptr> sendText(QString text);
    Task<std::exception_ptr> sendPicture(QByteArray picture);
    Task<std::exception_ptr> sendAgain(SupportChatMessage failed);

    // Of a message; empty when it has none. Fails as the service does.
    Task<QByteArray> picture(SupportChatMessage message);

    Task<> leaveAccount() override;

    QString draft; // what the user has typed and not sent

private:
    Task<> showCached(int visit);
    Task<QString> openSession();
    void enter(const QString& session);
    void forget();
    // These give why there was no answer.
    Task<std::exception_ptr> poll();
    Task<std::exception_ptr> pollAnew();
    Task<std::exception_ptr> askForNews(QString session);
    void take(const Json& answer);
    bool dropArrived();
    void followWhenSeen();
    // `step` is what the log calls it.
    Task<std::exception_ptr> send(SupportChatMessage message, const char* step);
    void changed() { m_changes.emit({}); }
    qint64 sinceOpening() const; // milliseconds
    void print(const QString& line) const { m_services.print(QStringLiteral("[CsChat] ") + line); }

    const Services m_services;
    std::optional<RequestScope> m_scope; // for whom the page was opened last
    std::chrono::nanoseconds m_openedAt{};
    QString m_session; // empty while there is none
    QList<SupportChatMessage> m_messages;
    std::int64_t m_lastNumber = 0;
    QSet<std::int64_t> m_answered; // own messages that no failed text can be waiting for
    QString m_status;
    bool m_isLoading = false;
    std::exception_ptr m_openFailure;
    int m_failedPolls = 0; // in a row
    bool m_isSending = false;
    int m_visits = 0; // grows when the page opens or closes
    bool m_isOpen = false;
    bool m_isVisible = true;
    bool m_isReady = false; // the service knows the conversation
    SingleFlight<std::exception_ptr> m_poll;
    Timer m_polling;
    Stream<std::monostate> m_changes;
};

} // namespace vossik
