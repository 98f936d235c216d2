#include "ui/settings/rules/rule_file_chooser.h"

#include "base/async/worker.h"
#include "base/files.h"
#include "base/regex.h"
#include "base/text.h"
#include "ui/common/app_button.h"
#include "ui/common/feedback_toast.h"
#include "ui/common/text_fields.h"

#include <QFileInfo>
#include <QVBoxLayout>

namespace vossik {

namespace {

QString nameFor(const QString& path) {
    static const QRegularExpression extension = regex(u"\\.(txt|list|conf|ya?ml)$");
    const QString name = trimmed(QFileInfo(path).fileName().remove(extension));
    return name.isEmpty() ? QStringLiteral("导入规则") : name;
}

Task<RuleFileParseResult> parseFile(QString path, RuleAction defaultAction) {
    constexpr qint64 smallFile = 131'072;
    const qint64 size = QFileInfo(path).size();
    if (size > maximumRuleFileSize)
        throw FormatError(QStringLiteral("文件超过 5 MiB"));
    const auto parse = [path, defaultAction] { return parseRuleFileBytes(readFile(path), defaultAction); };
    if (size <= smallFile)
        co_return parse();
    co_return co_await onWorker(parse);
}

class DefaultActionDialog : public DialogSurface {
public:
    explicit DefaultActionDialog(std::function<void(std::optional<RuleAction>)> close) {
        setObjectName(QStringLiteral("rule_default_action_dialog"));
        auto* text =
            new TextLabel(appTextTheme::dialogContent,
                          QStringLiteral("文件中已写明 DIRECT / PROXY / REJECT 的规则不受此选项影响。"));
        text->setMaximumLines(0);
        const auto button = [&close](const QString& label, std::optional<RuleAction> action, bool isFilled) {
            auto* button = new DialogButton(label, isFilled);
            if (action)
                button->setObjectName(QStringLiteral("rule_default_") + wireText(*action));
            connect(button, &QPushButton::clicked, button, [close, action] { close(action); });
            return button;
        };
        content().setSpacing(12);
        content().addWidget(
            new TextLabel(appTextTheme::dialogTitle, QStringLiteral("无动作规则默认如何处理？")));
        content().addWidget(text);
        setButtons({button(QStringLiteral("取消"), std::nullopt, false),
                    button(QStringLiteral("直连"), RuleAction::direct, false),
                    button(QStringLiteral("屏蔽"), RuleAction::block, false),
                    button(QStringLiteral("代理"), RuleAction::proxy, true)});
    }
};

Task<std::optional<RuleAction>> askDefaultAction(const QWidget* context) {
    const auto answer = co_await showAppDialog<std::optional<RuleAction>>(
        context, [](auto close) { return new DefaultActionDialog(std::move(close)); });
    co_return answer.value_or(std::nullopt);
}

QString nothingImportableMessage(const RuleFileParseResult& rules) {
    return QStringLiteral("文件中没有可导入的规则") + formatSamples(rules.rejectedLines) +
           formatSamples(rules.skippedDirectiveSamples, QStringLiteral("含本机不支持的指令，")) +
           formatSamples(rules.serverRejectedLines, QStringLiteral("含服务端不接受的规则，"));
}

} // namespace

QString formatSamples(const QStringList& samples, const QString& prefix) {
    if (samples.isEmpty())
        return {};
    return u'（' + prefix + QStringLiteral("如：") + samples.mid(0, 3).join(u'、') +
           (samples.size() > 3 ? QStringLiteral(" 等") : QString()) + u'）';
}

ScopedTaskOf<std::optional<ChosenRuleFile>> RuleFileChooser::choose(std::optional<RuleAction> defaultAction) {
    const QString path = co_await m_chooseFile();
    if (path.isEmpty())
        co_return std::nullopt;
    if (QFileInfo(path).size() > maximumRuleFileSize)
        throw FormatError(QStringLiteral("文件超过 5 MiB"));
    if (!defaultAction)
        defaultAction = co_await askDefaultAction(m_page);
    if (!defaultAction)
        co_return std::nullopt;
    ChosenRuleFile file{.rules = co_await parseFile(path, *defaultAction),
                        .defaultAction = *defaultAction,
                        .suggestedName = nameFor(path)};
    if (const qsizetype conflicts = file.rules.conflictingLines.size(); conflicts > 0) {
        showAppSnackBar(m_page,
                        QStringLiteral("文件中同一规则存在不同动作，请先消除 %1 处冲突").arg(conflicts),
                        SnackBarKind::error);
        co_return std::nullopt;
    }
    if (file.rules.entries.isEmpty()) {
        showAppSnackBar(m_page, nothingImportableMessage(file.rules), SnackBarKind::warning);
        co_return std::nullopt;
    }
    co_return file;
}

// --- What will be taken ---

RuleImportSummary::RuleImportSummary(const RuleFileParseResult& rules, const QString& note, QWidget* parent)
    : QWidget(parent) {
    auto* column = new QVBoxLayout(this);
    column->setContentsMargins({});
    column->setSpacing(8);
    const auto addText = [](QVBoxLayout* place, const TextStyle& style, const QString& text,
                            const char* key) {
        auto* label = new TextLabel(style, text);
        label->setMaximumLines(0);
        label->setObjectName(QString::fromLatin1(key));
        place->addWidget(label);
        return label;
    };
    addText(column, appTextTheme::titleMedium, QStringLiteral("可导入 %1 条").arg(rules.entries.size()),
            "rule_import_summary_headline");
    QStringList counts;
    const auto count = [&counts](const QString& name, qsizetype number) {
        if (number > 0)
            counts += name + QString::number(number);
    };
    count(QStringLiteral("仅本机生效 "), rules.localOnlyCount());
    count(QStringLiteral("重复 "), rules.duplicateLines);
    count(QStringLiteral("跳过注释/指令 "), rules.skippedLines);
    count(QStringLiteral("无法识别 "), rules.rejectedLines.size());
    count(QStringLiteral("云端合并 "), rules.serverFoldedCount);
    if (!counts.isEmpty())
        addText(column, appTextTheme::bodySmall, counts.join(QStringLiteral(" · ")),
                "rule_import_summary_counts");

    auto* details = new QWidget;
    details->setObjectName(QStringLiteral("rule_import_summary_details"));
    auto* groups = new QVBoxLayout(details);
    groups->setContentsMargins({});
    groups->setSpacing(4);
    // Without a count only these samples are known.
    const auto addGroup = [&](const QString& title, const QStringList& lines, std::optional<qsizetype> total,
                              bool isWarning) {
        if (lines.isEmpty())
            return;
        const QStringList samples = lines.mid(0, 5);
        const QString number =
            total ? QStringLiteral("%1 条").arg(*total) : QStringLiteral("示例 %1 条").arg(samples.size());
        auto* heading = addText(groups, appTextTheme::labelLarge, title + u'（' + number + u'）', "");
        if (isWarning)
            heading->setColor(&AppPalette::warning);
        for (const QString& line : samples)
            addText(groups, appTextTheme::bodySmall, QStringLiteral("· ") + line, "");
        if (total && *total > samples.size())
            addText(groups, appTextTheme::bodySmall,
                    QStringLiteral("· 还有 %1 条未展示").arg(*total - samples.size()), "");
    };
    addGroup(QStringLiteral("仅本机生效 · 不会同步到云端"), rules.localOnlySamples(), rules.localOnlyCount(),
             true);
    addGroup(QStringLiteral("云端会合并 · 动作以先出现的那条为准"), rules.serverFoldedConflicts, std::nullopt,
             false);
    addGroup(QStringLiteral("本机不支持的指令 · 已跳过"), rules.skippedDirectiveSamples, std::nullopt, false);
    addGroup(QStringLiteral("无法识别 · 已跳过"), rules.rejectedLines, rules.rejectedLines.size(), true);
    if (groups->count() > 0) {
        auto* toggle = new AppButton(ButtonKind::text, QStringLiteral("查看明细"));
        toggle->setObjectName(QStringLiteral("rule_import_summary_toggle"));
        column->addWidget(toggle, 0, Qt::AlignLeading);
        column->addWidget(details);
        details->hide();
        connect(toggle, &QPushButton::clicked, this, [toggle, details] {
            details->setVisible(details->isHidden());
            toggle->setText(details->isHidden() ? QStringLiteral("查看明细") : QStringLiteral("收起明细"));
        });
    } else {
        delete details;
    }
    if (rules.localOnlyCount() > 0)
        addText(column, appTextTheme::bodySmall, QStringLiteral("「仅本机生效」的规则不会同步到云端。"), "");
    addText(column, appTextTheme::dialogContent, note, "");
}

ImportConfirmDialog::ImportConfirmDialog(const QString& title, const RuleFileParseResult& rules,
                                         const QString& note, QWidget* question, QWidget* parent)
    : DialogSurface(parent) {
    setObjectName(QStringLiteral("rule_import_dialog"));
    setPreferredWidth(468);
    content().setSpacing(12);
    content().addWidget(new TextLabel(appTextTheme::dialogTitle, title));
    if (question)
        content().addWidget(question);
    content().addWidget(new RuleImportSummary(rules, note));
    auto* cancel = new DialogButton(QStringLiteral("取消"));
    auto* confirm = new DialogButton(QStringLiteral("本地生效并同步"), true);
    confirm->setObjectName(QStringLiteral("rule_import_confirm"));
    setButtons({cancel, confirm});
    connect(cancel, &QPushButton::clicked, this, &ImportConfirmDialog::cancelled);
    connect(confirm, &QPushButton::clicked, this, &ImportConfirmDialog::confirmed);
}

Task<std::optional<QString>> askImportName(const QWidget* context, ChosenRuleFile file) {
    using Name = std::optional<QString>;
    const auto answer = co_await showAppDialog<Name>(context, [&file](std::function<void(Name)> close) {
        auto* name = new FormTextField(QStringLiteral("规则组名称"));
        name->setObjectName(QStringLiteral("rule_import_name"));
        name->editor().setMaxLength(64);
        name->setInputAction(FormTextField::InputAction::done);
        name->setText(file.suggestedName);
        auto* dialog = new ImportConfirmDialog(
            QStringLiteral("确认导入规则文件"), file.rules,
            QStringLiteral("确认后先写入本机并应用，云端同步失败时会保留并重试。"), name);
        const auto confirm = [name, close] {
            if (const QString text = trimmed(name->text()); !text.isEmpty())
                close(text);
        };
        QObject::connect(name, &FormTextField::submitted, dialog, confirm);
        QObject::connect(dialog, &ImportConfirmDialog::confirmed, dialog, confirm);
        QObject::connect(dialog, &ImportConfirmDialog::cancelled, dialog, [close] { close(std::nullopt); });
        return dialog;
    });
    co_return answer.value_or(std::nullopt);
}

Task<bool> askMergeImport(const QWidget* context, RuleFileParseResult rules) {
    const auto answer = co_await showAppDialog<bool>(context, [&rules](std::function<void(bool)> close) {
        auto* dialog =
            new ImportConfirmDialog(QStringLiteral("确认合并规则文件"), rules,
                                    QStringLiteral("本次为合并导入，不会删除文件中未出现的现有规则。"));
        QObject::connect(dialog, &ImportConfirmDialog::confirmed, dialog, [close] { close(true); });
        QObject::connect(dialog, &ImportConfirmDialog::cancelled, dialog, [close] { close(false); });
        return dialog;
    });
    co_return answer.value_or(false);
}

} // namespace vossik
