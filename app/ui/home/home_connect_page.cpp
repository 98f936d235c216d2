/*
 * Builds the first page and fits it to its size. The setters pass what they get on to the status,
 * route and metrics parts and keep what is needed again later; m_nodes holds what the node picker
 * shows, so it is kept up to date whether the picker is open or not. Observers of favourites,
 * branding and airport lead into the same functions that fill the page at first. layOut() arranges
 * the same widgets side by side or one below the other, without making new ones.
 */
#include "ui/home/home_connect_page.h"

#include "ui/common/app_button.h"
#include "ui/common/dialogs.h"
#include "ui/common/layout.h"
#include "ui/common/notices.h"
#include "ui/common/painted_part.h"
#include "ui/home/home_status.h"
#include "ui/home/node_picker.h"
#include "ui/home/route_section.h"

#include <QHBoxLayout>
#include <QResizeEvent>

namespace vossik {

constexpr int narrowBelow = 600, lowBelow = 520;

// How the page fits its own size.
struct HomeConnectPage::Form {
    explicit Form(const QSize& size, bool isCompactBrand)
        : isNarrow(size.width() < narrowBelow)
        , isLow(size.height() < lowBelow && !isNarrow)
        , isDesktop(size.width() >= headerFromWidth)
        , isWide(isDesktop || isLow)
        , isCompact(isCompactBrand || !isDesktop) {}

