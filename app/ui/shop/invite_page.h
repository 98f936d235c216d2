// What the user's invitations have brought, and the code and link by which others come.
#pragma once

#include "ui/common/loaded_page.h"
#include "ui/shop/payment_dialogs.h"

namespace vossik {

class AppButton;

class InvitePage : public QWidget {
    Q_OBJECT

public:
    explicit InvitePage(ShopServices services, QWidget* parent = nullptr);

    TaskScope& taskScope() { return m_scope; }

private:
    QWidget* makeContent(const Invitation& invitation);
    QWidget* makeCodeCard(const Invitation& invitation);
    void addGeneration(QVBoxLayout& column);
    // Where others register with the code; empty when the airport has no such page.
    QString inviteLink(const QString& code) const;
    ScopedTask generate(AppButton* button);

    const ShopServices m_services;
    LoadedPage* m_page;
    TaskScope m_scope;
};

} // namespace vossik
