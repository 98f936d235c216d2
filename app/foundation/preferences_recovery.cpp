#include "foundation/preferences_recovery.h"

#include "base/error.h"
#include "base/files.h"

#include <QDateTime>
#include <QDir>
#include <filesystem>

namespace vossik {

namespace {

// The first bytes of a file for whoever looks into the damage. They tell its form, not the secrets in it.
QString forensicPreview(const QByteArray& content) {
    constexpr qsizetype previewSize = 256;
    constexpr qsizetype plainSize = 16;
    QByteArray preview = content.first(std::min(previewSize, content.size()));
    for (qsizetype i = plainSize; i < preview.size(); ++i)
        if (std::isalnum(static_cast<unsigned char>(preview[i])))
            preview[i] = '*';
    QString text;
    for (const char byte : preview)
        text += byte >= 32 && byte <= 126 ? QLatin1Char(byte) : QLatin1Char('.');
    return QStringLiteral("totalBytes=%1 previewBytes=%2 hex=\"%3\" ascii=\"%4\"")
        .arg(content.size())
        .arg(preview.size())
        .arg(QString::fromLatin1(preview.toHex(' ')), text);
}

std::filesystem::path systemPath(const QString& path) {
    return path.toStdU16String();
}

} // namespace

PreferencesRecovery::PreferencesRecovery(PreferencesStore& store, QString supportFolder, Clock& clock,
                                         LogLine print)
    : m_store(store)
    , m_supportFolder(std::move(supportFolder))
    , m_clock(clock)
    , m_print(std::move(print)) {}

Task<std::optional<QString>> PreferencesRecovery::recoverPreferences() {
    if (!m_outcome)
        m_outcome = co_await m_run.run([this] { return recover(); });
    co_return *m_outcome;
}

Task<std::optional<QString>> PreferencesRecovery::recover() {
    std::exception_ptr damage;
    try {
        co_await m_store.open();
        co_return std::nullopt;
    } catch (const FormatError&) {
        damage = std::current_exception();
    }
    m_print(QStringLiteral("[PrefsRecovery] Opening the preferences store threw a format error: %1")
                .arg(errorText(damage)));
    std::optional<QString> quarantined = quarantineDamagedFile();
    if (!quarantined)
        std::rethrow_exception(damage);
    if (quarantined->isEmpty()) {
        m_print(QStringLiteral(
            "[PrefsRecovery] The damaged preferences can neither be read nor replaced: nothing will "
            "be kept when the client ends"));
        m_store.openInMemory();
        co_return std::nullopt;
    }
    co_await m_store.open();
    co_return quarantined;
}

QStringList PreferencesRecovery::candidates() const {
    const QDir top(m_supportFolder);
    if (!top.isReadable()) {
        m_print(QStringLiteral("[PrefsRecovery] Cannot list %1: it is missing or closed to us")
                    .arg(m_supportFolder));
        return {};
    }
    QStringList folders = {m_supportFolder};
    for (const QFileInfo& folder : top.entryInfoList(QDir::Dirs | QDir::NoDotAndDotDot, QDir::Name))
        folders += folder.filePath();
    QStringList paths;
    for (const QString& folder : folders)
        for (const QFileInfo& file : QDir(folder).entryInfoList({QStringLiteral("shared_preferences*.json")},
                                                                QDir::Files, QDir::Name))
            paths += file.filePath();
    if (paths.isEmpty())
        m_print(QStringLiteral("[PrefsRecovery] No shared_preferences*.json candidate found under %1")
                    .arg(m_supportFolder));
    return paths;
}

std::optional<QString> PreferencesRecovery::quarantineDamagedFile() const {
    std::optional<QString> outcome;
    for (const QString& path : candidates())
        if (isDamaged(path)) {
            outcome = quarantine(path).value_or(QString());
            if (!outcome->isEmpty())
                break;
        }
    return outcome;
}

bool PreferencesRecovery::isDamaged(const QString& path) const {
    try {
        const QByteArray content = readFile(path);
        const std::optional<Json> json = parseJson(QByteArrayView(content));
        if (json && json->is_object())
            return false;
        m_print(
            QStringLiteral("[PrefsRecovery] Forensic preview of %1: %2").arg(path, forensicPreview(content)));
        return true;
    } catch (const SystemError& error) {
        m_print(QStringLiteral("[PrefsRecovery] Cannot read %1: %2").arg(path, error.text()));
        return false;
    }
}

std::optional<QString> PreferencesRecovery::quarantine(const QString& path) const {
    QString time = utcDateTime(m_clock.now()).toString(Qt::ISODateWithMs);
    time.replace(u':', u'-').replace(u'.', u'-');
    const QString target = path + QStringLiteral(".corrupt-") + time;

    std::error_code renameError;
    std::filesystem::rename(systemPath(path), systemPath(target), renameError);
    if (!renameError) {
        m_print(QStringLiteral("[PrefsRecovery] Quarantined %1 → %2").arg(path, target));
        return target;
    }
    // Windows refuses to rename what another program reads, but lets it be copied.
    std::error_code copyError;
    std::filesystem::copy_file(systemPath(path), systemPath(target), copyError);
    if (!copyError)
        std::filesystem::remove(systemPath(path), copyError);
    if (!copyError) {
        m_print(QStringLiteral("[PrefsRecovery] Copied %1 → %2 and deleted original").arg(path, target));
        return target;
    }
    m_print(QStringLiteral("[PrefsRecovery] Quarantine failed for %1 (rename: %2, copy+delete: %3)")
                .arg(path, QString::fromStdString(renameError.message()),
                     QString::fromStdString(copyError.message())));
    return std::nullopt;
}

bool hasExistingPreferencesData(const PreferencesStore& store) {
    static const QStringList known =
        QStringLiteral("settings_route_mode settings_tunnel_mode settings_last_used_node "
                       "settings_favorite_nodes cached_subscription_url nodes_last_update "
                       "remote_config_cache api_domain_nodes api_domain_sticky middleware_nodes "
                       "user_subscriptions api_token api_auth_data panel_cookie v2_session_token device_id "
                       "airport_config secure_install_salt_v2 secure_auth_api_token "
                       "secure_auth_v2_session_token secure_device_id secure_runtime_airport_id "
                       "secure_user_subscriptions secure_airport_config")
            .split(u' ');
    return std::ranges::any_of(store.keys(), [](const QString& key) {
        return known.contains(key) || key.startsWith(u"rule_sub_metadata_v1__");
    });
}

} // namespace vossik
