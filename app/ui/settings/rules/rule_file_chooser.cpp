/*
 * Takes a rule file from the file dialog to a confirmed import. RuleFileChooser::choose picks the
 * file, settles the action for lines that name none, parses, and refuses files with conflicts or
 * without usable rules. The caller then asks for confirmation with askImportName for a group of
 * its own or askMergeImport for an existing one; both show the same RuleImportSummary of the parse
 * result. No answer means no import all the way through, whereas a file that is too large throws
 * and leaves the message to the caller.
 */
#include "ui/settings/rules/rule_file_chooser.h"

#include "base/async/worker.h"
#include "base/files.h"
#include "base/regex.h"
#include "base/text.h"
#include "routing_rules/rule_refusal.h"
#include "ui/common/app_button.h"
#include "ui/common/feedback_toast.h"
#include "ui/common/text_fields.h"

#include <QFileInfo>
#include <QVBoxLayout>

namespace vossik {

namespace {

const UiText detailsLabel(u"查看明细", u"Show details");

// Suggests a name from the file's name without its last known extension: "home.list.txt" becomes
// "home.list". A file called just ".txt" leaves nothing, so the general name is used.
QString nameFor(const QWidget* page, const QString& path) {
    static const QRegularExpression extension = regex(u"\\.(txt|list|conf|ya?ml)$");
    const QString name = trimmed(QFileInfo(path).fileName().remove(extension));
    return name.isEmpty() ? UiText(u"导入规则", u"Imported rules").in(page) : name;
}

void checkSize(qint64 size) {
    // A file of exactly the greatest size is still accepted.
    if (size > maximumRuleFileSize)
        throw RuleRefusal(u"文件超过 5 MiB", u"The file exceeds 5 MiB");
}

Task<RuleFileParseResult> parseFile(QString path, RuleAction defaultAction) {
    constexpr qint64 smallFile = 131'072;
    const qint64 size = QFileInfo(path).size();
    // Checked again although choose() has done so: the question about the default action may have
    // been open in between, and the file may have grown.
    checkSize(size);
    // Path and action are copied into the function because it may run on another thread.
    const auto parse = [path, defaultAction] { return parseRuleFileBytes(readFile(path), defaultAction); };
    // Up to 128 KiB the file is read and parsed right here, which saves the trip to the worker;
    // anything larger would hold up the interface for too long.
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
                          {u"文件中已写明 DIRECT / PROXY / REJECT 的规则不受此选项影响。",
                           u"Rules that name DIRECT / PROXY / REJECT in the file are not affected."});
        text->setMaximumLines(0);
        // Each button answers with its own action, cancel with none. The outer function may refer
        // to close, as it is used only within this constructor, but the handler needs a copy that
        // outlasts it.
        const auto button = [&close](const UiText& label, std::optional<RuleAction> action, bool isFilled) {
            auto* button = new DialogButton(label, isFilled);
            // Cancel has no action to take an object name from and stays without one.
            if (action)
                button->setObjectName(QStringLiteral("rule_default_") + wireText(*action));
            connect(button, &QPushButton::clicked, button, [close, action] { close(action); });
            return button;
        };
        auto* title = new TextLabel(appTextTheme::dialogTitle, {u"无动作规则默认如何处理？",
                                                                u"What becomes of rules without an action?"});
        title->setMaximumLines(0);
        content().setSpacing(12);
        content().addWidget(title);
        content().addWidget(text);
        setButtons({button(&AppLocalizations::cancel, std::nullopt, false),
                    button(actionLabel(RuleAction::direct), RuleAction::direct, false),
                    button({u"屏蔽", u"Block"}, RuleAction::block, false),
                    button(actionLabel(RuleAction::proxy), RuleAction::proxy, true)});
    }
};

Task<std::optional<RuleAction>> askDefaultAction(const QWidget* context) {
    const auto answer = co_await showAppDialog<std::optional<RuleAction>>(
        context, [](auto close) { return new DefaultActionDialog(std::move(close)); });
    // Closing the dialog without an answer and pressing cancel both come out as no action.
    co_return answer.value_or(std::nullopt);
}

QList<UiText> asTexts(const QStringList& lines) {
    return {lines.begin(), lines.end()};
}

