// What the core was told to lead past the tunnel, for as long as that stands.
#pragma once

#include <QStringList>
#include <cstdint>
#include <memory>
#include <optional>

namespace vossik {

struct TunSession {
    // The list that the core has confirmed last; null without a tunnel. Each confirmed change makes a new
    // object, by which work that began under another list can tell.
    std::shared_ptr<const QStringList> baseline;
    // Since a change that may have come only half-way, until the next one is confirmed.
    bool isInDoubt = false;
    QStringList nodeAddresses; // parts of the list
    QStringList serviceAddresses;
    QStringList batchExtras; // of latency tests that run, once for each

    std::uint64_t generation = 0; // grows with each start, change of node and end
    std::uint64_t epoch = 0;      // of the connect that started it

    void begin(QStringList list, QStringList ofNode, QStringList ofService, std::uint64_t connectEpoch) {
        baseline = std::make_shared<const QStringList>(std::move(list));
        isInDoubt = false;
        nodeAddresses = std::move(ofNode);
        serviceAddresses = std::move(ofService);
        epoch = connectEpoch;
        ++generation;
    }
    void end() { *this = {.batchExtras = std::move(batchExtras), .generation = generation + 1}; }

    bool isCertain() const { return baseline && !isInDoubt; }
    // After each change that the core was asked for; none when it gave no answer.
    void noteAnswer(std::optional<int> status) {
        if (status == 0)
            isInDoubt = false;
        else if (!status || mayHaveMutated(*status))
            isInDoubt = true;
    }
    // With the other codes the core refuses before it touches anything.
    static bool mayHaveMutated(int status) { return status > 0 || status < -3; }
};

} // namespace vossik
