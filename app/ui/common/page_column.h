// The usual page: sections one below the other, with the paddings and distances that fit the window, which
// scroll when they are taller than it.
#pragma once

#include "ui/common/panel.h"

namespace vossik {

class PageColumn : public ScrollColumn {
    Q_OBJECT

public:
    explicit PageColumn(QWidget* parent = nullptr);

    void add(QWidget* section);
    // Wider windows leave space on both sides. 900 unless set.
    void setGreatestWidth(int width);

protected:
    void resizeEvent(QResizeEvent* event) override;

private:
    void fitWindow();

    int m_greatestWidth = 900;
};

} // namespace vossik
