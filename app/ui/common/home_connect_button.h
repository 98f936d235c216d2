// The large button of the home page that connects and disconnects.
#pragma once

#include "ui/common/localized.h"
#include "ui/common/panel.h"
#include "ui/common/progress_ring.h"
#include "ui/common/tappable_surface.h"

namespace vossik {

struct HomeConnectState {
    bool isConnected = false;
    bool isConnecting = false;
    bool isDisconnecting = false;
    bool canRetryCleanup = false; // a disconnect that did not finish can be tried again

    bool operator==(const HomeConnectState&) const = default;
};

class HomeConnectButton : public Localized<TappableSurface> {
    Q_OBJECT

public:
    explicit HomeConnectButton(QWidget* parent = nullptr);

    void setState(const HomeConnectState& state);
    // 1, or less where the page has little room.
    void setScale(double scale);

    QSize sizeHint() const override { return {m_width, 64}; }
    QSize minimumSizeHint() const override { return sizeHint(); }

protected:
    bool event(QEvent* event) override;
    void mouseDoubleClickEvent(QMouseEvent*) override {} // would undo at once what its first press did
    void paintEvent(QPaintEvent* event) override;
    void retranslate(const AppLocalizations& strings) override;
    // Keeps the keyboard's place while it works, for what the user does next.
    bool focusNextPrevChild(bool next) override {
        return (!isEnabled() && isVisible()) || TappableSurface::focusNextPrevChild(next);
    }

private:
    bool isBusy() const { return m_state.isConnecting || m_state.isDisconnecting; }
    bool isRetry() const { return m_state.isDisconnecting && m_state.canRetryCleanup; }

    HomeConnectState m_state;
    quint64 m_vainPress = 0; // when it was last pressed while it worked
    int m_width = 280;
    ShadowLayer* m_glow;
    ProgressRing* m_ring;
    QWidget* m_retryIcon;
    QVariantAnimation m_slide; // of the switch: 0 not connected, 1 connected
};

} // namespace vossik
