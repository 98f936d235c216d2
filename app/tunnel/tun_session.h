// What the core was told to lead past the tunnel, for as long as that stands.
#pragma once

#include <QStringList>
#include <cstdint>
#include <memory>

namespace vossik {

struct TunSession {
    // The list that the core has confirmed last; null without a tunnel. Each confirmed change makes a new
    // object, by which work that began under another list can tell.
    std::shared_ptr<const QStringList> baseline;
    QStringList nodeAddresses; // parts of it
    QStringList serviceAddresses;
    QStringList batchExtras; // of latency tests that run, once for each

    std::uint64_t generation = 0; // grows with each start, change of node and end
    std::uint64_t epoch = 0;      // of the connect that started it

    void begin(QStringList list, QStringList ofNode, QStringList ofService, std::uint64_t connectEpoch) {
        baseline = std::make_shared<const QStringList>(std::move(list));
        nodeAddresses = std::move(ofNode);
        serviceAddresses = std::move(ofService);
        epoch = connectEpoch;
        ++generation;
    }
    void end() { *this = {.generation = generation + 1}; }
};

} // namespace vossik
