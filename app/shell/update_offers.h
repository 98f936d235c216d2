// Tells the user of newer versions of the client: by itself while he is signed in, and when he asks.
#pragma once

#include "base/async/scoped_task.h"
#include "bundles/update_service.h"
#include "ui/common/download_link.h"

namespace vossik {

class UrlLauncher;

class UpdateOffers {
public:
    struct Services {
        UpdateService& updates;
        UrlLauncher& launcher;
        ErrorDisplay& errors;
        Clock& clock;
    };
    // Shows its dialogs in the window of `context`, for as long as that lives.
    UpdateOffers(Services services, QWidget* context);

    // Because the user asks: tells him also when there is none.
    void checkForUpdatesManually() { offer(true).detach(); }

    TaskScope& taskScope() { return m_scope; }

private:
    class Links final : public DownloadLinks {
    public:
        explicit Links(UrlLauncher& launcher)
            : m_launcher(launcher) {}
        std::optional<QUrl> allowedDownloadUrl(const QString& link) const override;
        bool openOutside(const QUrl& link) override;

    private:
        UrlLauncher& m_launcher;
    };

    ScopedTask scheduleUpdateChecks();
    ScopedTask offer(bool isAsked);

    const Services m_services;
    QWidget* m_context;
    Links m_links;
    bool m_isUpdateDialogOpen = false;
    Timer m_timer;
    Timer m_nextAttempt; // after one that failed
    TaskScope m_scope;
};

} // namespace vossik
