/*
 * Asks the service for the rules and turns its answer into an outcome: new rules, the former ones
 * confirmed, or nothing better. The answer is either a manifest for a binary pack, which follow()
 * handles, or the lists themselves. follow() compares the manifest with the identity of the former
 * pack, downloads if it must, checks a given digest and then decodes. The one result kept between
 * calls is m_failure, the last pack whose digest was wrong, which holds back the same download for
 * a minute.
 */
#include "rule_subscriptions/routing_rules_query.h"

#include "base/async/worker.h"
#include "base/text.h"
#include "foundation/crypto.h"

namespace vossik {

using namespace std::chrono_literals;

RoutingRulesQuery::RoutingRulesQuery(Services services)
    : m_services(std::move(services)) {}

Task<RoutingRulesRefreshOutcome> RoutingRulesQuery::ask(QString airportId, std::optional<KeptRules> former) {
    co_return co_await applyRoutingResponse(co_await queryRoutingRules(), airportId, std::move(former));
}

Task<Json> RoutingRulesQuery::queryRoutingRules() {
    const Json capabilities = co_await m_services.geo.ruleCapabilities();
    co_return co_await m_services.calls.request(
        QStringLiteral("user.routing_rules"),
        {{"accept_formats", {"rlrb-v1", "json"}}, {"caps", capabilities}});
}

Task<RoutingRulesRefreshOutcome> RoutingRulesQuery::applyRoutingResponse(Json answer, QString airportId,
                                                                         std::optional<KeptRules> former) {
    if (textOf(member(answer, "format")) == QStringLiteral("rlrb-v1")) {
        const QString url = textOf(member(answer, "url")).value_or(QString());
        // A manifest without an address ends here with an empty outcome, even if the answer holds
        // lists too, and the former rules stay.
        if (url.isEmpty()) {
            log(QStringLiteral("rlrb-v1 manifest missing url; falling back"));
            co_return RoutingRulesRefreshOutcome();
        }
        Manifest manifest{.url = url,
                          .version = trimmed(asText(member(answer, "version")).value_or(QString())),
                          .sha256 = {}};
        const QString sha256 = trimmed(textOf(member(answer, "sha256")).value_or(QString())).toLower();
        if (!sha256.isEmpty())
            manifest.sha256 = sha256;
        try {
            // An Error from here leads on to the lists, should the answer hold them as well. An
            // outcome, even an empty one, is returned as it is.
            co_return co_await follow(std::move(manifest), airportId, std::move(former));
        } catch (const Error& error) {
            log(QStringLiteral("rlrb-v1 binary fetch failed: ") + error.text());
        }
    }
    constexpr std::array lists = {"direct_domains", "direct_ips",    "block_domains",
                                  "block_ips",      "proxy_domains", "proxy_ips"};
    // One list is enough, and it may be empty: an answer with six empty lists replaces the former
    // rules, while one with none of the six does not.
    const bool hasLists =
        std::ranges::any_of(lists, [&answer](const char* list) { return member(answer, list) != nullptr; });
    if (!hasLists) {
        log(QStringLiteral("the answer holds no rules; keeping the former ones"));
        co_return RoutingRulesRefreshOutcome();
    }
    RoutingRulesPack pack =
        co_await onWorker([answer = std::move(answer), airportId, now = m_services.clock.now()] {
            return RoutingRulesPack::fromInlineJson(answer, airportId, now);
        });
    // There is no identity, as no manifest came with these rules that a later one could be
    // compared with.
    co_return RoutingRulesRefreshOutcome{KeptRules{std::move(pack), {}}};
}

Task<RoutingRulesRefreshOutcome> RoutingRulesQuery::follow(Manifest manifest, QString airportId,
                                                           std::optional<KeptRules> former) {
    const std::optional<PackIdentity> known = former ? former->identity : std::nullopt;
    // An empty version matches nothing. If the manifest has no digest, the version decides alone;
    // if it has one, both must be equal, so version 12 with another digest is downloaded again.
    if (known && known->airportId == trimmed(airportId) && !manifest.version.isEmpty() &&
        manifest.version == known->manifestVersion &&
        (!manifest.sha256 || manifest.sha256 == known->sha256)) {
        log(QStringLiteral("rlrb-v1 manifest matches cached pack (version=%1); skipping body download")
                .arg(manifest.version));
        co_return RoutingRulesRefreshOutcome{.rules = {}, .isNotModified = true};
    }
    // Measured in steady time, so that setting the wall clock does not change the minute: after a
    // failure at 100 s, a request at 159 s is held back and one at 160 s is not. Another address
    // or digest goes through at once.
    if (m_failure && m_failure->url == manifest.url && m_failure->sha256 == manifest.sha256 &&
        m_services.clock.steady() - m_failure->time < 60s) {
        log(QStringLiteral("rlrb-v1 short-circuit: same (url,sha) failed within 1m — skipping download, "
                           "keeping stale cache. Server-side manifest/binary mismatch needs fixing before "
                           "this recovers."));
        co_return RoutingRulesRefreshOutcome();
    }

    RuleBlobBody body;
    try {
        // An etag belongs to one address, so it is sent only when the address is still the same.
        body = co_await download(manifest, airportId,
                                 known && known->url == manifest.url ? known->etag : std::nullopt);
    } catch (const RuleBlobNotModified&) {
        log(former ? QStringLiteral("rlrb-v1 304 not modified; keeping cached pack")
                   : QStringLiteral("rlrb-v1 304 with no cached pack to reuse"));
        // Without former rules there is nothing to confirm, so the outcome is then left empty.
        co_return RoutingRulesRefreshOutcome{.rules = {}, .isNotModified = former.has_value()};
    } catch (const RuleBlobDigestMismatch&) {
        // Thrown on, so that applyRoutingResponse() can still try the lists. A mismatch that
        // hasDigest() finds below gives an empty outcome instead.
        rememberFailure(manifest);
        throw;
    }
    if (manifest.sha256) {
        if (!co_await hasDigest(manifest, body)) {
            rememberFailure(manifest);
            co_return RoutingRulesRefreshOutcome();
        }
        // A good body lifts the hold that an earlier failure put on this address.
        if (m_failure && m_failure->url == manifest.url)
            m_failure.reset();
    }

    // Comes after the digest check, so that bytes which fail it are not decoded.
    std::optional<RoutingRulesPack> pack = co_await decodeRuleBlob(body.bytes);
    if (!pack) {
        log(QStringLiteral("rlrb-v1 decode failed; server blob invalid"));
        co_return RoutingRulesRefreshOutcome();
    }
    // packVersion is taken from the pack, not from the manifest, because the cache compares it
    // with the version of the pack it has loaded. It has to be read before the pack is moved
    // below.
    PackIdentity identity{.airportId = trimmed(airportId),
                          .manifestVersion = manifest.version,
                          .packVersion = pack->version,
                          .url = manifest.url,
                          .sha256 = manifest.sha256,
                          .etag = body.etag};
    // The cache gives a pack only to the airport it belongs to, so it is marked with the one that
    // was asked for.
    pack->airportId = airportId;
    pack->fetchedAt = std::chrono::floor<std::chrono::microseconds>(m_services.clock.now());
    co_return RoutingRulesRefreshOutcome{KeptRules{std::move(*pack), std::move(identity)}};
}

// The usual way names the airport, digest and version and leaves the address out; the legacy way
// fetches the address itself. There a manifest with a digest may use another scheme than https,
// since follow() compares the bytes with it afterwards.
Task<RuleBlobBody> RoutingRulesQuery::download(Manifest manifest, QString airportId,
                                               std::optional<QString> etag) {
    if (!m_services.isLegacy)
        co_return co_await m_services.downloads.routingRulesBlobRequest(
            airportId, etag, manifest.sha256.value_or(QString()), manifest.version);
    // Nobody on the way may choose what goes through the proxy.
    if (!manifest.sha256 && QUrl(manifest.url).scheme() != u"https")
        throw Error(QStringLiteral("a pack without a digest is taken over https only"));
    co_return co_await m_services.downloads.fetchRoutingRulesBinaryBody(manifest.url, etag);
}

// Needs a manifest with a digest. One failure is kept at a time, so that of a second address
// replaces the first.
void RoutingRulesQuery::rememberFailure(const Manifest& manifest) {
    m_failure = Failure{manifest.url, *manifest.sha256, m_services.clock.steady()};
}

Task<bool> RoutingRulesQuery::hasDigest(Manifest manifest, RuleBlobBody body) {
    // The digest that came with the body is compared first, as a mismatch there spares the
    // hashing. If none came, or it fits, the bytes themselves decide.
    if (body.sha256 && body.sha256 != manifest.sha256) {
        log(QStringLiteral("rlrb-v1 manifest/header sha mismatch: manifest=%1 header=%2 size=%3; "
                           "CDN/backend drift, aborting")
                .arg(*manifest.sha256, *body.sha256, QString::number(body.bytes.size())));
        co_return false;
    }
    const QString actual =
        co_await onWorker([bytes = body.bytes] { return CryptoService::sha256Text(bytes); });
    if (actual == manifest.sha256)
        co_return true;
    log(QStringLiteral(
            "rlrb-v1 sha256 mismatch: expected=%1 actual=%2 size=%3; aborting — keeping stale cache")
            .arg(*manifest.sha256, actual, QString::number(body.bytes.size())));
    co_return false;
}

} // namespace vossik
