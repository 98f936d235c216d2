// All that is known of one past connection.
#pragma once

#include "foundation/connection_history_record.h"
#include "ui/common/dialogs.h"

namespace vossik {

class SessionDetail : public DialogSurface {
    Q_OBJECT

public:
    // As a sheet it rises from the lower edge of a narrow window.
    SessionDetail(const ConnectionHistoryRecord& session, bool isSheet, QWidget* parent = nullptr);

Q_SIGNALS:
    void closeRequested();
};

// Ends when the user closes it.
Task<> openSessionDetail(const QWidget* context, ConnectionHistoryRecord session);

} // namespace vossik
