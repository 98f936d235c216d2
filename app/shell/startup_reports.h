// Tells the service of a start that went wrong.
#pragma once

#include "shell/client_services.h"

#include <QSet>

namespace vossik {

class StartupReports {
public:
    explicit StartupReports(ClientServices& services)
        : m_services(services) {}

    // Never fails, and holds its caller up for 2 s at most.
    Task<> reportStartupIssue(QString code, QString message, std::exception_ptr failure = {});

private:
    Task<> recordStartupIssue(QString code, QString message, std::exception_ptr failure);
    QString stages() const;

    ClientServices& m_services;
    QSet<QString> m_reported; // of those that are told once
};

} // namespace vossik
