// Cards of any number, one below the other, in a page that scrolls. It makes those that the user comes to, a
// few at a time, so that a page with thousands opens as fast as one with ten.
//
//   page->add(new CardColumn(orders.size(), [this, orders](qsizetype index) { return makeCard(orders[index]);
//   }));
#pragma once

#include <QTimer>
#include <QWidget>

#include <functional>

class QVBoxLayout;

namespace vossik {

class CardColumn : public QWidget {
    Q_OBJECT

public:
    using MakeCard = std::function<QWidget*(qsizetype index)>;

    CardColumn(qsizetype count, MakeCard make, QWidget* parent = nullptr);

protected:
    void paintEvent(QPaintEvent* event) override;

private:
    void makeMore();

    const qsizetype m_count;
    const MakeCard m_make;
    QVBoxLayout* m_cards;
    qsizetype m_made = 0;
    QTimer m_next;
};

} // namespace vossik
