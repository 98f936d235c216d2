// A past connection in a narrow window. Swiped away, it is removed.
#pragma once

#include "foundation/connection_history_record.h"
#include "ui/common/list_row.h"

#include <QVariantAnimation>

namespace vossik {

class HistoryCard : public ListRow {
    Q_OBJECT

public:
    explicit HistoryCard(QWidget* parent = nullptr);

    // Also puts the card back in its place, so it can be called again for another session.
    void setSession(const ConnectionHistoryRecord& session);
    QColor backdrop(const AppPalette& palette) const override;

Q_SIGNALS:
    // Only a request: the card does not change the history, the receiver has to.
    void removeRequested(const ConnectionHistoryRecord& session);

protected:
    void paintEvent(QPaintEvent* event) override;
    void mousePressEvent(QMouseEvent* event) override;
    void mouseMoveEvent(QMouseEvent* event) override;
    void mouseReleaseEvent(QMouseEvent* event) override;
    void keyPressEvent(QKeyEvent* event) override;

private:
    void slide(double to, int milliseconds);
    void setOffset(double offset);

    // A copy, sent along with removeRequested().
    ConnectionHistoryRecord m_session;
    QWidget* m_face;
    TextLabel* m_name;
    TextLabel* m_time;
    TextLabel* m_sizes;
    TextLabel* m_duration;
    // In the card's own coordinates, set at each press.
    double m_pressedAt = 0;
    double m_offset = 0; // towards the start of the line
    // From the moment the drag distance is passed until the release.
    bool m_isSwiped = false;
    // Drives m_offset after the release.
    QVariantAnimation m_way;
};

} // namespace vossik
