// Texts to read closely and to copy: addresses, identifiers, logs.
#pragma once

#include "ui/common/app_button.h"
#include "ui/common/text_label.h"

#include <QPlainTextEdit>

namespace vossik {

// Puts a text on the clipboard and says so.
void copyToClipboard(const QWidget* context, const QString& text);

// A label and its value, which can be selected; `setCopyable` adds a button that copies it.
class ValueRow : public QWidget {
    Q_OBJECT

public:
    explicit ValueRow(const UiText& label, const UiText& value = {}, QWidget* parent = nullptr);

    void setValue(const UiText& value) { m_value->setText(value); }
    void setMonospaced();
    void setCopyable();
    // In place of the value, which may be shown as dots.
    void setCopiedText(const QString& text) { m_copied = text; }
    // Between the value and the button that copies it.
    AppButton* addButton(Icon icon, const UiText& name);

private:
    TextLabel* m_value;
    std::optional<QString> m_copied;
};

// Lines of a log, in letters of one width, which scroll. New lines stay in sight unless the user reads
// others.
class LogBox : public QPlainTextEdit {
    Q_OBJECT

public:
    explicit LogBox(const UiText& name, QWidget* parent = nullptr);

    void setText(const QString& text) { setPlainText(text); }

private:
    FollowingText m_name{this, [this](const QString& name) { setAccessibleName(name); }};
};

} // namespace vossik
