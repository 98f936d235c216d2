/*
 * Shows any number of rows with widgets for just those in sight. Scrolling, resizing and setters
 * all end in layOut(), which releases rows that have left, fills spare or new ones for the indexes
 * that came in, and places them. A row widget therefore belongs to an index only as long as m_rows
 * says so. Keyboard moves go through goTo(), and drags through the event filter on the rows; both
 * report a new order with a signal and leave the data to the receiver.
 */
#include "ui/common/row_list.h"

#include <QApplication>
#include <QKeyEvent>
#include <QScrollBar>

namespace vossik {

constexpr auto* ownPolicyProperty = "ownFocusPolicy";
constexpr int rowsInHint = 6;

RowList::RowList(MakeRow make, FillRow fill, QWidget* parent)
    : QAbstractScrollArea(parent)
    , m_make(std::move(make))
    , m_fill(std::move(fill)) {
    using namespace std::chrono_literals;
    setFrameShape(NoFrame);
    setFocusPolicy(Qt::NoFocus); // its rows are what is focused
    setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
    viewport()->setAutoFillBackground(false);
    m_dragScroll.setInterval(16ms);
    connect(&m_dragScroll, &QTimer::timeout, this, &RowList::drag);
}

void RowList::setCount(qsizetype count) {
    if (m_dragged && count != m_count) {
        // Other rows now: nobody knows where the one in the user's hand belongs.
        m_dragged->setDown(false);
        m_dragged = nullptr;
        m_dragFrom = -1;
        m_dragScroll.stop();
    }
    m_count = int(count);
    // With the current row at 9, a new count of 3 moves it to 2; an empty list keeps 0.
    m_current = std::clamp(m_current, 0, std::max(m_count - 1, 0));
    // Rows past the new end are not filled, as their index has no data any more; layOut() releases
    // them.
    for (auto [index, row] : m_rows.asKeyValueRange())
        if (index < m_count)
            fill(row, index);
    layOut();
    updateGeometry();
}

void RowList::setRowHeight(int height) {
    m_rowHeight = height;
    layOut();
}

void RowList::setCellWidth(int widest) {
    m_cellWidth = widest;
    layOut();
}

void RowList::setGaps(int across, int down) {
    m_gaps = {across, down};
    layOut();
}

void RowList::setPadding(const QMargins& padding) {
    m_padding = padding;
    layOut();
}

QSize RowList::sizeHint() const {
    // Twenty rows in one column ask for the height of six, and an empty list for that of one.
    const int rows = std::clamp((m_count + columns() - 1) / columns(), 1, rowsInHint);
    return {320, rows * (m_rowHeight + m_gaps.height()) + m_padding.top() + m_padding.bottom()};
}

int RowList::columns() const {
    if (m_cellWidth <= 0)
        return 1;
    // The last cell has no gap after it, so one gap is added to the width. Rounding up keeps cells
    // within the widest size: 1000 pixels with cells of 300 and gaps of 10 give (1010 + 309) / 310
    // = 4 columns.
    const int width = viewport()->width() - m_padding.left() - m_padding.right() + m_gaps.width();
    const int cell = m_cellWidth + m_gaps.width();
    return std::max((width + cell - 1) / cell, 1);
}

// Within the viewport.
QRect RowList::placeOf(int index) const {
    const int across = columns();
    const int width = viewport()->width() - m_padding.left() - m_padding.right() + m_gaps.width();
    const int column = index % across;
    // Both edges come from the whole width, so that the pixels left over by the division are
    // spread: 1010 over 4 columns puts the edges at 0, 252, 505, 757 and 1010.
    const int left = m_padding.left() + column * width / across;
    const int right = m_padding.left() + (column + 1) * width / across - m_gaps.width();
    const int top =
        m_padding.top() + index / across * (m_rowHeight + m_gaps.height()) - verticalScrollBar()->value();
    return QStyle::visualRect(layoutDirection(), viewport()->rect(), {left, top, right - left, m_rowHeight});
}

void RowList::layOut() {
    const int across = columns();
    const int step = m_rowHeight + m_gaps.height();
    const int whole =
        (m_count + across - 1) / across * step - m_gaps.height() + m_padding.top() + m_padding.bottom();
    const int height = viewport()->height();
    verticalScrollBar()->setRange(0, m_count > 0 ? std::max(whole - height, 0) : 0);
    verticalScrollBar()->setPageStep(height);
    verticalScrollBar()->setSingleStep(step / 2);

    // Read after setRange(), which may have lowered the value.
    const int top = verticalScrollBar()->value() - m_padding.top();
    // With steps of 64, no padding, a height of 200 and a value of 100, one column gets first = 1
    // and end = 300 / 64 + 1 = 5, thus rows 1 to 4. In a grid both are whole lines of cells.
    const int first = std::max(top / step, 0) * across;
    const int end = std::min((std::max(top + height, 0) / step + 1) * across, m_count);
    for (auto row = m_rows.begin(); row != m_rows.end();) {
        // The dragged row stays even when its index is out of sight, because m_dragged still
        // points to it. Releasing comes before the loop below so that takeRow() can use these
        // widgets again.
        const bool stays = (row.key() >= first && row.key() < end) || row.value() == m_dragged;
        if (!stays)
            release(row.value());
        row = stays ? std::next(row) : m_rows.erase(row);
    }
    for (int index = first; index < end; ++index) {
        // This reference into the hash is held while the row is filled, so m_fill must not cause
        // another layout.
        ListRow*& row = m_rows[index];
        const bool isNew = !row;
        if (isNew) {
            row = takeRow();
            fill(row, index);
        }
        if (row == m_dragged)
            continue;
        // While a row is dragged, the others make room for it.
        int place = index;
        // Dragging row 2 to 5 shows rows 3, 4 and 5 at 2, 3 and 4; dragging 5 to 2 shows rows 2, 3
        // and 4 one place further on.
        if (m_dragged && m_dragFrom < index && index <= m_dragTo)
            --place;
        else if (m_dragged && m_dragTo <= index && index < m_dragFrom)
            ++place;
        row->setGeometry(placeOf(place));
        if (isNew)
            row->show();
    }
    for (auto [index, row] : m_rows.asKeyValueRange()) {
        const ListRow* below = m_rows.value(index + across);
        // No line below the last line of cells, nor above a selected row. Of 7 cells in 3 columns,
        // index 5 has one (6 < 7) and index 6 has none.
        row->setLined((index / across + 1) * across < m_count && !(below && below->isSelected()));
    }
    if (end == m_count && m_count != m_countAtEnd && isVisible()) {
        m_countAtEnd = m_count;
        QMetaObject::invokeMethod(this, &RowList::endReached,
                                  Qt::QueuedConnection); // it may set another count
    }
    const bool isCurrentInSight = m_current >= first && m_current < end;
    // When the current row is scrolled away, the first one in sight takes Tab instead, so that the
    // list can still be entered; m_current does not change.
    setTabStop(isCurrentInSight ? m_current : first);
}

// What stands in a row keeps its own policy for when Tab reaches it.
static void setReachable(const ListRow& row, bool isReachable) {
    for (QWidget* child : row.findChildren<QWidget*>()) {
        const QVariant own = child->property(ownPolicyProperty);
        if (isReachable && own.isValid()) {
            child->setFocusPolicy(Qt::FocusPolicy(own.toInt()));
        } else if (!isReachable && (own.isValid() || child->focusPolicy() != Qt::NoFocus)) {
            // Calls must alternate between reachable and not. A second one in a row with false
            // would store NoFocus as the child's own policy.
            child->setProperty(ownPolicyProperty, int(child->focusPolicy()));
            child->setFocusPolicy(Qt::NoFocus);
        }
    }
}

ListRow* RowList::takeRow() {
    if (!m_spare.isEmpty())
        return m_spare.takeLast();
    ListRow* row = m_make();
    row->setParent(viewport());
    placeInTabOrder(this, row);
    row->installEventFilter(this);
    row->setFocusPolicy(Qt::ClickFocus);
    setReachable(*row, false);
    connect(row, &QAbstractButton::clicked, this, [this, row] {
        // Looked up at the click, since the widget may have been filled for another index since it
        // was connected.
        if (const int index = m_rows.key(row, -1); index >= 0) {
            m_current = index;
            setTabStop(index);
            Q_EMIT activated(index);
        }
    });
    return row;
}

void RowList::release(ListRow* row) {
    // The keyboard stays in the list, and the next key leads back to the current row.
    if (row->hasFocus() || row->isAncestorOf(QApplication::focusWidget()))
        setFocus(Qt::OtherFocusReason);
    // Only after the focus has moved, as Qt passes the focus of a hidden widget on to another one.
    row->hide();
    m_spare += row;
}

void RowList::fill(ListRow* row, int index) {
    // Choices place their tab stop by what is chosen.
    const bool isTabStop = row->focusPolicy() & Qt::TabFocus;
    if (!isTabStop)
        setReachable(*row, true);
    // Runs with the children's own policies in place, so that changes it makes to them are what
    // gets stored afterwards.
    m_fill(*row, index);
    if (!isTabStop)
        setReachable(*row, false);
    row->setAccessibleDescription(QStringLiteral("%1 / %2").arg(index + 1).arg(m_count));
}

void RowList::setTabStop(int index) {
    for (auto [at, row] : m_rows.asKeyValueRange()) {
        const bool isStop = at == index;
        if (isStop == bool(row->focusPolicy() & Qt::TabFocus))
            continue;
        row->setFocusPolicy(isStop ? Qt::StrongFocus : Qt::ClickFocus);
        setReachable(*row, isStop);
    }
}

void RowList::scrollTo(int index) {
    const QRect place = placeOf(index);
    QScrollBar* bar = verticalScrollBar();
    // Scrolls just as far as needed. The 1 below is there because QRect::bottom() is the last
    // pixel inside: a row from 192 to 255 in a height of 200 needs 56.
    if (place.top() < m_padding.top())
        bar->setValue(bar->value() + place.top() - m_padding.top());
    else if (place.bottom() > viewport()->height() - m_padding.bottom())
        bar->setValue(bar->value() + place.bottom() - viewport()->height() + m_padding.bottom() + 1);
}

void RowList::goTo(int index) {
    if (m_count == 0)
        return;
    m_current = std::clamp(index, 0, m_count - 1);
    // Scrolling lays the list out, which creates the row that is to get the focus.
    scrollTo(m_current);
    setTabStop(m_current);
    if (ListRow* row = m_rows.value(m_current))
        row->setFocus(Qt::TabFocusReason);
}

void RowList::keyPressEvent(QKeyEvent* event) {
    const int across = columns();
    const int page = std::max(viewport()->height() / (m_rowHeight + m_gaps.height()), 1) * across;
    const int ahead = isRightToLeft() ? -1 : 1;
    int step = 0;
    switch (event->key()) {
    case Qt::Key_Up:
        step = -across;
        break;
    case Qt::Key_Down:
        step = across;
        break;
    case Qt::Key_Left:
        step = across > 1 ? -ahead : 0;
        break;
    case Qt::Key_Right:
        step = across > 1 ? ahead : 0;
        break;
    case Qt::Key_PageUp:
        step = -page;
        break;
    case Qt::Key_PageDown:
        step = page;
        break;
    case Qt::Key_Home:
        step = -m_current;
        break;
    case Qt::Key_End:
        step = m_count - 1 - m_current;
        break;
    default:
        event->ignore();
        return;
    }
    const int target = m_current + step;
    // An arrow key that leads out of the list is left to the parent, while a longer step is cut by
    // goTo(): from 8 of 10 rows, a page of 3 ends at 9.
    const bool isStep = std::abs(step) <= across;
    if (isStep && (step == 0 || target < 0 || target >= m_count)) {
        event->ignore(); // at the end it may scroll what the list stands in
        return;
    }
    if (event->modifiers() & Qt::AltModifier && m_isReorderable) {
        const int from = m_current;
        m_current = target;
        Q_EMIT moved(from, target);
    }
    // ScrollColumn scrolls to a focused widget only when its window has this attribute.
    window()->setAttribute(Qt::WA_KeyboardFocusChange);
    goTo(target);
}

void RowList::resizeEvent(QResizeEvent*) {
    layOut();
}

void RowList::scrollContentsBy(int, int) {
    // Places the rows anew instead of shifting the viewport's contents, as other rows may be in
    // sight now.
    layOut();
}

bool RowList::eventFilter(QObject* watched, QEvent* event) {
    auto* row = qobject_cast<ListRow*>(watched);
    if (!row || !m_isReorderable)
        return QAbstractScrollArea::eventFilter(watched, event);
    if (event->type() == QEvent::MouseButtonPress) {
        m_pressedAt = static_cast<QMouseEvent*>(event)->position().toPoint();
    } else if (event->type() == QEvent::MouseMove && (row->isDown() || m_dragged)) {
        // Kept in screen coordinates, because the timer calls drag() without an event while the
        // pointer rests.
        m_pointer = static_cast<QMouseEvent*>(event)->globalPosition().toPoint();
        const QPoint way = row->mapFromGlobal(m_pointer) - m_pressedAt;
        if (!m_dragged && way.manhattanLength() >= QApplication::startDragDistance())
            startDrag(row);
        if (m_dragged)
            drag();
    } else if (event->type() == QEvent::MouseButtonRelease && m_dragged) {
        // The filter runs before the row handles the release, so the button is no longer down then
        // and sends no clicked().
        row->setDown(false); // what was dragged is not pressed
        endDrag();
    }
    return false;
}

void RowList::startDrag(ListRow* row) {
    m_dragged = row;
    // With both the same, a drag that ends where it began reports nothing.
    m_dragFrom = m_dragTo = m_rows.key(row);
    row->raise();
    m_dragScroll.start();
}

void RowList::drag() {
    constexpr int edge = 32;
    const QPoint pointer = viewport()->mapFromGlobal(m_pointer);
    const int height = viewport()->height();
    QScrollBar* bar = verticalScrollBar();
    // Within 32 pixels of an edge each call scrolls by 8, and the timer repeats that every 16 ms.
    if (pointer.y() < edge)
        bar->setValue(bar->value() - 8);
    else if (pointer.y() > height - edge)
        bar->setValue(bar->value() + 8);
    const bool isGrid = columns() > 1;
    m_dragged->move(isGrid ? pointer.x() - m_pressedAt.x() : m_dragged->x(),
                    std::clamp(pointer.y() - m_pressedAt.y(), 0, std::max(height - m_rowHeight, 0)));
    const QPoint middle = m_dragged->geometry().center();
    // Compares with the places of the indexes, not with where the rows are drawn, so that rows
    // making room do not change the result. With rows of 64, a middle at 170 is nearest to index
    // 2, which spans 128 to 191.
    for (int index = 0, nearest = INT_MAX; index < m_count; ++index) {
        if (!m_rows.contains(index))
            continue;
        const int distance = (placeOf(index).center() - middle).manhattanLength();
        if (distance < nearest) {
            nearest = distance;
            m_dragTo = index;
        }
    }
    layOut();
}

void RowList::endDrag() {
    m_dragScroll.stop();
    // The drag is over before the signal goes out, since a receiver that calls setCount() lays the
    // list out at once.
    m_dragged = nullptr;
    const int from = std::exchange(m_dragFrom, -1), to = m_dragTo;
    if (from != to) {
        m_current = to;
        Q_EMIT moved(from, to);
    }
    // Also puts a row back that was dropped where it came from.
    layOut();
}

} // namespace vossik
