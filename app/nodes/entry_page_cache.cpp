#include "nodes/entry_page_cache.h"

#include "base/error.h"
#include "nodes/entry_pool_manifest.h"

namespace vossik {

namespace {

constexpr std::size_t mostPages = 64;
constexpr qsizetype largestPage = 262'144;
constexpr qsizetype largestWhole = 16'777'216;
constexpr std::int64_t mostEntries = 16'384;

void demand(bool isRight, const char* message) {
    if (!isRight)
        throw FormatError(QString::fromLatin1(message));
}

bool isEmptyObject(const Json* value) {
    return value && value->is_object() && value->empty();
}

struct PageInfo {
    QString snapshot;
    std::optional<std::int64_t> next;
    bool isTruncated = false;
};

const Json* pageOf(const Json& answer) {
    const Json* const extension = member(answer, "ext");
    return extension ? member(*extension, "page") : nullptr;
}

PageInfo readInfo(const Json& answer, std::int64_t cursor) {
    const Json* const page = pageOf(answer);
    const Json* const next = page ? member(*page, "next_cursor") : nullptr;
    const std::optional<bool> isTruncated = page ? boolOf(member(*page, "truncated")) : std::nullopt;
    const QString snapshot = page ? textOf(member(*page, "snapshot_version")).value_or(QString()) : QString();
    demand(next && isTruncated && !snapshot.isEmpty() && intOf(member(*page, "cursor")) == cursor &&
               textOf(member(*page, "protocol")) == QStringLiteral("entry-pool-pages@1"),
           "invalid entry page");
    const std::optional<std::int64_t> number = intOf(next);
    demand(next->is_null() || (number && *number > cursor && *number < mostEntries && !*isTruncated),
           "invalid entry cursor");
    return {snapshot, number, *isTruncated};
}

// What the service does not repeat stands in the former page.
void fillIn(Json& answer, const Json* known) {
    const Json* const before = known ? pageOf(*known) : nullptr;
    const Json* const now = pageOf(answer);
    const auto isSame = [before, now](const char* name) {
        return *member(*before, name) == *member(*now, name);
    };
    demand(before && asText(member(*known, "version")) == asText(member(answer, "version")) &&
               isEmptyObject(member(answer, "pools")) && isEmptyObject(member(answer, "hosts")) &&
               isSame("next_cursor") && isSame("truncated"),
           "missing entry delta base");
    answer["unchanged"] = false;
    answer["pools"] = (*known)["pools"];
    answer["hosts"] = (*known)["hosts"];
}

// The pages so far, as one document.
struct Whole {
    JsonMembers pools, hosts;
    std::map<QString, std::vector<EntryPoolMember>> members;
    std::map<QString, QString> byHost;
    std::optional<EntryProbePolicy> policy;
    Json firstProbe;
    bool isReprobe = false;

    void add(const Json& page) {
        const auto parsed = EntryPoolManifest::fromJson(page, {}, false);
        demand(parsed && parsed->pools.size() == page["pools"].size() &&
                   parsed->hosts.size() == page["hosts"].size(),
               "invalid entry contents");
        for (const auto& [id, list] : parsed->pools) {
            const auto [known, isNew] = members.emplace(id, list);
            demand(isNew || known->second == list, "conflicting entry pool");
        }
        for (const auto& [host, pool] : parsed->hosts)
            demand(byHost.emplace(host, pool).second, "duplicate entry host");
        demand(std::int64_t(members.size()) <= mostEntries && std::int64_t(byHost.size()) <= mostEntries,
               "entry aggregate too large");
        for (const auto& [id, list] : page["pools"].items())
            pools.put(id, list);
        for (const auto& [host, pool] : page["hosts"].items())
            hosts.put(host, pool);

        const Json* const probe = member(page, "probe");
        const std::optional<EntryProbePolicy> present = EntryProbePolicy::parse(probe);
        demand(present.has_value(), "invalid entry policy");
        demand(!policy || *policy == *present, "entry policy changed");
        if (!policy)
            firstProbe = *probe;
        policy = present;
        isReprobe = isReprobe || boolOf(member(page, "reprobe")).value_or(false);
    }
};

} // namespace

Task<Json> EntryPageCache::downloadPaged(bool isFresh, std::function<bool()> isWanted,
                                         std::function<Task<Json>(Json parameters)> request) {
    std::map<std::int64_t, Json> pages;
    Whole whole;
    QString snapshot;
    qsizetype size = 0;
    std::int64_t cursor = 0;
    while (pages.size() < mostPages) {
        demand(isWanted(), "entry scope changed");
        const auto found = isFresh ? m_pages.end() : m_pages.find(cursor);
        const std::optional<Json> known =
            found == m_pages.end() ? std::nullopt : std::optional(found->second);
        Json answer = co_await request(
            {{"cursor", cursor},
             {"page_index", pages.size()},
             {"snapshot_version", snapshot},
             {"known_version", known ? asText(member(*known, "version")).value_or(QString()) : QString()}});
        demand(isWanted(), "entry scope changed");
        demand(jsonBytes(answer).size() <= largestPage, "entry page too large");
        const PageInfo info = readInfo(answer, cursor);
        demand(snapshot.isEmpty() || snapshot == info.snapshot, "entry snapshot changed");
        snapshot = info.snapshot;
        if (boolOf(member(answer, "unchanged")).value_or(false))
            fillIn(answer, known ? &*known : nullptr);
        whole.add(answer);
        size += jsonBytes(answer).size();
        demand(size <= largestWhole, "entry aggregate too large");
        pages.emplace(cursor, std::move(answer));
        if (info.next) {
            cursor = *info.next;
            continue;
        }
        m_pages = std::move(pages);
        co_return Json{{"version", snapshot},
                       {"unchanged", false},
                       {"probe", whole.firstProbe},
                       {"pools", whole.pools.take()},
                       {"hosts", whole.hosts.take()},
                       {"reprobe", whole.isReprobe},
                       {"ext", {{"truncated", info.isTruncated}}}};
    }
    throw FormatError(QStringLiteral("entry page limit exceeded"));
}

} // namespace vossik
