// Finds out from a failure's text why a connection could not be made, so that the user is told the reason and
// support the code.
#pragma once

#include "base/json.h"
#include "foundation/enumerations.h"

#include <QList>
#include <exception>
#include <optional>

namespace vossik {

struct ConnectDiagnosis {
    ConnectionFailureKind kind = ConnectionFailureKind::unknown;
    QString code = QStringLiteral("TV-C000");
    QString key = QStringLiteral("unknown"); // for logs and reports
    QList<int> ports;                        // that others hold, ascending

    bool operator==(const ConnectDiagnosis&) const = default;
};

ConnectDiagnosis diagnoseConnectFailure(const QString& text);

// What a node's settings lack for the maker's own protocol, by the core's error; none when it is another
// error.
std::optional<QString> tarrickErrorKey(const QString& error);

// The text by which a failure is recognised: its own, and where that does not say it, what its type and the
// system's error number mean.
QString recognisableText(const std::exception_ptr& failure);

// What the core's status record and error say about a failed start, after `fallback` where it is nothing
// certain. Fit for the user to read and for diagnoseConnectFailure.
QString describeCoreStartFailure(const std::optional<QString>& error, const QString& fallback,
                                 const std::optional<Json>& runtimeStatus);

} // namespace vossik
