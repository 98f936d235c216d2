// A table with a header, for what has several values a row.
#pragma once

#include "ui/common/row_list.h"

namespace vossik {

struct TableColumn {
    UiText title;
    int share = 1; // of the width
    bool isNumber = false;
};

class DataTable : public Panel {
    Q_OBJECT

public:
    DataTable(const QList<TableColumn>& columns, std::function<QStringList(int row)> cells,
              QWidget* parent = nullptr);

    RowList& rows() const { return *m_rows; }

private:
    RowList* m_rows;
};

} // namespace vossik
