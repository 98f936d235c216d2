// Trace identifiers in texts: users quote them to support, who find the failure by them.
#pragma once

#include <QString>
#include <optional>

class QObject;

namespace vossik {

// The identifier after "Trace ID:" or its Chinese form, if the text has one.
std::optional<QString> extractTraceId(const QString& text);

// The text without its trace identifier; all of it when nothing else is in it.
QString withoutTraceId(const QString& text);

// "Trace ID", or its Chinese form where the widget shows Chinese.
QString traceIdLabel(const QObject* context);
QString copyTraceIdLabel(const QObject* context);

} // namespace vossik
