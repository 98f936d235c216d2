// Covers a page while it works on something that the user must not change meanwhile.
//
//   ScopedTask submit() {
//       const Busy busy(m_overlay);
//       m_overlay->setText(&AppLocalizations::submittingOrder);
//       co_await …
//   }
#pragma once

#include "ui/common/text_label.h"

#include <QApplication>
#include <QPointer>

namespace vossik {

class BusyOverlay : public QWidget {
    Q_OBJECT

public:
    explicit BusyOverlay(QWidget* page);
    // The keyboard moves on while it goes.
    ~BusyOverlay() override { qApp->disconnect(this); }

    void setBusy(bool isBusy);
    void setText(const UiText& text, PaletteColor color = &AppPalette::textPrimary);

protected:
    void paintEvent(QPaintEvent* event) override;
    bool eventFilter(QObject* watched, QEvent* event) override;
    // The keyboard reaches nothing below it.
    bool focusNextPrevChild(bool) override { return true; }

private:
    // From what lies below it.
    void takeFocus(QWidget* focused);

    TextLabel* m_text;
    QPointer<QWidget> m_focusBefore;
};

} // namespace vossik
