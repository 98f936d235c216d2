// The forms in which secrets lie in the preferences file.
#pragma once

#include "base/machine.h"

#include <optional>

namespace vossik {

// Every entry has a key of its own, made from the master key and the entry's name.

// "ENCv3:" and what AES-256-GCM makes of the text with `gcmNonceSize` fresh random bytes.
QString sealValue(const QByteArray& masterKey, const QString& entry, const QString& text,
                  const QByteArray& nonce);
// Opens "ENCv3:" and "ENCv2:", which differ in their master keys. None when the key or the value is wrong.
std::optional<QString> openValue(const QByteArray& masterKey, const QString& entry, const QString& sealed);

// "ENC:" is the oldest form; nothing is sealed with it any more. Its key takes long to make.
QByteArray firstFormKey(const MachineFacts& machine);
std::optional<QString> openFirstForm(const QByteArray& key, const QString& sealed);

inline constexpr QStringView thirdFormPrefix = u"ENCv3:";
inline constexpr QStringView secondFormPrefix = u"ENCv2:";
inline constexpr QStringView firstFormPrefix = u"ENC:";

} // namespace vossik
