// Text in a style of the theme: always plain, cut with an ellipsis where it does not fit.
#pragma once

#include "ui/common/theme.h"

#include <QLabel>

namespace vossik {

class TextLabel : public QLabel {
    Q_OBJECT

public:
    explicit TextLabel(const TextStyle& style, const QString& text = {}, QWidget* parent = nullptr);

    void setTextStyle(const TextStyle& style);
    // In place of the style's colour.
    void setColor(PaletteColor color);
    // One line unless set; 0 for as many as the text takes.
    void setMaximumLines(int lines);
    // Lets the user select and copy the text, which then takes all the lines that it needs.
    void setSelectable();

    QSize sizeHint() const override;
    QSize minimumSizeHint() const override;
    int heightForWidth(int width) const override;

protected:
    void paintEvent(QPaintEvent* event) override;

private:
    // Lays the text out and draws it when a painter is given; returns what it takes.
    QSize layOut(int width, QPainter* painter = nullptr) const;
    bool isSelectable() const { return textInteractionFlags().testFlag(Qt::TextSelectableByMouse); }

    TextStyle m_style;
    PaletteColor m_color;
    int m_maximumLines = 1;
};

// Text in the middle, on as many lines as it takes.
TextLabel* centredText(const TextStyle& style, const QString& text);

} // namespace vossik
