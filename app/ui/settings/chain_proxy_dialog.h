// Lets the user bring nodes of his own, and choose the one through which his traffic leaves behind the
// airport's.
#pragma once

#include "base/async/scoped_task.h"
#include "nodes/user_subscription_service.h"
#include "ui/common/dialogs.h"
#include "ui/common/list_row.h"
#include "ui/common/text_fields.h"

namespace vossik {

class ProgressRing;
class RowList;

class ChainProxyDialog : public DialogSurface {
    Q_OBJECT

public:
    // `close` gets whether the chain is another one now.
    ChainProxyDialog(UserSubscriptionService& personalNodes, bool canChain, std::function<void(bool)> close,
                     QWidget* parent = nullptr);

    TaskScope& taskScope() { return m_scope; }

private:
    QWidget* makeImport();
    void showNodes();
    void fillRow(TextRow& row, int index) const;
    void showMessage(const QString& message);
    void setLoading(bool isLoading);

    ScopedTask load();
    ScopedTask refresh();
    ScopedTask import();
    void select(int index);
    void disable();
    // Closes once the change is stored, or says why it is not.
    ScopedTask apply(Task<> change, QString scenario, UiText failed);

    UserSubscriptionService& m_personalNodes;
    const bool m_canChain;
    const std::function<void(bool)> m_close;
    QList<std::pair<UserSubscription, ServerNode>> m_nodes;

    AppButton* m_refresh;
    FormTextField* m_link;
    AppButton* m_import;
    TextLabel* m_message;
    ProgressRing* m_ring;
    TextLabel* m_count;
    TextLabel* m_scrollHint;
    RowList* m_list;
    QWidget* m_empty;
    DialogButton* m_disable;
    bool m_isLoading = false;
    Subscription m_change;
    TaskScope m_scope;
};

} // namespace vossik
