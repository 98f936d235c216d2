/*
 * Builds the page of network tools and lets an authorized user switch on the debug log from it.
 * ToolsHeader counts presses on its two labels and emits debugRequested() when the sequence is
 * complete, upon which ToolsPage opens the dialog for the code. Enabling or disabling goes through
 * the access service; the page doesn't change its own widgets there but follows the log's
 * isEnabled() value, which leads to showDebugging(). The tools are independent cards, each with a
 * function that reads its input fields when it is run.
 */
#include "ui/settings/tools_page.h"

#include "ui/common/choice_group.h"
#include "ui/common/error_display.h"
#include "ui/common/feedback_toast.h"
#include "ui/common/text_fields.h"

#include <QHBoxLayout>

namespace vossik {

constexpr int titlePressesToDebug = 5, subtitlePressesToDebug = 3;

ToolsHeader::ToolsHeader(QWidget* parent)
    : QWidget(parent)
    , m_title(new TextLabel(appTextTheme::titleLarge, &AppLocalizations::toolbox))
    , m_subtitle(new TextLabel(appTextTheme::bodySmall, &AppLocalizations::networkToolsSummary))
    , m_badge(new StatusChip({u"调试中", u"Debug On"}, &AppPalette::warning, Icon::bug)) {
    m_title->setObjectName(QStringLiteral("tools_title"));
    m_subtitle->setObjectName(QStringLiteral("tools_subtitle"));
    m_subtitle->setMaximumLines(0);
    auto* texts = new QVBoxLayout;
    texts->setSpacing(2);
    // Labels take the mouse events themselves, so the header watches them through a filter. Only
    // these two are watched, which is why eventFilter() may take whatever isn't the title for the
    // subtitle.
    for (TextLabel* text : {m_title, m_subtitle}) {
        text->installEventFilter(this);
        texts->addWidget(text);
    }
    auto* row = new QHBoxLayout(this);
    row->setContentsMargins({});
    row->setSpacing(16);
    row->addWidget(new Badge(new IconLabel(Icon::tools, 24, &AppPalette::accent), &AppPalette::accent,
                             {.size = 52, .radius = 16}));
    row->addLayout(texts, 1);
    row->addWidget(m_badge);
    m_badge->hide();
}

// Both counts start again on either change, so presses made before it never count towards the next
// request.
void ToolsHeader::setDebugging(bool isOn) {
    m_isDebugging = isOn;
    m_titlePresses = m_subtitlePresses = 0;
    m_badge->setVisible(isOn);
}

bool ToolsHeader::eventFilter(QObject* watched, QEvent* event) {
    // The second press of a quick pair is told as a double click alone.
    if (event->type() == QEvent::MouseButtonPress || event->type() == QEvent::MouseButtonDblClick)
        countPress(watched == m_title);
    // The press is only counted, not consumed, so the label still handles it.
    return false;
}

// The title must reach its count before the subtitle counts at all. With four presses on the
// title, one on the subtitle and a fifth on the title, the one in between is lost and the subtitle
// still needs three. A press on the wrong label resets nothing.
void ToolsHeader::countPress(bool isOnTitle) {
    if (m_isDebugging)
        return;
    if (isOnTitle) {
        // Further presses on the title leave the count at five and don't repeat the hint.
        if (m_titlePresses == titlePressesToDebug)
            return;
        if (++m_titlePresses == titlePressesToDebug)
            showAppSnackBar(
                this,
                {u"继续点击副标题 3 次以验证调试权限", u"Tap the subtitle 3 times to verify debug access."},
                SnackBarKind::info);
        return;
    }
    if (m_titlePresses < titlePressesToDebug)
        return;
    if (++m_subtitlePresses < subtitlePressesToDebug) {
        // After the first press on the subtitle this is 3 - 1 = 2, after the second 1; the third
        // goes on to the request.
        const QString left = QString::number(subtitlePressesToDebug - m_subtitlePresses);
        showAppSnackBar(
            this,
            [left](const AppLocalizations& strings) {
                return UiText(u"还需点击副标题 %1 次", u"%1 more tap(s)").in(strings).arg(left);
            },
            SnackBarKind::info);
        return;
    }
    // Cleared before the signal, so that a dialog closed without a code needs the whole sequence
    // again.
    m_titlePresses = m_subtitlePresses = 0;
    Q_EMIT debugRequested();
}

// The order of the members matters: the speed test is built from m_services, and the callback of
// m_debugChange uses the header, the banner and the log card, so the subscription is made after
// all three.
ToolsPage::ToolsPage(Services services, QWidget* parent)
    : PageColumn(parent)
    , m_services(std::move(services))
    , m_speedTest(m_services.speedTest)
    , m_header(new ToolsHeader)
    , m_debugBanner(new Banner(
          &AppPalette::warning, Icon::bug,
          {u"日志从当前时刻开始加密记录,最多保留 1 小时。到期或手动关闭后,会立即丢弃会话密钥并停止写入。",
           u"Encrypted logging stays active only for the current authorized debug session. On timeout or "
           u"manual disable, the in-memory session key is destroyed immediately and logging stops."},
          {u"调试模式已开启", u"Debug mode enabled"}))
    , m_logs(
          new ClientLogCard(m_services.access, m_services.log, m_services.journal, m_services.network.clock))
    , m_debugChange(m_services.log.isEnabled().observe([this](bool isOn) { showDebugging(isOn); })) {
    m_debugBanner->setObjectName(QStringLiteral("tools_debug_banner"));
    AppButton* disable = m_debugBanner->addAction({u"关闭调试", u"Disable"});
    disable->setObjectName(QStringLiteral("tools_disable_debug"));
    add(m_header);
    add(m_debugBanner);
    addNetworkTools();
    add(m_logs);
    connect(m_header, &ToolsHeader::debugRequested, this, &ToolsPage::openDebugAccessDialog);
    connect(disable, &QPushButton::clicked, this, [this] { m_services.access.disableDebugMode(); });
    // Debugging may already be on when the page opens, so the current value is applied here. This
    // comes after the log card has been added, because showDebugging() may append the card of
    // crash tests.
    showDebugging(m_services.log.isEnabled().value());
}

ToolSectionCard* ToolsPage::addTool(const UiText& title, const UiText& runLabel, ToolSectionCard::Tool tool,
                                    QWidget* input) {
    auto* card = new ToolSectionCard(title, runLabel, std::move(tool), input);
    add(card);
    return card;
}

// The functions of the cards capture a copy of the tools and pointers to the fields, so they read
// the text as it is when the tool is run, not as it is now.
void ToolsPage::addNetworkTools() {
    const NetworkTools& tools = m_services.network;
    const auto field = [](const UiText& label, const char* key, const QString& text) {
        auto* input = new FormTextField(label);
        input->setObjectName(QString::fromLatin1(key));
        input->setText(text);
        input->setInputAction(FormTextField::InputAction::done);
        return input;
    };
    const QString resolver = QStringLiteral("1.1.1.1");
    // Two cards use this field: it is placed in the one for the lookup, and the one for flushing
    // the cache reads it as well.
    auto* domain = field(&AppLocalizations::domain, "tools_dns_host", testDomain.toString());
    auto* pinged = field(&AppLocalizations::host, "tools_ping_host", resolver);
    auto* host = field(&AppLocalizations::host, "tools_tcping_host", resolver);
    auto* port = field(&AppLocalizations::portLabel, "tools_tcping_port", QStringLiteral("443"));
    auto* modes = new ChoiceGroup(ChoiceLook::chips, &AppLocalizations::speedMode);
    // The choices must stand in the order of SpeedTestMode, since the index of a choice is cast to
    // the mode and back.
    modes->setChoices({{.title = &AppLocalizations::speedModeQuick},
                       {.title = &AppLocalizations::speedModeStandard},
                       {.title = &AppLocalizations::speedModeAccurate}});
    modes->setCurrent(int(m_speedTestMode));
    connect(modes, &ChoiceGroup::chosen, this, [this](int index) { m_speedTestMode = SpeedTestMode(index); });

    addTool(&AppLocalizations::networkDiagnosis, &AppLocalizations::startDiagnosis,
            [tools](ToolSectionCard* card) { return diagnoseNetwork(card, tools); });
    addTool(&AppLocalizations::wifiSecurityCheck, &AppLocalizations::startCheck,
            [tools](ToolSectionCard* card) { return checkWifi(card, tools); });
    // All runs share the page's one SpeedTest. The mode is read at the start of a run, and the
    // choice is disabled while the card is busy.
    ToolSectionCard* speed = addTool(
        &AppLocalizations::speedTest, &AppLocalizations::startSpeedTest,
        [this](ToolSectionCard* card) { return measureSpeed(card, &m_speedTest, m_speedTestMode); }, modes);
    connect(speed, &ToolSectionCard::busyChanged, modes,
            [modes](bool isBusy) { modes->setEnabled(!isBusy); });
    ToolSectionCard* lookup = addTool(
        &AppLocalizations::dnsLookup, &AppLocalizations::startLookup,
        [tools, domain](ToolSectionCard* card) { return lookUpDomain(card, tools, domain->text()); }, domain);
    addTool(&AppLocalizations::dnsCacheFlush, &AppLocalizations::flushDnsCache,
            [tools, domain](ToolSectionCard* card) { return forgetDomains(card, tools, domain->text()); });
    ToolSectionCard* pingCard = addTool(
        &AppLocalizations::ping, &AppLocalizations::startPing,
        [tools, pinged](ToolSectionCard* card) { return ping(card, tools, pinged->text()); }, pinged);
    auto* target = new QWidget;
    auto* row = new QHBoxLayout(target);
    row->setContentsMargins({});
    row->setSpacing(10);
    row->addWidget(host, 3);
    row->addWidget(port, 1);
    ToolSectionCard* tcpingCard = addTool(
        &AppLocalizations::tcping, &AppLocalizations::startTcping,
        [=](ToolSectionCard* card) { return tcping(card, tools, host->text(), port->text()); }, target);
    // Submitting a field does the same as pressing the button of its card. Host and port both
    // start the one card they belong to, and run() ignores a submission while that card is busy.
    for (const auto& [input, card] :
         {std::pair(domain, lookup), {pinged, pingCard}, {host, tcpingCard}, {port, tcpingCard}})
        connect(input, &FormTextField::submitted, card, &ToolSectionCard::run);
}

void ToolsPage::showDebugging(bool isOn) {
    m_header->setDebugging(isOn);
    m_debugBanner->setVisible(isOn);
    m_logs->setVisible(isOn);
    // The old card goes on every call, so being told "on" twice can't leave two of them, and "off"
    // leaves none.
    delete std::exchange(m_crashTests, nullptr);
    if (!isOn)
        return;
    // The triggers are asked for anew each time debugging goes on. An empty list adds no card. The
    // card's callback holds a reference to the log, which must therefore outlive it.
    if (const std::vector<CrashTrigger> triggers = m_services.crashTriggers(); !triggers.empty())
        add(m_crashTests = new CrashTestCard(
                triggers, [&log = m_services.log](const QString& line) { log.logLine(line); }));
}

ScopedTask ToolsPage::openDebugAccessDialog() {
    using Result = DebugAccessDialog::Result;
    // There are two layers of "none": the dialog may give no answer, or an answer that is itself
    // empty. Either ends the coroutine without a message.
    const std::optional<Result> answer =
        co_await showAppDialog<Result>(this, [this](std::function<void(Result)> close) {
            return new DebugAccessDialog(
                [this](QString code) { return m_services.access.verifyDebugCode(std::move(code)); },
                std::move(close));
        });
    if (!answer || !*answer)
        co_return;
    try {
        // Nothing is shown or hidden here: the banner and the cards follow from the log's
        // observer. This coroutine only tells the user how it went.
        co_await m_services.access.enableDebugMode(**answer);
        showAppSnackBar(this, {u"调试模式已开启", u"Debug mode enabled."}, SnackBarKind::success);
    } catch (const std::exception&) {
        // The exception must be taken inside the handler, where it is still the current one; both
        // the report and its text are made from it.
        const std::exception_ptr failure = std::current_exception();
        showFailure(this, failure, u"debug-access", debugErrorText(failure));
    }
}

} // namespace vossik
