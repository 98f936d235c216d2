// Fills a page whose content could not be loaded or is empty, and offers to load it again.
#pragma once

#include "ui/common/icons.h"
#include "ui/common/panel.h"
#include "ui/common/ui_text.h"

namespace vossik {

struct PageState {
    Icon icon = Icon::error;
    PaletteColor iconColor = &AppPalette::danger;
    UiText title; // may be empty
    UiText message;
    UiText remark; // in small letters below; may be empty
    UiText actionLabel = &AppLocalizations::retry;
    QString actionKey; // the button's object name
    bool isMessageSelectable = true;
};

class StatePanel : public ScrollColumn {
    Q_OBJECT

public:
    explicit StatePanel(const PageState& state, QWidget* parent = nullptr);

    // For what could not be loaded; the message can be copied.
    static StatePanel* failed(const UiText& message, const UiText& retryLabel, const QString& actionKey);
    // For what is empty.
    static StatePanel* empty(Icon icon, const UiText& title, const UiText& message,
                             const UiText& refreshLabel, const QString& actionKey);

Q_SIGNALS:
    void actionRequested();
};

} // namespace vossik
