/*
 * Checks the form of JSON values before they are used, so that a null pointer or a value of
 * another type ends in a FormatError.
 */
#include "routing_rules/worker_values.h"

#include "base/error.h"

namespace vossik {

const Json& readWorkerMap(const Json* value) {
    if (!value || !value->is_object())
        throw FormatError(QStringLiteral("Invalid rule file worker map"));
    // Refers to the caller's value, which must outlive it.
    return *value;
}

QStringList readWorkerStringList(const Json* value, const QString& message) {
    if (!value || !value->is_array())
        throw FormatError(message);
    QStringList texts;
    texts.reserve(qsizetype(value->size()));
    for (const Json& element : *value) {
        if (!element.is_string())
            throw FormatError(message);
        texts += element.get<QString>();
    }
    return texts;
}

} // namespace vossik
