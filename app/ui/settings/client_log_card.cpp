#include "ui/settings/client_log_card.h"

#include "ui/common/error_display.h"
#include "ui/common/toolkit_texts.h"
#include "ui/settings/debug_access_dialog.h"

#include <QDir>
#include <QHBoxLayout>
#include <QScrollBar>

namespace vossik {

using namespace std::chrono_literals;

ClientLogCard::ClientLogCard(DebugAccess& access, DebugLog& log, ErrorJournal& journal, Clock& clock,
                             QWidget* parent)
    : Panel(parent)
    , m_access(access)
    , m_log(log)
    , m_journal(journal)
    , m_clock(clock)
    , m_copy(new AppButton(Icon::copy, [](const AppLocalizations&) { return copyLabel(); }))
    , m_refresh(new AppButton(ButtonKind::outlined, {u"刷新日志", u"Refresh Logs"}))
    , m_file(new TextLabel(appTextTheme::bodySmall))
    , m_clear(new AppButton(ButtonKind::text, {u"清空", u"Clear"}))
    , m_lines(new LogBox({u"客户端日志（加密）", u"Client Logs (Encrypted)"})) {
    setObjectName(QStringLiteral("tools_client_logs"));
    m_refresh->setObjectName(QStringLiteral("tools_refresh_logs"));
    m_copy->setIcon(Icon::copy, 18);
    m_file->setMaximumLines(0);
    m_lines->setFixedHeight(300);
    m_clear->setObjectName(QStringLiteral("tools_clear_logs"));

    auto* header = new QHBoxLayout;
    header->setSpacing(8);
    header->addWidget(
        new TextLabel(appTextTheme::titleSmall, {u"客户端日志（加密）", u"Client Logs (Encrypted)"}), 1);
    header->addWidget(m_copy);
    header->addWidget(m_refresh);
    auto* fileRow = new QHBoxLayout;
    fileRow->addWidget(m_file, 1);
    fileRow->addWidget(m_clear);
    auto* column = new QVBoxLayout(this);
    column->setContentsMargins(16, 16, 16, 16);
    column->setSpacing(12);
    column->addLayout(header);
    column->addLayout(fileRow);
    column->addWidget(m_lines);

    connect(m_copy, &QPushButton::clicked, this, [this] { copyToClipboard(this, m_lines->toPlainText()); });
    connect(m_refresh, &QPushButton::clicked, this, &ClientLogCard::refreshClientLogs);
    connect(m_clear, &QPushButton::clicked, this, &ClientLogCard::clearClientLogs);
    m_view.emplace(log, DebugLogView::Page{.statusText = [this] { return debugLogStatusText(); },
                                           .startRefresh =
                                               [this] {
                                                   m_serviceSection.clear();
                                                   m_serviceMessage.clear();
                                                   m_timer =
                                                       m_clock.every(5s, [this] { refreshClientLogs(); });
                                                   refreshClientLogs();
                                               },
                                           .stopRefresh = [this] { m_timer.cancel(); }});
    m_textChange = m_view->text().observe([this](const QString& text) { showText(text); });
    showText(m_view->text().value());
}

QString ClientLogCard::currentLogFilePath() const {
    const auto& session = m_log.session();
    return session && QFileInfo::exists(session->file) ? QDir::toNativeSeparators(session->file) : QString();
}

QString ClientLogCard::debugLogStatusText() const {
    const auto& session = m_log.session();
    if (!session)
        return UiText(
                   u"调试日志当前处于锁定状态。完成隐藏手势和 2FA 验证后,才会开始记录。",
                   u"Debug logging is locked. Logs start only after the hidden gesture and 2FA verification "
                   u"succeed.")
            .in(this);
    const QString file = currentLogFilePath();
    return QStringLiteral(
               "Log file: %1\nMode: app logs + runtime core bridge%2\nEncrypted: AES-GCM per record\n"
               "Expires: %3")
        .arg(file.isEmpty() ? QStringLiteral("(pending)") : file,
             m_access.hasServiceLog() ? QStringLiteral(" + remote debug tail") : QString(),
             utcDateTime(session->expiry).toLocalTime().toString(QStringLiteral("yyyy-MM-dd HH:mm:ss")));
}

void ClientLogCard::showText(const QString& text) {
    const QString file = currentLogFilePath();
    m_clear->setEnabled(!file.isEmpty());
    if (!file.isEmpty())
        m_file->setText([file](const AppLocalizations& strings) {
            return UiText(u"当前文件：", u"Current file: ").in(strings) + file;
        });
    else if (m_access.hasServiceLog())
        m_file->setText({u"当前没有本地日志文件,下面优先显示远端 tail 内容",
                         u"No local log file — showing remote tail below"});
    else
        m_file->setText({u"当前没有本地日志文件", u"No local log file yet."});
    if (text == m_lines->toPlainText())
        return;
    // Whoever reads older lines goes on reading them.
    QScrollBar* bar = m_lines->verticalScrollBar();
    const int place = bar->value();
    const bool isAtEnd = place == bar->maximum();
    m_lines->setText(text);
    bar->setValue(isAtEnd ? bar->maximum() : place);
}

ScopedTask ClientLogCard::refreshClientLogs() {
    if (!m_log.session() || m_refresh->isBusy())
        co_return;
    const Busy busy(m_refresh);
    const int session = m_log.sessionCounter();
    askService();
    co_await m_log.written();
    QStringList sections;
    const auto add = [&sections](const QString& title, const QString& lines) {
        if (!lines.isEmpty())
            sections += title + u'\n' + lines;
    };
    add(QStringLiteral("== App logs =="), co_await m_log.readTail());
    add(QStringLiteral("== Error journal (always-on) =="), co_await m_journal.readTail());
    m_ownSections = sections;
    publish(session);
}

// A service that takes its time, or cannot be reached, does not hold up the client's own lines.
ScopedTask ClientLogCard::askService() {
    if (!m_access.hasServiceLog() || m_isServiceAsked)
        co_return;
    m_isServiceAsked = true;
    const int session = m_log.sessionCounter();
    ServiceLog told;
    QString title = QStringLiteral("== Remote tail ==\n");
    try {
        told = co_await m_access.readServiceLog();
    } catch (const std::exception&) {
        title = QStringLiteral("== Remote tail error ==\n");
        told.lines = debugErrorText(std::current_exception()).in(this);
    }
    m_isServiceAsked = false;
    if (told.refusal)
        showFailure(this, told.refusal, u"debug-access", debugErrorText(told.refusal));
    m_serviceSection = told.lines.isEmpty() ? QString() : title + told.lines;
    m_serviceMessage = told.message;
    publish(session);
}

void ClientLogCard::publish(int session) {
    if (!m_log.session() || m_log.sessionCounter() != session)
        return;
    QStringList sections = m_ownSections;
    if (!m_serviceSection.isEmpty())
        sections += m_serviceSection;
    if (sections.isEmpty())
        sections += m_serviceMessage.isEmpty()
                        ? UiText(u"(暂无本地日志内容)", u"(no local log content yet)").in(this)
                        : m_serviceMessage;
    if (const QString file = currentLogFilePath(); !file.isEmpty())
        sections[0].prepend(QStringLiteral("Log file: %1\n\n").arg(file));
    m_log.shownText().set(sections.join(QStringLiteral("\n\n")));
}

void ClientLogCard::clearClientLogs() {
    m_log.clearLogFile();
    showText(QStringLiteral("Log file: %1\n\n(cleared)").arg(currentLogFilePath()));
}

} // namespace vossik
