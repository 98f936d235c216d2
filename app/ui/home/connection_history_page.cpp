/*
 * Lists the past connections and lets the user open, remove or clear them. Changes in the settings
 * arrive through an observer in show(), which keeps a copy in m_sessions and tells the row list
 * how many there are; the rows then read that copy by index. fitWindow() swaps the table for
 * cards, or back, when the width crosses a limit. Removing goes the other way: the settings
 * service is asked, and a write that fails is told in a snack bar.
 */
#include "ui/home/connection_history_page.h"

#include "ui/common/data_table.h"
#include "ui/common/dialogs.h"
#include "ui/common/feedback_toast.h"
#include "ui/common/text_label.h"
#include "ui/home/history_card.h"
#include "ui/home/session_detail.h"
#include "ui/home/session_texts.h"

#include <QVBoxLayout>

namespace vossik {

// Two separate limits: at 700 the page has a table already, but still the small side margins.
constexpr int narrowBelow = 600, spaciousFrom = 768;

static QWidget* emptyPanel() {
    auto* panel = new Panel;
    auto* column = new QVBoxLayout(panel);
    column->setContentsMargins(24, 36, 24, 36);
    column->setSpacing(16);
    column->addWidget(
        new Badge(new IconLabel(Icon::history, 22), &AppPalette::textSecondary, {.size = 48, .radius = 14}),
        0, Qt::AlignHCenter);
    column->addWidget(centredText(appTextTheme::titleMedium, &AppLocalizations::noConnectionRecords));
    panel->setSizePolicy(QSizePolicy::Preferred, QSizePolicy::Maximum);
    return panel;
}

ConnectionHistoryPage::ConnectionHistoryPage(SettingsService& settings, QWidget* parent)
    : QWidget(parent)
    , m_settings(settings)
    , m_column(new QVBoxLayout(this))
    , m_clear(new AppButton(ButtonKind::text, &AppLocalizations::clearAll))
    , m_empty(emptyPanel()) {
    m_clear->setIcon(Icon::remove, 18);
    QSizePolicy place = m_clear->sizePolicy();
    place.setRetainSizeWhenHidden(true); // the page below it stays where it is
    m_clear->setSizePolicy(place);
    connect(m_clear, &QPushButton::clicked, this, &ConnectionHistoryPage::clear);
    auto* about = new TextLabel({13, 400, 1.45, &AppPalette::textSecondary},
                                &AppLocalizations::connectionHistorySummary);
    about->setMaximumLines(0);
    auto* top = new QHBoxLayout;
    top->addWidget(about, 1);
    top->addWidget(m_clear);
    m_column->setSpacing(0);
    m_column->addLayout(top);
    m_column->addSpacing(12);
    m_column->addWidget(m_empty);
    m_column->addStretch();
    m_change = settings.observe(&Settings::connectionHistory,
                                [this](const QList<ConnectionHistoryRecord>& sessions) { show(sessions); });
    // Has to come before show(), which uses m_list and m_rows: both are null until the first list
    // is built here.
    fitWindow();
    show(settings.current().connectionHistory);
}

void ConnectionHistoryPage::resizeEvent(QResizeEvent*) {
    fitWindow();
}

// Sets the margins at each call, but builds a new list only when there is none yet or the width
// has crossed narrowBelow. Going from 700 to 650 keeps the table; going on to 590 replaces it by
// cards.
void ConnectionHistoryPage::fitWindow() {
    const int side = width() >= spaciousFrom ? 24 : 16;
    m_column->setContentsMargins(side, 12, side, 24);
    const bool isNarrow = width() < narrowBelow;
    if (m_list && isNarrow == m_isNarrow)
        return;
    m_isNarrow = isNarrow;
    // Deleting the widget also takes it out of the layout and ends its connections. m_rows
    // belonged to it, so the make function below has to set that pointer anew before it is used.
    delete m_list;
    m_list = isNarrow ? makeCards() : makeTable();
    connect(m_rows, &RowList::activated, this,
            [this](int index) { openSessionDetail(this, m_sessions[index]).detach(); });
    // Put in front of the empty panel. With a stretch of 1000 against 0 the list takes the free
    // height; while it is hidden, the spacer at the end takes it and the panel stays at the top.
    m_column->insertWidget(m_column->indexOf(m_empty), m_list, 1000);
    // The new list knows of no rows yet, so it gets the sessions that the old one had.
    show(m_sessions);
}

QWidget* ConnectionHistoryPage::makeTable() {
    auto* table = new DataTable({{&AppLocalizations::timeLabel, 2},
                                 {&AppLocalizations::nodeLabel, 3},
                                 {&AppLocalizations::uploadLabel, 2},
                                 {&AppLocalizations::downloadLabel, 2}},
                                [this](int row) {
                                    // Read when the table asks for a row, so the row has to be a
                                    // valid index into m_sessions at that time.
                                    const ConnectionHistoryRecord& session = m_sessions[row];
                                    return QStringList{formatSessionTime(session.date), session.node,
                                                       formatTrafficMb(session.uploadMb),
                                                       formatTrafficMb(session.downloadMb)};
                                });
    table->setObjectName(QStringLiteral("connection_history_desktop_table"));
    m_rows = &table->rows();
    return table;
}

// The list of cards is a RowList itself, so m_list and m_rows point to the same object here,
// whereas the table only lends its rows. The first function makes a card, the second fills it for
// an index; the cast holds because the first makes nothing but HistoryCard.
QWidget* ConnectionHistoryPage::makeCards() {
    m_rows = new RowList(
        [this] {
            auto* card = new HistoryCard;
            connect(card, &HistoryCard::removeRequested, this, &ConnectionHistoryPage::remove);
            return card;
        },
        [this](ListRow& row, int index) { static_cast<HistoryCard&>(row).setSession(m_sessions[index]); });
    m_rows->setRowHeight(108);
    m_rows->setGaps(0, 10);
    return m_rows;
}

void ConnectionHistoryPage::show(const QList<ConnectionHistoryRecord>& sessions) {
    // Before setCount(), since the row functions look into m_sessions by index and would otherwise
    // meet the old list.
    m_sessions = sessions;
    m_clear->setVisible(!sessions.isEmpty());
    m_empty->setVisible(sessions.isEmpty());
    m_list->setVisible(!sessions.isEmpty());
    m_rows->setCount(sessions.size());
}

static void tellUnsaved(const QWidget* context) {
    showAppSnackBar(context,
                    {u"已移除，但未能写入磁盘；重新启动后可能再次出现。",
                     u"Removed, but the disk refused the change: it may be back after a restart."},
                    SnackBarKind::warning);
}

ScopedTask ConnectionHistoryPage::clear() {
    const bool isSure =
        co_await showConfirmDialog(this, {.icon = Icon::remove,
                                          .title = &AppLocalizations::clearAll,
                                          .message = &AppLocalizations::clearAllConnectionHistory,
                                          .confirmLabel = &AppLocalizations::confirm,
                                          .cancelLabel = &AppLocalizations::cancel,
                                          .isDestructive = true});
    // The service is asked only after a yes. Its answer false means that the change was not
    // written, which the user is told.
    if (isSure && !co_await m_settings.clearConnectionHistory())
        tellUnsaved(this);
}

ScopedTask ConnectionHistoryPage::remove(ConnectionHistoryRecord session) {
    // A connection that ended meanwhile has moved it to another place.
    const qsizetype index = m_settings.current().connectionHistory.indexOf(session);
    if (index >= 0 && !co_await m_settings.removeConnectionHistory(index))
        tellUnsaved(this);
}

} // namespace vossik
