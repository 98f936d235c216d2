// Questions to DNS servers and their answers, as they travel over UDP.
#pragma once

#include <QByteArray>
#include <QStringList>
#include <optional>

namespace vossik {

enum class DnsType : std::uint16_t { ipv4 = 1, ipv6 = 28 };

// None for a name that DNS cannot carry.
std::optional<QByteArray> dnsQuestion(std::uint16_t id, const QString& host, DnsType type);

// The addresses in the answer to the question with this id, each once; empty when it tells of an error. None
// for anything that is no such answer.
std::optional<QStringList> readDnsAnswer(QByteArrayView message, std::uint16_t id);

} // namespace vossik
