#include "tunnel/entry_quality_report.h"

#include "base/text.h"

#include <array>
#include <cmath>

namespace vossik {

namespace {

using std::chrono::milliseconds;
using std::chrono::seconds;

constexpr std::array longestDelays = {seconds(60), seconds(120), seconds(240), seconds(600)};

struct RelayQualityAccumulator {
    QString entry;
    std::int64_t successes = 0;
    std::int64_t failures = 0;
    double latencies = 0; // each as often as the entry was used
    std::int64_t weight = 0;
    bool isSelected = false;

    Json toSample() const {
        const double share = double(failures) * 1'000'000 / double(successes + failures);
        Json sample = {{"relay_id", entry}, {"success", failures == 0 || successes >= failures}};
        if (weight > 0)
            sample["rtt_ms"] = std::llround(latencies / double(weight));
        sample["loss_ppm"] = std::llround(share);
        sample["selected"] = isSelected;
        return sample;
    }
};

const Json* extractKestrilArms(const Json& status) {
    const auto listIn = [](const Json* object) {
        const Json* arms = object ? member(*object, "arms") : nullptr;
        return arms && arms->is_array() ? arms : nullptr;
    };
    const Json* arms = listIn(&status);
    return arms ? arms : listIn(member(status, "runtime"));
}

double latencyOf(const Json& arm) {
    const Json* value = member(arm, "avg_latency_ms");
    if (value && value->is_number())
        return value->get<double>();
    return value && value->is_string() ? parseReal(*textOf(value)).value_or(0) : 0;
}

} // namespace

Json EntryQualityReport::samplesOf(const Json& status) {
    std::vector<RelayQualityAccumulator> qualities; // in the order of their first use
    const Json* arms = extractKestrilArms(status);
    for (const Json& arm : arms ? *arms : Json::array()) {
        const QString entry =
            arm.is_object() ? readOptionalText(member(arm, "relay_id")).value_or(QString()) : QString();
        const std::int64_t successes = asInt(member(arm, "successes")).value_or(0);
        const std::int64_t failures = asInt(member(arm, "failures")).value_or(0);
        const std::int64_t uses = successes + failures;
        if (entry.isEmpty() || uses < 1)
            continue;
        auto quality = std::ranges::find(qualities, entry, &RelayQualityAccumulator::entry);
        if (quality == qualities.end())
            quality = qualities.insert(quality, RelayQualityAccumulator{.entry = entry});
        quality->successes += successes;
        quality->failures += failures;
        quality->isSelected |= boolOf(member(arm, "selected")).value_or(false);
        if (const double latency = latencyOf(arm); latency > 0) {
            quality->latencies += latency * double(uses);
            quality->weight += uses;
        }
    }
    Json samples = Json::array();
    for (const RelayQualityAccumulator& quality : qualities)
        samples.push_back(quality.toSample());
    return samples;
}

EntryQualityReport::EntryQualityReport(const TunnelSurroundings& around, ConnectionControl& control)
    : m_around(around)
    , m_control(control) {}

void EntryQualityReport::start() {
    ++m_generation;
    m_failures = 0;
    const CoreFunctions& core = m_around.core.functions();
    if (core.vlk_kestril_subscribe && core.vlk_kestril_status && core.vlk_kestril_switch)
        schedule(longestDelays[0]);
}

void EntryQualityReport::schedule(milliseconds longest, bool isFixed) {
    const auto delay =
        isFixed ? longest : milliseconds(m_around.random.below(std::uint64_t(longest.count()) + 1));
    m_timer = m_around.clock.after(delay, [this] { run().detach(); });
}

Task<> EntryQualityReport::run() {
    const int generation = m_generation;
    const bool isReported = co_await reportKestrilEntryQuality();
    if (generation != m_generation || !m_control.state().isRunning)
        co_return;
    m_failures = isReported ? 0 : std::min(m_failures + 1, 3);
    schedule(longestDelays[std::size_t(m_failures)], isReported);
}

Task<bool> EntryQualityReport::reportKestrilEntryQuality() {
    if (!m_control.state().isRunning)
        co_return true;
    try {
        const std::optional<Json> status = m_around.core.kestrilStatus();
        const Json samples = status ? samplesOf(*status) : Json::array();
        if (!samples.empty())
            co_await m_around.service.request(QStringLiteral("kestril.entry_probe_report"),
                                              {{"samples", samples}});
        co_return true;
    } catch (const std::exception&) {
        m_around.log(QStringLiteral("[NativeCore] Kestril entry quality report failed: ") +
                     errorText(std::current_exception()));
    }
    co_return false;
}

} // namespace vossik
