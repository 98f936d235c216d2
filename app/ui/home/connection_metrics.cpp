/*
 * Shows the duration and both speeds of a connection in one row, each beside an icon. setSample()
 * turns a sample into text with the two format functions, or puts placeholders where there is
 * none. The frame is drawn by the base panel, which gets its look from a function that reads
 * m_isFramed.
 */
#include "ui/home/connection_metrics.h"

#include "base/text.h"
#include "ui/common/icons.h"
#include "ui/common/text_label.h"

#include <QHBoxLayout>
#include <QPainter>

namespace vossik {

// Picks the unit by size, in steps of 1024: 0.0005 becomes "524 B/s", 0.5 becomes "512 KB/s" and 2
// becomes "2.0 MB/s". Zero and negative values give "0 B/s".
QString formatMibSpeed(double mibPerSecond) {
    constexpr double kilo = 1024;
    if (mibPerSecond <= 0)
        return QStringLiteral("0 B/s");
    if (mibPerSecond * kilo < 1)
        return fixedDecimals(mibPerSecond * kilo * kilo, 0) + QStringLiteral(" B/s");
    if (mibPerSecond < 1)
        return fixedDecimals(mibPerSecond * kilo, 0) + QStringLiteral(" KB/s");
    return fixedDecimals(mibPerSecond, 1) + QStringLiteral(" MB/s");
}

// Two digits are the least, not the most, and hours do not roll over into days: 360000 seconds
// give "100:00:00".
QString formatDuration(std::int64_t seconds) {
    const auto twoDigits = [](std::int64_t value) {
        return QStringLiteral("%1").arg(value, 2, 10, QLatin1Char('0'));
    };
    return twoDigits(seconds / 3600) + u':' + twoDigits(seconds % 3600 / 60) + u':' + twoDigits(seconds % 60);
}

// One pixel wide.
class Divider : public QWidget {
public:
    Divider() { setFixedSize(1, 34); }

protected:
    void paintEvent(QPaintEvent*) override {
        QPainter(this).fillRect(rect(), appThemeOf(this).palette.border);
    }
};

ConnectionMetrics::ConnectionMetrics(QWidget* parent)
    : Panel(
          [this](const AppPalette& palette) {
              // Worked out from m_isFramed when the function is called, so setFramed() needs only
              // to change the flag and repaint.
              return m_isFramed ? Surface{.background = palette.card, .border = palette.border, .radius = 14}
                                : Surface();
          },
          parent)
    , m_values(new QWidget) {
    setObjectName(QStringLiteral("home_connection_metrics"));
    setFixedHeight(58);
    auto* row = new QHBoxLayout(m_values);
    row->setContentsMargins(4, 0, 4, 0);
    row->setSpacing(0);
    // Adds one item and returns the label for its value. A divider goes before each item but the
    // first; equal stretches share the width, and the two inner ones keep icon and value together
    // in the middle.
    const auto add = [row](Icon icon, const UiText& name) {
        if (row->count() > 0)
            row->addWidget(new Divider);
        auto* value = new TextLabel({12, 500, 1.4, &AppPalette::textPrimary, 0, true});
        auto* item = new QHBoxLayout;
        item->setSpacing(6);
        item->addStretch();
        auto* sign = new IconLabel(icon, 14, &AppPalette::textTertiary);
        // The name is not written out: it is the icon's tooltip, and the value's description for
        // assistive technology.
        auto* names = new FollowingText(sign, [sign, value](const QString& text) {
            sign->setToolTip(text);
            value->setAccessibleDescription(text);
        });
        // The icon becomes the owner, so the object lives as long as the icon does.
        names->setParent(sign);
        names->set(name);
        item->addWidget(sign);
        item->addWidget(value);
        item->addStretch();
        row->addLayout(item, 1);
        return value;
    };
    m_duration = add(Icon::clock, &AppLocalizations::duration);
    m_upload = add(Icon::moveUp, &AppLocalizations::uploadLabel);
    m_download = add(Icon::moveDown, &AppLocalizations::downloadLabel);
    auto* layout = new QVBoxLayout(this);
    layout->setContentsMargins({});
    layout->addWidget(m_values);
    setSample(std::nullopt);
}

void ConnectionMetrics::setSample(const std::optional<ConnectionMetricsSample>& sample) {
    const QString noSpeed = QStringLiteral("-- MB/s");
    m_duration->setText(sample ? formatDuration(sample->seconds) : QStringLiteral("--:--:--"));
    m_upload->setText(sample ? formatMibSpeed(sample->uploadMiBps) : noSpeed);
    m_download->setText(sample ? formatMibSpeed(sample->downloadMiBps) : noSpeed);
    // The object name marks the row only while it holds placeholders.
    m_values->setObjectName(sample ? QString() : QStringLiteral("home_speed_placeholder"));
}

void ConnectionMetrics::setFramed(bool isFramed) {
    m_isFramed = isFramed;
    update();
}

} // namespace vossik