    // The order matters: members are set up in the order declared here, and isLow, isWide and
    // isCompact read those before them.
    bool isNarrow;
    bool isLow;     // too low for one thing below the other
    bool isDesktop; // with room for the window's own navigation
    bool isWide;    // status and route side by side
    bool isCompact;
};

HomeConnectPage::HomeConnectPage(Services services, HomeActions actions, QWidget* parent)
    : QWidget(parent)
    , m_services(std::move(services))
    , m_actions(std::move(actions))
    , m_header(new QWidget)
    , m_headerName(m_header, [this](const QString& name) { m_header->setAccessibleName(name); })
    , m_logo(new ServiceImage(m_services.fetchImage, {.size = 32, .radius = 10, .letterSize = 16}))
    , m_brand(new TextLabel({18, 700, 1.3}))
    , m_history(new AppButton(Icon::history, &AppLocalizations::connectionHistoryTitle))
    , m_scroll(new ScrollColumn)
    , m_canvas(new QWidget)
    , m_columns(new QHBoxLayout(m_canvas))
    , m_status(new HomeStatus)
    , m_sideRow(new QHBoxLayout)
    , m_side(new QWidget)
    , m_route(new RouteSection(m_actions))
    , m_metrics(new ConnectionMetrics)
    , m_warnings(new QWidget) {
    m_header->setFixedHeight(52);
    m_logo->setObjectName(QStringLiteral("home_brand_mark"));
    m_logo->nameParts("home_brand");
    m_history->setObjectName(QStringLiteral("mobile_home_history"));
    m_brand->setMaximumLines(2);
    new PaintedPart(m_header, "sidebar_service_status");
    auto* header = new QHBoxLayout(m_header);
    header->setContentsMargins({});
    header->setSpacing(12);
    header->addWidget(m_logo);
    header->addWidget(m_brand, 1);
    header->addWidget(m_history);

    m_canvas->setObjectName(QStringLiteral("home_connection_canvas"));
    auto* side = new QVBoxLayout(m_side);
    side->setContentsMargins({});
    side->setSpacing(16);
    side->addWidget(m_route);
    side->addWidget(m_metrics);
    side->addWidget(m_warnings);
    auto* warnings = new QVBoxLayout(m_warnings);
    warnings->setContentsMargins({});
    warnings->setSpacing(8);
    m_columns->addWidget(m_status, 5);
    // A weight of 1000 between two of 1 gives the side nearly all the width up to its maximum; the
    // stretches share what is left and so centre it. layOut() reaches the second stretch as item
    // 2, so the order has to stay.
    m_sideRow->addStretch(1);
    m_sideRow->addWidget(m_side, 1000);
    m_sideRow->addStretch(1);
    m_columns->addLayout(m_sideRow, 4);

    auto* middle = new QHBoxLayout;
    // The same way of centring, for the canvas and its maximum width.
    middle->addStretch(1);
    middle->addWidget(m_canvas, 1000);
    middle->addStretch(1);
    m_scroll->content().addStretch(1);
    m_scroll->content().addLayout(middle);
    m_scroll->content().addStretch(1);
    auto* column = new QVBoxLayout(this);
    column->setSpacing(0);
    column->addWidget(m_header);
    column->addWidget(m_scroll, 1);

    // The actions are optional functions, and calling an empty one would throw.
    connect(m_status, &HomeStatus::connectPressed, this, [this] {
        if (m_actions.toggleConnection)
            m_actions.toggleConnection();
    });
    connect(m_route, &RouteSection::nodePressed, this, &HomeConnectPage::openNodePicker);
    connect(m_history, &QPushButton::clicked, this, [this] {
        if (m_actions.onOpenHistory)
            m_actions.onOpenHistory();
    });

    const auto showFavorites = [this](const QStringList& names) {
        m_nodes.change([&](NodeListContent& content) { content.favorites = names; });
    };
    m_favoritesChange = m_services.settings.observe(&Settings::favoriteNodes, showFavorites);
    m_brandChange = m_services.branding.observe([this] { showBrand(); });
    m_airportChange = m_services.airport.listen([this](const AirportProfile&) { showNode(); });
    // The page starts with the present values, put in by the same functions that the observers
    // call.
    showFavorites(m_services.settings.current().favoriteNodes);
    showBrand();
    setRouteMode({});
    showNode();
}

void HomeConnectPage::setConnection(const HomeConnectionStatus& connection) {
    m_connection = connection;
    m_status->setConnection(connection);
    showMetrics();
    m_nodes.change([&](NodeListContent& content) { content.isConnected = connection.state.isConnected; });
    // Takes the brand from the label as it stands now, so a new brand name needs another call. All
    // three texts go into one arg() call, which keeps a "%2" within a brand name from being taken
    // for a place to fill.
    m_headerName.set([brand = m_brand->text(),
                      title = connectionTitle(connection, false)](const AppLocalizations& strings) {
        return QStringLiteral("%1. %2: %3").arg(brand, strings.serviceStatus(), title.in(strings));
    });
}

void HomeConnectPage::setRouteMode(const HomeRouteMode& mode) {
    m_route->setRouteMode(mode);
}

// The nodes are moved into m_nodes first, as showNode() reads them from there.
void HomeConnectPage::setNodes(HomeNodes nodes) {
    m_nodes.change([&](NodeListContent& content) { content.nodes = std::move(nodes); });
    showNode();
}

void HomeConnectPage::showNode() {
    const HomeNodes& nodes = m_nodes.content().nodes;
    m_route->setNode(nodes.current, nodes.isLoading, m_services.airport);
}

void HomeConnectPage::setMetrics(const std::optional<ConnectionMetricsSample>& sample) {
    m_metrics->setSample(sample);
}

// Where there is little room, only when there is something to tell.
void HomeConnectPage::showMetrics() {
    m_metrics->setVisible(m_isWide || m_connection.state.isConnected);
}

void HomeConnectPage::setUsage(const UserUsageSummary& usage) {
    m_usage = usage;
    showUsage();
}

void HomeConnectPage::showUsage() {
    // Taken once, so that the warnings and the plan's expiry are judged at the same moment.
    const auto now = m_services.clock.now();
    // The old chips are deleted at once, which also takes them out of the layout. Only direct
    // children are wanted, as these are the ones added below.
    qDeleteAll(m_warnings->findChildren<StatusChip*>(Qt::FindDirectChildrenOnly));
    const QList<UsageWarning> warnings = usageWarnings(m_usage, now);
    for (const UsageWarning& warning : warnings)
        m_warnings->layout()->addWidget(new StatusChip(
            warning.text, warning.isUrgent ? &AppPalette::danger : &AppPalette::warning, warning.icon));
    // Hidden when empty, or the side column would keep its spacing of 16 for nothing.
    m_warnings->setVisible(!warnings.isEmpty());
    m_nodes.change([&](NodeListContent& content) { content.isPlanExpired = m_usage.isPlanExpired(now); });
}

void HomeConnectPage::showBrand() {
    const std::optional<AirportBranding>& brand = m_services.branding.brand();
    // Before setConnection(), which reads the name back from this label for the header's
    // accessible name.
    m_brand->setText(m_services.branding.displayName());
    m_logo->show(brand ? brand->logoUrl.value_or(QString()) : QString(), m_services.branding.displayName());
    setConnection(m_connection); // the header tells both
    // The brand decides whether the page is compact, so a new one can change the layout without a
    // resize.
    layOut(Form(size(), brand && brand->homeLayout == u"compact"));
}

void HomeConnectPage::resizeEvent(QResizeEvent*) {
    const std::optional<AirportBranding>& brand = m_services.branding.brand();
    layOut(Form(size(), brand && brand->homeLayout == u"compact"));
}

void HomeConnectPage::showEvent(QShowEvent*) {
    showUsage(); // days may have gone by
}

// Sets each measure that depends on the form, also those that go back to a default, since the page
// can change from one form to another at any resize.
void HomeConnectPage::layOut(const Form& form) {
    const int across = form.isNarrow ? 16 : 24, above = form.isNarrow ? 8 : 16;
    layout()->setContentsMargins(0, above, 0, 0);
    m_header->layout()->setContentsMargins(across, 0, across, 0);
    m_history->setVisible(!form.isDesktop);
    m_header->setObjectName(form.isDesktop ? QStringLiteral("sidebar_brand")
                                           : QStringLiteral("mobile_home_brand"));

    // The connect button casts its shadow within the space around it.
    const int side = across + (form.isCompact ? (form.isWide ? 8 : 0) : form.isWide ? 28 : 24);
    const int gap = !form.isWide ? (form.isCompact ? 24 : 32) : form.isCompact ? 40 : 96;
    // The status gets up to 32 of the side margin as its own, and the columns keep the rest. Wide
    // and not compact, the side is 24 + 28 = 52 and the room 32: the columns' margin is 20, their
    // spacing 96 - 32 = 64, and the distances seen are still 52 and 96.
    const int room = std::min(side, 32);
    m_status->setContentsMargins(room, form.isWide ? room : 8, room, form.isWide ? room : gap);
    m_columns->setSpacing(form.isWide ? gap - room : 0);
    m_columns->setContentsMargins(side - room, 0, side - room, form.isWide ? 0 : above);
    // One below the other, the side row needs the room that the status has within itself, so that
    // both end at the same edges. On a narrow page that is 16, with nothing left for the columns.
    m_sideRow->setContentsMargins(form.isWide ? 0 : room, 0, form.isWide ? 0 : room, 0);
    // Side by side, the last stretch becomes a fixed space as wide as the room, which makes up the
    // right margin: 20 + 32 = 52 again. The first stretch stays and pushes the side to the end.
    // Otherwise both stretches centre it.
    m_sideRow->itemAt(2)->spacerItem()->changeSize(form.isWide ? room : 0, 0,
                                                   form.isWide ? QSizePolicy::Fixed : QSizePolicy::Expanding);
    m_sideRow->setStretch(2, form.isWide ? 0 : 1);
    m_sideRow->setAlignment(m_side, Qt::AlignVCenter);
    // A spacer does not tell its layout of a new size; without this the old one could stay in use.
    m_sideRow->invalidate();

    // The margins come on top of the content's width: 1120 + 2 * 24 = 1168 side by side.
    m_canvas->setMaximumWidth((form.isWide ? 1120 : 680) + 2 * across);
    m_columns->setDirection(form.isWide ? QBoxLayout::LeftToRight : QBoxLayout::TopToBottom);
    m_columns->setAlignment(m_status, form.isWide ? Qt::AlignVCenter : Qt::Alignment());
    m_side->setMaximumWidth(form.isWide ? 340 : 420);
    m_status->setLayout(form.isWide, form.isCompact);
    m_metrics->setFramed(form.isWide);
    // Kept for showMetrics(), which also runs on a change of connection, and set before the call
    // below.
    m_isWide = form.isWide;
    showMetrics();
}

// Opens one picker at a time. The form is chosen once, from the width of the whole window and not
// of this page, and stays as it is while the picker is open.
void HomeConnectPage::openNodePicker() {
    if (m_nodes.isOpen())
        return;
    const bool isSheet = window()->width() < headerFromWidth;
    m_nodes.setOpen(true);
    const auto build = [this, isSheet](const std::function<void(bool)>& close) -> QWidget* {
        auto* picker = new NodePicker(
            {.state = m_nodes,
             .actions = m_actions,
             .onToggleFavorite =
                 [this](const QString& name) { m_services.settings.toggleFavoriteNode(name).detach(); },
             .airport = m_services.airport,
             .speeds = m_services.speeds},
            isSheet);
        picker->setAccessibleName(UiText(&AppLocalizations::selectNode).in(this));
        if (!isSheet)
            picker->setFixedWidth(420);
        connect(picker, &NodePicker::closeRequested, picker, [close] { close(true); });
        // However the picker goes away, the state is open to a new one. With m_nodes as the
        // context the connection ends along with it, so a picker that is destroyed later does not
        // reach into a page that is gone.
        connect(picker, &QObject::destroyed, &m_nodes, [this] { m_nodes.setOpen(false); });
        return picker;
    };
    showAppDialog<bool>(this, build, true, isSheet ? DialogPlacement::bottom : DialogPlacement::side)
        .detach();
}

} // namespace vossik