QList<UiText> foldedTexts(const QList<FoldedRule>& rules) {
    QList<UiText> texts;
    // Names the earlier rule and its action with each line, since that action is the one that
    // applies and may not be what the line itself says.
    for (const FoldedRule& rule : rules)
        texts += filled({u"%1（云端会与 \"%2\" 合并为同一条，动作以先出现的 %3 为准）",
                         u"%1 (the cloud merges it with the earlier \"%2\", whose action %3 applies)"},
                        rule.line, rule.earlier.host, wireText(rule.earlier.action).toUpper());
    return texts;
}

UiText nothingImportableMessage(const RuleFileParseResult& rules) {
    // Collects the reasons why nothing was left. Kinds without samples add nothing, because
    // formatSamples returns an empty text for them.
    return UiText(u"文件中没有可导入的规则", u"The file has no rules to import") +
           formatSamples(asTexts(rules.rejectedLines)) +
           formatSamples(asTexts(rules.skippedDirectiveSamples),
                         {u"含本机不支持的指令，", u"directives that this device does not support, "}) +
           formatSamples(localOnlyTexts(rules.localOnlySamples()),
                         {u"含服务端不接受的规则，", u"rules that the service does not accept, "});
}

} // namespace

// Makes an addition in brackets, with its own leading space so that it can follow a sentence
// directly. At most three samples are named: a, b, c and d without a prefix give " (such as: a, b,
// c …)".
UiText formatSamples(const QList<UiText>& samples, const UiText& prefix) {
    if (samples.isEmpty())
        return {};
    return filled({u"（%1如：%2%3）", u" (%1such as: %2%3)"}, prefix,
                  joined(samples.mid(0, 3), {u"、", u", "}),
                  samples.size() > 3 ? UiText(u" 等", u" …") : UiText());
}

ScopedTaskOf<std::optional<ChosenRuleFile>> RuleFileChooser::choose(std::optional<RuleAction> defaultAction) {
    const QString path = co_await m_chooseFile();
    if (path.isEmpty())
        co_return std::nullopt;
    // Refuses a large file before the user is asked anything about it.
    checkSize(QFileInfo(path).size());
    // Asked only if the caller has not settled the action. The parameter is reused for the answer,
    // so from the next check on it has a value.
    if (!defaultAction)
        defaultAction = co_await askDefaultAction(m_page);
    if (!defaultAction)
        co_return std::nullopt;
    // The parser gets the default action, so the entries already carry it; it is returned as well
    // for callers that need it.
    ChosenRuleFile file{.rules = co_await parseFile(path, *defaultAction),
                        .defaultAction = *defaultAction,
                        .suggestedName = nameFor(m_page, path)};
    // One conflict is enough to refuse the whole file, as there is no telling which action is
    // meant. This comes before the check for an empty result, so that conflicts are named as the
    // reason.
    if (const qsizetype conflicts = file.rules.conflictingLines.size(); conflicts > 0) {
        showAppSnackBar(
            m_page,
            filled({u"文件中同一规则存在不同动作，请先消除 %1 处冲突",
                    u"The same rule has different actions in the file. Resolve these conflicts first: %1"},
                   QString::number(conflicts)),
            SnackBarKind::error);
        co_return std::nullopt;
    }
    // The message gives samples of what was dropped, and the empty result tells the caller to stop
    // without a message of its own.
    if (file.rules.entries.isEmpty()) {
        showAppSnackBar(m_page, nothingImportableMessage(file.rules), SnackBarKind::warning);
        co_return std::nullopt;
    }
    co_return file;
}

// --- What will be taken ---

