// Cards of any number, one below the other, in a page that scrolls. It makes those that the user comes to, a
// few at a time, so that a page with thousands opens as fast as one with ten.
//
//   page->add(new CardColumn(orders.size(), [this, orders](qsizetype index) { return makeCard(orders[index]);
//   }));
#pragma once

#include <QTimer>
#include <QWidget>

#include <functional>

namespace vossik {

class CardColumn : public QWidget {
    Q_OBJECT

public:
    using MakeCard = std::function<QWidget*(qsizetype index)>;

    CardColumn(qsizetype count, MakeCard make, QWidget* parent = nullptr);

protected:
    bool event(QEvent* event) override;
    void resizeEvent(QResizeEvent* event) override;
    void paintEvent(QPaintEvent* event) override;

private:
    void makeMore();
    void place();

    const qsizetype m_count;
    const MakeCard m_make;
    QList<QWidget*> m_cards;
    QTimer m_next;
};

} // namespace vossik
