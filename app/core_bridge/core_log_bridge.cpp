#include "core_bridge/core_log_bridge.h"

#include "base/text.h"

#include <QFile>
#include <QFileInfo>

namespace vossik {

namespace {

constexpr qint64 largestBacklog = 4 * 1024 * 1024;
constexpr qint64 largestRead = 256 * 1024; // once a second

} // namespace

CoreLogBridge::CoreLogBridge(RustFfiBindings& bindings, Clock& clock, CoreLogBridgeHost& host, LogLine log)
    : m_bindings(bindings)
    , m_clock(clock)
    , m_host(host)
    , m_log(std::move(log)) {}

Task<> CoreLogBridge::syncCoreDebugLogging(bool isEnabled, From from) {
    try {
        if (!m_bindings.isLoaded() || !m_bindings.functions().vlk_set_file_log_enabled)
            co_return;
        if (!m_host.isCoreInitialized()) {
            co_await m_host.ensureCoreInitialized();
            co_return; // with that it follows the grant, which may have changed since
        }
        if (m_bindings.setCoreFileLogEnabled(isEnabled) != 0) {
            if (const QString error = m_bindings.lastError().value_or(QString()); !error.isEmpty())
                m_log(QStringLiteral("[NativeCore] Failed to update core file logging: ") + error);
            co_return;
        }
        if (isEnabled) {
            startLogBridge(from);
        } else {
            stopLogBridge();
            m_offset = 0;
            m_carry.clear();
        }
    } catch (const std::exception&) {
        m_log(QStringLiteral("[NativeCore] Failed to sync core debug logging state: ") +
              errorText(std::current_exception()));
    }
}

void CoreLogBridge::startLogBridge(From from) {
    if (m_path.isEmpty() || (m_timer.isActive() && from == From::lastCopied))
        return;
    if (from == From::now) {
        m_offset = QFileInfo(m_path).size(); // 0 when there is none
        m_carry.clear();
    }
    if (!m_timer.isActive())
        m_timer = m_clock.every(std::chrono::seconds(1), [this] { copyNewLines(); });
}

void CoreLogBridge::stopLogBridge() {
    if (m_timer.isActive())
        copyNewLines();
    m_timer.cancel();
}

void CoreLogBridge::copyNewLines() {
    if (m_path.isEmpty() || !m_host.isDebugLoggingGranted())
        return;
    try {
        readNewLines();
    } catch (const std::exception&) {
        m_log(QStringLiteral("[NativeCore] Core log bridge read failed: ") +
              errorText(std::current_exception()));
    }
}

void CoreLogBridge::readNewLines() {
    const qint64 length = QFileInfo(m_path).size(); // 0 when there is none
    if (length < m_offset) {
        m_offset = 0;
        m_carry.clear();
    }
    if (length == m_offset)
        return;
    if (length - m_offset > largestBacklog) {
        m_log(QStringLiteral("[NativeCore] Core log bridge skipped oversized backlog (%1 bytes)")
                  .arg(length - m_offset - largestRead));
        m_offset = length - largestRead;
        m_carry.clear();
    }
    QFile file(m_path);
    if (!file.open(QIODevice::ReadOnly) || !file.seek(m_offset))
        throw SystemError(file.errorString());
    const QByteArray read = file.read(largestRead);
    m_offset += read.size();

    QList<QByteArray> lines = (m_carry + read).split('\n');
    m_carry = lines.takeLast();
    for (const QByteArray& line : lines) {
        const QString text = trimmed(QString::fromUtf8(line));
        if (text.isEmpty())
            continue;
        m_host.onCoreLogLine(text);
        m_log(QStringLiteral("[CoreText] ") + text);
    }
}

} // namespace vossik
