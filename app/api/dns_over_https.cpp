/*
 * Turns a resolver's JSON answer into addresses and the time they may be kept. The answer must
 * repeat the question that was asked; then aliases are followed from the host to all names it
 * stands for, and addresses are taken from records under those names. Each record used on the way
 * can shorten the common time to live. A body that fails a check gives an empty answer with a time
 * of zero.
 */
#include "api/dns_over_https.h"

#include "base/fake_address.h"
#include "base/json.h"

#include <cmath>

namespace vossik {

namespace {

using namespace std::chrono_literals;

constexpr std::chrono::seconds longestTimeToLive = 300s;
constexpr qsizetype mostAddresses = 8;
constexpr int aliasType = 5;

bool isReal(const QHostAddress& address) {
    return !address.isNull() && !isFakeIpAddress(address);
}

std::optional<QString> nameIn(const Json& record, const char* member_) {
    const std::optional<QString> name = textOf(member(record, member_));
    return name ? std::optional(plainHostName(*name)) : std::nullopt;
}

std::chrono::seconds timeToLiveOf(const Json& record) {
    const Json* const value = member(record, "TTL");
    const double seconds = value && value->is_number() ? value->get<double>() : 0;
    // Clamped before the conversion, as a double too large for the integer has no defined result:
    // 900 gives 300 s, -5 gives 0 s. A missing TTL also gives 0 s, and so the whole answer gets 0
    // s.
    return std::isfinite(seconds) ? std::chrono::seconds(std::int64_t(std::clamp(seconds, 0.0, 300.0))) : 0s;
}

} // namespace

DnsOverHttpsAnswer readDnsOverHttps(QByteArrayView body, const QString& host, DnsType type) {
    const std::optional<Json> document = parseJson(body);
    if (!document || !document->is_object() || intOf(member(*document, "Status")) != 0 ||
        boolOf(member(*document, "TC")).value_or(false))
        return {};
    const Json* const question = member(*document, "Question");
    if (!question || !question->is_array() || question->size() != 1 ||
        nameIn(question->front(), "name") != plainHostName(host) ||
        intOf(member(question->front(), "type")) != std::int64_t(type))
        return {};
    const Json* const records = member(*document, "Answer");
    if (!records || !records->is_array() || records->size() > 64)
        return {};

    DnsOverHttpsAnswer answer{{}, longestTimeToLive};
    const auto use = [&](const Json& record) {
        answer.timeToLive = std::min(answer.timeToLive, timeToLiveOf(record));
    };
    // Aliases may come in any order.
    QStringList names{plainHostName(host)};
    // Runs until a pass finds no new name. With b→c listed before a→b and a asked for, the first
    // pass adds b, the second adds c, the third adds nothing and ends it.
    for (bool isNew = true; isNew;) {
        isNew = false;
        for (const Json& record : *records) {
            const std::optional<QString> name = nameIn(record, "name"), alias = nameIn(record, "data");
            if (intOf(member(record, "type")) != aliasType || !name || !alias || !names.contains(*name))
                continue;
            use(record);
            // Names already known do not count as new, so aliases in a circle still end the loop.
            if (!names.contains(*alias)) {
                names += *alias;
                isNew = true;
            }
        }
    }
    const auto protocol = type == DnsType::ipv4 ? QHostAddress::IPv4Protocol : QHostAddress::IPv6Protocol;
    for (const Json& record : *records) {
        const std::optional<QString> name = nameIn(record, "name"), data = textOf(member(record, "data"));
        if (intOf(member(record, "type")) != std::int64_t(type) || !name || !data || !names.contains(*name))
            continue;
        const QHostAddress address(*data);
        if (!isReal(address) || address.protocol() != protocol)
            continue;
        // Only after the checks above, so that a record left out does not shorten the time to
        // live.
        use(record);
        answer.addresses += *data;
    }
    answer.addresses = normaliseAddresses(answer.addresses);
    return answer;
}

QStringList normaliseAddresses(const QStringList& texts) {
    QStringList addresses;
    for (const QString& text : texts) {
        const QHostAddress address(text);
        // Compared in the form QHostAddress prints, so two spellings of one IPv6 address count
        // once.
        if (isReal(address) && !addresses.contains(address.toString()) && addresses.size() < mostAddresses)
            addresses += address.toString();
    }
    return addresses;
}

QString plainHostName(const QString& host) {
    QString name = host.toLower();
    while (name.endsWith(u'.'))
        name.chop(1);
    return name;
}

} // namespace vossik
