/*
 * Builds rows of a label with a selectable value, and a box for logs. A row starts with its two
 * texts, and buttons are appended to its layout in the order of the calls; the one that copies is
 * added in the same way. Copying ends in one function, which also tells the user.
 */
#include "ui/common/value_row.h"

#include "ui/common/feedback_toast.h"
#include "ui/common/toolkit_texts.h"

#include <QClipboard>
#include <QGuiApplication>
#include <QHBoxLayout>

namespace vossik {

constexpr int mostLogLines = 10'000;

void copyToClipboard(const QWidget* context, const QString& text) {
    QGuiApplication::clipboard()->setText(text);
    showAppSnackBar(context, &AppLocalizations::copiedToClipboard, SnackBarKind::success);
}

ValueRow::ValueRow(const UiText& label, const UiText& value, QWidget* parent)
    : QWidget(parent)
    , m_value(new TextLabel({13, 500, 1.45}, value)) {
    auto* name = new TextLabel({13, 400, 1.45, &AppPalette::textSecondary}, label);
    name->setMaximumLines(2);
    // One width for all labels lets the values of several rows start below each other.
    name->setFixedWidth(112);
    name->setAlignment(Qt::AlignLeft | Qt::AlignTop);
    m_value->setSelectable();
    m_value->setAlignment(Qt::AlignLeft | Qt::AlignTop);
    auto* row = new QHBoxLayout(this);
    // Beside the button that copies, the first line stands in its middle.
    for (TextLabel* text : {name, m_value})
        text->setContentsMargins(0, 6, 0, 7);
    row->setContentsMargins({});
    row->setSpacing(10);
    row->addWidget(name, 0, Qt::AlignTop);
    row->addWidget(m_value, 1, Qt::AlignTop);
}

void ValueRow::setMonospaced() {
    TextStyle style = appTextTheme::code;
    // The same line height as the label's, so that the two still stand level.
    style.height = 1.45;
    m_value->setTextStyle(style);
}

void ValueRow::setCopyable() {
    m_value->setFocusPolicy(Qt::ClickFocus); // the keyboard copies by the button
    AppButton* copy = addButton(Icon::copy, [](const AppLocalizations&) { return copyLabel(); });
    // The text is looked up at the click, so a value or copied text set later counts as well.
    connect(copy, &QPushButton::clicked, this,
            [this] { copyToClipboard(this, m_copied.value_or(m_value->text())); });
}

AppButton* ValueRow::addButton(Icon icon, const UiText& name) {
    auto* button = new AppButton(icon, name);
    button->setIcon(icon, 16);
    button->setFixedSize(32, 32);
    // Has to be read before the button is added, or it would be the button itself. The
    // constructor's two texts guarantee that there is one. For a button to stand before the one
    // that copies, add it before calling setCopyable().
    QWidget* before = layout()->itemAt(layout()->count() - 1)->widget();
    layout()->addWidget(button);
    layout()->setAlignment(button, Qt::AlignTop);
    placeInTabOrder(before, button);
    return button;
}

LogBox::LogBox(const UiText& name, QWidget* parent)
    : QPlainTextEdit(parent) {
    setReadOnly(true);
    setLayoutDirection(Qt::LeftToRight); // whatever the language, logs are not in it
    setFont(appFont(appTextTheme::code));
    // Beyond this many lines the oldest are dropped, which bounds the memory that a long log
    // takes.
    setMaximumBlockCount(mostLogLines);
    // Tab moves on to the next element, so the keyboard can leave the box.
    setTabChangesFocus(true);
    setMinimumHeight(120);
    m_name.set(name);
}

} // namespace vossik
