// Runs the sign-in by QR code from the first picture to the open session, for the panel that shows it.
#pragma once

#include "account/auth_api.h"
#include "account/desktop_qr_login.h"
#include "account/device_manager.h"

namespace vossik {

// What the panel shows.
struct QrLoginState {
    enum class Step { idle, generating, polling, completing };

    QString content; // of the code; empty while there is none
    int remainingSeconds = 0;
    bool isGenerating = false;
    bool isConfirming = false; // the phone said yes, and the session is being opened
    // How the code ended: `pending` while it is good.
    DesktopQrLoginStatusKind outcome = DesktopQrLoginStatusKind::pending;
    // What went wrong last and at what. A QrLoginFailure has its text for the user.
    std::exception_ptr failure;
    Step failedStep = Step::idle;

    bool operator==(const QrLoginState&) const = default;
};

// The sign-in as its panel sees it.
class QrLogin {
public:
    virtual ~QrLogin() = default;

    // For a panel that has just appeared: makes the first code. `signedIn` is called once, when the session
    // is open.
    virtual void begin(std::function<void()> signedIn) = 0;
    // Makes a new code, unless one is being made or a login is being completed.
    virtual void generate() = 0;
    // The panel goes. A login that is not finished is taken back.
    virtual void cancel() = 0;

    const QrLoginState& state() const { return m_state.value(); }
    [[nodiscard]] Subscription observe(std::function<void(const QrLoginState&)> observer) {
        return m_state.observe(std::move(observer));
    }

protected:
    Notifier<QrLoginState> m_state;
};

class QrLoginFlow final : public QrLogin {
public:
    struct Services {
        DesktopQrLogin& codes;
        IdentityActions& actions;
        AuthApi& auth;
        ClientIdentity& identity;
        AccountSession& session;
        DeviceManager& devices;
        const SessionGeneration& generation;
        const AirportConfig& airport;
        Clock& clock;
        std::function<Task<>()> clearSubscriptionCaches;
        std::function<Task<>()> refreshAirportConfig;
        LogLine log;
    };

    explicit QrLoginFlow(Services services);

    void begin(std::function<void()> signedIn) override;
    void generate() override;
    void cancel() override;

private:
    using Step = QrLoginState::Step;
    // Of a login that was confirmed and is not finished.
    struct Provisional {
        QrLoginOperation operation;
        QString sessionToken;
        QString userId;
        std::optional<std::uint64_t> sessionGeneration; // once the session is stored
    };

    void reset();
    Task<> generateCode(std::uint64_t panel);
    void show(const QrLoginOperation& operation);
    Task<> pollOnce(QrLoginOperation operation, std::uint64_t panel);
    Task<> complete(QrLoginOperation operation, QrLoginStatus status, std::uint64_t panel);
    Task<> openSession(QrLoginOperation operation, QrLoginStatus status, std::uint64_t panel);
    Task<> revokeCancelledLogin(Provisional provisional);
    Task<> finish();
    void tick(std::chrono::nanoseconds deadline);
    void handleFailure(std::exception_ptr failure, Step step, std::uint64_t panel);
    void stopTimers();
    bool isCurrent(const QrLoginOperation& operation, std::uint64_t panel) const;
    template <class F>
    void change(F function);

    const Services m_services;
    std::function<void()> m_signedIn;
    std::uint64_t m_panel = 0; // grows whenever what was begun before no longer counts
    int m_retries = 0;
    bool m_isPolling = false;
    std::optional<Provisional> m_provisional;
    Timer m_poll;
    Timer m_countdown;
};

} // namespace vossik
