#include "ui/common/card_column.h"

#include <QResizeEvent>

namespace vossik {

constexpr qsizetype atOnce = 8;
constexpr int gap = 12;
constexpr int spaceAhead = 600; // below the last card while there are more, so that few users see one missing

CardColumn::CardColumn(qsizetype count, MakeCard make, QWidget* parent)
    : QWidget(parent)
    , m_count(count)
    , m_make(std::move(make)) {
    m_next.setSingleShot(true);
    connect(&m_next, &QTimer::timeout, this, &CardColumn::makeMore);
    makeMore();
}

void CardColumn::makeMore() {
    const qsizetype end = std::min(m_cards.size() + atOnce, m_count);
    while (m_cards.size() < end) {
        QWidget* card = m_make(m_cards.size());
        card->setParent(this);
        card->show();
        m_cards += card;
    }
    place();
}

// A layout of the toolkit would measure all texts of all cards anew for each card that comes.
void CardColumn::place() {
    int top = 0;
    for (QWidget* card : m_cards) {
        const int height =
            card->hasHeightForWidth() ? card->heightForWidth(width()) : card->sizeHint().height();
        card->setGeometry(0, top, width(), height);
        top += height + gap;
    }
    setFixedHeight(std::max(top - gap, 0) + (m_cards.size() < m_count ? spaceAhead : 0));
}

bool CardColumn::event(QEvent* event) {
    if (event->type() == QEvent::LayoutRequest)
        place();
    return QWidget::event(event);
}

void CardColumn::resizeEvent(QResizeEvent* event) {
    if (event->size().width() != event->oldSize().width())
        place();
}

void CardColumn::paintEvent(QPaintEvent*) {
    const bool isSpaceInSight = visibleRegion().boundingRect().bottom() >= height() - spaceAhead;
    if (m_cards.size() < m_count && isSpaceInSight && !m_next.isActive())
        m_next.start();
}

} // namespace vossik
