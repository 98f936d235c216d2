/*
 * Builds the top of the node picker: the heading, a line that tells how the nodes stand, the
 * search field and the actions. The wide form puts icon buttons beside the heading, with a menu
 * for the rest, and the compact form a bar of labelled buttons below the search. Both forms fill
 * m_refresh and m_testing, through which show later marks buttons as busy without knowing which
 * form was built. Actions are wired once, on construction, and one that is empty leaves its button
 * disabled.
 */
#include "ui/home/node_picker_header.h"

#include <QHBoxLayout>
#include <QMenu>

namespace vossik {

// An icon above its name, or a ring while it works.
class BarButton : public TappableSurface, public Backdrop {
public:
    BarButton(Icon icon, const UiText& label, const QString& key)
        : TappableSurface(label)
        , m_icon(new IconLabel(icon, 19))
        , m_ring(new ProgressRing(18, 1.8, &AppPalette::textSecondary)) {
        setObjectName(key);
        setRadius(12);
        setFixedHeight(56);
        // The width of the label is ignored, so that the equal stretch in addBar gives the three
        // buttons the same width however long a translation is.
        setSizePolicy(QSizePolicy::Ignored, QSizePolicy::Fixed);
        // Hidden explicitly, or it would appear beside the icon when the button is first shown.
        m_ring->hide();
        auto* text = new TextLabel({12, 500, 1.3, &AppPalette::textSecondary}, label);
        text->setAlignment(Qt::AlignCenter);
        auto* column = new QVBoxLayout(this);
        column->setContentsMargins(4, 8, 4, 8);
        column->setSpacing(3);
        column->addWidget(m_icon, 0, Qt::AlignHCenter);
        column->addWidget(m_ring, 0, Qt::AlignHCenter);
        column->addWidget(text);
    }

    // The icon and the ring change places in the column, so one of them is visible at a time; the
    // fixed height keeps the button from changing size with them.
    void setBusy(bool isBusy) override {
        TappableSurface::setBusy(isBusy);
        m_icon->setVisible(!isBusy);
        m_ring->setVisible(isBusy);
    }

