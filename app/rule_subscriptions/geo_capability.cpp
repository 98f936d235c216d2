/*
 * Compares the geosite and geoip names in rules with those the core reports, and logs what is
 * lacking. GeoCapability keeps the last answer the core gave: ruleCapabilities waits for the hash
 * of the site data file, renews that answer and builds its record, while diffPackReferences is
 * content with a kept answer that has a site or ip object. Hashing and the comparison of a pack
 * run on workers. GeoDiagnosis keeps a state of its own and judges answers that are passed in,
 * logging when that state changes.
 */
#include "rule_subscriptions/geo_capability.h"

#include "api/geo_capabilities.h"
#include "base/async/worker.h"
#include "base/files.h"
#include "base/text.h"
#include "foundation/crypto.h"

#include <QSet>

namespace vossik {

namespace {

const Json* part(const Json& capabilities, const char* name) {
    const Json* geo = member(capabilities, "geo");
    const Json* found = geo ? member(*geo, name) : nullptr;
    return found && found->is_object() ? found : nullptr;
}

// An object for either part is enough, even an empty one. That lets diffPackReferences tell a core
// that has not reported yet from one that reports no names.
bool hasGeoBlock(const std::optional<Json>& capabilities) {
    return capabilities && (part(*capabilities, "site") || part(*capabilities, "ip"));
}

// Sorted and each once.
QStringList names(const std::optional<Json>& capabilities, const char* partName, const char* listName) {
    const Json* found = capabilities ? part(*capabilities, partName) : nullptr;
    const Json* list = found ? member(*found, listName) : nullptr;
    QStringList names;
    // Lower case matters here: missingIn lowers the rules in the same way before it looks them up.
    // Entries without text turn into an empty name and are skipped.
    if (list && list->is_array())
        for (const Json& entry : *list)
            if (const QString name = trimmed(textOf(&entry).value_or(QString())).toLower(); !name.isEmpty())
                names += name;
    names.sort();
    names.removeDuplicates();
    return names;
}

QStringList availableCategories(const std::optional<Json>& capabilities) {
    return names(capabilities, "site", "available_categories");
}

QStringList availableCountries(const std::optional<Json>& capabilities) {
    return names(capabilities, "ip", "available_countries");
}

// Names that rules refer to and the core lacks, in the order of the rules.
class MissingNames {
public:
    // Known names go into the seen set from the start, so one lookup in take() covers both what
    // the core has and what was already counted as missing.
    MissingNames(QString prefix, const QStringList& known)
        : m_prefix(std::move(prefix))
        , m_seen(known.begin(), known.end()) {}

