// Text in a style of the theme: always plain, and readable on whatever panel it stands on. Where it does not
// fit it ends with an ellipsis, and its tooltip has the rest.
#pragma once

#include "ui/common/theme.h"
#include "ui/common/ui_text.h"

#include <QLabel>

class QTextLayout;

namespace vossik {

class TextLabel : public QLabel {
    Q_OBJECT

public:
    explicit TextLabel(const TextStyle& style, const UiText& text = {}, QWidget* parent = nullptr);

    void setText(const UiText& text) { m_text.set(text); }
    void setTextStyle(const TextStyle& style);
    // In place of the style's colour. It is darkened or lightened until it can be read.
    void setColor(PaletteColor color);
    // One line unless set; 0 for as many as the text takes.
    void setMaximumLines(int lines);
    // Lets the user select and copy the text, which then takes all the lines that it needs.
    void setSelectable();

    // Whether it ends with an ellipsis now.
    bool isCut() const { return extent(contentsRect().width()).isCut; }

    QSize sizeHint() const override;
    QSize minimumSizeHint() const override;
    int heightForWidth(int width) const override;

protected:
    bool event(QEvent* event) override;
    void changeEvent(QEvent* event) override;
    void paintEvent(QPaintEvent* event) override;
    void mousePressEvent(QMouseEvent* event) override;
    void mouseMoveEvent(QMouseEvent* event) override;
    void mouseDoubleClickEvent(QMouseEvent* event) override;
    void keyPressEvent(QKeyEvent* event) override;
    void contextMenuEvent(QContextMenuEvent* event) override;
    void focusInEvent(QFocusEvent* event) override;
    void focusOutEvent(QFocusEvent* event) override;

private:
    struct Extent {
        QSize size;
        bool isCut = false;
    };
    Extent layOut(QTextLayout& layout, int width) const;
    Extent extent(int width) const;
    void measureAnew();
    QPoint origin(const QSize& text) const;
    int positionAt(const QPoint& point) const;
    void select(int from, int to);
    void copySelection() const;

    TextStyle m_style;
    PaletteColor m_color;
    int m_maximumLines = 1;
    bool m_isSelectable = false;
    int m_selectionStart = 0;
    int m_selectionEnd = 0;
    mutable QHash<int, Extent> m_extents; // by width; layouts ask for the same ones again and again
    FollowingText m_text{this, [this](const QString& text) {
                             m_extents.clear(); // its size is asked for at once
                             QLabel::setText(text);
                         }};
};

// Text in the middle, on as many lines as it takes.
TextLabel* centredText(const TextStyle& style, const UiText& text);

} // namespace vossik
