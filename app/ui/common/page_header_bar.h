// The bar at the top of a sub-page: back, title, and what else the page offers there. It begins where the
// page's content does.
#pragma once

#include "ui/common/app_button.h"
#include "ui/common/localized.h"
#include "ui/common/text_label.h"

class QHBoxLayout;

namespace vossik {

class PageHeaderBar : public Localized<QWidget> {
    Q_OBJECT

public:
    explicit PageHeaderBar(const UiText& title, QWidget* parent = nullptr);

    void setTrailing(QWidget* trailing);

Q_SIGNALS:
    void backRequested();

protected:
    void paintEvent(QPaintEvent* event) override;
    void resizeEvent(QResizeEvent* event) override;
    void retranslate(const AppLocalizations& strings) override;

private:
    QHBoxLayout* m_row;
    AppButton* m_back;
    TextLabel* m_title;
};

} // namespace vossik
