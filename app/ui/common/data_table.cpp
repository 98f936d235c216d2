/*
 * Shows rows of text cells under a header that does not scroll with them. RowList gets two
 * functions, one that makes an empty TableRow and one that fills a given row with the texts of an
 * index. Header and rows are separate layouts, and the titles stand above their columns only
 * because both use the same padding, spacing and shares.
 */
#include "ui/common/data_table.h"

#include "ui/common/text_label.h"

#include <QHBoxLayout>
#include <QScrollBar>

namespace vossik {

constexpr int rowPadding = 16;

class TableRow : public ListRow {
public:
    explicit TableRow(const QList<TableColumn>& columns) {
        auto* row = new QHBoxLayout(this);
        row->setContentsMargins(rowPadding, 0, rowPadding, 0);
        row->setSpacing(12);
        for (const TableColumn& column : columns) {
            auto* cell = new TextLabel({13, 400, 1.4});
            cell->setAlignment((column.isNumber ? Qt::AlignRight : Qt::AlignLeft) | Qt::AlignVCenter);
            // Ignored leaves the length of the text out of the sum, so that the shares alone
            // decide: 300 pixels at shares of 2 and 1 become 200 and 100 in each row.
            cell->setSizePolicy(QSizePolicy::Ignored, QSizePolicy::Preferred);
            row->addWidget(cell, column.share);
            m_cells += cell;
        }
    }

    void setTexts(const QStringList& texts) {
        // value() gives an empty text where the list is too short, so a row that is filled again
        // keeps nothing of its earlier texts.
        for (qsizetype i = 0; i < m_cells.size(); ++i)
            m_cells[i]->setText(texts.value(i));
        setText(texts.join(QStringLiteral(", ")));
    }

private:
    QList<TextLabel*> m_cells;
};

// The cast in the second function holds because the first one makes nothing but TableRow; change
// them together.
DataTable::DataTable(const QList<TableColumn>& columns, std::function<QStringList(int row)> cells,
                     QWidget* parent)
    : Panel(parent)
    , m_rows(new RowList(
          [columns] { return new TableRow(columns); },
          [cells](ListRow& row, int index) { static_cast<TableRow&>(row).setTexts(cells(index)); })) {
    m_rows->setRowHeight(44);
    auto* header = new QHBoxLayout;
    header->setContentsMargins(rowPadding, 12, rowPadding, 10);
    header->setSpacing(12);
    for (const TableColumn& column : columns) {
        auto* title = new TextLabel({12, 600, 1.3, &AppPalette::textSecondary}, column.title);
        title->setAlignment((column.isNumber ? Qt::AlignRight : Qt::AlignLeft) | Qt::AlignVCenter);
        title->setSizePolicy(QSizePolicy::Ignored, QSizePolicy::Preferred);
        header->addWidget(title, column.share);
    }
    // The titles stand above their columns also where a scroll bar takes room from the rows.
    auto* besideBar = new QSpacerItem(0, 0);
    header->addSpacerItem(besideBar);
    const QScrollBar* bar = m_rows->verticalScrollBar();
    connect(bar, &QScrollBar::rangeChanged, this, [header, besideBar, bar](int, int last) {
        besideBar->changeSize(last > 0 ? bar->sizeHint().width() : 0, 0);
        // A spacer's new size has no effect until its layout is invalidated.
        header->invalidate();
    });
    auto* column = new QVBoxLayout(this);
    column->setContentsMargins(1, 1, 1, 8);
    column->setSpacing(0);
    column->addLayout(header);
    column->addWidget(m_rows, 1);
}

} // namespace vossik
