// Addresses from 198.18.0.0/15 stand for names inside a tunnel. Outside it they lead nowhere.
#pragma once

#include <QHostAddress>

namespace vossik {

inline bool isFakeIpAddress(const QHostAddress& address) {
    bool isIpv4 = false; // also in the form of an IPv6 address
    const quint32 bits = address.toIPv4Address(&isIpv4);
    return isIpv4 && bits >> 17 == 0xC612'0000 >> 17;
}

} // namespace vossik
