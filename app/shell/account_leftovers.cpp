#include "shell/account_leftovers.h"

#include "shell/client_services.h"

namespace vossik {

static const QString dataIsLeft = QStringLiteral("account_data_left");

// Where the disk refuses the mark, the next sign-in still clears what is left.
Task<> beginLeavingAccount(ClientServices* services) {
    co_await services->storage.preferences.write(dataIsLeft, true);
}

bool isAccountDataLeft(const ClientServices& services) {
    return services.storage.preferences.contains(dataIsLeft);
}

Task<> clearAccountData(ClientServices* services) {
    co_await services->storage.accountBound.leaveAccount();
    co_await endLeavingAccount(services);
}

Task<> endLeavingAccount(ClientServices* services) {
    co_await services->storage.preferences.remove(dataIsLeft);
}

} // namespace vossik
