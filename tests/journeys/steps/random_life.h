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
    // What happens around the user, for some steps or once.
    struct Incident {
        const char* story;
        std::function<void()> begin;
        std::function<void()> end = {};
    };
    std::vector<Incident> incidents();
    std::vector<Incident> faultsOfService();

    void start();
    void takeStep();
    void signIn();
    void meetIncident();
    void endIncidents(int step);
    [[noreturn]] void finish();
    QString think(const QString& field);

    // Lets time pass until nothing moves any more.
    void rest();
    bool isResting() const;
    void setServiceClock();

    // --- What the user relies on ---

    void check();
    void checkScreen();
    void checkNetwork();
    void checkAccount();
    void checkOthersAreHidden(const char* word, bool isNew);
    void checkWayToNetwork();
    void checkService();
    void checkSecrets(const nlohmann::json& service);
    void checkFacts();
    Json facts() const;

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
    SeededRandom m_random;
    Json m_memory; // what was confirmed to the user, and how his computer is
    FakeClock m_clock;
    std::chrono::seconds m_clockError{0};
    standin::Service m_service;
    const std::vector<Incident> m_incidents = incidents();
    std::map<std::size_t, int> m_running; // until which step
    std::unique_ptr<WholeClient> m_client;
    std::optional<FrailDisk> m_disk;
    std::optional<RandomUser> m_user;
    std::optional<QTcpServer> m_otherProgram;
    std::optional<StuckWorkers> m_tunWatch; // from its first TUN on, a worker waits for its faults
    Subscription m_tunChange;
};

} // namespace vossik
