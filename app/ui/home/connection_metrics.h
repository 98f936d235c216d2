// How long the connection stands and how fast it is, once a second.
#pragma once

#include "ui/common/panel.h"

namespace vossik {

class TextLabel;

struct ConnectionMetricsSample {
    std::int64_t seconds = 0; // since the connection began
    double uploadMiBps = 0;
    double downloadMiBps = 0;

    bool operator==(const ConnectionMetricsSample&) const = default;
};

// "2.0 MB/s"
QString formatMibSpeed(double mibPerSecond);
// "01:02:05"
QString formatDuration(std::int64_t seconds);

class ConnectionMetrics : public Panel {
    Q_OBJECT

public:
    explicit ConnectionMetrics(QWidget* parent = nullptr);

    // None while not connected.
    void setSample(const std::optional<ConnectionMetricsSample>& sample);
    // In a box of its own.
    void setFramed(bool isFramed);

private:
    bool m_isFramed = true;
    TextLabel* m_duration;
    TextLabel* m_upload;
    TextLabel* m_download;
    QWidget* m_values;
};

} // namespace vossik
