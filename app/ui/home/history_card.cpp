/*
 * A history row that can be swiped towards the start of the line to remove its session. The mouse
 * handlers turn the pointer's way into m_offset, which places the texts and the painted card; on
 * release an animation carries the offset on to the full width or back to 0. Only at the full
 * width does the card ask for removal. The Delete key asks for it at once, and a press without a
 * swipe is left to ListRow.
 */
#include "ui/home/history_card.h"

#include "ui/common/layout.h"
#include "ui/common/system_look.h"
#include "ui/common/text_label.h"
#include "ui/home/session_texts.h"

#include <QApplication>
#include <QHBoxLayout>
#include <QMouseEvent>
#include <QPainter>

namespace vossik {

constexpr double radius = 12;

HistoryCard::HistoryCard(QWidget* parent)
    : ListRow(parent)
    , m_face(new QWidget)
    , m_name(new TextLabel({14, 600, 1.4}))
    , m_time(new TextLabel({12, 400, 1.4, &AppPalette::textSecondary}))
    , m_sizes(new TextLabel({12, 400, 1.4, &AppPalette::textSecondary}))
    , m_duration(new TextLabel({12, 500, 1.4, &AppPalette::accent})) {
    setRadius(radius);
    // The face covers the whole card; the mouse has to pass through it to reach the handlers here.
    m_face->setAttribute(Qt::WA_TransparentForMouseEvents);
    auto* texts = new QVBoxLayout;
    texts->setSpacing(4);
    texts->addStretch();
    for (TextLabel* line : {m_name, m_time, m_sizes, m_duration})
        texts->addWidget(line);
    texts->addStretch();
    auto* row = new QHBoxLayout(m_face);
    setRowMargins(*row, 14, 12, 8);
    row->addLayout(texts, 1);
    row->addWidget(new IconLabel(Icon::next, 18, &AppPalette::textTertiary));
    auto* layout = new QHBoxLayout(this);
    layout->setContentsMargins({});
    layout->addWidget(m_face);
    connect(&m_way, &QVariantAnimation::valueChanged, this,
            [this](const QVariant& offset) { setOffset(offset.toDouble()); });
    connect(&m_way, &QVariantAnimation::finished, this, [this] {
        // The animation also finishes after sliding back, where the offset is 0 and nothing is to
        // be removed.
        if (m_offset >= width())
            Q_EMIT removeRequested(m_session);
    });
}

void HistoryCard::setSession(const ConnectionHistoryRecord& session) {
    m_session = session;
    // A card can be given another session after it was swiped away, so it has to return to its
    // place. The animation stops first, or its next step would move the card again.
    m_way.stop();
    setOffset(0);
    m_name->setText(session.node);
    // These functions capture the finished values, not the session, which is only a reference
    // here.
    m_time->setText([time = formatSessionTime(session.date)](const AppLocalizations& strings) {
        return labelledValue(strings.timeLabel(), time);
    });
    m_sizes->setText([up = formatTrafficMb(session.uploadMb),
                      down = formatTrafficMb(session.downloadMb)](const AppLocalizations& strings) {
        return labelledValue(strings.uploadLabel(), up) + QStringLiteral("   ") +
               labelledValue(strings.downloadLabel(), down);
    });
    m_duration->setText(
        [duration = formatSessionDuration(session.durationSeconds)](const AppLocalizations& strings) {
            return labelledValue(strings.duration(), duration);
        });
    // A session without a known length, 0 or less, has no such line.
    m_duration->setVisible(session.durationSeconds > 0);
    setObjectName(QStringLiteral("connection_history_mobile_card_") + session.node);
    setText(session.node + QStringLiteral(", ") + formatSessionTime(session.date));
}

QColor HistoryCard::backdrop(const AppPalette& palette) const {
    return palette.card;
}

void HistoryCard::paintEvent(QPaintEvent*) {
    const AppPalette& palette = appThemeOf(this).palette;
    QPainter painter(this);
    // The red ground and its icon lie beneath the card and show only where it has moved aside. In
    // a card 360 wide the icon starts at 320, or at the mirrored place from right to left.
    if (m_offset > 0) {
        paintSurface(painter, rect(), {.background = colorWithAlpha(palette.danger, 0.15), .radius = radius});
        paintIcon(painter,
                  QStyle::visualRect(layoutDirection(), rect(), {width() - 40, (height() - 20) / 2, 20, 20}),
                  Icon::remove, palette.danger);
    }
    // Moves only what is painted from here on; the texts are a child widget, which setOffset()
    // moves by the same way.
    painter.translate(isRightToLeft() ? m_offset : -m_offset, 0);
    paintBox(painter, {.background = palette.card, .border = palette.border, .radius = radius},
             palette.accent);
}

void HistoryCard::setOffset(double offset) {
    m_offset = offset;
    m_face->move(int(isRightToLeft() ? offset : -offset), 0);
    update();
}

// Starts from the present offset, so the card goes on from where it was let go without a jump.
void HistoryCard::slide(double to, int milliseconds) {
    m_way.setStartValue(m_offset);
    m_way.setEndValue(to);
    m_way.setDuration(reducedMotionDuration(milliseconds));
    m_way.start();
}

void HistoryCard::mousePressEvent(QMouseEvent* event) {
    m_pressedAt = event->position().x();
    m_isSwiped = false;
    ListRow::mousePressEvent(event);
}

void HistoryCard::mouseMoveEvent(QMouseEvent* event) {
    // Positive towards the start of the line: from left to right, a press at 200 and a pointer at
    // 150 give 50. From right to left the sign is turned round.
    const double way = (event->position().x() - m_pressedAt) * (isRightToLeft() ? 1 : -1);
    if (!m_isSwiped && isDown() && way > QApplication::startDragDistance()) {
        m_isSwiped = true;
        setDown(false); // what is swiped is not pressed
    }
    // Once begun, a swipe lasts until the release, even if the pointer comes back; the clamp keeps
    // the card between its place and its full width.
    if (m_isSwiped)
        setOffset(std::clamp(way, 0.0, double(width())));
    else
        ListRow::mouseMoveEvent(event);
}

void HistoryCard::mouseReleaseEvent(QMouseEvent* event) {
    // Resets the flag in the same step. After a swipe ListRow does not get the release, so it
    // cannot take it for a click.
    if (!std::exchange(m_isSwiped, false))
        return ListRow::mouseReleaseEvent(event);
    // Past two fifths of the width the card leaves: at 300 wide, an offset of 121 removes it and
    // 120 lets it slide back.
    const bool isAway = m_offset > width() * 0.4;
    slide(isAway ? width() : 0, isAway ? 300 : 200);
}

void HistoryCard::keyPressEvent(QKeyEvent* event) {
    if (event->key() != Qt::Key_Delete)
        return ListRow::keyPressEvent(event);
    if (!event->isAutoRepeat()) // a key that is held would go on with the next ones
        Q_EMIT removeRequested(m_session);
}

} // namespace vossik