RuleImportSummary::RuleImportSummary(const RuleFileParseResult& rules, const UiText& note, QWidget* parent)
    : QWidget(parent) {
    auto* column = new QVBoxLayout(this);
    column->setContentsMargins({});
    column->setSpacing(8);
    const auto addText = [](QVBoxLayout* place, const TextStyle& style, const UiText& text, const char* key) {
        auto* label = new TextLabel(style, text);
        label->setMaximumLines(0);
        label->setObjectName(QString::fromLatin1(key));
        place->addWidget(label);
        return label;
    };
    addText(column, appTextTheme::titleMedium,
            filled({u"可导入 %1 条", u"%1 rules to import"}, QString::number(rules.entries.size())),
            "rule_import_summary_headline");
    QList<UiText> counts;
    // Leaves out whatever is zero. Two local rules and one unknown line give "On this device
    // alone: 2 · Not recognised: 1", and if nothing is left the whole line is omitted below.
    const auto count = [&counts](const UiText& name, qsizetype number) {
        if (number > 0)
            counts += name + QString::number(number);
    };
    count({u"仅本机生效 ", u"On this device alone: "}, rules.localOnlyCount());
    count({u"重复 ", u"Repeated: "}, rules.duplicateLines);
    count({u"跳过注释/指令 ", u"Comments/directives skipped: "}, rules.skippedLines);
    count({u"无法识别 ", u"Not recognised: "}, rules.rejectedLines.size());
    count({u"云端合并 ", u"Merged in the cloud: "}, rules.serverFoldedCount);
    if (!counts.isEmpty())
        addText(column, appTextTheme::bodySmall, joined(counts, QStringLiteral(" · ")),
                "rule_import_summary_counts");

    // Has no parent yet: it is either put into the column below, which takes it over, or deleted
    // there.
    auto* details = new QWidget;
    details->setObjectName(QStringLiteral("rule_import_summary_details"));
    auto* groups = new QVBoxLayout(details);
    groups->setContentsMargins({});
    groups->setSpacing(4);
    // Without a count only these samples are known.
    const auto addGroup = [&](const UiText& title, const QList<UiText>& lines, std::optional<qsizetype> total,
                              bool isWarning) {
        // A group without lines gets no heading either, which is what lets the count of the layout
        // tell whether there are details at all.
        if (lines.isEmpty())
            return;
        // Five lines at most are shown. With a total of 12 the heading says 12 and a last line
        // says that 7 more are not shown; three lines without a total are announced as "3
        // examples", with no word about a rest.
        const QList<UiText> samples = lines.mid(0, 5);
        const UiText number = total ? UiText(u"%1 条", u"%1") : UiText(u"示例 %1 条", u"%1 examples");
        auto* heading = addText(groups, appTextTheme::labelLarge,
                                filled({u"%1（%2）", u"%1 (%2)"}, title,
                                       filled(number, QString::number(total.value_or(samples.size())))),
                                "");
        if (isWarning)
            heading->setColor(&AppPalette::warning);
        for (const UiText& line : samples)
            addText(groups, appTextTheme::bodySmall, QStringLiteral("· ") + line, "");
        if (total && *total > samples.size())
            addText(groups, appTextTheme::bodySmall,
                    filled({u"· 还有 %1 条未展示", u"· %1 more are not shown"},
                           QString::number(*total - samples.size())),
                    "");
    };
    addGroup({u"仅本机生效 · 不会同步到云端", u"On this device alone · not synced to the cloud"},
             localOnlyTexts(rules.localOnlySamples()), rules.localOnlyCount(), true);
    addGroup(
        {u"云端会合并 · 动作以先出现的那条为准", u"Merged in the cloud · the first one's action applies"},
        foldedTexts(rules.serverFoldedConflicts), std::nullopt, false);
    addGroup({u"本机不支持的指令 · 已跳过", u"Directives that this device does not support · skipped"},
             asTexts(rules.skippedDirectiveSamples), std::nullopt, false);
    // Only the lines that can be shown are converted, but the total counts all of them, so the
    // number of those left out is right.
    addGroup({u"无法识别 · 已跳过", u"Not recognised · skipped"}, asTexts(rules.rejectedLines.mid(0, 5)),
             rules.rejectedLines.size(), true);
    if (groups->count() > 0) {
        auto* toggle = new AppButton(ButtonKind::text, detailsLabel);
        toggle->setObjectName(QStringLiteral("rule_import_summary_toggle"));
        column->addWidget(toggle, 0, Qt::AlignLeading);
        column->addWidget(details);
        details->hide();
        // The text is chosen after the switch, from the new state. isHidden() is the widget's own
        // state and does not depend on whether the dialog around it is visible.
        connect(toggle, &QPushButton::clicked, this, [toggle, details] {
            details->setVisible(details->isHidden());
            toggle->setText(details->isHidden() ? detailsLabel : UiText(u"收起明细", u"Hide details"));
        });
    } else {
        // It was not added to the column, so nobody else would delete it.
        delete details;
    }
    if (rules.localOnlyCount() > 0)
        addText(column, appTextTheme::bodySmall,
                {u"「仅本机生效」的规则不会同步到云端。",
                 u"Rules that work on this device alone are not synced to the cloud."},
                "");
    addText(column, appTextTheme::dialogContent, note, "");
}

