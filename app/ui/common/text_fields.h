// Fields for text: a line with a label, and a search.
#pragma once

#include "ui/common/app_button.h"
#include "ui/common/text_label.h"

#include <QLineEdit>
#include <QTimer>
#include <QVariantAnimation>

class QHBoxLayout;

namespace vossik {

// A line of text that can be shown as dots.
class MaskedTextField : public QLineEdit {
    Q_OBJECT

public:
    using QLineEdit::QLineEdit;

    void setObscured(bool isObscured) { setEchoMode(isObscured ? Password : Normal); }
};

// A field of a form, with a label that moves up as soon as there is something to read below it.
class FormTextField : public QWidget {
    Q_OBJECT

public:
    enum class InputAction { next, done }; // what Enter does: go to the next field, or submit the form

    explicit FormTextField(Icon icon, const UiText& label = {}, QWidget* parent = nullptr);
    explicit FormTextField(const UiText& label, QWidget* parent = nullptr)
        : FormTextField(Icon::none, label, parent) {}

    MaskedTextField& editor() const { return *m_editor; }
    // What was pasted has no line ends here; behind dots nobody would see them.
    QString text() const;
    void setText(const QString& text) { m_editor->setText(text); }
    void setLabel(const UiText& label) { m_label.set(label); }
    // An example of what belongs here, shown while the field is empty and has the keyboard.
    void setHint(const UiText& hint) { m_hint.set(hint); }
    // A line below the field: help, or with `isWrong` why the text is refused, which goes with the next
    // change.
    void setMessage(const UiText& message, bool isWrong = false);
    void setTrailing(QWidget* trailing);
    void setInputAction(InputAction action) { m_action = action; }
    // Takes whole numbers from 0 to `largest` alone.
    void setNumber(int largest);

Q_SIGNALS:
    void submitted();

protected:
    void paintEvent(QPaintEvent* event) override;
    void mousePressEvent(QMouseEvent* event) override;
    bool eventFilter(QObject* watched, QEvent* event) override;

private:
    void textChanged();
    void moveLabel();
    void showHint(bool isLabelUp);
    int textStart() const;

    MaskedTextField* m_editor;
    Icon m_icon;
    QHBoxLayout* m_row;
    TextLabel* m_message;
    bool m_isWrong = false;
    InputAction m_action = InputAction::next;
    QVariantAnimation m_float; // 0 the label stands in the field, 1 above the text
    QString m_labelText;
    FollowingText m_label;
    QString m_hintText;
    FollowingText m_hint;
};

// Tells what to search for once the user stops typing for a moment.
class SearchField : public QWidget, public Backdrop {
    Q_OBJECT

public:
    explicit SearchField(const UiText& hint, QWidget* parent = nullptr);

    QLineEdit& editor() const { return *m_editor; }
    QString text() const { return m_editor->text(); }
    // Without a search.
    void setText(const QString& text);

    QSize sizeHint() const override { return {280, 48}; }
    QSize minimumSizeHint() const override { return {120, 48}; }
    QColor backdrop(const AppPalette& palette) const override { return palette.raisedSurface; }

Q_SIGNALS:
    void searched(const QString& text);

protected:
    void paintEvent(QPaintEvent* event) override;
    bool eventFilter(QObject* watched, QEvent* event) override;

private:
    void searchNow();

    QLineEdit* m_editor;
    AppButton* m_clear;
    FollowingText m_hint;
    QTimer m_pause;
};

} // namespace vossik
