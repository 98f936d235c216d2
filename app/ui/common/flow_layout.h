// Puts things side by side, in as many rows as the width needs.
#pragma once

#include <QLayout>
#include <functional>

namespace vossik {

class FlowLayout : public QLayout {
    Q_OBJECT

public:
    explicit FlowLayout(int gap = 8, QWidget* parent = nullptr);
    ~FlowLayout() override;

    // A grid that fills the width: as many equal columns as this says for a width. Without it, or where it
    // says 0, everything has its own width.
    void setColumns(std::function<int(int width)> columns);
    // The same with columns of at least this width.
    void setLeastColumnWidth(int width);
    // That of all side by side in their own widths, without the margins.
    int naturalWidth() const;

    void addItem(QLayoutItem* item) override { m_items += item; }
    int count() const override { return int(m_items.size()); }
    QLayoutItem* itemAt(int index) const override { return m_items.value(index); }
    QLayoutItem* takeAt(int index) override;
    Qt::Orientations expandingDirections() const override { return {}; }
    bool hasHeightForWidth() const override { return true; }
    int heightForWidth(int width) const override;
    QSize sizeHint() const override;
    QSize minimumSize() const override;
    void setGeometry(const QRect& area) override;

private:
    // Returns the height that it takes.
    int layOut(const QRect& area, bool moves) const;

    QList<QLayoutItem*> m_items;
    std::function<int(int)> m_columns;
};

} // namespace vossik