    // paintEvent fills the box with this same colour, so what is reported here and what is painted
    // agree.
    QColor backdrop(const AppPalette& palette) const override { return palette.raisedSurface; }

protected:
    void paintEvent(QPaintEvent*) override {
        const AppPalette& palette = appThemeOf(this).palette;
        QPainter painter(this);
        paintBox(painter, {.background = backdrop(palette), .border = palette.border, .radius = 12},
                 palette.accent);
    }

private:
    IconLabel* m_icon;
    ProgressRing* m_ring;
};

// The picture has the pixels of the screen but is painted in units of 18: at a ratio of 2 it is 36
// by 36 pixels. The ratio has to be set before the painter begins, or the icon would fill just a
// quarter of the area.
static QIcon menuIcon(const QWidget* widget, Icon icon) {
    constexpr int size = 18;
    QPixmap picture(QSize(size, size) * widget->devicePixelRatio());
    picture.setDevicePixelRatio(widget->devicePixelRatio());
    picture.fill(Qt::transparent);
    QPainter painter(&picture);
    paintIcon(painter, {0, 0, size, size}, icon, appPaletteOf(widget).textSecondary);
    return picture;
}

// An empty function disables the button and is not connected, since calling it would throw. The
// lambda keeps its own copy of the action and drops the checked flag that clicked carries.
static void offer(TappableSurface* button, const std::function<void()>& action) {
    button->setEnabled(bool(action));
    if (action)
        QObject::connect(button, &QPushButton::clicked, button, [action] { action(); });
}

NodePickerHeader::NodePickerHeader(const HomeActions& actions, bool isCompact, QWidget* parent)
    : QWidget(parent)
    , m_actions(actions)
    , m_subtitle(new TextLabel({12, 400, 1.4, &AppPalette::textSecondary}))
    , m_search(new SearchField(&AppLocalizations::searchNodes)) {
    setObjectName(QStringLiteral("node_list_header"));
    m_search->setObjectName(QStringLiteral("node_search_field"));
    auto* texts = new QVBoxLayout;
    texts->setSpacing(2);
    texts->addWidget(new TextLabel({16, 700, 1.4}, &AppLocalizations::selectNode));
    texts->addWidget(m_subtitle);
    auto* row = new QHBoxLayout;
    row->setSpacing(8);
    row->addLayout(texts, 1);
    auto* column = new QVBoxLayout(this);
    column->setContentsMargins(isCompact ? 14 : 18, isCompact ? 8 : 16, isCompact ? 14 : 18, 14);
    column->setSpacing(10);
    column->addLayout(row);
    // The icons are made before the search field is added and the bar after it, which matches
    // where each stands on the panel.
    if (!isCompact)
        addIcons(*row); // which Tab reaches in this order too
    column->addWidget(m_search);
    if (isCompact)
        addBar(*column);
}

void NodePickerHeader::addIcons(QBoxLayout& row) {
    auto* refresh = new AppButton(Icon::refresh, &AppLocalizations::refreshNodes);
    refresh->setObjectName(QStringLiteral("node_picker_action_refresh_nodes"));
    offer(refresh, m_actions.onRefresh);
    auto* test = new AppButton(Icon::speed, &AppLocalizations::testLatencyLabel);
    test->setObjectName(QStringLiteral("node_picker_action_test_latency"));
    offer(test, m_actions.onTestLatency);
    auto* more = new AppButton(Icon::more, &AppLocalizations::moreActions);
    more->setObjectName(QStringLiteral("node_action_more"));
    connect(more, &QPushButton::clicked, this, [this, more] {
        // A new menu is made for each click and deletes itself on closing, so its texts and icons
        // come from the language and theme of that moment.
        auto* menu = new QMenu(this);
        menu->setAttribute(Qt::WA_DeleteOnClose);
        // The helper captures by reference and is used just within this click. The action outlives
        // it, so the inner lambda takes a copy.
        const auto add = [&](Icon icon, const UiText& text, const QString& key,
                             const std::function<void()>& action) {
            QAction* entry = menu->addAction(menuIcon(this, icon), text.in(this));
            entry->setObjectName(key);
            entry->setEnabled(bool(action));
            if (action)
                connect(entry, &QAction::triggered, this, [action] { action(); });
        };
        add(Icon::lightning, &AppLocalizations::smartConnectLabel,
            QStringLiteral("node_picker_menu_smart_connect"), m_actions.onSmartConnect);
        add(Icon::speed, &AppLocalizations::testLatencyLabel, QStringLiteral("node_picker_menu_test_latency"),
            m_actions.onTestLatency);
        // Lines up the right edges of menu and button: with a button 32 wide and a menu 200 wide,
        // left is -168. From right to left, the left edges meet at 0. The entries must be added
        // before this, because the width of the menu depends on them.
        const int left = isRightToLeft() ? 0 : more->width() - menu->sizeHint().width();
        menu->popup(more->mapToGlobal(QPoint(left, more->height())));
        // popup returns at once, so the first entry can be marked while the menu is open. A user
        // who came by the keyboard can then go on from there.
        if (more->hasFocus())
            menu->setActiveAction(menu->actions().first());
    });
    for (AppButton* button : {refresh, test, more})
        row.addWidget(button);
    m_refresh = refresh;
    // The menu button is busy during a test as well, since its entries start a test or a smart
    // connect.
    m_testing = {test, more};
}

void NodePickerHeader::addBar(QBoxLayout& column) {
    auto* smart = new BarButton(Icon::lightning, &AppLocalizations::smartConnectLabel,
                                QStringLiteral("node_picker_action_smart_connect"));
    auto* refresh = new BarButton(Icon::refresh, &AppLocalizations::refreshNodes,
                                  QStringLiteral("node_picker_action_refresh_nodes"));
    auto* test = new BarButton(Icon::speed, &AppLocalizations::testLatencyLabel,
                               QStringLiteral("node_picker_action_test_latency"));
    offer(smart, m_actions.onSmartConnect);
    offer(refresh, m_actions.onRefresh);
    offer(test, m_actions.onTestLatency);
    auto* bar = new QHBoxLayout;
    bar->setSpacing(8);
    for (BarButton* button : {smart, refresh, test})
        bar->addWidget(button, 1);
    column.addLayout(bar);
    m_refresh = refresh;
    // Smart connect shows as busy together with the latency test, as the menu button does in the
    // wide form.
    m_testing = {smart, test};
}

// Loading comes first, even when there are nodes already. The second condition is the one under
// which the picker shows its failure panel once loading is over, so heading and body agree. A
// refused load that leaves 12 nodes in place still shows their count.
void NodePickerHeader::show(const NodeListContent& content) {
    const HomeNodes& nodes = content.nodes;
    if (nodes.isLoading)
        m_subtitle->setText([isConnected = content.isConnected](const AppLocalizations& strings) {
            return isConnected
                       ? strings.refreshingNodes() + QStringLiteral(" · ") + strings.connectionStaysUp()
                       : strings.refreshingNodes();
        });
    else if (nodes.isAccessUnavailable && nodes.nodes.isEmpty() && !content.isPlanExpired)
        m_subtitle->setText(&AppLocalizations::couldNotLoadNodes);
    else
        m_subtitle->setText([count = nodes.nodes.size()](const AppLocalizations& strings) {
            // Counts the nodes of the subscription, not those that match the search, so the number
            // stays the same while the user types.
            return QString::number(count) + u' ' + strings.nodesAvailable();
        });
    m_refresh->setBusy(nodes.isLoading);
    for (TappableSurface* button : m_testing)
        button->setBusy(nodes.isTestingLatency);
}

} // namespace vossik
