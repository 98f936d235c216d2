// Stands in place of all pages when the client could not start as it should; dark in every theme.
#pragma once

#include "ui/common/panel.h"

namespace vossik {

struct StartupIssue {
    bool areChecksRunning = false; // they only take long
    bool isServerUnreachable = false;
    std::optional<QString> otherClient = {};  // that uses the same files
    std::optional<QString> closedFolder = {}; // which is the client's own, but takes no files
};

class StartupIssueScreen : public QWidget, public Backdrop {
    Q_OBJECT

public:
    // Without `retry` there is nothing to press.
    StartupIssueScreen(const StartupIssue& issue, std::function<void()> retry, QWidget* parent = nullptr);

    QColor backdrop(const AppPalette& palette) const override;

protected:
    void paintEvent(QPaintEvent* event) override;
};

} // namespace vossik
