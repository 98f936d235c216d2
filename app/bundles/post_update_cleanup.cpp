#include "bundles/post_update_cleanup.h"

#include "base/async/worker.h"
#include "base/error.h"
#include "core_bridge/legacy_config_folders.h"
#include "foundation/preferences_recovery.h"

#include <QDir>

namespace vossik {

namespace {

const QString lastBuildKey = QStringLiteral("post_update_cleanup_last_seen_build_v1");

const QStringList& runtimeKeys() {
    static const QStringList keys =
        QStringLiteral(
            "cached_subscription_url cached_subscription_airport_id nodes_last_update "
            "update_last_skip_time remote_config_cache remote_config_version "
            "remote_config_last_fetch remote_config_active_domain api_domain_nodes api_domain_sticky "
            "middleware_nodes secure_api_domain_nodes secure_api_domain_sticky")
            .split(u' ');
    return keys;
}

Task<int> counted(Task<> removal) {
    co_await removal;
    co_return 1;
}

} // namespace

PostUpdateCleanup::PostUpdateCleanup(Services services)
    : m_services(std::move(services)) {}

Task<CleanupResult> PostUpdateCleanup::run() {
    co_await m_services.preferences.open();
    const QString& build = m_services.currentBuildId;
    const Json* const stored = m_services.preferences.value(lastBuildKey);
    const std::optional<QString> previous = stored ? textOf(stored) : std::nullopt;
    if (previous == build)
        co_return CleanupResult{QStringLiteral("clean"), build, previous};
    if (!previous && !hasExistingPreferencesData(m_services.preferences) && !hasExistingDataFiles()) {
        co_await m_services.preferences.write(lastBuildKey, build);
        log(QStringLiteral("first launch; recorded ") + build);
        co_return CleanupResult{QStringLiteral("first_launch"), build};
    }
    co_return co_await sweep(previous.value_or(QStringLiteral("pre-marker")));
}

Task<CleanupResult> PostUpdateCleanup::sweep(QString previousBuild) {
    const std::pair<const char*, std::function<Task<int>()>> steps[] = {
        {"memory cache", [this] { return counted(m_services.clearProviderClientCaches()); }},
        {"subscription cache", [this] { return counted(m_services.clearSubscriptionCache()); }},
        {"routing rules cache", [this] { return counted(m_services.clearRoutingRuleCache()); }},
        {"shared preferences runtime keys", [this] { return removeRuntimeKeys(); }},
        {"legacy vlk config temp dirs", [] { return onWorker(sweepLegacyConfigFoldersCounted); }},
    };

    CleanupResult result{.currentBuild = m_services.currentBuildId, .previousBuild = previousBuild};
    log(QStringLiteral("sweeping runtime caches after update: %1 -> %2")
            .arg(previousBuild, m_services.currentBuildId));
    for (const auto& [name, step] : steps) {
        try {
            result.removed += co_await step();
        } catch (const std::exception&) {
            const QString error = errorText(std::current_exception());
            result.errors += QStringLiteral("%1: %2").arg(QLatin1StringView(name), error);
            log(QStringLiteral("%1 failed: %2").arg(QLatin1StringView(name), error));
        }
    }
    co_await m_services.preferences.write(lastBuildKey, m_services.currentBuildId);
    log(QStringLiteral("sweep complete: removed=%1 errors=%2").arg(result.removed).arg(result.errors.size()));
    result.status = result.errors.isEmpty() ? QStringLiteral("swept") : QStringLiteral("swept_with_errors");
    co_return result;
}

Task<int> PostUpdateCleanup::removeRuntimeKeys() {
    std::vector<Task<bool>> removals; // all in one write
    for (const QString& key : runtimeKeys() + QStringList(m_services.pendingReconnectKey))
        if (m_services.preferences.contains(key))
            removals.push_back(m_services.preferences.remove(key));
    int removed = 0;
    for (const Task<bool>& removal : removals)
        removed += co_await removal;
    co_return removed;
}

bool PostUpdateCleanup::hasExistingDataFiles() const {
    const QDir folder(m_services.supportFolder);
    return std::ranges::any_of(
        QStringList{QStringLiteral("routing_rules.bin"), QStringLiteral("routing_rules.json"),
                    QStringLiteral("subscription.txt"), QStringLiteral("rule_sub_blobs")},
        [&folder](const QString& name) { return folder.exists(name); });
}

} // namespace vossik
