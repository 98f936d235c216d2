/*
 * Shows the live speeds of one node, picked by its outbound tag, and is empty while nothing flows.
 * Each change that the notifier reports, and each change of the tag, leads to the same method,
 * which looks the tag up and writes the text anew. The notifier is held by reference and has to
 * outlive the label.
 */
#include "ui/common/traffic_speed_text.h"

#include "base/text.h"

namespace vossik {

TrafficSpeedText::TrafficSpeedText(const Notifier<LiveSpeeds>& speeds, const QString& outboundTag,
                                   QWidget* parent)
    : TextLabel({12, 400, 1.4, &AppPalette::textSecondary}, {}, parent)
    , m_speeds(speeds)
    , m_outboundTag(outboundTag)
    , m_subscription(speeds.observe([this](const LiveSpeeds& changed) { show(changed); })) {
    show(speeds.value());
}

void TrafficSpeedText::setOutboundTag(const QString& tag) {
    m_outboundTag = tag;
    show(m_speeds.value());
}

void TrafficSpeedText::show(const LiveSpeeds& speeds) {
    const auto found = speeds.find(m_outboundTag);
    // A tag that is not in the map counts as a speed of 0.
    const SpeedSample sample = found == speeds.end() ? SpeedSample() : found->second;
    const bool flows = sample.upload != 0 || sample.download != 0;
    // The gap to what stands before it is there only with a text, on the side where reading
    // begins.
    setContentsMargins(flows && !isRightToLeft() ? 8 : 0, 0, flows && isRightToLeft() ? 8 : 0, 0);
    setText(flows ? u'↑' + formatSpeed(sample.upload) + QStringLiteral("  ↓") + formatSpeed(sample.download)
                  : QString());
}

QString formatSpeed(double bytesPerSecond) {
    constexpr double kilobyte = 1024, megabyte = 1024 * 1024;
    // 512 gives "512 B/s", 2048 "2 KB/s" and 1572864 "1.5 MB/s".
    if (bytesPerSecond < kilobyte)
        return fixedDecimals(bytesPerSecond, 0) + QStringLiteral(" B/s");
    if (bytesPerSecond >= megabyte)
        return fixedDecimals(bytesPerSecond / megabyte, 1) + QStringLiteral(" MB/s");
    return fixedDecimals(bytesPerSecond / kilobyte, 0) + QStringLiteral(" KB/s");
}

} // namespace vossik
