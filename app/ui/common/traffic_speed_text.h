// How fast a node's traffic flows right now.
#pragma once

#include "base/async/notifier.h"
#include "ui/common/text_label.h"

#include <map>

namespace vossik {

struct SpeedSample {
    double upload = 0; // bytes a second
    double download = 0;

    bool operator==(const SpeedSample&) const = default;
};

// By the outbound tag of each node.
using LiveSpeeds = std::map<QString, SpeedSample>;

class TrafficSpeedText : public TextLabel {
    Q_OBJECT

public:
    explicit TrafficSpeedText(const Notifier<LiveSpeeds>& speeds, const QString& outboundTag = {},
                              QWidget* parent = nullptr);

    void setOutboundTag(const QString& tag);

    // Nothing flows: it takes no room.
    QSize sizeHint() const override { return text().isEmpty() ? QSize(0, 0) : TextLabel::sizeHint(); }
    QSize minimumSizeHint() const override {
        return text().isEmpty() ? QSize(0, 0) : TextLabel::minimumSizeHint();
    }

private:
    void show(const LiveSpeeds& speeds);

    const Notifier<LiveSpeeds>& m_speeds;
    QString m_outboundTag;
    Subscription m_subscription;
};

// "1.0 MB/s"
QString formatSpeed(double bytesPerSecond);

} // namespace vossik
