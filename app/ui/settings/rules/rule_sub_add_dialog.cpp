#include "ui/settings/rules/rule_sub_add_dialog.h"

#include "base/error_as.h"
#include "base/text.h"
#include "ui/common/count_texts.h"
#include "ui/common/flow_layout.h"
#include "ui/common/notices.h"
#include "ui/common/text_fields.h"

#include <QVBoxLayout>

namespace vossik {

using namespace std::chrono_literals;

namespace {

TextLabel* paragraph(const UiText& text, const TextStyle& style = appTextTheme::dialogContent) {
    auto* label = new TextLabel(style, text);
    label->setMaximumLines(0);
    return label;
}

bool isValid(const QString& url, const QString& name) {
    const qsizetype length = trimmed(name).size();
    return trimmed(url).startsWith(u"https://", Qt::CaseInsensitive) && length >= 1 && length <= 64;
}

QString formatName(RuleSourceFormat format) {
    static const std::map<RuleSourceFormat, QString> names = {
        {RuleSourceFormat::clash_full, QStringLiteral("Clash")},
        {RuleSourceFormat::clash_provider, QStringLiteral("Clash Provider")},
        {RuleSourceFormat::surge, QStringLiteral("Surge")},
        {RuleSourceFormat::quantumult, QStringLiteral("Quantumult")},
        {RuleSourceFormat::shadowrocket, QStringLiteral("Shadowrocket")},
        {RuleSourceFormat::v2ray_plaintext, QStringLiteral("V2Ray")},
        {RuleSourceFormat::autoproxy, QStringLiteral("AutoProxy")},
        {RuleSourceFormat::domain_list, QStringLiteral("Domain list")},
        {RuleSourceFormat::unknown, QStringLiteral("—")}};
    return names.at(format);
}

QWidget* breakdown(const ActionBreakdown& actions) {
    auto* cells = new QWidget;
    auto* row = new FlowLayout(8, cells);
    row->setLeastColumnWidth(100);
    const auto add = [row](const UiText& label, std::int64_t count, PaletteColor color) {
        if (count == 0)
            return;
        auto* cell = new Panel;
        auto* column = new QVBoxLayout(cell);
        column->setContentsMargins(12, 10, 12, 10);
        column->setSpacing(2);
        auto* number = new TextLabel(appTextTheme::titleMedium, formatCompactCount(count));
        number->setColor(std::move(color));
        column->addWidget(number);
        column->addWidget(new TextLabel(appTextTheme::labelSmall, label));
        row->addWidget(cell);
    };
    for (const auto& [action, count] : {std::pair(RuleAction::direct, actions.direct),
                                        {RuleAction::proxy, actions.proxy},
                                        {RuleAction::block, actions.block}})
        add(actionLabel(action), count, actionColor(action));
    add({u"未指定", u"Unspecified"}, actions.unspecified, &AppPalette::warning);
    return cells;
}

} // namespace

RuleSubAddDialog::RuleSubAddDialog(RuleScreenServices services, std::shared_ptr<Draft> draft, Close close,
                                   QWidget* parent)
    : DialogSurface(parent)
    , m_services(std::move(services))
    , m_draft(std::move(draft))
    , m_close(std::move(close)) {
    setObjectName(QStringLiteral("add_rule_subscription_dialog"));
    setPreferredWidth(520);
    content().setSpacing(12);
    showForm();
}

// --- Steps ---

void RuleSubAddDialog::show(const char* key, const UiText& title, const QList<QWidget*>& step,
                            const QList<AppButton*>& buttons) {
    if (m_step) {
        m_step->hide();
        m_step->deleteLater(); // one of its buttons leads here
    }
    m_step = new QWidget;
    m_step->setObjectName(QString::fromLatin1(key));
    auto* column = new QVBoxLayout(m_step);
    column->setContentsMargins({});
    column->setSpacing(12);
    column->addWidget(new TextLabel(appTextTheme::dialogTitle, title));
    for (QWidget* part : step)
        column->addWidget(part);
    content().addWidget(m_step);
    setButtons(buttons);
}

AppButton* RuleSubAddDialog::button(const UiText& label, bool isFilled, const char* key,
                                    std::function<void()> press) {
    auto* button = new DialogButton(label, isFilled);
    button->setObjectName(QString::fromLatin1(key));
    connect(button, &QPushButton::clicked, this, std::move(press));
    return button;
}

void RuleSubAddDialog::showForm() {
    const auto field = [](const UiText& label, const char* key, const QString& text) {
        auto* field = new FormTextField(label);
        field->setObjectName(QString::fromLatin1(key));
        field->setText(text);
        return field;
    };
    auto* url =
        field({u"URL (必须 https://)", u"URL (must be https://)"}, "rule_subscription_url", m_draft->url);
    url->setHint(QStringLiteral("https://example.com/rules.list"));
    auto* name = field({u"名称", u"Name"}, "rule_subscription_name", m_draft->name);
    name->setHint({u"例如: 广告拦截", u"e.g. Ad blocking"});
    name->editor().setMaxLength(64);
    name->setInputAction(FormTextField::InputAction::done);
    AppButton* preview =
        button({u"预览", u"Preview"}, true, "rule_subscription_preview_action", [this] { this->preview(); });
    const auto read = [this, url, name, preview] {
        m_draft->url = trimmed(url->text());
        m_draft->name = trimmed(name->text());
        preview->setEnabled(isValid(m_draft->url, m_draft->name));
    };
    for (const FormTextField* input : {url, name})
        connect(&input->editor(), &QLineEdit::textChanged, preview, read);
    connect(name, &FormTextField::submitted, preview, &QPushButton::click);
    show("rule_subscription_form", {u"添加规则订阅", u"Add Rule Subscription"},
         {url, name,
          paragraph(
              {u"云端会先解析 URL 并展示格式、规则数和动作分布,再让你确认。这一步通常需要 1-30 秒。",
               u"The server parses the URL first and shows the format, entry count, and action breakdown "
               u"before you confirm. This usually takes 1-30 seconds."})},
         {button(&AppLocalizations::cancel, false, "rule_subscription_cancel",
                 [this] { m_close(std::nullopt); }),
          preview});
    read();
}

void RuleSubAddDialog::showWaiting(const UiText& title, const UiText& message, const UiText& remark) {
    auto* bar = new UsageBar;
    bar->setEndless();
    QList<QWidget*> parts = {bar, paragraph(message)};
    if (!remark.isEmpty())
        parts += paragraph(remark);
    show("rule_subscription_waiting", title, parts,
         {button(&AppLocalizations::cancel, false, "rule_subscription_cancel",
                 [this] { m_close(std::nullopt); })});
}

QWidget* RuleSubAddDialog::chooseAction(const UiText& title, const UiText& about) {
    auto* box = new QWidget;
    auto* column = new QVBoxLayout(box);
    column->setContentsMargins({});
    column->setSpacing(8);
    ChoiceGroup* choice = actionChoice(title, m_draft->defaultAction);
    connect(choice, &ChoiceGroup::chosen, this,
            [this](int index) { m_draft->defaultAction = RuleAction(index); });
    column->addWidget(new TextLabel(appTextTheme::titleSmall, title));
    column->addWidget(paragraph(about));
    column->addWidget(choice);
    return box;
}

void RuleSubAddDialog::showPreview() {
    const RulePreview& found = *m_preview;
    const ActionBreakdown& actions = found.actions;
    auto* summary = new TextLabel(appTextTheme::titleSmall, [found](const AppLocalizations& strings) {
        return formatName(found.format) + QStringLiteral(" · ") + formatCompactCount(found.totalEntries) +
               UiText(u" 条", u" entries").in(strings) + QStringLiteral(" · ") +
               formatPreviewBytes(found.size);
    });
    summary->setObjectName(QStringLiteral("rule_subscription_preview_result"));
    QList<QWidget*> parts = {summary, breakdown(actions)};
    if (actions.unspecified == 0)
        parts += paragraph({u"此订阅所有规则都自带动作, 无需选择默认动作。",
                            u"Every rule in this subscription already has an action; no default action is "
                            u"needed."});
    else if (actions.unspecified == found.totalEntries)
        parts += chooseAction({u"请为整份订阅选择动作:", u"Choose an action for the whole subscription:"},
                              {u"此订阅为纯列表 (无内嵌动作), 整份将应用所选动作。",
                               u"This subscription is a plain list (no inline actions); the chosen action "
                               u"applies to the entire "
                               u"subscription."});
    else
        parts += chooseAction(
            {u"无动作 entry 的默认动作:", u"Default action for entries without one:"},
            [actions](const AppLocalizations& strings) {
                return UiText(u"已识别 %1 条自带动作 / %2 条无动作。此默认仅覆盖无动作的 entry。",
                              u"With an action: %1, without one: %2. This default only applies to entries "
                              u"without an action.")
                    .in(strings)
                    .arg(actions.withAction())
                    .arg(actions.unspecified);
            });
    if (found.isTruncated)
        parts +=
            new Banner(&AppPalette::warning, Icon::warning,
                       {u"上游 > 200,000 条已截断", u"Upstream exceeded 200,000 entries and was truncated"});
    show("rule_subscription_previewed", {u"解析完成", u"Parsed"}, parts,
         {button({u"上一步", u"Back"}, false, "rule_subscription_back", [this] { showForm(); }),
          button({u"确定添加", u"Add"}, true, "rule_subscription_add_action", [this] { commit(); })});
}

void RuleSubAddDialog::showDirectImport() {
    show(
        "rule_subscription_legacy_fallback", {u"兼容模式导入", u"Compatibility Import"},
        {paragraph(
             {u"当前服务端暂不支持预览，但仍支持订阅地址导入。选择默认动作后，服务端会直接下载并解析该地址。",
              u"This server does not support previews yet, but it can still import subscription URLs. "
              u"Choose a default action and the server will download and parse the URL directly."}),
         chooseAction(
             {u"无内嵌动作时默认如何处理：", u"Default action:"},
             {u"仅用于订阅中没有明确动作的条目。", u"Used only for entries without an explicit action."})},
        {button({u"上一步", u"Back"}, false, "rule_subscription_back", [this] { showForm(); }),
         button({u"直接导入", u"Import"}, true, "rule_subscription_legacy_add_action",
                [this] { commit(); })});
}

void RuleSubAddDialog::showAdded(const RuleSubscription& subscription) {
    *m_draft = {};
    show("rule_subscription_completed", {u"已添加", u"Added"},
         {new IconLabel(Icon::success, 40, &AppPalette::success),
          paragraph([count = formatCompactCount(subscription.entryCount)](const AppLocalizations& strings) {
              return UiText(u"已添加 %1 条规则", u"Rules added: %1").in(strings).arg(count);
          })},
         {});
    m_closeTimer = m_services.clock.after(1200ms, [this, subscription] { m_close(subscription); });
}

void RuleSubAddDialog::showFailed(const UiText& message) {
    auto* reason = paragraph(message, appTextTheme::titleSmall);
    reason->setObjectName(QStringLiteral("rule_subscription_error"));
    reason->setColor(&AppPalette::danger);
    show(
        "rule_subscription_failed", {u"操作失败", u"Operation Failed"},
        {reason,
         paragraph(
             {u"常见原因:\n• URL 不是 HTTPS\n• URL 解析为内网 / loopback IP (安全策略拦截)\n"
              u"• 上游服务器无响应或返回错误\n• 规则集格式无法识别(支持 .list / Clash YAML / AutoProxy / "
              u"纯域名)\n• 单文件 > 10MB 或解析后 > 200,000 条",
              u"Common causes:\n• URL is not HTTPS\n• URL resolves to a private / loopback IP (blocked by "
              u"security policy)\n• Upstream server did not respond or returned an error\n• Rule set format "
              u"not recognized (supports .list / Clash YAML / AutoProxy / plain domain list)\n• File exceeds "
              u"10MB or parses to over 200,000 entries"})},
        {button({u"上一步", u"Back"}, false, "rule_subscription_back", [this] { showForm(); }),
         button(&AppLocalizations::retry, true, "rule_subscription_retry", [this] { preview(); })});
}

// --- What the service does; nobody hears of it once the dialog is closed ---

ScopedTask RuleSubAddDialog::preview() {
    showWaiting({u"正在解析...", u"Parsing..."},
                {u"云端正在拉取 + 解析规则源...", u"Fetching and parsing the rule source..."},
                {u"可以随时点击取消。", u"You can cancel at any time."});
    m_preview.reset();
    try {
        m_preview = co_await m_services.rules.preview(m_draft->url);
        // Of the same address the user may have chosen another action.
        if (std::exchange(m_draft->previewedUrl, m_draft->url) != m_draft->url)
            m_draft->defaultAction = m_preview->recommendedAction.value_or(m_draft->defaultAction);
        showPreview();
    } catch (const std::exception&) {
        const std::exception_ptr failure = std::current_exception();
        if (isUnknownActionError(failure)) {
            m_services.log(
                QStringLiteral("[RuleSubAddDialog] preview action unavailable; using legacy one-shot "
                               "URL import"));
            showDirectImport();
            co_return;
        }
        m_services.log(QStringLiteral("[RuleSubAddDialog] preview failed: ") + errorText(failure));
        showFailed(refusalText(failure, {u"解析失败，请稍后重试", u"Preview failed. Please retry."}));
    }
}

ScopedTask RuleSubAddDialog::commit() {
    showWaiting({u"正在保存...", u"Saving..."},
                {u"正在编码 + 上传 + 持久化...", u"Encoding, uploading, and persisting..."}, {});
    try {
        showAdded(co_await add());
    } catch (const std::exception&) {
        const std::exception_ptr failure = std::current_exception();
        m_services.log(QStringLiteral("[RuleSubAddDialog] commit failed: ") + errorText(failure));
        showFailed(refusalText(failure, {u"添加失败，请稍后重试", u"Add failed. Please retry."}));
    }
}

// A preview that has become too old is made again, once.
ScopedTaskOf<RuleSubscription> RuleSubAddDialog::add() {
    const auto add = [this] {
        return m_services.rules.add(m_draft->url, m_draft->defaultAction, m_draft->name,
                                    m_preview ? m_preview->id : QString());
    };
    try {
        co_return co_await add();
    } catch (const RuleSubscriptionException& refusal) {
        if (refusal.code() != rulePreviewExpired || !m_preview)
            throw;
    }
    m_preview = co_await m_services.rules.preview(m_draft->url);
    co_return co_await add();
}

} // namespace vossik
