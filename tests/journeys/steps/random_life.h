// One run of the client, from its start to whatever end, at a computer where anything may happen. It tells
// its story on the console, and where the client breaks what its user relies on.
#pragma once

#include "tests/journeys/steps/frail_disk.h"
#include "tests/journeys/steps/random_user.h"
#include "tests/shell/whole_client.h"
#include "tests/support/patience.h"

namespace vossik {

class RandomLife {
public:
    // What outlives a run lies in the folder.
    RandomLife(const QString& folder, std::uint64_t seed, std::uint16_t port);

    [[noreturn]] void live(int firstStep, int lastStep);

private:
    struct Account {
        int id;
        const char* email;
        const char* password;
        const char* word; // in all that he writes
    };
    // Whose client is installed. Each has two accounts, and the first is used more.
    struct Airport {
        const char* id; // empty for the build's own
        bool isLegacy;
        Account accounts[2];
    };
    static const Airport airports[3];

    // What happens around the user, for some steps or once.
    struct Incident {
        const char* story;
        std::function<void()> begin;
        std::function<void()> end = {};
    };
    using Incidents = std::vector<Incident>;
    Incidents faultsOfService();
    Incidents wordsOfService();
    Incidents troublesOfComputer();
    Incidents deedsOnPhone();
    Incidents deedsOutsideWindow();
    void meetIncident();
    void endIncidents(int step);
    void scriptCore();
    void openLoginLink();
    void setOwnProxy();
    void useTray();
    void chooseFile();
    void installAnotherClient();
    void damageFile();
    // With one of the cores that its service gets along with.
    QString installedProgram();

    void start();
    void takeStep();
    FrailDisk::End someEnd();
    void endSoon(FrailDisk::End how);
    void keepPortsFree();
    void signIn();
    void quit();
    [[noreturn]] void finish();
    void changeWhatHeKeeps();
    PlanPurchase buy(int plan);
    void buyWithoutAnswer();
    void buyAgain();
    void lookIntoBrowser();
    void pay(const std::string& order);
    QString think(const QString& field);

    void passTime();
    // Until nothing moves any more.
    void rest();
    bool isResting() const;
    void setServiceClock();
    void awaitAnswers();
    nlohmann::json askService() { return m_service.control({{"report", true}}).at("state"); }

    // --- What the user relies on ---

    void check();
    void checkScreen();
    void checkPayments(const nlohmann::json& service);
    void checkTexts(const nlohmann::json& service);
    bool isHis(const QString& text) const;
    void checkNetwork();
    bool leadsToClient(const WinInetConnectionConfig& network) const;
    bool isGoingOwnWay() const;
    void checkHeldTraffic();
    void checkListeners();
    void checkTraffic();
    void checkAccount();
    void checkOthersAreHidden(const char* word, bool isNew);
    void checkService(const nlohmann::json& service);
    void checkSecrets();
    void checkWayToNetwork();
    bool connectForSure();
    void checkSharing();
    void checkLostConnection();
    void checkWordOfService();
    void signInForSure();
    void waitForNews();
    void checkAgreement();
    void checkFacts();
    Json facts() const;
    static QList<QByteArray> secretsOf(const nlohmann::json& service);

    void tell(const QString& story);
    void expect(bool holds, const QString& fault);
    void remember();
    void saveRegistry(FrailDisk::End how);
    ClientServices& services() const { return m_client->services; }
    QString path(const char* name) const { return m_folder + u'/' + QString::fromLatin1(name); }

    const QString m_folder;
    const std::uint64_t m_seed;
    const int m_port;
    int m_step = 0;
    int m_stepsUnderWay = 0; // since all was at rest
    int m_quietUntil = 0;    // before that step nothing but the user ends it
    bool m_isHasty = false;  // he does not wait for what he has pressed
    SeededRandom m_random;
    Json m_memory; // what was confirmed to the user, and how his computer is
    const Airport& m_airport;
    FakeClock m_clock;
    std::chrono::seconds m_clockError{0};
    standin::Service m_service;
    Incidents m_incidents;
    std::map<std::size_t, int> m_running; // until which step
    bool m_isServiceSilent = false;
    std::atomic<bool> m_areWindowsSettingsLocked = false;
    std::optional<QString> m_sessionOfOwnProxy; // in which he has set one
    std::unique_ptr<WholeClient> m_client;
    qsizetype m_linesRead = 0; // of what the client has printed
    QString m_way;             // on which his traffic was seen last
    bool m_isGuarded = false;  // a kill switch was on when the connection was lost
    std::string m_orderToPay;  // in his browser
    bool m_isAskingForPayment = false;
    bool m_isToldOfPayment = false;
    std::optional<FrailDisk> m_disk;
    std::optional<RandomUser> m_user;
    std::optional<QTcpServer> m_otherProgram;
    std::optional<StuckWorkers> m_tunWatch; // from its first TUN on, a worker waits for its faults
    Subscription m_tunChange;
};

} // namespace vossik
