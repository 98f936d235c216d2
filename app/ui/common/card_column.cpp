#include "ui/common/card_column.h"

#include <QVBoxLayout>

namespace vossik {

constexpr qsizetype atOnce = 8;
constexpr int spaceAhead = 600; // below the last card while there are more, so that few users see one missing

CardColumn::CardColumn(qsizetype count, MakeCard make, QWidget* parent)
    : QWidget(parent)
    , m_count(count)
    , m_make(std::move(make))
    , m_cards(new QVBoxLayout(this)) {
    m_cards->setSpacing(12);
    m_next.setSingleShot(true);
    connect(&m_next, &QTimer::timeout, this, &CardColumn::makeMore);
    makeMore();
}

void CardColumn::makeMore() {
    const qsizetype end = std::min(m_made + atOnce, m_count);
    while (m_made < end)
        m_cards->addWidget(m_make(m_made++));
    m_cards->setContentsMargins(0, 0, 0, m_made < m_count ? spaceAhead : 0);
}

void CardColumn::paintEvent(QPaintEvent*) {
    const bool isSpaceInSight = visibleRegion().boundingRect().bottom() >= height() - spaceAhead;
    if (m_made < m_count && isSpaceInSight && !m_next.isActive())
        m_next.start();
}

} // namespace vossik
