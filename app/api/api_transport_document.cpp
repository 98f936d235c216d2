#include "api/api_transport_document.h"

#include "base/text.h"

namespace vossik {

namespace {

[[noreturn]] void refuse(const char* fault) {
    throw FormatError(QString::fromLatin1(fault));
}

void require(bool isRight, const char* fault) {
    if (!isRight)
        refuse(fault);
}

const Json& listIn(const Json& object, const char* name, std::size_t most) {
    const Json* const list = member(object, name);
    require(list && list->is_array() && list->size() <= most, name);
    return *list;
}

QString readOrigin(const Json& value) {
    const QString text = textOf(&value).value_or(QString());
    const bool hasWrongCharacter =
        std::ranges::any_of(text, [](QChar character) { return character.isSpace() || character == u'\\'; });
    const QUrl url(text, QUrl::StrictMode);
    require(!hasWrongCharacter && url.isValid() && url.scheme() == u"https" && !url.host().isEmpty() &&
                url.userInfo().isEmpty() && !url.hasQuery() && !url.hasFragment() &&
                (url.path().isEmpty() || url.path() == u"/"),
            "origin");
    return originOf(url);
}

QString readField(const Json& entry, const char* name, qsizetype longest) {
    const QString text = textOf(member(entry, name)).value_or(QString());
    const bool hasOnlyKnownCharacters = std::ranges::all_of(text, [](QChar character) {
        const char16_t unit = character.unicode();
        return unit < 0x80 && (character.isLetterOrNumber() || QStringView(u"._:-").contains(character));
    });
    require(!text.isEmpty() && text.size() <= longest && hasOnlyKnownCharacters, name);
    return text;
}

ApiTransportDocument::Entry readEntry(const Json& entry) {
    require(entry.is_object(), "entry");
    ApiTransportDocument::Entry read;
    read.address = readField(entry, "address", 253);
    read.serverName = readField(entry, "server_name", 253);
    require(!read.serverName.contains(u':'), "sni");
    read.publicKey = readField(entry, "public_key", 64);
    require(decodeBase64Url(read.publicKey.toLatin1()).value_or(QByteArray()).size() == 32, "public_key");
    read.shortId = readField(entry, "short_id", 16);
    require(decodeHex(read.shortId.toLatin1()).has_value(), "short_id");
    const std::int64_t port = intOf(member(entry, "port")).value_or(0);
    require(port >= 1 && port <= 65'535, "port");
    read.port = static_cast<int>(port);
    read.fingerprint = readField(entry, "fingerprint", 32);
    return read;
}

} // namespace

ApiTransportDocument ApiTransportDocument::parse(const QString& payload, const QString& airportId) {
    const QByteArray bytes = payload.toUtf8();
    require(bytes.size() <= 65'536, "config_size");
    const Json json = parseJson(bytes).value_or(Json());
    ApiTransportDocument document;
    document.scope = textOf(member(json, "scope")).value_or(QString());
    document.revision = intOf(member(json, "revision")).value_or(0);
    document.expiresAt = intOf(member(json, "expires_at")).value_or(0);
    const std::optional<bool> isEnabled = boolOf(member(json, "enabled"));
    require(textOf(member(json, "schema")) == u"api-transport@1" && document.scope == airportId &&
                document.revision >= 1 && document.expiresAt >= 1 && isEnabled,
            "config_identity");
    document.isEnabled = *isEnabled;

    for (const Json& origin : listIn(json, "origins", 16))
        document.origins += readOrigin(origin);
    for (const Json& entry : listIn(json, "entries", 8))
        document.entries += readEntry(entry);
    for (const Json& platform : listIn(json, "platforms", 8)) {
        require(platform.is_string(), "platform");
        document.platforms += platform.get<QString>();
    }
    require(!document.isEnabled ||
                !(document.entries.isEmpty() || document.origins.isEmpty() || document.platforms.isEmpty()),
            "empty_enabled_config");
    return document;
}

bool ApiTransportDocument::isInForce(std::chrono::system_clock::time_point now) const {
    return std::chrono::floor<std::chrono::seconds>(now.time_since_epoch()).count() < expiresAt;
}

QString originOf(const QUrl& url) {
    QUrl origin;
    origin.setScheme(url.scheme());
    origin.setHost(url.host());
    if (url.port(443) != 443)
        origin.setPort(url.port());
    return origin.toString(QUrl::FullyEncoded);
}

} // namespace vossik
