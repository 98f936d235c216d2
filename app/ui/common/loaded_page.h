// Shows what has to be loaded first: a ring while that takes more than a moment, then the content, or that
// there is nothing, or what went wrong with a button to try again.
//
//   auto* page = new LoadedPage({.scenario = QStringLiteral("order-list"),
//                                .emptyIcon = Icon::orders,
//                                .emptyMessage = &AppLocalizations::noOrders});
//   page->load([this] { return m_orders.list(); },                       // a Task
//              [this](QList<Order> orders) { return new OrderTable(orders); }); // nullptr when it is empty
#pragma once

#include "base/async/clock.h"
#include "base/async/scoped_task.h"
#include "ui/common/icons.h"
#include "ui/common/ui_text.h"

#include <QTimer>

class QVBoxLayout;

namespace vossik {

struct LoadedPageTexts {
    QString scenario;     // what is loaded, for the trace identifier: "device-list"
    UiText failedMessage; // in place of the failure's own message
    Icon emptyIcon = Icon::inbox;
    UiText emptyTitle;
    UiText emptyMessage;
    QString key; // "invite" names "invite_error_state", "invite_retry_button" and the like
};

class LoadedPage : public QWidget {
    Q_OBJECT

public:
    explicit LoadedPage(LoadedPageTexts texts, QWidget* parent = nullptr);

    template <class Load, class Show>
    void load(Load load, Show show) {
        m_load = [load, show] { return prepare(load(), show); };
        reload();
    }
    // What is shown stays until the new content is there, and also when that fails. The result of a load that
    // was under way is dropped.
    void reload();
    bool isLoading() const { return m_isLoading; }
    // For a page that is kept while others are open, and shows what changes meanwhile.
    void reloadWhenReopened() { m_reloadsWhenReopened = true; }

    TaskScope& taskScope() { return m_scope; }

Q_SIGNALS:
    void loadingChanged(bool isLoading);

protected:
    void showEvent(QShowEvent* event) override;
    void changeEvent(QEvent* event) override;

private:
    using MakeContent = std::function<QWidget*()>;

    template <class T, class Show>
    static Task<MakeContent> prepare(Task<T> task, Show show) {
        auto value = std::make_shared<T>(co_await task);
        co_return [value, show]() -> QWidget* { return show(std::move(*value)); };
    }
    ScopedTask run();
    void replace(QWidget* shown);
    void setLoading(bool isLoading);

    LoadedPageTexts m_texts;
    std::function<Task<MakeContent>()> m_load;
    QVBoxLayout* m_layout;
    QWidget* m_shown = nullptr;
    bool m_hasContent = false;
    bool m_hasFailed = false;
    bool m_isLoading = false;
    bool m_reloadsWhenReopened = false;
    bool m_wasOpen = false;
    int m_attempt = 0;
    QTimer m_ringDelay;
    TaskScope m_scope;
};

} // namespace vossik
