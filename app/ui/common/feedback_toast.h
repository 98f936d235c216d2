// Short notices above the page: what went well, what failed, what the user should know.
#pragma once

#include "ui/common/app_button.h"
#include "ui/common/localized.h"
#include "ui/common/panel.h"
#include "ui/common/text_label.h"

#include <QTimer>

namespace vossik {

enum class SnackBarKind { success, info, warning, error };

Icon iconOf(SnackBarKind kind);
PaletteColor colorOf(SnackBarKind kind);

// The notice that a window shows. It stands at the bottom, and goes by itself after a few seconds, except
// while the pointer is on it.
class FeedbackToast : public Localized<Panel> {
    Q_OBJECT

public:
    FeedbackToast(const QString& text, SnackBarKind kind, QWidget* window);

    // Whether it is on its way out.
    bool isDismissed() const { return m_isDismissed; }
    // As long as a new one would.
    void stay();
    void dismiss();

protected:
    void retranslate(const AppLocalizations& strings) override;
    bool eventFilter(QObject* watched, QEvent* event) override;
    void enterEvent(QEnterEvent* event) override;
    // Shows all of a text that was cut.
    void mousePressEvent(QMouseEvent* event) override;
    void leaveEvent(QEvent* event) override;
    void keyPressEvent(QKeyEvent* event) override;

private:
    void place();
    void copyTraceId();
    void showCopied(bool isCopied);
    void appear(double share);

    QString m_traceId;
    PaletteColor m_tone;
    TextLabel* m_message;
    ShadowLayer* m_shadow;
    AppButton* m_copy = nullptr;
    AppButton* m_close;
    QPointer<QWidget> m_focusBefore; // to whom the keyboard goes back
    QVariantAnimation m_entrance;    // 0 away, 1 in its place
    QTimer m_end{this};
    QTimer m_copiedEnd{this};
    bool m_isDismissed = false;
};

// Shows a notice in the window of `context`, in place of the one that stands there. The same notice is not
// shown twice at a time.
void showAppSnackBar(const QWidget* context, const UiText& message, SnackBarKind kind);

// For a bar with buttons at the lower edge of the window: notices leave it free while it is shown.
void keepNoticesAbove(QWidget* bar);

} // namespace vossik
