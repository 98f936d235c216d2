// Numbers and sizes in few characters.
#pragma once

#include <QString>
#include <cstdint>

namespace vossik {

// "999", "1.0k", "1.25M"
QString compactCount(std::int64_t count);
// "1,234,567"
QString groupedCount(std::int64_t count);
// "1023 B", "1.0 KB", "1.00 MB"
QString sizeText(std::int64_t bytes, int megabyteDecimals = 2);

} // namespace vossik