ImportConfirmDialog::ImportConfirmDialog(const UiText& title, const RuleFileParseResult& rules,
                                         const UiText& note, QWidget* question, QWidget* parent)
    : DialogSurface(parent) {
    setObjectName(QStringLiteral("rule_import_dialog"));
    setPreferredWidth(468);
    content().setSpacing(12);
    content().addWidget(new TextLabel(appTextTheme::dialogTitle, title));
    // Optional: a merge has nothing to ask and passes none.
    if (question)
        content().addWidget(question);
    content().addWidget(new RuleImportSummary(rules, note));
    auto* cancel = new DialogButton(&AppLocalizations::cancel);
    auto* confirm = new DialogButton({u"本地生效并同步", u"Apply and sync"}, true);
    confirm->setObjectName(QStringLiteral("rule_import_confirm"));
    setButtons({cancel, confirm});
    // The buttons only emit signals and leave the dialog open, so whoever shows it can turn down a
    // confirmation, as askImportName does with an empty name.
    connect(cancel, &QPushButton::clicked, this, &ImportConfirmDialog::cancelled);
    connect(confirm, &QPushButton::clicked, this, &ImportConfirmDialog::confirmed);
}

Task<std::optional<QString>> askImportName(const QWidget* context, ChosenRuleFile file) {
    using Name = std::optional<QString>;
    const auto answer = co_await showAppDialog<Name>(context, [&file](std::function<void(Name)> close) {
        auto* name = new FormTextField({u"规则组名称", u"Name of the rule group"});
        name->setObjectName(QStringLiteral("rule_import_name"));
        // Applies to the suggestion too: the line edit cuts a longer name to 64 characters.
        name->editor().setMaxLength(64);
        name->setInputAction(FormTextField::InputAction::done);
        name->setText(file.suggestedName);
        auto* dialog = new ImportConfirmDialog({u"确认导入规则文件", u"Import this rule file?"}, file.rules,
                                               {u"确认后先写入本机并应用，云端同步失败时会保留并重试。",
                                                u"The rules are saved and applied on this device first. If "
                                                u"syncing to the cloud fails, they are kept "
                                                u"and it is tried again."},
                                               name);
        // Enter and the button share this check. Spaces around the name are dropped; if nothing
        // remains, the field shows an error and the dialog stays open, so close() gets no empty
        // name.
        const auto confirm = [name, close] {
            if (const QString text = trimmed(name->text()); !text.isEmpty())
                close(text);
            else
                name->setMessage({u"请输入名称", u"Enter a name"}, true);
        };
        QObject::connect(name, &FormTextField::submitted, dialog, confirm);
        QObject::connect(dialog, &ImportConfirmDialog::confirmed, dialog, confirm);
        QObject::connect(dialog, &ImportConfirmDialog::cancelled, dialog, [close] { close(std::nullopt); });
        return dialog;
    });
    // An empty result covers both cancelling and a dialog that ended without an answer.
    co_return answer.value_or(std::nullopt);
}

// The rules are taken by value so that they last as long as the coroutine, as the dialog is built
// from a reference to them.
Task<bool> askMergeImport(const QWidget* context, RuleFileParseResult rules) {
    const auto answer = co_await showAppDialog<bool>(context, [&rules](std::function<void(bool)> close) {
        auto* dialog =
            new ImportConfirmDialog({u"确认合并规则文件", u"Merge this rule file?"}, rules,
                                    {u"本次为合并导入，不会删除文件中未出现的现有规则。",
                                     u"This merges: existing rules that are not in the file stay."});
        QObject::connect(dialog, &ImportConfirmDialog::confirmed, dialog, [close] { close(true); });
        QObject::connect(dialog, &ImportConfirmDialog::cancelled, dialog, [close] { close(false); });
        return dialog;
    });
    // Without an answer nothing is merged.
    co_return answer.value_or(false);
}

} // namespace vossik
