#include "ui/settings/crash_test_card.h"

#include "ui/common/app_button.h"
#include "ui/common/dialogs.h"
#include "ui/common/flow_layout.h"
#include "ui/common/text_label.h"

#include <QHBoxLayout>

namespace vossik {

CrashTestCard::CrashTestCard(const std::vector<CrashTrigger>& triggers, LogLine log, QWidget* parent)
    : Panel(
          [](const AppPalette& palette) {
              return Surface{.background = colorWithAlpha(palette.danger, 0.04),
                             .border = colorWithAlpha(palette.danger, 0.35),
                             .radius = 20};
          },
          parent)
    , m_log(std::move(log)) {
    setObjectName(QStringLiteral("tools_crash_tests"));
    auto* about = new TextLabel(
        {14, 400, 1.45, &AppPalette::textSecondary},
        {u"触发 libvlkcore 的 panic/SIGSEGV/SIGFPE 并验证上报链路。生产构建不会导出这三个 "
         u"FFI,本区块不会显示。",
         u"Drives libvlkcore through a panic / SIGSEGV / SIGFPE so we can verify the crash file lands in the "
         u"crash dir, survives a relaunch, and reaches the server. Production builds don't export these "
         u"three "
         u"FFI symbols, so this panel is invisible there."});
    about->setMaximumLines(0);
    auto* header = new QHBoxLayout;
    header->setSpacing(10);
    header->addWidget(new IconLabel(Icon::bug, 22, &AppPalette::danger));
    header->addWidget(
        new TextLabel(appTextTheme::titleSmall, {u"崩溃捕获测试(仅 QA)", u"Crash capture tests (QA only)"}),
        1);
    auto* buttons = new FlowLayout(10);
    for (const CrashTrigger& trigger : triggers) {
        auto* button = new AppButton(
            [](const AppTheme& theme) {
                ButtonStyle style = appButtonStyle(theme, ButtonKind::outlined);
                style.border = colorWithAlpha(theme.palette.danger, 0.6);
                style.padding = {16, 12};
                return style;
            },
            [name = trigger.name](const AppLocalizations& strings) {
                return UiText(u"触发 ", u"Trigger ").in(strings) + name;
            });
        button->setObjectName(QStringLiteral("tools_crash_") + trigger.name.section(u' ', 0, 0));
        connect(button, &QPushButton::clicked, this, [this, trigger] { confirmCrashTrigger(trigger); });
        buttons->addWidget(button);
    }
    auto* column = new QVBoxLayout(this);
    column->setContentsMargins(16, 16, 16, 16);
    column->setSpacing(12);
    column->addLayout(header);
    column->addWidget(about);
    column->addLayout(buttons);
}

ScopedTask CrashTestCard::confirmCrashTrigger(CrashTrigger trigger) {
    const QString name = trigger.name.section(u' ', 0, 0);
    const bool isWanted = co_await showConfirmDialog(
        this,
        {.icon = Icon::bug,
         .title =
             [name](const AppLocalizations& strings) {
                 return UiText(u"确认触发 %1?", u"Trigger %1 now?").in(strings).arg(name);
             },
         .message =
             {u"这会立刻终止本应用,下次启动会把 crash dump 上传到后端。请先确认没有未保存的操作。",
              u"This will immediately kill the app. The crash dump will be uploaded on next launch. Make "
              u"sure you have no unsaved work before confirming."},
         .confirmLabel =
             [name](const AppLocalizations& strings) {
                 return UiText(u"触发 %1", u"Crash now").in(strings).replace(QStringLiteral("%1"), name);
             },
         .cancelLabel = &AppLocalizations::cancel,
         .isDestructive = true});
    if (!isWanted)
        co_return;
    m_log(QStringLiteral("[Tools] Debug crash trigger confirmed: %1 — invoking now").arg(name));
    trigger.run();
}

} // namespace vossik
