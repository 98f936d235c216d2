// The rows of a RowList.
#pragma once

#include "ui/common/icons.h"
#include "ui/common/panel.h"
#include "ui/common/tappable_surface.h"

namespace vossik {

class TextLabel;

// What all rows derive from. Its text is what screen readers say.
class ListRow : public TappableSurface, public Backdrop {
    Q_OBJECT

public:
    explicit ListRow(QWidget* parent = nullptr);

    virtual void setSelected(bool isSelected);
    bool isSelected() const { return m_isSelected; }
    // Whether a line parts it from the next.
    void setLined(bool isLined);

    QColor backdrop(const AppPalette& palette) const override;

protected:
    void paintEvent(QPaintEvent* event) override;
    void nextCheckState() override {}

private:
    bool m_isSelected = false;
    bool m_isLined = true;
};

// The usual row: an icon, a title over a subtitle, a value at the end, and a mark when it is selected.
class TextRow : public ListRow {
    Q_OBJECT

public:
    explicit TextRow(QWidget* parent = nullptr);

    void setTexts(const QString& title, const QString& subtitle = {}, const QString& value = {});
    void setIcon(Icon icon, PaletteColor color = &AppPalette::textSecondary);
    void setSelected(bool isSelected) override;

private:
    IconLabel* m_icon;
    TextLabel* m_title;
    TextLabel* m_subtitle;
    TextLabel* m_value;
    IconLabel* m_mark;
};

} // namespace vossik
