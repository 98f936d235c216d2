/*
 * Fills a page with a centred card that holds a badge, texts and one button. The constructor turns
 * a PageState into widgets and leaves out a title or remark that is empty. The two factories
 * differ in the state they pass to it: for a failure the trace line moves from the message to the
 * remark, while an empty page gets a title and a message that cannot be selected. A press is
 * passed on as actionRequested, so loading again is up to whoever listens.
 */
#include "ui/common/state_panel.h"

#include "ui/common/app_button.h"
#include "ui/common/text_label.h"
#include "ui/common/trace_id.h"

#include <QVBoxLayout>

namespace vossik {

StatePanel::StatePanel(const PageState& state, QWidget* parent)
    : ScrollColumn(parent) {
    auto* card = new HoverLiftCard(18);
    card->setGlowing(false);
    card->setMaximumWidth(400);
    auto* column = new QVBoxLayout(card);
    column->setContentsMargins(24, 24, 24, 24);
    column->setSpacing(0);
    column->addWidget(new Badge(new IconLabel(state.icon, 36, state.iconColor), state.iconColor), 0,
                      Qt::AlignHCenter);
    column->addSpacing(16);
    if (!state.title.isEmpty()) {
        column->addWidget(centredText(appTextTheme::titleLarge, state.title));
        column->addSpacing(8);
    }
    auto* message = centredText(state.title.isEmpty() ? TextStyle{16, 600, 1.5} : appTextTheme::dialogContent,
                                state.message);
    if (state.isMessageSelectable)
        message->setSelectable();
    column->addWidget(message);
    // The remark can be a function, as in failed(), so it is evaluated to see whether it has any
    // text. This is decided once, at construction.
    if (!state.remark.in(nullptr).isEmpty()) {
        auto* remark = centredText({12, 400, 1.5, &AppPalette::textSecondary}, state.remark);
        remark->setSelectable();
        column->addSpacing(6);
        column->addWidget(remark);
    }
    column->addSpacing(20);
    auto* action = new AppButton(ButtonKind::outlined, state.actionLabel);
    action->setIcon(Icon::refresh, 18);
    action->setObjectName(state.actionKey);
    connect(action, &QPushButton::clicked, this, &StatePanel::actionRequested);
    column->addWidget(action);

    content().setContentsMargins(24, 24, 24, 24);
    auto* row = new QHBoxLayout;
    row->addStretch(1);
    // The large stretch gives the card nearly all the width up to its maximum of 400; beyond that
    // the sides share the rest, 200 each at 800.
    row->addWidget(card, 1000);
    row->addStretch(1);
    content().addStretch();
    content().addLayout(row);
    content().addStretch();
}

// With the trace identifier, which only the support needs, the last line; or empty.
static QString traceLine(const QString& message) {
    // Keeps the line break in front, so that cutting this many characters off the message removes
    // the break too. Without a break the whole text comes back and fails the next test, so a
    // message of one line is never taken for a trace line.
    const QString last = message.mid(message.lastIndexOf(u'\n'));
    return last.startsWith(u'\n') && extractTraceId(last) ? last : QString();
}

// Both functions own a copy of the message and split the same text, so what one drops the other
// shows. The panel has no parent yet; the caller has to place it.
StatePanel* StatePanel::failed(const UiText& message, const UiText& retryLabel, const QString& actionKey) {
    return new StatePanel(
        {.message =
             [message](const AppLocalizations& strings) {
                 const QString text = message.in(strings);
                 return text.chopped(traceLine(text).size());
             },
         .remark =
             [message](const AppLocalizations& strings) { return traceLine(message.in(strings)).trimmed(); },
         .actionLabel = retryLabel,
         .actionKey = actionKey});
}

StatePanel* StatePanel::empty(Icon icon, const UiText& title, const UiText& message,
                              const UiText& refreshLabel, const QString& actionKey) {
    return new StatePanel({.icon = icon,
                           .iconColor = &AppPalette::textTertiary,
                           .title = title,
                           .message = message,
                           .actionLabel = refreshLabel,
                           .actionKey = actionKey,
                           .isMessageSelectable = false});
}

} // namespace vossik
