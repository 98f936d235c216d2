// Numbers and sizes in few characters.
#pragma once

#include <QString>
#include <cstdint>

namespace vossik {

// "999", "1.0k", "1.25M"
QString formatCompactCount(std::int64_t count);
// "1,234,567"
QString formatThousands(std::int64_t count);
// "1023 B", "1.0 KB", "1.00 MB"
QString formatPreviewBytes(std::int64_t bytes);
// "1.0 MB"
QString formatGroupBytes(std::int64_t bytes);

} // namespace vossik
