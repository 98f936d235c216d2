/*
 * Arranges items in rows, either at their own widths or in a grid of equal columns. Measuring and
 * placing share layOut, which moves items only when setGeometry asks for it, so the height
 * reported for a width agrees with the arrangement made at that width. Empty items, such as hidden
 * widgets, take no room.
 */
#include "ui/common/flow_layout.h"

#include <QStyle>
#include <QWidget>

namespace vossik {

FlowLayout::FlowLayout(int gap, QWidget* parent)
    : QLayout(parent) {
    setContentsMargins({});
    setSpacing(gap);
}

FlowLayout::~FlowLayout() {
    // The layout owns its items; takeAt hands one over to the caller.
    qDeleteAll(m_items);
}

void FlowLayout::setColumns(std::function<int(int width)> columns) {
    m_columns = std::move(columns);
    invalidate();
}

void FlowLayout::setLeastColumnWidth(int width) {
    // One gap is added to the whole width because n columns have only n - 1 gaps. With a least
    // width of 200, a gap of 8 and 640 in all, 648 / 208 gives 3 columns of 208. At least 1 is
    // returned, since 0 would switch the grid off.
    setColumns([this, width](int all) { return std::max((all + spacing()) / (width + spacing()), 1); });
}

QLayoutItem* FlowLayout::takeAt(int index) {
    return index >= 0 && index < m_items.size() ? m_items.takeAt(index) : nullptr;
}

int FlowLayout::heightForWidth(int width) const {
    return layOut({0, 0, width, 0}, false);
}

int FlowLayout::naturalWidth() const {
    int sum = 0;
    for (const QLayoutItem* item : m_items)
        if (!item->isEmpty())
            sum += item->sizeHint().width() + spacing();
    return std::max(sum - spacing(), 0);
}

QSize FlowLayout::sizeHint() const {
    int widest = 0, visible = 0;
    for (const QLayoutItem* item : m_items)
        if (!item->isEmpty()) {
            widest = std::max(widest, item->sizeHint().width());
            ++visible;
        }
    const QMargins margins = contentsMargins();
    const int natural = naturalWidth();
    // In a grid all columns are as wide as the widest item: three items, the widest 100, with a
    // gap of 8 need 316.
    const int inner = m_columns && m_columns(natural) > 0
                          ? visible * widest + std::max(visible - 1, 0) * spacing()
                          : natural;
    const int width = inner + margins.left() + margins.right();
    return {width, heightForWidth(width)};
}

// The largest single item decides, as rows can break down to one item each.
QSize FlowLayout::minimumSize() const {
    QSize least;
    for (const QLayoutItem* item : m_items)
        if (!item->isEmpty())
            least = least.expandedTo(item->minimumSize());
    const QMargins margins = contentsMargins();
    return least.grownBy(margins);
}

void FlowLayout::setGeometry(const QRect& area) {
    QLayout::setGeometry(area);
    layOut(area, true);
}

int FlowLayout::layOut(const QRect& area, bool moves) const {
    const QRect inner = area.marginsRemoved(contentsMargins());
    const Qt::LayoutDirection direction =
        parentWidget() ? parentWidget()->layoutDirection() : Qt::LeftToRight;
    const int columns = m_columns ? m_columns(inner.width()) : 0;
    // A cell includes its gap. For a width of 300, a gap of 8 and 3 columns it is 102.67, which
    // gives lefts 0, 102, 205 and widths 94, 95, 95. Rounding the edges rather than the widths
    // makes the last column end exactly at 300.
    const double cell = columns ? (inner.width() + spacing()) / double(columns) : 0;

    struct Place {
        QLayoutItem* item;
        int x, width;
    };
    QList<Place> row;
    int x = 0, y = inner.y(), rowHeight = 0;
    // Items are placed only once their row is complete, because grid cells all get the height of
    // the tallest. visualRect mirrors the row for right-to-left layouts.
    const auto endRow = [&] {
        if (moves)
            for (const Place& place : row)
                place.item->setGeometry(
                    QStyle::visualRect(direction, inner,
                                       {inner.x() + place.x, y, place.width,
                                        columns ? rowHeight : place.item->sizeHint().height()}));
        y += rowHeight + spacing();
        x = rowHeight = 0;
        row.clear();
    };
    for (QLayoutItem* item : m_items) {
        if (item->isEmpty())
            continue;
        // Without columns, an item wider than the area still starts no second row when its row is
        // empty. It is narrowed to the area instead.
        if (columns ? row.size() == columns : !row.isEmpty() && x + item->sizeHint().width() > inner.width())
            endRow();
        const int left = columns ? int(row.size() * cell) : x;
        const int width = columns ? int((double(row.size()) + 1) * cell) - spacing() - left
                                  : std::min(item->sizeHint().width(), inner.width());
        row += {item, left, width};
        rowHeight = std::max(rowHeight, item->hasHeightForWidth() ? item->heightForWidth(width)
                                                                  : item->sizeHint().height());
        x += width + spacing();
    }
    if (!row.isEmpty())
        endRow();
    const QMargins margins = contentsMargins();
    // Takes off the gap after the last row. With no items the difference is negative and becomes
    // 0.
    return std::max(y - spacing() - inner.y(), 0) + margins.top() + margins.bottom();
}

} // namespace vossik
