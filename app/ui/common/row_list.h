// A list or grid of any length. It has widgets only for the rows in sight, and fills them anew for others.
//
//   auto* list = RowList::of<NodeRow>([this](NodeRow& row, int index) { row.show(m_shown[index]); });
//   connect(list, &RowList::activated, this, [this](int index) { select(m_shown[index]); });
//   m_shown = …;
//   list->setCount(m_shown.size()); // also after any change of what the rows show
//
// The user moves with the arrow keys, Home, End and the page keys, and presses a row with Enter.
#pragma once

#include "ui/common/list_row.h"

#include <QAbstractScrollArea>
#include <QHash>
#include <QTimer>

namespace vossik {

class RowList : public QAbstractScrollArea {
    Q_OBJECT

public:
    using MakeRow = std::function<ListRow*()>;
    using FillRow = std::function<void(ListRow& row, int index)>;

    RowList(MakeRow make, FillRow fill, QWidget* parent = nullptr);
    template <class Row>
    static RowList* of(std::function<void(Row& row, int index)> fill, QWidget* parent = nullptr) {
        return new RowList([] { return new Row; },
                           [fill](ListRow& row, int index) { fill(static_cast<Row&>(row), index); }, parent);
    }

    int count() const { return m_count; }
    // Fills all rows in sight again.
    void setCount(qsizetype count);

    // 64 unless set; all rows have the same height.
    void setRowHeight(int height);
    // A grid of cells that are at most this wide.
    void setCellWidth(int widest);
    void setGaps(int across, int down);
    void setPadding(const QMargins& padding);
    // Lets the user drag rows, or move them with Alt and the arrow keys. The page changes its order on
    // `moved` and sets the count again.
    void setReorderable(bool isReorderable) { m_isReorderable = isReorderable; }

    // Takes the keyboard there.
    void goTo(int index);

    QSize sizeHint() const override;
    QSize minimumSizeHint() const override { return {120, m_rowHeight}; }

Q_SIGNALS:
    void activated(int index);
    void moved(int from, int to);
    // The last row has come into sight: for lists that load more then. Once for each count.
    void endReached();

protected:
    void keyPressEvent(QKeyEvent* event) override;
    void resizeEvent(QResizeEvent* event) override;
    void scrollContentsBy(int across, int down) override;
    bool eventFilter(QObject* watched, QEvent* event) override;

private:
    int columns() const;
    QRect placeOf(int index) const;
    void layOut();
    ListRow* takeRow();
    void release(ListRow* row);
    void fill(ListRow* row, int index);
    // Tab reaches this row and what is in it alone, or else a long list would be hard to leave.
    void setTabStop(int index);
    void scrollTo(int index);

    void startDrag(ListRow* row);
    void drag();
    void endDrag();

    const MakeRow m_make;
    const FillRow m_fill;
    int m_count = 0;
    int m_rowHeight = 64;
    int m_cellWidth = 0;
    QSize m_gaps{0, 0};
    QMargins m_padding;
    bool m_isReorderable = false;

    QHash<int, ListRow*> m_rows; // in sight, by index
    QList<ListRow*> m_spare;
    int m_current = 0;    // that the keyboard is at
    int m_countAtEnd = 0; // when the end was told last

    ListRow* m_dragged = nullptr;
    int m_dragFrom = -1;
    int m_dragTo = -1;
    QPoint m_pressedAt; // within the row
    QPoint m_pointer;   // on the screen
    QTimer m_dragScroll;
};

} // namespace vossik