    // Returns whether the rule carries the prefix, not whether its name is missing. The name ends
    // at an @, so geosite:google@cn is looked up as google, and a second geosite:google adds
    // nothing.
    bool take(const QString& rule) {
        if (!rule.startsWith(m_prefix))
            return false;
        const QString name = rule.sliced(m_prefix.size()).section(u'@', 0, 0);
        if (!m_seen.contains(name)) {
            m_seen.insert(name);
            m_missing += name;
        }
        return true;
    }
    const QStringList& missing() const { return m_missing; }

private:
    const QString m_prefix;
    QSet<QString> m_seen;
    QStringList m_missing;
};

struct Missing {
    QStringList categories;
    QStringList countries;
};

Missing missingIn(const RoutingRulesPack& pack, const QStringList& categories, const QStringList& countries) {
    MissingNames sites(QStringLiteral("geosite:"), categories);
    MissingNames ips(QStringLiteral("geoip:"), countries);
    for (const RuleTextList* list : {&pack.directDomains, &pack.directIps, &pack.blockDomains,
                                     &pack.proxyDomains, &pack.blockIps, &pack.proxyIps})
        for (const std::string_view text : *list) {
            // Most rules are plain domains: only what may be a name is looked at closely.
            if (text.find(':') == std::string_view::npos)
                continue;
            const QString rule =
                trimmed(QString::fromUtf8(text.data(), static_cast<qsizetype>(text.size()))).toLower();
            if (!sites.take(rule))
                ips.take(rule);
        }
    return {sites.missing(), ips.missing()};
}

QString samplesOf(const QStringList& names) {
    QStringList samples;
    // first() must not be asked for more than there is: 3 names give 3 samples, 20 give 8.
    for (const QString& name : names.first(std::min<qsizetype>(names.size(), 8)))
        samples += u'"' + name + u'"';
    return samples.join(QStringLiteral(", "));
}

} // namespace

GeoCapability::GeoCapability(std::function<std::optional<Json>()> readCore, QString siteDataFile, LogLine log)
    : m_readCore(std::move(readCore))
    , m_siteDataFile(std::move(siteDataFile))
    , m_log(std::move(log)) {}

const std::optional<Json>& GeoCapability::readAfresh() {
    // Without an answer the last one stays, so a core that is gone for a while does not wipe the
    // known names.
    if (std::optional<Json> read = m_readCore())
        m_capabilities = std::move(read);
    return m_capabilities;
}

const std::optional<Json>& GeoCapability::capabilities() {
    // Once an answer has a geo block it is reused without asking the core; until then each call
    // asks again. A later change in the core's data gets in through readAfresh() in
    // ruleCapabilities().
    return hasGeoBlock(m_capabilities) ? m_capabilities : readAfresh();
}

Json GeoCapability::geoCapsBlock() {
    // Asks the core anew instead of using the kept answer, and has no hash to pass on before
    // hashPackagedGeosite() has stored one.
    return currentGeoCaps(m_readCore(), m_siteDataHash);
}

Task<> GeoCapability::hashPackagedGeosite() {
    try {
        const auto [hash, size] = co_await onWorker([file = m_siteDataFile] {
            const QByteArray data = readFile(file);
            return std::pair(CryptoService::sha256Text(data), data.size());
        });
        // An empty file leaves the hash unset, just as an unreadable one does.
        if (size == 0)
            co_return;
        m_siteDataHash = hash;
        m_log(QStringLiteral("[GeoCapability] bundled geosite snapshot named: sha256=%1 bytes=%2")
                  .arg(hash.first(12))
                  .arg(size));
    } catch (const Error& error) {
        m_log(QStringLiteral("[GeoCapability] bundled geosite snapshot unavailable: ") + error.text());
    }
}

Task<Json> GeoCapability::ruleCapabilities() {
    // The task is kept for the life of the object, so the file is hashed once; a failed attempt is
    // not repeated.
    if (!m_hashing)
        m_hashing = hashPackagedGeosite();
    // The wait must come before geoCapsBlock(), which passes on the hash that this task stores.
    co_await *m_hashing;
    readAfresh();
    const QStringList categories = availableCategories(m_capabilities);
    const QStringList countries = availableCountries(m_capabilities);

    Json record = geoCapsBlock();
    record["builtin_geosite_v"] = categories.isEmpty() ? 0 : 1;
    record["builtin_geoip_v"] = countries.isEmpty() ? 0 : 1;
    record["clash_compat"] = true;
    if (!categories.isEmpty())
        record["available_geosite_categories"] = categories;
    if (!countries.isEmpty())
        record["available_geoip_countries"] = countries;
    m_log(QStringLiteral("[GeoCaps] user.routing_rules caps: geosite=%1 categories, geoip=%2 countries")
              .arg(categories.size())
              .arg(countries.size()));
    co_return record;
}

Task<bool> GeoCapability::diffPackReferences(RoutingRulesPack pack) {
    const std::optional<Json>& known = capabilities();
    if (!hasGeoBlock(known)) {
        // Logged once per absence: the flag is cleared as soon as a geo block is seen.
        if (!m_isAbsenceLogged)
            m_log(QStringLiteral("[GeoCapability] kernel geo capabilities are not available yet; deferring "
                                 "geosite/geoip rule diff until vlk_setup reports geo.{site,ip}."));
        m_isAbsenceLogged = true;
        co_return false;
    }
    m_isAbsenceLogged = false;
    // Copies, because known refers to m_capabilities, which another call may replace while this
    // one waits for the worker.
    const QStringList categories = availableCategories(known);
    const QStringList countries = availableCountries(known);
    // With no names at all every reference would count as missing, so one message replaces the
    // comparison. The result is still true, since the core did report.
    if (categories.isEmpty() && countries.isEmpty()) {
        m_log(QStringLiteral(
            "[GeoCapability] kernel geo capability block is present but no rs.bin/rd.bin categories or "
            "countries are loaded; every panel-sent geosite:X / geoip:Y will silently no-op. Check "
            "vlk_setup(dat_dir) wiring + bundled rs.bin/rd.bin paths."));
        co_return true;
    }
    const Missing missing = co_await onWorker(
        [pack = std::move(pack), categories, countries] { return missingIn(pack, categories, countries); });
    if (!missing.categories.isEmpty())
        m_log(QStringLiteral(
                  "[GeoCapability] panel referenced %1 geosite: tags missing from loaded rs.bin/geosite data "
                  "(will silently no-op at runtime). Samples: %2. Loaded: %3 categories. Tell panel ops to "
                  "either expand these tags into explicit domain lists, or update the airport's bundled rule "
                  "set.")
                  .arg(QString::number(missing.categories.size()), samplesOf(missing.categories),
                       QString::number(categories.size())));
    if (!missing.countries.isEmpty())
        m_log(QStringLiteral(
                  "[GeoCapability] panel referenced %1 geoip: tags missing from loaded rd.bin/geoip data. "
                  "Samples: %2. Loaded: %3 countries.")
                  .arg(QString::number(missing.countries.size()), samplesOf(missing.countries),
                       QString::number(countries.size())));
    co_return true;
}

void GeoDiagnosis::check(const Json& coreCapabilities) {
    const Json* geo = member(coreCapabilities, "geo");
    // Returns before m_state is touched, so the same state coming back after such an answer is not
    // logged again.
    if (!geo || !geo->is_object())
        return;
    // Stands in for a missing part, so that the lookups below find no members and fall back to
    // false and 0.
    static const Json nothing = Json::object();
    const Json* found = part(coreCapabilities, "ip");
    const Json& ip = found ? *found : nothing;
    found = part(coreCapabilities, "site");
    const Json& site = found ? *found : nothing;

    GeoDiagState state{.isIpLoaded = boolOf(member(ip, "loaded")) == true,
                       .isSiteLoaded = boolOf(member(site, "loaded")) == true,
                       .countryCount = asInt(member(ip, "country_count")).value_or(0),
                       .categoryCount = asInt(member(site, "category_count")).value_or(0),
                       .categories = {},
                       .missingCategories = {}};
    if (const Json* list = member(site, "available_categories"); list && list->is_array())
        for (const Json& category : *list)
            state.categories += textForm(category);
    // Compared without regard to case because these categories, unlike those from names(), are not
    // lowered first.
    for (const char* expected : {"cn", "apple-cn", "google-cn", "tld-cn", "category-games@cn"})
        if (const QString name = QString::fromLatin1(expected);
            !state.categories.contains(name, Qt::CaseInsensitive))
            state.missingCategories += name;
    // The names take part in the comparison, so a reordered or exchanged category is logged even
    // when both counts stay the same. The first call finds no state and goes on to log.
    if (m_state == state)
        return;

    QStringList issues;
    if (!state.isIpLoaded)
        issues += QStringLiteral("rd.bin not loaded");
    if (!state.isSiteLoaded)
        issues += QStringLiteral("rs.bin not loaded");
    if (!state.missingCategories.isEmpty())
        issues += QStringLiteral("missing categories=") + state.missingCategories.join(u',');
    const QString counts =
        QStringLiteral("rd_countries=%1, rs_categories=%2").arg(state.countryCount).arg(state.categoryCount);
    m_log(issues.isEmpty()
              ? QStringLiteral("[GeoDiag] ok: ") + counts
              : QStringLiteral("[GeoDiag] ISSUE: %1 (%2)").arg(issues.join(QStringLiteral("; ")), counts));
    m_state = std::move(state);
}

} // namespace vossik
