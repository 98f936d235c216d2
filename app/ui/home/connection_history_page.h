// The past connections: as a table, or as cards where the window is narrow. Its title stands above it, as
// that of every page that leads back.
#pragma once

#include "base/async/scoped_task.h"
#include "foundation/settings_service.h"
#include "ui/common/app_button.h"

class QVBoxLayout;

namespace vossik {

class RowList;

class ConnectionHistoryPage : public QWidget {
    Q_OBJECT

public:
    explicit ConnectionHistoryPage(SettingsService& settings, QWidget* parent = nullptr);

    TaskScope& taskScope() { return m_scope; }

protected:
    void resizeEvent(QResizeEvent* event) override;

private:
    void show(const QList<ConnectionHistoryRecord>& sessions);
    void fitWindow();
    QWidget* makeTable();
    QWidget* makeCards();
    ScopedTask clear();
    ScopedTask remove(ConnectionHistoryRecord session);

    SettingsService& m_settings;
    QList<ConnectionHistoryRecord> m_sessions;
    QVBoxLayout* m_column;
    AppButton* m_clear;
    QWidget* m_empty;
    QWidget* m_list = nullptr;
    RowList* m_rows = nullptr;
    bool m_isNarrow = false;
    Subscription m_change;
    TaskScope m_scope;
};

} // namespace vossik
