// Readers of the plain data that crosses to and from background workers. Data of another form is a
// FormatError.
#pragma once

#include "base/json.h"

#include <QStringList>

namespace vossik {

const Json& readWorkerMap(const Json* value);
QStringList readWorkerStringList(const Json* value,
                                 const QString& message = QStringLiteral("Invalid rule file worker strings"));

} // namespace vossik
