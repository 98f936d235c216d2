#include "ui/common/state_panel.h"

#include "ui/common/app_button.h"
#include "ui/common/text_label.h"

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
    column->addSpacing(20);
    auto* action = new AppButton(ButtonKind::outlined, state.actionLabel);
    action->setIcon(Icon::refresh, 18);
    action->setObjectName(state.actionKey);
    connect(action, &QPushButton::clicked, this, &StatePanel::actionRequested);
    column->addWidget(action);

    content().setContentsMargins(24, 24, 24, 24);
    auto* row = new QHBoxLayout;
    row->addStretch(1);
    row->addWidget(card, 1000);
    row->addStretch(1);
    content().addStretch();
    content().addLayout(row);
    content().addStretch();
}

StatePanel* StatePanel::failed(const UiText& message, const UiText& retryLabel, const QString& actionKey) {
    return new StatePanel({.message = message, .actionLabel = retryLabel, .actionKey = actionKey});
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
