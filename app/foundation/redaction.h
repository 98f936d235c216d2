// Takes out of a text what could identify the user or grant access, before it is logged, shown or sent.
#pragma once

#include <QRegularExpression>
#include <QString>
#include <exception>
#include <utility>
#include <vector>

namespace vossik {

// Addresses, credentials, secrets, e-mail addresses and user folder names become fixed marks. Never fails.
QString redactSensitiveText(const QString& text);
// The same for the text form of an error.
QString redactSensitiveText(const std::exception_ptr& error);

// The same for crash reports, with the marks that the service knows.
QString redactCrashText(const QString& text);

using TextReplacements = std::vector<std::pair<QRegularExpression, QString>>;

// The redacted text after all replacements in their order, on one line.
QString friendlyErrorText(const QString& errorText, const TextReplacements& replacements);
// The text of the first entry whose pattern is found; empty when there is none.
QString friendlyErrorHint(const QString& errorText, const TextReplacements& hints);

} // namespace vossik
