// The one thing that the home page is about: whether the client is connected, and the button that changes it.
#pragma once

#include "ui/common/localized.h"
#include "ui/common/text_label.h"
#include "ui/home/home_state.h"

class QHBoxLayout;
class QVBoxLayout;

namespace vossik {

class StatusDot;
class AppButton;

class HomeStatus : public Localized<QWidget> {
    Q_OBJECT

public:
    explicit HomeStatus(QWidget* parent = nullptr);

    void setConnection(const HomeConnectionStatus& connection);
    // Beside other things the texts begin at one edge, alone they stand in the middle.
    void setLayout(bool isBeside, bool isCompact);

Q_SIGNALS:
    void connectPressed();

protected:
    void retranslate(const AppLocalizations& strings) override;

private:
    UiText title() const;

    HomeConnectionStatus m_connection;
    QVBoxLayout* m_column;
    QHBoxLayout* m_detailRow;
    QWidget* m_state;
    StatusDot* m_dot;
    TextLabel* m_title;
    TextLabel* m_detail;
    QWidget* m_trace;
    TextLabel* m_traceId;
    HomeConnectButton* m_button;
};

// "Connected", "Connecting…": what the connection is doing. When it is connected and already busy again, the
// page tells the one or the other.
UiText connectionTitle(const HomeConnectionStatus& connection, bool busyFirst);

} // namespace vossik
