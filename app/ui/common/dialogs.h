// Dialogs: what stands above the page in the same window until the user has answered.
#pragma once

#include "base/async/task.h"
#include "ui/common/icons.h"
#include "ui/common/panel.h"
#include "ui/common/ui_text.h"

#include <QPointer>
#include <QVariantAnimation>

namespace vossik {

class AppButton;
class DialogButtons;

enum class DialogPlacement {
    centred,
    side,   // a panel at the end of the lines, as high as the window
    bottom, // a sheet that rises from the lower edge, for narrow windows
};

// Covers the window around a dialog, and keeps the keyboard inside it. Only the title bar stays usable.
class DialogBarrier : public QWidget {
    Q_OBJECT

public:
    // The dialog closes with `context`, the widget that asks for it. `dismissed` runs when it ends
    // without an answer.
    DialogBarrier(const QWidget* context, bool isDismissible, std::function<void()> dismissed);
    ~DialogBarrier() override;

    void open(QWidget* dialog, DialogPlacement placement = DialogPlacement::centred);
    void close();

protected:
    void paintEvent(QPaintEvent* event) override;
    void keyPressEvent(QKeyEvent* event) override;
    void mousePressEvent(QMouseEvent* event) override;
    bool focusNextPrevChild(bool next) override;
    bool eventFilter(QObject* watched, QEvent* event) override;

private:
    void fitWindow();
    void focusFirst();
    void keepFocus(QWidget* before, QWidget* focused);
    void appear();

    QWidget* m_title;             // none where the system draws it
    QVariantAnimation m_entrance; // 0 away, 1 in its place
    DialogPlacement m_placement = DialogPlacement::centred;
    bool m_isDismissible;
    std::function<void()> m_dismissed;
    QPointer<QWidget> m_dialog;
    QPointer<QWidget> m_focusBefore;
};

// Shows the dialog that `build` makes, above the window of `context`. `build` gets the function that closes
// the dialog with an answer; the answer is none when the user dismisses it (Escape, or a press beside it).
//
//   const auto name = co_await showAppDialog<QString>(this, [](auto close) { return new NameDialog(close);
//   });
template <class T>
Task<std::optional<T>>
showAppDialog(const QWidget* context,
              const std::type_identity_t<std::function<QWidget*(std::function<void(T)>)>>& build,
              bool isDismissible = true, DialogPlacement placement = DialogPlacement::centred) {
    Completer<std::optional<T>> answer;
    QPointer<DialogBarrier> barrier =
        new DialogBarrier(context, isDismissible, [answer]() mutable { answer.complete(std::nullopt); });
    barrier->open(build([answer, barrier](T value) mutable {
                      answer.complete(std::move(value));
                      if (barrier)
                          barrier->close();
                  }),
                  placement);
    return answer.task();
}

// The box that a dialog's content stands in. It scrolls when the window is too low for it, or when it is
// higher than its setMaximumHeight().
class DialogSurface : public Panel {
    Q_OBJECT

public:
    explicit DialogSurface(QWidget* parent = nullptr);

    QVBoxLayout& content() const { return m_column->content(); }
    // Below the content, and in sight also while that scrolls; in place of those before.
    void setButtons(const QList<AppButton*>& buttons);
    // How wide it is where the window has room for it; 400 unless set.
    void setPreferredWidth(int width);

    QSize sizeHint() const override;
    QSize minimumSizeHint() const override { return {0, 0}; }
    int heightForWidth(int width) const override;

protected:
    void paintEvent(QPaintEvent* event) override;
    void resizeEvent(QResizeEvent* event) override;
    // It grows and shrinks with its content.
    bool eventFilter(QObject* content, QEvent* event) override;

private:
    void place();

    ScrollColumn* m_column;
    DialogButtons* m_buttons = nullptr;
    int m_preferredWidth = 400;
};

// The first line of a dialog that is more than a question: its title, and a button that closes it.
class DialogHeader : public QWidget {
    Q_OBJECT

public:
    explicit DialogHeader(const UiText& title, QWidget* parent = nullptr);

    // Before the button that closes.
    void setTrailing(QWidget* trailing);

Q_SIGNALS:
    void closeRequested();
};

// The bar at the top of a sheet that rises from the lower edge.
class SheetHandle : public QWidget {
    Q_OBJECT

public:
    explicit SheetHandle(QWidget* parent = nullptr);

protected:
    void paintEvent(QPaintEvent* event) override;
};

struct Question {
    Icon icon = Icon::help;
    UiText title;
    UiText message;
    UiText confirmLabel;
    UiText cancelLabel;
    bool isDestructive = false; // what is confirmed takes something away
    bool isFromOutside = false; // the user has not asked for it, and may be pressing something else
};

class ConfirmDialogBody : public QWidget {
    Q_OBJECT

public:
    ConfirmDialogBody(const Question& question, std::function<void(bool)> close, QWidget* parent = nullptr);
};

// Whether the user confirms; dismissing the dialog is a no.
Task<bool> showConfirmDialog(const QWidget* context, Question question);

// Says that the user has to wait.
class BusyDialogBody : public QWidget {
    Q_OBJECT

public:
    explicit BusyDialogBody(const UiText& title, QWidget* parent = nullptr);
};

// Shows it for as long as it lives.
class [[nodiscard]] BusyDialog {
public:
    BusyDialog(const QWidget* context, const UiText& title);
    ~BusyDialog();
    Q_DISABLE_COPY_MOVE(BusyDialog)

private:
    const QPointer<DialogBarrier> m_barrier;
};

} // namespace vossik
