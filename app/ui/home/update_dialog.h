// Tells that there is a newer version of the client, and where to get it.
#pragma once

#include "ui/common/dialogs.h"
#include "ui/common/download_link.h"

namespace vossik {

struct AppUpdate {
    bool isRequired = false;
    QString version;
    QString notes; // may be empty
    struct Download {
        QString label;
        QString link;
    };
    QList<Download> downloads; // the recommended one first
};

class UpdateDialog : public DialogSurface {
    Q_OBJECT

public:
    UpdateDialog(const AppUpdate& update, DownloadLinks& links, ErrorDisplay& errors,
                 QWidget* parent = nullptr);

Q_SIGNALS:
    void postponed();
};

// Gives whether the user has put the update off, or only closed the dialog. One that is required stays.
Task<bool> showUpdateDialog(const QWidget* context, AppUpdate update, DownloadLinks& links,
                            ErrorDisplay& errors);

} // namespace vossik
