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
    // One line unless set; 0 for as many as the text takes.
    void setMaximumLines(int lines);

    QSize sizeHint() const override;
    QSize minimumSizeHint() const override;
    int heightForWidth(int width) const override;

protected:
    void paintEvent(QPaintEvent* event) override;

private:
    // Lays the text out and draws it when a painter is given; returns what it takes.
    QSize layOut(int width, QPainter* painter = nullptr) const;

    TextStyle m_style;
    int m_maximumLines = 1;
};

} // namespace vossik
