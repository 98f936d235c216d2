/*
 * Turns a pack into bytes and back, builds one from JSON, and answers questions about its age,
 * owner and size. Decoding moves one Reader forward through the buffer, so the order of the calls
 * in decodeBinary is the file layout, and encodeBinary has to append in that same order. On the
 * JSON side fromLegacyJson checks the members it cannot do without and leaves the lists to
 * fromInlineJson. The listFields table drives both JSON reading and counting, while the binary
 * code and listOf name each list themselves.
 */
#include "routing_rules/routing_rules_pack.h"

#include "base/text.h"

#include <QtEndian>

namespace vossik {

namespace {

using namespace std::chrono;

constexpr char magic[] = {'R', 'L', 'R', 'B'};
// The largest length that the 16-bit prefix of a text can hold, for list texts and for the
// version.
constexpr qsizetype longestText = 0xFFFF;

Instant instantOf(SystemTime time) {
    return floor<microseconds>(time);
}

Instant instantOfSeconds(std::int64_t count) {
    // In microseconds this is 8.64e18, just below the 9.22e18 that 64 bits hold, so the conversion
    // to Instant cannot overflow.
    constexpr std::int64_t furthest = 8'640'000'000'000;
    if (count < -furthest || count > furthest)
        throw FormatError(QStringLiteral("time out of range: %1 s").arg(count));
    return Instant(seconds(count));
}

// A cursor over bytes that it does not own, so the buffer has to outlive it and the views it
// returns. All reads end up in take(), which holds the bounds check for them.
class Reader {
public:
    explicit Reader(QByteArrayView bytes)
        : m_bytes(bytes) {}

    // Throws before the position moves. With 10 bytes, position 8 and a count of 4, the message
    // says offset 8, need 4, have 2.
    QByteArrayView take(qsizetype count) {
        const qsizetype rest = m_bytes.size() - m_position;
        if (count > rest) {
            throw RoutingRulesBinaryDecodeException(
                QStringLiteral("truncated at offset %1 (need %2, have %3)")
                    .arg(m_position)
                    .arg(count)
                    .arg(rest));
        }
        const QByteArrayView taken = m_bytes.sliced(m_position, count);
        m_position += count;
        return taken;
    }

    template <class Integer>
    Integer takeInteger() {
        return qFromLittleEndian<Integer>(take(sizeof(Integer)).data());
    }

    // The length prefix is a count of bytes, not of characters, and `Length` sets its width. The
    // result points into the buffer, without a copy.
    template <class Length>
    QByteArrayView takeUtf8() {
        const QByteArrayView text = take(takeInteger<Length>());
        if (!text.isValidUtf8())
            throw FormatError(QStringLiteral("malformed UTF-8"));
        return text;
    }

    template <class Length>
    QString takeText() {
        // value() relies on takeUtf8 having refused malformed bytes already.
        return decodeUtf8(takeUtf8<Length>()).value();
    }

    Instant takeInstant() {
        const qsizetype start = m_position;
        const auto low = takeInteger<quint32>();
        const auto high = takeInteger<quint32>();
        // A high half up to 0x1FFFFF keeps the count below 2^53; a negative count, whose top bit
        // is set, is refused here too. The range of instantOfSeconds is narrower still and is
        // checked afterwards.
        if (high > 0x1FFFFF) {
            throw RoutingRulesBinaryDecodeException(
                QStringLiteral(
                    "u64 at offset %1 exceeds the exactly-representable integer range (hi=%2, lo=%3)")
                    .arg(start)
                    .arg(high)
                    .arg(low));
        }
        return instantOfSeconds((std::int64_t(high) << 32) + low);
    }

