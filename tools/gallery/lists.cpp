// Lists, tables, values, pictures and the notices of pages.
#include "page.h"
#include "sheets.h"
#include "ui/common/data_table.h"
#include "ui/common/dialogs.h"
#include "ui/common/notices.h"
#include "ui/common/service_image.h"
#include "ui/common/value_row.h"

#include <QHBoxLayout>

namespace vossik {

// Builds sheets of lists and tables, of notices, and of values and pictures, and two that open a
// dialog over the notices. Each makes a Page for the window, adds its elements section by section
// and returns it. The two dialog sheets go through withDialog, which takes the page of
// noticesSheet as the background and lets detailDialog build the content to suit the side or the
// bottom. Most texts are given in Chinese and English together, so an element can change its
// language without being built again.
QWidget* listsSheet(QWidget* window) {
    auto* page = new Page(window);
    // Sets the icon, the texts and the selection for every index, so a row that is filled a second
    // time keeps nothing from before. Index 1 is Tokyo 2, selected and with a dash for its
    // latency; index 2 is Tokyo 3 with the favourite icon and 40 + 31 * 2 = 102ms.
    const auto fill = [](TextRow& row, int index) {
        row.setIcon(index == 2 ? Icon::favorite : Icon::server);
        row.setTexts(QStringLiteral("Tokyo %1").arg(index + 1), QStringLiteral("VLESS  ·  1.5x"),
                     index == 1 ? QStringLiteral("—") : QStringLiteral("%1ms").arg(40 + 31 * index));
        row.setSelected(index == 1);
    };
    // The height is fixed and the count is far larger than what fits, so the list has to scroll
    // within itself and the page does not grow with it.
    const auto add = [&](const QString& title, RowList* list, int height) {
        list->setFixedHeight(height);
        list->setCount(100'000);
        page->section(title).addWidget(list);
    };
    add(QStringLiteral("RowList of TextRow"), RowList::of<TextRow>(fill), 4 * 64);
    auto* grid = RowList::of<TextRow>(fill);
    // The width and the gaps are set before add gives the list its count, so it is laid out in
    // cells from the start.
    grid->setCellWidth(430);
    grid->setGaps(8, 4);
    add(QStringLiteral("RowList with cells"), grid, 3 * 68);

    // The function returns one text for each column, in the order of the columns, so a new column
    // needs a new text below. Row 0 is dated 2026-12-31 and row 3 2026-12-28. From row 22 on, the
    // day would have only one digit.
    auto* table = new DataTable({{.title = {u"时间", u"Time"}, .share = 2},
                                 {.title = {u"节点", u"Node"}, .share = 3},
                                 {.title = {u"上传", u"Upload"}, .share = 2, .isNumber = true},
                                 {.title = {u"下载", u"Download"}, .share = 2, .isNumber = true}},
                                [](int row) {
                                    return QStringList{QStringLiteral("2026-12-%1 08:30").arg(31 - row),
                                                       QStringLiteral("Tokyo %1").arg(row + 1),
                                                       QStringLiteral("12.34 MB"), QStringLiteral("1.50 GB")};
                                });
    table->rows().setCount(4);
    table->setFixedHeight(230);
    page->add(table);
    return page;
}

QWidget* noticesSheet(QWidget* window) {
    auto* page = new Page(window);
    page->section(QStringLiteral("StatusChip"))
        .addWidget(row({new StatusChip({u"未连接", u"Inactive"}),
                        new StatusChip({u"运行中", u"Active"}, &AppPalette::accent),
                        new StatusChip({u"已支付", u"Paid"}, &AppPalette::success, Icon::success),
                        new StatusChip({u"剩余 19.0 GB (81%)", u"19.0 GB left (81%)"}, &AppPalette::warning,
                                       Icon::speed),
                        new StatusChip({u"已过期", u"Expired"}, &AppPalette::danger, Icon::clock)},
                       8));

    QVBoxLayout& banners = page->section(QStringLiteral("Banner"));
    auto* plain = new Banner(&AppPalette::info, Icon::info,
                             {u"更改将在下次连接时生效。", u"Changes apply from the next connection."});
    plain->setClosable();
    auto* warning = new Banner(&AppPalette::warning, Icon::warning,
                               {u"请在到期前续订，以免中断。", u"Renew before it ends to stay connected."},
                               {u"订阅将在两天后到期", u"Your subscription ends in two days"});
    warning->addAction({u"续订", u"Renew"});
    // The function ignores the palette it is given, so this banner has the same colour in every
    // theme, unlike the two above that point to a colour of the palette.
    auto* working = new Banner([](const AppPalette&) { return QColor(0x3A, 0x3A, 0x3A); }, Icon::none,
                               {u"连接已断开，正在自动重连…", u"Connection lost, reconnecting…"}, {},
                               Banner::Fill::solid);
    working->setWorking();
    auto* blocked =
        new Banner([](const AppPalette&) { return QColor(0xB0, 0x00, 0x20); }, Icon::warning,
                   {u"所有联网已被阻断，正在自动重连…", u"All traffic is blocked while reconnecting…"},
                   {u"断网保护已启用", u"Kill switch active"}, Banner::Fill::solid);
    blocked->addAction({u"断开并恢复上网", u"Disconnect (go online)"});
    // The order in this list is the order on the page.
    for (Banner* banner : {plain, warning, working, blocked})
        banners.addWidget(banner);

    QVBoxLayout& usage = page->section(QStringLiteral("UsageBar"));
    // Runs from a share that is barely more than nothing to a full bar. The colour is chosen here
    // for each share and not worked out by the bar. All pairs must have the same type for the list
    // to compile, so the last share is 1.0 and not 1.
    for (const auto& [share, tone] :
         {std::pair(0.004, &AppPalette::accent), std::pair(0.4, &AppPalette::accent),
          std::pair(0.85, &AppPalette::warning), std::pair(1.0, &AppPalette::danger)}) {
        auto* bar = new UsageBar(tone);
        bar->setShare(share);
        usage.addWidget(bar);
    }
    // Has no share, as there is no total to measure against.
    auto* endless = new UsageBar;
    endless->setEndless();
    usage.addWidget(endless);
    return page;
}

QWidget* valuesSheet(QWidget* window) {
    auto* page = new Page(window);
    QVBoxLayout& values = page->section(QStringLiteral("ValueRow"));
    auto* server = new ValueRow({u"服务器", u"Server"}, QStringLiteral("node-17.example.com:443"));
    server->setMonospaced();
    server->setCopyable();
    values.addWidget(new ValueRow({u"节点", u"Node"}, QStringLiteral("Tokyo 1")));
    values.addWidget(server);
    // A long label beside a long identifier without spaces, to show how the row shares out its
    // width when both want more.
    values.addWidget(
        new ValueRow({u"诊断代码与关联标识", u"Diagnostic code and identifier"},
                     QStringLiteral("device-list-0f8fad5b-d9cb-469f-a165-70867728950e-and-more")));

    auto* log = new LogBox({u"日志", u"Log"});
    log->setText(QStringLiteral("[2026-12-31 08:30] Session started\n  Node: Tokyo 1\n  Upload: 12.34 MB\n"
                                "[2026-12-31 08:30] Session ended"));
    page->section(QStringLiteral("LogBox")).addWidget(log);

    auto* code = new QrCode(180);
    // The code is only a picture, so a screen reader has nothing to read out unless it is given a
    // name.
    code->setAccessibleName(QStringLiteral("QR"));
    code->setText(QStringLiteral("https://example.com/link/0f8fad5b-d9cb-469f-a165-70867728950e"));
    auto* logo = new ServiceImage({}, {});
    logo->show({}, QStringLiteral("Example"));
    // A radius of 24 is half of the size of 48, which makes the picture round.
    auto* portrait = new ServiceImage({}, {.size = 48, .radius = 24, .letterSize = 18});
    portrait->show({}, QStringLiteral("someone@example.com"));
    page->section(QStringLiteral("QrCode, ServiceImage")).addWidget(row({code, logo, portrait}, 16));
    return page;
}

// Builds the dialog for one placement. It does not close itself: close comes from showAppDialog
// and ends the dialog with a result, which is false when the header asks for it.
static QWidget* detailDialog(DialogPlacement placement, const std::function<void(bool)>& close) {
    auto* surface = new DialogSurface;
    auto* header = new DialogHeader({u"连接详情", u"Connection details"});
    // The lambda holds a copy of close, because the reference ends when this function returns.
    // With the surface as its context the connection ends when the surface is destroyed.
    QObject::connect(header, &DialogHeader::closeRequested, surface, [close] { close(false); });
    // Added before the header, as the content stacks from top to bottom and the handle belongs at
    // the upper edge.
    if (placement == DialogPlacement::bottom)
        surface->content().addWidget(new SheetHandle);
    surface->content().addWidget(header);
    surface->content().addWidget(new ValueRow({u"节点", u"Node"}, QStringLiteral("Tokyo 1")));
    surface->content().addWidget(new ValueRow({u"时长", u"Duration"}, QStringLiteral("2h 0m 7s")));
    // At the side the surface may grow to the full height. The stretch takes up the spare room, so
    // the rows stay together at the top and don't spread out.
    if (placement == DialogPlacement::side) {
        surface->setSizePolicy(QSizePolicy::Preferred, QSizePolicy::Expanding);
        surface->content().addStretch();
    }
    surface->setButtons({new DialogButton(&AppLocalizations::cancel),
                         new DialogButton({u"断开安全连接并清理", u"Disconnect secure connection"}, true)});
    return surface;
}

// Opens the dialog over a page that is full of elements, so that the picture also shows what lies
// behind it. The dialog is not waited for: the page is returned while it is still open.
static QWidget* withDialog(QWidget* window, DialogPlacement placement) {
    QWidget* page = noticesSheet(window);
    showAppDialog<bool>(
        page, [placement](auto close) { return detailDialog(placement, close); }, true, placement)
        .detach();
    return page;
}

QWidget* sidePanelSheet(QWidget* window) {
    return withDialog(window, DialogPlacement::side);
}

QWidget* bottomSheetSheet(QWidget* window) {
    return withDialog(window, DialogPlacement::bottom);
}

} // namespace vossik
