// Proves plain requests outside the sealed messages: that they come from the signed-in client, with these
// values.
#pragma once

#include "foundation/http_client.h"

namespace vossik {

// 64 lower-case hexadecimal digits. The domain says what the proof is for (foundation/product_settings.h);
// the order of the fields counts.
QString requestProof(QStringView domain, const QStringList& fields, const QByteArray& key);

// Says that the body is none of the texts that the service reads.
void markBinaryContent(HttpRequest& request);

} // namespace vossik
