// A whole client as the product puts it together, on the stand-in service and without a window of its own.
// Another one on the same folder is the next start.
#pragma once

#include "shell/client_services.h"
#include "standins/service/service.h"
#include "tests/support/async.h"
#include "tests/support/fake_clock.h"
#include "tests/support/fake_plugins.h"

#include <QFileInfo>
#include <QTemporaryDir>

namespace vossik {

struct WholeClient {
    WholeClient(const QString& folder, Clock& clock, const standin::Service& service)
        : services({.programFolder = QFileInfo(QStringLiteral(VLKCORE_full)).path(),
                    .supportFolder = folder,
                    .logFolder = folder + QStringLiteral("/logs"),
                    .serviceAddresses = {QString::fromStdString(service.origin())},
                    .serviceRoot = QByteArray::fromStdString(service.rootCertificate())},
                   fakes.plugins(), clock, random, [this](const QString& line) { printed += line; }) {}
    ~WholeClient() { settle(); }

    QStringList printed;
    FakePlugins fakes;
    SecureRandom random;
    ClientServices services;
};

} // namespace vossik
