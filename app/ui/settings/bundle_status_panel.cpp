#include "ui/settings/bundle_status_panel.h"

#include "ui/common/dialogs.h"
#include "ui/common/expandable_card.h"
#include "ui/common/feedback_toast.h"
#include "ui/common/section_card.h"
#include "ui/settings/policy_rows.h"

#include <QVBoxLayout>

namespace vossik {

static void showDetails(const QWidget* context, const Json& policy) {
    showAppDialog<bool>(context, [&policy](const std::function<void(bool)>& close) {
        auto* dialog = new DialogSurface;
        dialog->setObjectName(QStringLiteral("phase_c_row_detail_dialog"));
        dialog->setPreferredWidth(560);
        dialog->content().setSpacing(12);
        dialog->content().addWidget(new TextLabel(appTextTheme::dialogTitle, {u"详情", u"Details"}));
        auto* text = new TextLabel({12, 400, 1.5, &AppPalette::textSecondary, 0, true},
                                   QString::fromStdString(policy.dump(2)));
        text->setMaximumLines(0);
        text->setSelectable();
        dialog->content().addWidget(text);
        auto* button = new DialogButton({u"关闭", u"Close"});
        QObject::connect(button, &QPushButton::clicked, dialog, [close] { close(true); });
        dialog->setButtons({button});
        return dialog;
    }).detach();
}

BundleStatusPanel::BundleStatusPanel(Services services, QWidget* parent)
    : PageColumn(parent)
    , m_services(std::move(services))
    , m_bannerPlace(new QWidget) {
    setObjectName(QStringLiteral("bundle_status_screen_list"));
    (new QVBoxLayout(m_bannerPlace))->setContentsMargins({});
    add(m_bannerPlace);
    m_parts += [this](const BundleRuntimeStatus& status) { showBanner(status); };
    showBanner(m_services.status.value()); // before the sections, also for the keyboard
    addSummary();
    addPolicies("protocol_template", "bundle_status_protocol_templates_section", Icon::code,
                {u"协议模板 (protocol_template@1)", u"Protocol templates (protocol_template@1)"},
                {u"当前无激活的协议模板", u"No protocol templates active"},
                &BundleRuntimeStatus::protocolTemplates, protocolTemplateRow);
    addPolicies("packet_template", "bundle_status_packet_templates_section", Icon::chain,
                {u"包模板 (packet_template@1)", u"Packet templates (packet_template@1)"},
                {u"当前无激活的包模板", u"No packet templates active"}, &BundleRuntimeStatus::packetTemplates,
                packetTemplateRow);
    addPolicies("flow_persona", "bundle_status_flow_personas_section", Icon::activity,
                {u"流量画像 (flow_persona@1)", u"Flow personas (flow_persona@1)"},
                {u"当前无激活的流量画像", u"No flow personas active"}, &BundleRuntimeStatus::flowPersonas,
                flowPersonaRow);
    addPolicies("scenario_policy", "bundle_status_scenario_policies_section", Icon::route,
                {u"场景策略 (scenario_policy@1)", u"Scenario policies (scenario_policy@1)"},
                {u"当前无激活的场景策略", u"No scenario policies active"},
                &BundleRuntimeStatus::scenarioPolicies, scenarioPolicyRow);
    constexpr int partsWithoutPolicies = 2;
    if (m_parts.size() == partsWithoutPolicies) {
        auto* hint =
            new Banner(&AppPalette::textSecondary, Icon::info,
                       {u"当前客户端未启用 Phase C 协议模板 / 包模板 / 流量画像 / 场景策略 子系统",
                        u"This app does not advertise the Phase C protocol template / packet template / "
                        u"flow persona / scenario policy subsystems"});
        hint->setObjectName(QStringLiteral("bundle_status_phase_c_unsupported_hint"));
        add(hint);
    }
    const auto show = [this](const BundleRuntimeStatus& status) {
        for (const Part& part : m_parts)
            part(status);
    };
    show(m_services.status.value());
    m_change = m_services.status.observe(show);
}

void BundleStatusPanel::addSummary() {
    auto* section =
        new SectionCard({u"订阅配置(Bundle Runtime)", u"Subscription configuration (Bundle Runtime)"});
    section->setObjectName(QStringLiteral("bundle_status_surface"));
    auto* button = new AppButton(Icon::refresh, &AppLocalizations::refresh);
    button->setObjectName(QStringLiteral("bundle_status_refresh"));
    connect(button, &QPushButton::clicked, this, &BundleStatusPanel::refresh);
    section->setTrailing(button);
    auto* bundle = new ValueRow({u"当前 Bundle", u"Active bundle"});
    bundle->setMonospaced();
    auto* cache = new ValueRow({u"本地缓存", u"Local cache"});
    auto* activation = new ValueRow({u"最近激活", u"Last activation"});
    auto* stopped = new Banner(&AppPalette::danger, Icon::shieldAlert,
                               {u"Bundle 紧急停止已激活", u"Bundle kill switch ENGAGED"});
    auto* rows = new QWidget;
    auto* column = new QVBoxLayout(rows);
    column->setContentsMargins({});
    for (QWidget* row : std::initializer_list<QWidget*>{bundle, cache, activation, stopped})
        column->addWidget(row);
    section->add(rows);
    add(section);
    m_parts += [=](const BundleRuntimeStatus& status) {
        bundle->setValue(status.activeBundleId.isEmpty() ? UiText(u"(无)", u"(none)")
                                                         : UiText(status.activeBundleId));
        const QString age = formatAge(status.lkgAgeSeconds);
        cache->setValue(status.lkgLoaded ? UiText(QStringLiteral("已就绪(%1)").arg(age),
                                                  QStringLiteral("Ready (%1)").arg(age))
                                         : UiText(u"未加载", u"Not loaded"));
        activation->setValue(status.lastActivationResult);
        stopped->setVisible(status.killSwitchEngaged);
    };
}

template <class Policy>
void BundleStatusPanel::addPolicies(const char* kind, const char* key, Icon icon, const UiText& title,
                                    const UiText& empty, ActivePolicies<Policy> BundleRuntimeStatus::* list,
                                    TappableSurface* (*makeRow)(const Policy&, std::int64_t now)) {
    if (!m_services.payloadKinds.contains(QLatin1StringView(kind)))
        return;
    auto* card = new ExpandableCard(icon, title);
    card->setObjectName(QLatin1StringView(key));
    card->header().setObjectName(QStringLiteral("phase_c_expand_header"));
    auto* count = new StatusChip;
    card->setTrailing(count);
    add(card);
    const auto shown = std::make_shared<std::optional<ActivePolicies<Policy>>>();
    m_parts += [=, this](const BundleRuntimeStatus& status) {
        const ActivePolicies<Policy>& policies = status.*list;
        if (shown->has_value() && **shown == policies)
            return;
        *shown = policies;
        count->setState(!policies             ? UiText(u"加载中", u"Loading")
                        : policies->isEmpty() ? UiText(u"无", u"None")
                                              : UiText(QString::number(policies->size())),
                        &AppPalette::textSecondary);
        auto* rows = new QWidget;
        rows->setObjectName(QStringLiteral("phase_c_rows_column"));
        auto* column = new QVBoxLayout(rows);
        column->setContentsMargins({});
        column->setSpacing(8);
        if (!policies || policies->isEmpty())
            column->addWidget(
                new TextLabel(appTextTheme::bodySmall, policies ? empty : UiText(u"加载中…", u"Loading…")));
        else
            for (const Policy& policy : *policies) {
                TappableSurface* row = makeRow(policy, unixSeconds(m_services.clock.now()));
                connect(row, &TappableSurface::clicked, this,
                        [this, details = policy.toJson()] { showDetails(this, details); });
                column->addWidget(row);
            }
        card->setContent(rows);
    };
}

// The age changes every second, what the user reads of it every hour.
void BundleStatusPanel::showBanner(const BundleRuntimeStatus& status) {
    const BundleBannerLevel level = bundleBannerLevel(status);
    const std::pair shown(level, status.lkgAgeSeconds / 3600);
    if (m_banner == shown)
        return;
    m_banner = shown;
    qDeleteAll(m_bannerPlace->findChildren<Banner*>(Qt::FindDirectChildrenOnly));
    m_bannerPlace->setVisible(level != BundleBannerLevel::none);
    if (level == BundleBannerLevel::none)
        return;
    const bool isError = level == BundleBannerLevel::error;
    const bool isWarning = level == BundleBannerLevel::warning;
    auto* banner = new Banner(isError     ? &AppPalette::danger
                              : isWarning ? &AppPalette::warning
                                          : &AppPalette::accent,
                              isError     ? Icon::error
                              : isWarning ? Icon::warning
                                          : Icon::info,
                              bannerText(status));
    if (isError) {
        AppButton* retry = banner->addAction({u"尝试更新", u"Retry"});
        retry->setObjectName(QStringLiteral("bundle_status_banner_retry"));
        connect(retry, &QPushButton::clicked, this, &BundleStatusPanel::refresh);
    }
    m_bannerPlace->layout()->addWidget(banner);
    placeInTabOrder(m_bannerPlace, banner);
}

void BundleStatusPanel::refresh() {
    m_services.refresh();
    showAppSnackBar(this,
                    {u"已刷新本地状态,正在重试中间件连接",
                     u"Local status refreshed; retrying middleware in the background"},
                    SnackBarKind::info);
}

} // namespace vossik
