// A connect that cannot be, with a code for support and the sentence that the user sees.
#pragma once

#include "base/error.h"

#include <optional>

namespace vossik {

class ConnectError : public Error {
public:
    ConnectError(QString code, QString userText)
        : Error(std::move(userText))
        , m_code(std::move(code)) {}
    QString typeName() const override { return QStringLiteral("ConnectError"); }
    const QString& code() const { return m_code; }

private:
    QString m_code;
};

// The failure on one line of at most 220 characters.
QString summarizeError(const std::exception_ptr& failure);

// What a failure that explains itself says to the user; none for any other.
std::optional<QString> userTextOf(const std::exception_ptr& failure);

// For a connect that the service's kill switch refuses.
QString pausedByServiceText(const std::optional<QString>& reason);

} // namespace vossik
