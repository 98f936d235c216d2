/*
 * Each card runs one tool and shows the text that comes of it. The button, or a signal connected
 * from outside, calls run(), which starts the coroutine runTool() unless the button is still busy.
 * The tool receives the card itself, so it can put interim text into the same output label through
 * setOutput() before its final text arrives there too. A failure is shown by showFailure() instead
 * and leaves the label as it was.
 */
#include "ui/settings/tool_section_card.h"

#include "ui/common/error_display.h"
#include "ui/common/toolkit_texts.h"
#include "ui/common/value_row.h"

#include <QHBoxLayout>

namespace vossik {

ToolSectionCard::ToolSectionCard(const UiText& title, const UiText& runLabel, Tool tool, QWidget* input,
                                 QWidget* parent)
    : Panel(parent)
    , m_tool(std::move(tool))
    , m_copy(new AppButton(Icon::copy, [](const AppLocalizations&) { return copyLabel(); }))
    , m_run(new AppButton(ButtonKind::outlined, runLabel))
    , m_output(new TextLabel(appTextTheme::bodySmall)) {
    // The object names are built from this text, so they stay the same whatever language is shown.
    const QString key = title.in(nullptr); // in English
    setObjectName(QStringLiteral("tools_") + key);
    m_copy->setObjectName(QStringLiteral("tools_copy_") + key);
    m_run->setObjectName(QStringLiteral("tools_run_") + key);
    m_copy->setIcon(Icon::copy, 18);
    m_copy->hide();
    m_output->setSelectable();
    m_output->setFocusPolicy(Qt::ClickFocus); // the keyboard copies by the button
    m_output->setText(
        [runLabel](const AppLocalizations& strings) { return strings.tapShowResults(runLabel.in(strings)); });

    auto* header = new QHBoxLayout;
    header->setSpacing(8);
    header->addWidget(new TextLabel(appTextTheme::titleSmall, title), 1);
    header->addWidget(m_copy);
    header->addWidget(m_run);
    auto* box = new Panel([](const AppPalette& palette) {
        return Surface{.background = palette.raisedSurface, .border = palette.border, .radius = 12};
    });
    auto* inner = new QVBoxLayout(box);
    inner->setContentsMargins(14, 12, 14, 12);
    inner->addWidget(m_output);
    auto* column = new QVBoxLayout(this);
    column->setContentsMargins(16, 16, 16, 16);
    column->setSpacing(12);
    column->addLayout(header);
    if (input)
        column->addWidget(input);
    column->addWidget(box);

    connect(m_copy, &QPushButton::clicked, this, [this] { copyToClipboard(this, m_output->text()); });
    connect(m_run, &QPushButton::clicked, this, &ToolSectionCard::run);
}

const AppLocalizations& ToolSectionCard::strings() const {
    return *appStringsOf(this);
}

void ToolSectionCard::setOutput(const QString& output) {
    // The hint set in the constructor has the style of body text; the first output switches the
    // label to the code style for good.
    m_output->setTextStyle(appTextTheme::code);
    m_output->setText(output);
    m_copy->setVisible(!output.isEmpty());
}

void ToolSectionCard::run() {
    if (!m_run->isBusy())
        runTool();
}

// Awaiting failure() first gives the error as a value instead of throwing it, so
// busyChanged(false) goes out on success and on failure alike. Only then is the result itself
// awaited. Busy lasts to the end of the coroutine, so run() does nothing until the outcome has
// been shown.
ScopedTask ToolSectionCard::runTool() {
    const Busy busy(m_run);
    Q_EMIT busyChanged(true);
    const Task<QString> running = m_tool(this);
    const std::exception_ptr failure = co_await running.failure();
    Q_EMIT busyChanged(false);
    if (failure)
        showFailure(this, failure, u"tools");
    else
        setOutput(co_await running);
}

} // namespace vossik
