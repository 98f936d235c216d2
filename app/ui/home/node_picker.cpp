/*
 * Lets the user search a list of nodes and choose one. The content lives in a NodeListState that
 * can outlast the picker: its listRevised signal leads to refresh, which updates the header,
 * filters the nodes into m_shown, gives the list its length and lets showBody decide between the
 * list and a notice. Search text and scroll position are written back to that state for the next
 * picker. Choosing a node calls onSelect and then asks to be closed; the picker does not close
 * itself.
 */
#include "ui/home/node_picker.h"

#include "base/text.h"
#include "ui/common/dialogs.h"
#include "ui/common/progress_ring.h"
#include "ui/common/state_panel.h"
#include "ui/common/text_label.h"
#include "ui/common/trace_id.h"
#include "ui/home/node_picker_header.h"
#include "ui/home/node_row.h"

#include <QKeyEvent>
#include <QPointer>
#include <QScrollBar>
#include <QVBoxLayout>

namespace vossik {

// The stretches above and below centre the content, and the larger lower margin lifts it by half
// the difference: (48 - 24) / 2 = 12 above the middle. The notice has no parent until showBody
// adds it to the layout.
static QWidget* emptyNotice(Icon icon, const UiText& text) {
    auto* notice = new QWidget;
    auto* column = new QVBoxLayout(notice);
    column->setContentsMargins(32, 24, 32, 48);
    column->setSpacing(16);
    column->addStretch();
    column->addWidget(
        new IconLabel(icon, 48,
                      [](const AppPalette& palette) { return colorWithAlpha(palette.textTertiary, 0.72); }),
        0, Qt::AlignHCenter);
    column->addWidget(centredText({14, 500, 1.5, &AppPalette::textSecondary}, text));
    column->addStretch();
    return notice;
}

// The argument has been moved from after the first initialiser, so the later ones read m_services.
// That works because m_services is declared before the members that use it.
NodePicker::NodePicker(Services services, bool isSheet, QWidget* parent)
    : Panel(
          [](const AppPalette& palette) {
              return Surface{.background = palette.canvas, .border = palette.border, .radius = 20};
          },
          parent)
    , m_services(std::move(services))
    , m_query(m_services.state.searchText)
    , m_header(new NodePickerHeader(m_services.actions, isSheet))
    , m_body(new QVBoxLayout) {
    NodeListState& state = m_services.state;
    setObjectName(QStringLiteral("node_picker_sheet"));
    setSizePolicy(QSizePolicy::Preferred, QSizePolicy::Expanding);
    // The first function makes a row, the second fills it for an index. The index counts in
    // m_shown, so the length of the list and m_shown have to change together, as they do in
    // refresh.
    m_list = new RowList(
        [this] {
            auto* row = new NodeRow(m_services.speeds);
            connect(row, &NodeRow::favoriteToggled, this, m_services.onToggleFavorite);
            return row;
        },
        [this](ListRow& listRow, int index) {
            auto& row = static_cast<NodeRow&>(listRow);
            const ServerNode& node = m_shown[index];
            const NodeListContent& content = m_services.state.content();
            // Names count from 1: the row of index 0 is node_card_1. They follow the place in the
            // filtered list, not the node.
            row.setObjectName(QStringLiteral("node_card_%1").arg(index + 1));
            row.setNode(node, m_services.airport);
            // Nodes are matched by name, here as for the favourites.
            row.setSelected(content.nodes.current && content.nodes.current->name() == node.name());
            row.setFavorite(content.favorites.contains(node.name()));
        });
    m_list->setObjectName(QStringLiteral("node_list_panel"));
    m_list->setRowHeight(isSheet ? 72 : 68);
    m_list->setCellWidth(isSheet ? 0 : 430);
    m_list->setGaps(8, 4);
    m_list->setPadding({8, 4, 8, 4});
    connect(m_list, &RowList::activated, this, [this](int index) {
        // A copy, which stays valid should m_shown be replaced while onSelect runs.
        const ServerNode node = m_shown[index];
        if (m_services.actions.onSelect)
            m_services.actions.onSelect(node);
        Q_EMIT closeRequested();
    });

    auto* column = new QVBoxLayout(this);
    column->setContentsMargins(1, isSheet ? 10 : 1, 1, 8);
    column->setSpacing(0);
    if (isSheet)
        column->addWidget(new SheetHandle);
    column->addWidget(m_header);
    column->addLayout(m_body, 1);
    m_body->addWidget(m_list, 1);

    // The page may go before its picker does, and the state with it: what needs it ends then.
    m_header->search().setText(state.searchText);
    m_header->search().editor().selectAll(); // the next search begins by typing
    // Keeps each letter at once, while the search itself may wait. A picker closed in between
    // still leaves the whole text for the next one.
    connect(&m_header->search().editor(), &QLineEdit::textChanged, &state,
            [&state](const QString& text) { state.searchText = text; });
    // The state as receiver ends this connection when it goes. The search field, which belongs to
    // the picker, ends it when the picker goes, so the captured pointer is not used after that.
    connect(&m_header->search(), &SearchField::searched, &state,
            [this](const QString& text) { search(text); });
    m_header->search().editor().installEventFilter(this);
    connect(&state, &NodeListState::listRevised, this, &NodePicker::refresh);
    refresh();

    // The list has its length only once it has been laid out.
    QMetaObject::invokeMethod(
        m_list,
        [bar = m_list->verticalScrollBar(), state = QPointer(&state)] {
            if (!state)
                return;
            // The old position is set before the bar is connected. The other way round, movements
            // of the bar before the list has its length could overwrite the position to be
            // restored.
            bar->setValue(state->scrollPosition);
            connect(bar, &QScrollBar::valueChanged, state,
                    [state](int position) { state->scrollPosition = position; });
        },
        Qt::QueuedConnection);
}

// From the search into its results.
bool NodePicker::eventFilter(QObject*, QEvent* event) {
    if (event->type() != QEvent::KeyPress)
        return false;
    const auto* press = static_cast<QKeyEvent*>(event);
    const bool isEnter = press->key() == Qt::Key_Return || press->key() == Qt::Key_Enter;
    if (!isEnter && press->key() != Qt::Key_Down)
        return false;
    if (isEnter && press->isAutoRepeat())
        return true;                            // still held down from opening the picker
    // If the user types and presses Enter at once, m_query is still the former text, and without
    // this call Enter would choose from the former results.
    search(m_header->search().editor().text()); // which waits for the next letter otherwise
    // With nothing to go to, the key passes on to the editor.
    if (m_shown.isEmpty())
        return false;
    // Who has searched for nothing has not chosen the first node either.
    if (isEnter && !trimmed(m_query).isEmpty())
        Q_EMIT m_list->activated(0);
    else
        m_list->goTo(0);
    return true;
}

void NodePicker::search(const QString& text) {
    // The delayed signal may bring a text that eventFilter has already searched for. Returning
    // here keeps the list from jumping back to its top.
    if (text == m_query)
        return;
    m_query = text;
    m_list->verticalScrollBar()->setValue(0);
    refresh();
}

// The order matters: m_shown must hold the new nodes before setCount, as rows are filled from it,
// and before showBody, which tests whether it is empty.
void NodePicker::refresh() {
    const NodeListContent& content = m_services.state.content();
    m_header->show(content);
    m_shown = visibleNodes(content, m_query);
    m_list->setCount(m_shown.size());
    showBody(content);
}

// Nodes that are already there stay on view during a reload or after a refused one, since the
// first two cases need an empty list. With 12 nodes and a search that none of them matches, the
// third case shows the search notice; with no nodes and an expired plan it shows the expiry
// instead of the failure.
void NodePicker::showBody(const NodeListContent& content) {
    const HomeNodes& nodes = content.nodes;
    if (m_notice)
        m_notice->hide(); // hands on the keyboard, which deleting alone would drop
    // The pointer is cleared in the same step, because the cases below may set no new notice and
    // the last lines test it.
    delete std::exchange(m_notice, nullptr);
    if (nodes.nodes.isEmpty() && nodes.isLoading) {
        m_notice = new QWidget;
        auto* column = new QVBoxLayout(m_notice);
        column->addWidget(new ProgressRing(32, 2), 0, Qt::AlignCenter);
    } else if (nodes.nodes.isEmpty() && nodes.isAccessUnavailable && !content.isPlanExpired) {
        m_notice = failure(nodes);
    } else if (m_shown.isEmpty()) {
        const bool isSearch = !nodes.nodes.isEmpty() && !trimmed(m_query).isEmpty();
        m_notice = isSearch ? emptyNotice(Icon::search, &AppLocalizations::noServersMatchSearch)
                   : content.isPlanExpired
                       ? emptyNotice(Icon::clock, &AppLocalizations::subscriptionExpiredRenew)
                       : emptyNotice(Icon::server, &AppLocalizations::noServersAvailable);
    }
    if (m_notice)
        m_body->addWidget(m_notice, 1);
    // The list is hidden, not removed, so it stands in its place in the layout when the notice
    // goes.
    m_list->setVisible(!m_notice);
}

QWidget* NodePicker::failure(const HomeNodes& nodes) {
    // The message is a function of the strings and can be asked for after this call, so it holds
    // copies of the error and the identifier.
    auto* panel = new StatePanel(
        {.title = &AppLocalizations::couldNotLoadNodes,
         .message =
             [error = nodes.errorMessage, traceId = nodes.traceId](const AppLocalizations& strings) {
                 const QString message = trimmed(error.in(strings));
                 QStringList lines{message};
                 // The identifier gets a line of its own only if the message does not already
                 // contain one.
                 if (!traceId.isEmpty() && !extractTraceId(message))
                     lines += QStringLiteral("Trace ID: ") + traceId;
                 // An empty message would leave a blank line above the identifier; this leaves
                 // just the one line.
                 lines.removeAll({});
                 return lines.join(u'\n');
             },
         .actionKey = QStringLiteral("node_load_retry")});
    // Content that changes during a retry reaches refresh through a queued call, so the panel is
    // not deleted while its own signal is still being handled.
    if (m_services.actions.onRefresh)
        connect(panel, &StatePanel::actionRequested, this, [this] { m_services.actions.onRefresh(); });
    return panel;
}

} // namespace vossik
