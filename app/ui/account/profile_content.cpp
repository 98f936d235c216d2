/*
 * Builds the account page from a snapshot of the account's figures and devices, and builds its
 * sections anew when something that shapes them changes. The overview's changes pass through
 * refresh, which drops those that alter nothing; a new airport profile or a resize across a width
 * limit goes to rebuild directly. rebuild lays the sections out in one column or two, and takes
 * the old ones down after the new ones stand. The theme and version rows listen for themselves,
 * through subscriptions that last until the next rebuild. While there are no figures, the loading
 * page handed in takes the place of the usage card.
 */
#include "ui/account/profile_content.h"

#include "base/text.h"
#include "ui/common/flow_layout.h"
#include "ui/common/layout.h"
#include "ui/common/loaded_page.h"
#include "ui/common/notices.h"
#include "ui/common/page_column.h"
#include "ui/common/section_card.h"
#include "ui/common/usage_summary.h"

#include <QVBoxLayout>

namespace vossik {

namespace {

struct PlanState {
    UiText text;
    PaletteColor tone;
};

// A missing plan is told first, whatever its expiry says. The clock is read at the call, so a chip
// shows the state at the time of its rebuild and does not turn to expired by itself.
PlanState stateOf(const SubscriptionSummary& plan) {
    if (plan.planId == 0)
        return {{u"暂无套餐", u"No plan"}, &AppPalette::warning};
    if (plan.isUnexpired(std::chrono::system_clock::now()))
        return {&AppLocalizations::active, &AppPalette::success};
    return {&AppLocalizations::expiredLabel, &AppPalette::danger};
}

// makeAccount and makeUsage both take their numbers from here, so that they agree. Without a
// planNames function the map is empty, and a plan without a name passes an empty one.
UserUsageSummary usageOf(const SubscriptionSummary& plan, const ProfileServices& services) {
    return summaryOf({.planId = plan.planId,
                      .planName = plan.planName.value_or(QString()),
                      .allowanceBytes = double(plan.total),
                      .uploadedBytes = double(plan.upload),
                      .downloadedBytes = double(plan.download),
                      .expiresAt = plan.expiresAt},
                     services.planNames ? services.planNames() : std::map<std::int64_t, QString>());
}

QWidget* usageCell(Icon icon, const UiText& label, const UiText& value) {
    auto* cell = new QWidget;
    auto* texts = new QVBoxLayout;
    texts->setSpacing(0);
    texts->addWidget(new TextLabel({12, 400, 1.4, &AppPalette::textSecondary}, label));
    texts->addWidget(new TextLabel({15, 700, 1.4}, value));
    auto* row = new QHBoxLayout(cell);
    row->setContentsMargins({});
    row->setSpacing(10);
    row->addWidget(new IconLabel(icon, 20, &AppPalette::accent));
    // The texts take the spare width, and the icon keeps its own.
    row->addLayout(texts, 1);
    return cell;
}

} // namespace

// The steps are of 1024: 2560 gives "2.5 TB", 0.25 gives "256 MB", and 0 falls through to the last
// line. The unit is chosen before the number is rounded.
QString formatTraffic(double gibibytes) {
    if (gibibytes >= 1024)
        return fixedDecimals(gibibytes / 1024, 1) + QStringLiteral(" TB");
    if (gibibytes >= 1)
        return fixedDecimals(gibibytes, 1) + QStringLiteral(" GB");
    return fixedDecimals(gibibytes * 1024, 0) + QStringLiteral(" MB");
}

ProfileContent::ProfileContent(const ProfileServices& services, const ProfileActions& actions,
                               LoadedPage* loading, QWidget* parent)
    : QWidget(parent)
    , m_services(services)
    , m_actions(actions)
    , m_loading(loading)
    , m_data{services.overview.figures(), services.overview.devices()}
    , m_page(new PageColumn) {
    constexpr int roomForFailure = 340;
    // The caller made it; from here on it is a child of this widget, hidden until usageOrLoading
    // decides whether it is needed.
    m_loading->setParent(this);
    m_loading->setFixedHeight(roomForFailure);
    m_loading->hide();
    m_page->setGreatestWidth(1200);
    auto* column = new QVBoxLayout(this);
    column->setContentsMargins({});
    column->addWidget(m_page);
    // Both subscriptions are kept as long as the widget, unlike those in m_rowChanges. The airport
    // decides which support tiles there are, so its change rebuilds without a comparison.
    m_changes.push_back(m_services.airport.listen([this](const AirportProfile&) { rebuild(); }));
    m_changes.push_back(m_services.overview.observe([this] { refresh(); }));
    rebuild();
}

void ProfileContent::refresh() {
    Data data{m_services.overview.figures(), m_services.overview.devices()};
    // This holds for the figures alone: a device list that is gone is taken over as gone, and the
    // count leaves its tile.
    if (!data.figures)
        data.figures = m_data.figures; // what is no longer kept stays in sight until it is told anew
    // A rebuild replaces the widgets under the user's pointer and focus, so an answer equal to the
    // last one must not cause it.
    if (data == m_data)
        return;
    m_data = std::move(data);
    rebuild();
}

void ProfileContent::resizeEvent(QResizeEvent*) {
    // Both flags are set by rebuild, so dragging the window's edge costs a rebuild just when a
    // limit is crossed, not at each step.
    if (isCompactWidth(this) != m_isCompact || hasHeader() != m_hasHeader)
        rebuild();
}

bool ProfileContent::hasHeader() const {
    return window()->width() >= headerFromWidth;
}

// The page itself stays, and with it the place that the user has scrolled to.
void ProfileContent::rebuild() {
    // The flags come first, because the make functions below read them to choose what they build.
    m_isCompact = isCompactWidth(this);
    m_hasHeader = hasHeader();
    // These callbacks hold plain pointers to labels and buttons of the old sections. They have to
    // go before those widgets do, or a later change would reach deleted ones.
    m_rowChanges.clear();
    const QList<QWidget*> before = std::exchange(m_sections, {});
    if (m_isCompact) {
        // In one column the account has no card of its own; makeUsage puts it at the top of the
        // usage card, so without figures it is not shown at all.
        m_sections = {usageOrLoading(), makeAccountActions(), makeSupportActions(), makeLogOut()};
    } else {
        auto* columns = new QWidget;
        auto* row = new QHBoxLayout(columns);
        row->setContentsMargins({});
        row->setSpacing(32);
        auto* left = new QWidget;
        left->setFixedWidth(330);
        const auto fill = [](QWidget* side, const QList<QWidget*>& parts) {
            auto* column = new QVBoxLayout(side);
            column->setContentsMargins({});
            column->setSpacing(24);
            for (QWidget* part : parts)
                column->addWidget(part);
            column->addStretch();
        };
        QList<QWidget*> account{makeAccountActions(), makeLogOut()};
        // makeAccount reads the figures without asking whether they are there.
        if (m_data.figures)
            account.prepend(makeAccount());
        fill(left, account);
        auto* right = new QWidget;
        fill(right, {usageOrLoading(), makeSupportActions()});
        row->addWidget(left);
        row->addWidget(right, 1);
        // One widget carries both columns, so the next rebuild takes them down together with all
        // that they hold.
        m_sections = {columns};
    }
    for (QWidget* section : std::as_const(m_sections))
        m_page->add(section);
    // Qt passes the focus on when the widget that has it is hidden. The page takes it first, so
    // that it does not land on some other widget.
    if (m_page->isAncestorOf(window()->focusWidget()))
        m_page->setFocus();
    for (QWidget* section : before) {
        // In one column the loading page is itself a section, and it is used again. In two columns
        // it sits inside one, and usageOrLoading has moved it out by now.
        if (section == m_loading)
            continue;
        // The deletion waits for the event loop, and until then the old section would still be
        // seen beside the new one.
        section->hide();
        section->deleteLater(); // one of its buttons may be what changed it
    }
}

// Gives a new card when there are figures, and otherwise the same loading page as before. Left in
// the old columns, that page would be deleted along with them. setParent hides the widget it
// moves, so the visibility is set after it.
QWidget* ProfileContent::usageOrLoading() {
    m_loading->setParent(this); // away from what is taken down
    m_loading->setVisible(!m_data.figures);
    return m_data.figures ? makeUsage() : m_loading;
}

// Needs figures: rebuild asks for them before it calls this, and makeUsage is itself called only
// when they are there.
QWidget* ProfileContent::makeAccount() {
    const AccountFigures& figures = *m_data.figures;
    const UserUsageSummary usage = usageOf(figures.plan, m_services);
    const PlanState state = stateOf(figures.plan);

    auto* email = new TextLabel({15, 700, 1.4},
                                figures.plan.email.isEmpty() ? QStringLiteral("—") : figures.plan.email);
    email->setMaximumLines(2);
    // The amount is copied into the function, since refresh replaces m_data while this label still
    // stands.
    auto* balance =
        new TextLabel({14, 400, 1.4, &AppPalette::textSecondary},
                      [amount = figures.balance](const AppLocalizations& strings) {
                          return labelledValue(strings.balance(), u'¥' + fixedDecimals(amount, 2));
                      });
    auto* texts = new QVBoxLayout;
    texts->setSpacing(2);
    texts->addWidget(email);
    texts->addWidget(balance);
    auto* top = new QHBoxLayout;
    top->setSpacing(14);
    top->addWidget(new Badge(new IconLabel(Icon::user, 26, &AppPalette::accent), &AppPalette::accent,
                             {.size = 52, .radius = 26, .fill = 0.14}),
                   0, Qt::AlignTop);
    top->addLayout(texts, 1);

    auto* chips = new QWidget;
    auto* chipRow = new FlowLayout(8, chips);
    // Without a plan there is just the chip for the state, which then says so.
    if (usage.planId != 0)
        chipRow->addWidget(new StatusChip(usage.planName.isEmpty() ? QStringLiteral("VIP") : usage.planName,
                                          &AppPalette::accent, Icon::crown));
    chipRow->addWidget(new StatusChip(state.text, state.tone));

    auto* account = new QWidget;
    auto* column = new QVBoxLayout(account);
    column->setContentsMargins({});
    column->setSpacing(14);
    column->addLayout(top);
    column->addWidget(chips);
    // Returned bare here, because makeUsage adds it to a card that already has a border and
    // padding.
    if (m_isCompact)
        return account;
    auto* card = new Panel;
    auto* padded = new QVBoxLayout(card);
    padded->setContentsMargins(20, 20, 20, 20);
    padded->addWidget(account);
    return card;
}

QWidget* ProfileContent::makeUsage() {
    const SubscriptionSummary& plan = m_data.figures->plan;
    const UserUsageSummary usage = usageOf(plan, m_services);
    // An allowance of 0 gives 0 instead of a division by zero. The share may pass 1: 120 used of
    // 100 makes 1.2, which the text shows as 120.0% while the bar is held at 1.
    const double share = usage.totalGiB > 0 ? usage.usedGiB / usage.totalGiB : 0;
    // Three cases, in this order: no plan repeats the text of the chip, a plan without an expiry
    // text never ends, and the others show their date.
    const UiText expiry = plan.planId == 0               ? stateOf(plan).text
                          : usage.expiryText().isEmpty() ? UiText(u"永不过期", u"Never")
                                                         : UiText(usage.expiryText());
    auto* cells = new QWidget;
    auto* grid = new FlowLayout(16, cells);
    // m_isCompact is copied, so the rule stays that of the rebuild which made the grid. Outside
    // the compact layout, a grid 449 wide gets two columns and one of 450 gets three.
    grid->setColumns([isCompact = m_isCompact](int width) { return isCompact || width < 450 ? 2 : 3; });
    grid->addWidget(usageCell(Icon::activity, &AppLocalizations::usedTraffic, formatTraffic(usage.usedGiB)));
    grid->addWidget(usageCell(Icon::chain, &AppLocalizations::totalTraffic, formatTraffic(usage.totalGiB)));
    grid->addWidget(usageCell(Icon::calendar, &AppLocalizations::expireDate, expiry));

    // The colour changes before the allowance is used up: 95 of 100 is already shown as danger.
    auto* bar = new UsageBar(share >= 0.95 ? &AppPalette::danger : &AppPalette::accent);
    bar->setShare(std::clamp(share, 0.0, 1.0));
    auto* barRow = new QHBoxLayout;
    barRow->addWidget(
        new TextLabel({13, 400, 1.4, &AppPalette::textSecondary}, &AppLocalizations::trafficUsage), 1);
    barRow->addWidget(new TextLabel({13, 600, 1.4}, fixedDecimals(share * 100, 1) + u'%'));

    auto* card = new Panel;
    card->setObjectName(QStringLiteral("profile_user_summary"));
    auto* column = new QVBoxLayout(card);
    column->setContentsMargins(20, 20, 20, 20);
    column->setSpacing(16);
    if (m_isCompact)
        column->addWidget(makeAccount());
    column->addWidget(cells);
    column->addLayout(barRow);
    column->addWidget(bar);
    return card;
}

// As high as a tile, but nothing to press.
static QHBoxLayout* addRow(SectionCard* section, QWidget* icon, const UiText& title) {
    auto* row = new QWidget;
    row->setMinimumHeight(56);
    auto* layout = new QHBoxLayout(row);
    layout->setContentsMargins(16, 6, 16, 6);
    layout->setSpacing(14);
    layout->addWidget(icon);
    layout->addWidget(new TextLabel({15, 500, 1.4}, title), 1);
    section->addRow(row);
    return layout;
}

// The action is copied into the connection, because the tile outlives the reference. An empty
// std::function throws when it is called, so the callers that pass an optional one test it first.
static void addTile(SectionCard* section, SettingRow* row, const std::function<void()>& action,
                    const char* key = "") {
    row->setObjectName(QString::fromLatin1(key));
    QObject::connect(row, &SettingRow::clicked, row, [action] { action(); });
    section->addRow(row);
}

SectionCard* ProfileContent::makeAccountActions() {
    auto* section = new SectionCard(&AppLocalizations::accountManagement);
    section->setObjectName(QStringLiteral("profile_account_actions"));
    if (m_actions.openDevices) {
        // Stays empty while the devices are not known; the tile is offered all the same.
        UiText count;
        // The numbers are copied, as the text may be asked for again after m_data has changed. Two
        // online of five read "2 / 5"; without a limit, the online count stands alone.
        if (const auto& devices = m_data.devices)
            count = [online = devices->onlineDevices(), hasNoLimit = devices->hasNoLimit(),
                     maximum = devices->maxDevices](const AppLocalizations& strings) {
                return hasNoLimit ? strings.devicesOnlineCount(online)
                                  : QStringLiteral("%1 / %2").arg(online).arg(maximum);
            };
        addTile(section, new SettingRow(Icon::laptop, &AppLocalizations::deviceManagementTitle, count),
                m_actions.openDevices, "profile_devices");
    }
    if (m_actions.openOrders)
        addTile(section, new SettingRow(Icon::orders, &AppLocalizations::orderHistoryTitle),
                m_actions.openOrders);
    // Needs the function and figures that allow it. Before the figures are there the tile is
    // missing, and the rebuild that follows their arrival adds it.
    if (m_actions.changePassword && m_data.figures && m_data.figures->canChangePassword)
        addTile(
            section, new SettingRow(Icon::key, {u"修改密码", u"Change Password"}),
            [this] { m_actions.changePassword(this); }, "profile_change_password");
    // A window with the header already has its way to the settings. resizeEvent rebuilds when the
    // header comes or goes, which brings this tile or removes it.
    if (m_actions.openNetworkSettings && !m_hasHeader)
        addTile(section, new SettingRow(Icon::settings, {u"网络设置", u"Network Settings"}),
                m_actions.openNetworkSettings, "profile_network_settings");
    addThemeRow(section);
    return section;
}

void ProfileContent::addThemeRow(SectionCard* section) {
    struct Mode {
        AppThemeMode mode;
        Icon icon;
    };
    // showMode finds the button of a mode by its place in this array, so the buttons have to be
    // made in the same order. Being static, the array can be used in showMode without a capture.
    static constexpr Mode modes[] = {{AppThemeMode::dark, Icon::dark},
                                     {AppThemeMode::system, Icon::systemLook},
                                     {AppThemeMode::light, Icon::light}};
    auto* leading = new IconLabel(Icon::dark, 20);
    leading->setObjectName(QStringLiteral("profile_theme_leading_icon"));
    auto* row = new QHBoxLayout;
    row->setSpacing(2);
    addRow(section, leading, &AppLocalizations::theme)->addLayout(row);
    QList<AppButton*> buttons;
    for (const Mode& mode : modes) {
        auto* button = new AppButton(mode.icon, {});
        button->setFixedSize(40, 40);
        // The press just stores the mode. The buttons are marked by the observer below, so they
        // also follow a change that was made elsewhere.
        connect(button, &QPushButton::clicked, this,
                [this, mode] { m_services.settings.setThemeMode(mode.mode).detach(); });
        row->addWidget(button);
        buttons += button;
    }
    // Goes through all the buttons, so that the mark leaves the old one as it reaches the new one.
    // The pointers are captured by value, since the function is kept after addThemeRow has
    // returned.
    const auto showMode = [leading, buttons](const AppThemeMode& current) {
        for (qsizetype i = 0; i < buttons.size(); ++i) {
            const bool isCurrent = modes[i].mode == current;
            buttons[i]->setChosen(isCurrent);
            buttons[i]->setObjectName(isCurrent ? QStringLiteral("profile_selected_theme_mode") : QString());
            buttons[i]->setName(isCurrent ? UiText(u"当前主题", u"Selected theme")
                                          : UiText(u"选择主题", u"Select theme"));
            if (isCurrent)
                leading->setIcon(modes[i].icon);
        }
    };
    // Called once for the mode that holds now, then at its changes. The subscription belongs to
    // these buttons and ends with the next rebuild.
    showMode(m_services.settings.current().themeMode);
    m_rowChanges.push_back(m_services.settings.observe(&Settings::themeMode, showMode));
    if (m_actions.editColors) {
        auto* colors = new AppButton(Icon::palette, {u"个人 RGB 配色", u"Personal RGB color"});
        colors->setObjectName(QStringLiteral("profile_personal_color_button"));
        colors->setFixedSize(40, 40);
        connect(colors, &QPushButton::clicked, this, [this] { m_actions.editColors(this); });
        row->addWidget(colors);
    }
}

SectionCard* ProfileContent::makeSupportActions() {
    auto* section = new SectionCard(&AppLocalizations::helpSupport);
    section->setObjectName(QStringLiteral("profile_support_actions"));
    // May be empty. Then there is no tile for customer service, and the default branding below
    // stands in for the links.
    const auto& airport = m_services.airport.current();
    if (airport && airport->features.isCustomerServiceEnabled && m_actions.openSupport)
        addTile(section, new SettingRow(Icon::support, &AppLocalizations::customerServiceTitle),
                m_actions.openSupport, "profile_customer_service");
    const AirportBranding links = airport ? airport->branding : AirportBranding();
    const struct {
        const char* name;
        std::optional<QString> link;
        Icon icon;
        UiText title;
    } tiles[] = {{"help_url", links.helpUrl, Icon::help, &AppLocalizations::helpCenter},
                 {"terms_url", links.termsUrl, Icon::file, &AppLocalizations::termsOfService},
                 {"privacy_url", links.privacyUrl, Icon::shield, &AppLocalizations::privacyPolicy}};
    // A link that is missing, or empty once trimmed, gets no tile. The name and the trimmed link
    // are copied for the press, because the array ends with this function.
    for (const auto& tile : tiles)
        if (const QString link = trimmed(tile.link.value_or(QString())); !link.isEmpty())
            addTile(section, new SettingRow(tile.icon, tile.title),
                    [this, name = QString::fromLatin1(tile.name), link] { m_actions.openLink(name, link); });

    constexpr TextStyle value{14, 500, 1.4, &AppPalette::textSecondary};
    auto* client = new TextLabel(value);
    auto* core = new TextLabel(value);
    core->setObjectName(QStringLiteral("profile_core_version"));
    const UiText version(u"版本", u"Version");
    // The client's version stands in a tile that can be pressed where updates can be checked for,
    // and in a plain row otherwise. The label is the same one, so showVersions need not know
    // which.
    if (m_actions.checkForUpdate) {
        auto* tile = new SettingRow(Icon::update, version);
        tile->setTrailing(client);
        addTile(section, tile, m_actions.checkForUpdate);
    } else {
        addRow(section, new IconLabel(Icon::update, 20), version)->addWidget(client);
    }
    addRow(section, new IconLabel(Icon::core, 20), QStringLiteral("Core"))->addWidget(core);
    const auto showVersions = [client, core](const RuntimeVersionInfo& info) {
        client->setText(u'v' + info.appVersion);
        core->setText(info.coreVersion.value_or(QStringLiteral("--")));
    };
    // The labels are filled at once with what is known, and again when the versions arrive. As
    // with the theme, the next rebuild drops the subscription before the labels go.
    showVersions(m_services.versions.value());
    m_rowChanges.push_back(m_services.versions.observe(showVersions));
    return section;
}

QWidget* ProfileContent::makeLogOut() {
    auto* button = new AppButton(
        [](const AppTheme& theme) {
            ButtonStyle style = appButtonStyle(theme, ButtonKind::outlined);
            style.foreground = theme.palette.danger;
            return style;
        },
        &AppLocalizations::logout);
    button->setObjectName(QStringLiteral("profile_logout_button"));
    button->setIcon(Icon::signOut, 18);
    connect(button, &QPushButton::clicked, this, [this] { m_actions.logOut(); });
    return button;
}

} // namespace vossik
