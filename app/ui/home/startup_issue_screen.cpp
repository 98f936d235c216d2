#include "ui/home/startup_issue_screen.h"

#include "ui/common/app_button.h"
#include "ui/common/text_label.h"

#include <QPainter>
#include <QVBoxLayout>

namespace vossik {

constexpr QRgb screenColor = 0xFF0B0D11, titleColor = 0xFFF4F6F8, bodyColor = 0xFFA8B0BC;

struct IssueTexts {
    Icon icon;
    UiText title;
    UiText body;
    UiText button;
};

static IssueTexts textsOf(const StartupIssue& issue) {
    const UiText checkAgain(u"重新检测", u"Check again");
    if (issue.areChecksRunning)
        return {
            Icon::waiting,
            {u"环境检测仍在进行", u"Environment checks are still running"},
            {u"为避免配置迁移或系统路由恢复发生冲突，连接功能暂时保持关闭。请稍后重试。",
             u"Connection stays disabled to avoid racing configuration migration or system-route recovery. "
             u"Try again shortly."},
            checkAgain};
    if (issue.otherClient)
        return {
            Icon::shieldAlert,
            {u"客户端已在运行", u"The client is already running"},
            {QString(QStringLiteral("另一个客户端（%1）正在使用您的设置。请先退出它，然后点「重试」。")
                         .arg(*issue.otherClient)),
             QString(QStringLiteral("Another client of yours (%1) uses your settings. Quit it first, then "
                                    "press Retry.")
                         .arg(*issue.otherClient))},
            &AppLocalizations::retry};
    if (issue.closedFolder)
        return {
            Icon::shieldAlert,
            {u"无法写入客户端文件夹", u"Nothing can be stored"},
            {QString(QStringLiteral(
                         "客户端无法写入保存设置的文件夹 %1。请允许您的账户写入该文件夹，然后点「重试」。")
                         .arg(*issue.closedFolder)),
             QString(QStringLiteral("The client cannot write to the folder of your settings, %1. Give your "
                                    "account the right to write there, then press Retry.")
                         .arg(*issue.closedFolder))},
            &AppLocalizations::retry};
    if (issue.isServerUnreachable)
        return {
            Icon::noWifi,
            {u"无法连接到服务器", u"Couldn't reach the server"},
            {u"启动需要先从服务器获取配置，但在限定时间内没有服务器应答。请检查网络（如已开启其他代理或 "
             u"VPN，请先关闭），然后点「重试」；应用也会自动重试。",
             u"The app needs the server's configuration before it can start, but no server answered in time. "
             u"Check your network (turn off any other proxy or VPN first), then tap Retry. The app also "
             u"retries on its own."},
            &AppLocalizations::retry};
    return {
        Icon::shieldAlert,
        {u"启动环境检测失败", u"Environment checks failed"},
        {u"为保护本地配置与网络状态，应用没有继续启动。请重新启动应用后再试。",
         u"The app stopped before authentication to protect local configuration and network state. Restart "
         u"the app and try again."},
        checkAgain};
}

StartupIssueScreen::StartupIssueScreen(const StartupIssue& issue, std::function<void()> retry,
                                       QWidget* parent)
    : QWidget(parent) {
    const IssueTexts texts = textsOf(issue);
    const auto fixed = [](QRgb color) { return [color](const AppPalette&) { return QColor(color); }; };
    auto* content = new QWidget;
    content->setMaximumWidth(460);
    auto* column = new QVBoxLayout(content);
    column->setContentsMargins({});
    column->setSpacing(0);
    column->addWidget(new Badge(new IconLabel(texts.icon, 26, &AppPalette::accent), &AppPalette::accent,
                                {.size = 56, .radius = 16, .fill = 0.14}),
                      0, Qt::AlignHCenter);
    column->addSpacing(24);
    auto* title = centredText({24, 700, 1.3}, texts.title);
    title->setColor(fixed(titleColor));
    column->addWidget(title);
    column->addSpacing(12);
    auto* body = centredText({15, 400, 1.55}, texts.body);
    body->setColor(fixed(bodyColor));
    column->addWidget(body);
    if (retry) {
        auto* button = new AppButton(ButtonKind::filled, texts.button);
        button->setObjectName(QStringLiteral("startup_issue_retry"));
        connect(button, &QPushButton::clicked, this, [retry = std::move(retry)] { retry(); });
        column->addSpacing(28);
        column->addWidget(button);
    }

    auto* scroll = new ScrollColumn;
    scroll->content().setContentsMargins(24, 24, 24, 24);
    auto* middle = new QHBoxLayout;
    middle->addStretch(1);
    middle->addWidget(content, 1000);
    middle->addStretch(1);
    scroll->content().addStretch();
    scroll->content().addLayout(middle);
    scroll->content().addStretch();
    auto* layout = new QVBoxLayout(this);
    layout->setContentsMargins({});
    layout->addWidget(scroll);
}

QColor StartupIssueScreen::backdrop(const AppPalette&) const {
    return QColor(screenColor);
}

void StartupIssueScreen::paintEvent(QPaintEvent*) {
    QPainter(this).fillRect(rect(), QColor(screenColor));
}

} // namespace vossik
