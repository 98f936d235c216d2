// Shows the code that a signed-in phone scans to sign this computer in.
#pragma once

#include "account/qr_login_flow.h"
#include "ui/common/app_button.h"
#include "ui/common/panel.h"
#include "ui/common/service_image.h"
#include "ui/common/text_label.h"

class QGraphicsOpacityEffect;

namespace vossik {

class DesktopQrPanel : public HoverLiftCard {
    Q_OBJECT

public:
    // Asks for a first code at once. A login that is not finished when the panel goes is taken back.
    explicit DesktopQrPanel(QrLogin& login, QWidget* parent = nullptr);
    ~DesktopQrPanel() override;

Q_SIGNALS:
    void backRequested();
    void signedIn();

private:
    void showState(const QrLoginState& state);
    void showProblem(const QrLoginState& state);
    QString failureMessage(const QrLoginState& state) const;

    QrLogin& m_login;
    AppButton* m_refresh;
    QrCode* m_code;
    QGraphicsOpacityEffect* m_fading;
    IconLabel* m_noCode;
    ProgressRing* m_ring;
    TextLabel* m_validity;
    TextLabel* m_confirming;
    TextLabel* m_problem;
    QString m_shownFailure; // its own text, without the trace identifier
    Subscription m_change;
};

} // namespace vossik
