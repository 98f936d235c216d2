/*
 * Writes a DNS question as bytes and reads the addresses out of the bytes that come back. The
 * caller passes the same id to both functions, and an answer with another id counts as none.
 * Reading walks the message with one position that moves forward past names and record heads, and
 * each step is checked against the message's size before bytes are read there.
 */
#include "api/dns_message.h"

#include <QHostAddress>
#include <QtEndian>

namespace vossik {

namespace {

constexpr qsizetype headerSize = 12;
constexpr qsizetype longestLabel = 63;
constexpr qsizetype longestName = 253;

std::uint16_t numberAt(QByteArrayView message, qsizetype position) {
    return qFromBigEndian<std::uint16_t>(message.data() + position);
}

void append(QByteArray& message, std::uint16_t number) {
    message += static_cast<char>(number >> 8);
    message += static_cast<char>(number & 0xFF);
}

// Where the name ends: behind its zero byte, or behind a pointer to the rest of it. May lie beyond the
// message.
qsizetype endOfName(QByteArrayView message, qsizetype position) {
    while (position < message.size()) {
        const auto length = static_cast<unsigned char>(message[position]);
        // A pointer takes two bytes and ends the name. It is not followed, so pointers in a circle
        // cannot trap the loop.
        if (length >= 0xC0)
            return position + 2;
        position += length + 1;
        if (length == 0)
            return position;
    }
    // One past the size, so the caller's remaining length turns negative and its loop stops.
    return message.size() + 1;
}

} // namespace

std::optional<QByteArray> dnsQuestion(std::uint16_t id, const QString& host, DnsType type) {
    QByteArray message;
    append(message, id);
    // These ten bytes and the two of the id make up headerSize.
    message += QByteArray::fromHex("01000001000000000000"); // one question; please ask other servers too
    if (host.size() > longestName)
        return std::nullopt;
    for (const QString& label : host.split(u'.')) {
        if (label.isEmpty() || label.size() > longestLabel)
            return std::nullopt;
        // A length byte goes before each label: "ab.com" becomes 2 a b 3 c o m, then the zero
        // byte.
        message += static_cast<char>(label.size()) + label.toLatin1();
    }
    message += '\0';
    append(message, static_cast<std::uint16_t>(type));
    append(message, 1); // class IN
    return message;
}

std::optional<QStringList> readDnsAnswer(QByteArrayView message, std::uint16_t id) {
    if (message.size() < headerSize || numberAt(message, 0) != id)
        return std::nullopt;
    QStringList addresses;
    if ((message[3] & 0x0F) != 0)
        return addresses;
    const int count = numberAt(message, 6);
    // The 4 skips the question's type and class, two bytes each.
    qsizetype position = endOfName(message, headerSize) + 4;
    for (int i = 0; i < count; ++i) {
        position = endOfName(message, position);
        constexpr qsizetype recordHead = 10;
        if (message.size() - position < recordHead)
            break;
        const auto type = static_cast<DnsType>(numberAt(message, position));
        const qsizetype length = numberAt(message, position + 8);
        position += recordHead;
        // A record cut short ends the reading, but addresses found before it are kept.
        if (message.size() - position < length)
            break;
        QHostAddress address;
        // The length is checked with the type, so exactly the record's own bytes are read.
        if (type == DnsType::ipv4 && length == 4)
            address.setAddress(qFromBigEndian<std::uint32_t>(message.data() + position));
        else if (type == DnsType::ipv6 && length == 16)
            address.setAddress(reinterpret_cast<const quint8*>(message.data() + position));
        if (!address.isNull() && !addresses.contains(address.toString()))
            addresses += address.toString();
        position += length;
    }
    return addresses;
}

} // namespace vossik