    RuleTextList takeList() {
        const auto count = takeInteger<quint32>();
        const qsizetype rest = m_bytes.size() - m_position;
        // Even an empty text takes two bytes for its length, so 7 remaining bytes can hold 3 texts
        // at most. A damaged count is thus refused before the loop starts.
        const qsizetype upperBound = rest / qsizetype(sizeof(quint16));
        if (count > upperBound) {
            throw RoutingRulesBinaryDecodeException(
                QStringLiteral("section count %1 exceeds upper bound %2 (remaining bytes %3)")
                    .arg(count)
                    .arg(upperBound)
                    .arg(rest));
        }
        RuleTextList texts;
        for (quint32 i = 0; i < count; ++i)
            texts.push_back(takeUtf8<quint16>());
        texts.squeeze();
        return texts;
    }

private:
    QByteArrayView m_bytes;
    qsizetype m_position = 0;
};

// The type of the value decides how many bytes are written, which is why callers cast: a plain int
// would take four bytes where the layout has one.
template <class Integer>
void append(QByteArray& bytes, Integer value) {
    const Integer littleEndian = qToLittleEndian(value);
    bytes.append(reinterpret_cast<const char*>(&littleEndian), sizeof littleEndian);
}

void appendList(QByteArray& bytes, const RuleTextList& texts) {
    const qsizetype countAt = bytes.size();
    quint32 count = 0;
    // Holds the place of the count, which is known only after the loop because texts over the
    // limit are left out. Of three texts, one of them 70,000 bytes long, two are written and the
    // count becomes 2.
    append(bytes, count);
    for (const std::string_view text : texts) {
        if (text.size() > longestText)
            continue;
        append(bytes, quint16(text.size()));
        bytes.append(text);
        ++count;
    }
    // data() is asked for only now, since the appends may have moved the buffer.
    qToLittleEndian(count, bytes.data() + countAt);
}

// Refuses a text over the limit instead of cutting it; the limit counts UTF-8 bytes, so an
// accented letter may use up two.
QByteArray headerText(const QString& text, qsizetype limit, QStringView name) {
    const QByteArray utf8 = text.toUtf8();
    if (utf8.size() > limit) {
        throw ArgumentError(QStringLiteral("%1 too long for binary cache format (%2 > %3 bytes)")
                                .arg(name)
                                .arg(utf8.size())
                                .arg(limit));
    }
    return utf8;
}

struct ListField {
    const char* key;
    RuleTextList RoutingRulesPack::* list;
};

// The order here is free, as the binary layout does not use this table. A list missing from it
// would be neither read from JSON nor counted.
constexpr ListField listFields[] = {
    {"direct_domains", &RoutingRulesPack::directDomains}, {"direct_ips", &RoutingRulesPack::directIps},
    {"block_domains", &RoutingRulesPack::blockDomains},   {"block_ips", &RoutingRulesPack::blockIps},
    {"proxy_domains", &RoutingRulesPack::proxyDomains},   {"proxy_ips", &RoutingRulesPack::proxyIps},
};

// Anything but an array gives an empty list. The first of equal texts stays in its place, compared
// after trimming but with letter case: " a ", "a", "A" becomes "a", "A".
QStringList normaliseRuleList(const Json* value) {
    QStringList rules;
    if (!value || !value->is_array())
        return rules;
    QSet<QString> seen;
    for (const Json& element : *value) {
        const QString rule = trimmed(asText(&element).value_or(QString()));
        if (rule.isEmpty() || seen.contains(rule))
            continue;
        seen.insert(rule);
        rules += rule;
    }
    return rules;
}

} // namespace

// The reference leads into this pack, so writing through it changes the pack.
RuleTextList& RoutingRulesPack::listOf(RuleAction action, RuleKind kind) {
    const bool isDomain = kind == RuleKind::domain;
    switch (action) {
    case RuleAction::direct:
        return isDomain ? directDomains : directIps;
    case RuleAction::block:
        return isDomain ? blockDomains : blockIps;
    case RuleAction::proxy:
        break;
    }
    return isDomain ? proxyDomains : proxyIps;
}

RoutingRulesPack RoutingRulesPack::decodeBinary(QByteArrayView bytes) {
    Reader reader(bytes);
    if (const QByteArrayView start = reader.take(sizeof magic);
        start != QByteArrayView(magic, sizeof magic)) {
        throw RoutingRulesBinaryDecodeException(QStringLiteral("bad magic ") +
                                                QString::fromLatin1(start.toByteArray().toHex()));
    }
    const auto format = reader.takeInteger<quint8>();
    if (format != 1 && format != 2) {
        throw RoutingRulesBinaryDecodeException(
            QStringLiteral("unsupported format version %1 (expected 1 or 2)").arg(format));
    }
    RoutingRulesPack pack;
    pack.airportId = reader.takeText<quint8>();
    pack.version = reader.takeText<quint16>();
    pack.fetchedAt = reader.takeInstant();
    pack.directDomains = reader.takeList();
    pack.directIps = reader.takeList();
    pack.blockDomains = reader.takeList();
    pack.proxyDomains = reader.takeList();
    // Format 1 ends after four lists, and the two newer ones stay empty.
    if (format == 2) {
        pack.blockIps = reader.takeList();
        pack.proxyIps = reader.takeList();
    }
    return pack;
}

QByteArray RoutingRulesPack::encodeBinary() const {
    const QByteArray airport = headerText(airportId, 0xFF, u"airport_id");
    const QByteArray versionText = headerText(version, longestText, u"version");
    // Format 2 is written only when one of the newer lists has something to store; otherwise
    // format 1 loses nothing.
    const bool hasNewerLists = !blockIps.isEmpty() || !proxyIps.isEmpty();

    QByteArray bytes(magic, sizeof magic);
    append(bytes, quint8(hasNewerLists ? 2 : 1));
    append(bytes, quint8(airport.size()));
    bytes += airport;
    append(bytes, quint16(versionText.size()));
    bytes += versionText;
    // Fractions of a second are dropped, so a decoded pack can differ from the encoded one in
    // fetchedAt.
    append(bytes, qint64(duration_cast<seconds>(fetchedAt.time_since_epoch()).count()));
    for (const RuleTextList& list : {directDomains, directIps, blockDomains, proxyDomains})
        appendList(bytes, list);
    if (hasNewerLists) {
        appendList(bytes, blockIps);
        appendList(bytes, proxyIps);
    }
    return bytes;
}

std::optional<RoutingRulesPack> RoutingRulesPack::fromLegacyJson(const Json& map, SystemTime now) {
    const auto version = readOptionalText(member(map, "version"));
    const auto airportId = readOptionalText(member(map, "airport_id"));
    if (!version || !airportId)
        return std::nullopt;
    // `now` stands in as the fetch time until a readable "fetched_at" replaces it below. A number
    // out of range throws FormatError instead of falling back.
    RoutingRulesPack pack = fromInlineJson(map, *airportId, now);
    pack.version = *version;
    const Json* fetchedAt = member(map, "fetched_at");
    if (const auto count = fetchedAt ? parseInteger(textForm(*fetchedAt)) : std::nullopt)
        pack.fetchedAt = instantOfSeconds(*count);
    return pack;
}

RoutingRulesPack RoutingRulesPack::fromInlineJson(const Json& map, const QString& airportId,
                                                  SystemTime fetchedAt) {
    RoutingRulesPack pack{asText(member(map, "version")).value_or(QString()), airportId,
                          instantOf(fetchedAt)};
    for (const ListField& field : listFields)
        pack.*field.list = normaliseRuleList(member(map, field.key));
    return pack;
}

RoutingRulesPack RoutingRulesPack::emptyLocalFile(const QString& airportId, SystemTime now) {
    return {QStringLiteral("local-file-empty"), airportId, instantOf(now)};
}

// The limit itself counts as fresh: a pack fetched at 12:00 is fresh from 11:00 to 13:00.
bool RoutingRulesPack::isFresh(SystemTime now) const {
    return std::chrono::abs(instantOf(now) - fetchedAt) <= hours(1); // the clock may have been put right
}

// Blanks around either name do not matter, but letter case does.
bool RoutingRulesPack::belongsTo(const QString& airport) const {
    return trimmedView(airportId) == trimmedView(airport);
}

qsizetype RoutingRulesPack::entryCount() const {
    qsizetype count = 0;
    for (const ListField& field : listFields)
        count += (this->*field.list).size();
    return count;
}

// Works on a copy and leaves this pack as it is. A disabled group loses its domains and its
// addresses together; other names in the set have no effect.
RoutingRulesPack RoutingRulesPack::withoutDisabledAirportGroups(const QSet<QString>& disabledGroups) const {
    RoutingRulesPack pack = *this;
    const auto drop = [&disabledGroups](const QString& group, RuleTextList& domains, RuleTextList& ips) {
        if (!disabledGroups.contains(group))
            return;
        domains = ips = {};
    };
    drop(QStringLiteral("airport_direct"), pack.directDomains, pack.directIps);
    drop(QStringLiteral("airport_block"), pack.blockDomains, pack.blockIps);
    drop(QStringLiteral("airport_proxy"), pack.proxyDomains, pack.proxyIps);
    return pack;
}

} // namespace vossik
