// Reads the names of the dial-up and VPN entries out of the records that Windows fills.
#pragma once

#include <QStringList>
#include <functional>

namespace vossik {

// `enumerate` is RasEnumEntriesW for the default phone books: fills the buffer, and tells the bytes it needs
// and the entries there are. Fails with a WindowsWinInetException.
using RasEnumeration = std::function<std::uint32_t(void* buffer, std::uint32_t* bytes, std::uint32_t* count)>;
QStringList rasEntryNames(const RasEnumeration& enumerate);

} // namespace vossik
