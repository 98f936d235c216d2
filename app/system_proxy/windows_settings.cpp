#include "system_proxy/windows_settings.h"

#include "base/error.h"
#include "base/text.h"

#include <QtEndian>

namespace vossik {

RegistryValueState RegistryValueState::number(std::uint32_t value) {
    return {true, QStringLiteral("REG_DWORD"), QString::number(value)};
}

RegistryValueState RegistryValueState::text(QString value) {
    return {true, QStringLiteral("REG_SZ"), std::move(value)};
}

RegistryValueState RegistryValueState::fromJson(const Json* value) {
    if (!value || boolOf(member(*value, "exists")) != true)
        return {};
    return {true, asText(member(*value, "type")).value_or(QStringLiteral("REG_SZ")),
            asText(member(*value, "data")).value_or(QString())};
}

Json RegistryValueState::toJson() const {
    if (!exists)
        return {{"exists", false}};
    return {{"exists", true}, {"type", type}, {"data", data}};
}

QString RegistryValueState::trimmedText() const {
    return exists ? trimmed(data) : QString();
}

std::optional<std::int64_t> RegistryValueState::asNumber() const {
    return exists ? parseRegistryNumber(data) : std::nullopt;
}

bool RegistryValueState::sameAs(const RegistryValueState& other) const {
    if (!exists || !other.exists)
        return exists == other.exists;
    if (type != other.type)
        return false;
    return type == QStringLiteral("REG_DWORD") ? asNumber() == other.asNumber() : data == other.data;
}

std::optional<std::int64_t> parseRegistryNumber(QStringView text) {
    const QStringView digits = trimmedView(text);
    if (!digits.startsWith(u"0x", Qt::CaseInsensitive))
        return parseInteger(digits);
    bool isNumber = false;
    const qlonglong number = digits.mid(2).toLongLong(&isNumber, 16);
    return isNumber ? std::optional<std::int64_t>(number) : std::nullopt;
}

bool RegistryValues::sameAs(const RegistryValues& other) const {
    return std::equal(m_values.begin(), m_values.end(), other.m_values.begin(),
                      [](const auto& a, const auto& b) { return a.sameAs(b); });
}

WinInetConnectionConfig WinInetConnectionConfig::fromJson(const Json& value) {
    const std::optional<std::int64_t> flags = intOf(member(value, "flags"));
    const std::optional<QString> server = textOf(member(value, "server"));
    const std::optional<QString> bypass = textOf(member(value, "bypass"));
    const std::optional<QString> autoUrl = textOf(member(value, "autoUrl"));
    const Json* connection = firstMember(value, {"connection"});
    if (!flags || !server || !bypass || !autoUrl || (connection && !connection->is_string()))
        throw FormatError(QStringLiteral("Incomplete WinInet proxy snapshot"));
    const std::optional<QString> name = textOf(connection);
    if (*flags < 0 || *flags > UINT32_MAX || (name && name->isEmpty()) ||
        QString(*server + *bypass + *autoUrl + name.value_or(QString())).contains(QChar(0)))
        throw FormatError(QStringLiteral("Invalid WinInet proxy snapshot"));
    return {name, std::uint32_t(*flags), *server, *bypass, *autoUrl};
}

Json WinInetConnectionConfig::toJson() const {
    return {{"connection", connection ? Json(*connection) : Json()},
            {"flags", flags},
            {"server", server},
            {"bypass", bypass},
            {"autoUrl", autoUrl}};
}

bool WinInetConnectionConfig::sameAs(const WinInetConnectionConfig& other) const {
    return connection == other.connection && flags == other.flags &&
           server.compare(other.server, Qt::CaseInsensitive) == 0 && bypass == other.bypass &&
           autoUrl == other.autoUrl;
}

WinInetConnectionConfig WinInetConnectionConfig::withoutProxy() const {
    return {connection, (flags & ~proxy) | direct, {}, bypass, autoUrl};
}

WinInetConnectionConfig WinInetConnectionConfig::forOwnedProxy(int httpPort, QString ownedBypass) const {
    return {
        connection, direct | proxy, QStringLiteral("127.0.0.1:%1").arg(httpPort), std::move(ownedBypass), {}};
}

std::optional<QString> RegistryValueData::asText() const {
    if (type != text && type != expandableText)
        return std::nullopt;
    QString result(bytes.size() / 2, Qt::Uninitialized);
    qFromLittleEndian<char16_t>(bytes.constData(), result.size(), result.data());
    return result.section(QChar(0), 0, 0);
}

std::optional<std::uint32_t> RegistryValueData::asNumber() const {
    if ((type != number && type != binary) || bytes.size() != 4)
        return std::nullopt;
    return qFromLittleEndian<std::uint32_t>(bytes.constData());
}

} // namespace vossik
