/*
 * Shows what a user's invitations have brought, the invite code with its link and QR dialog, and
 * how inviting works. The constructor gives LoadedPage a fetch and a builder, and makeContent
 * turns the fetched Invitation into widgets, so a newly generated code reaches the screen through
 * a reload and not by changing a label. The current airport profile decides separately whether a
 * link can be formed and whether the page offers to generate a code. InviteParts places the
 * finished blocks according to the width it is given.
 */
#include "ui/shop/invite_page.h"

#include "base/text.h"
#include "foundation/airport_config.h"
#include "ui/common/dialogs.h"
#include "ui/common/error_display.h"
#include "ui/common/feedback_toast.h"
#include "ui/common/flow_layout.h"
#include "ui/common/page_column.h"
#include "ui/common/value_row.h"

#include <QVBoxLayout>

namespace vossik {

namespace {

// Without a remark the value keeps the label's default colour and the tone shows in the badge
// alone. So the invite count, which passes {}, stays neutral, while the earnings take the success
// colour.
QWidget* figure(Icon icon, PaletteColor tone, const UiText& label, const QString& value,
                const UiText& remark) {
    auto* card = new Panel;
    auto* text = new TextLabel(appTextTheme::displayMedium, value);
    if (!remark.isEmpty())
        text->setColor(tone);
    auto* texts = new QVBoxLayout;
    texts->setSpacing(2);
    auto* above = new TextLabel(appTextTheme::labelMedium, label);
    above->setMaximumLines(2);
    texts->addWidget(above);
    texts->addWidget(text);
    if (!remark.isEmpty()) {
        auto* below = new TextLabel(appTextTheme::labelSmall, remark);
        below->setMaximumLines(2);
        texts->addWidget(below);
    }
    texts->addStretch();
    auto* row = new QHBoxLayout(card);
    row->setContentsMargins(16, 16, 16, 16);
    row->setSpacing(14);
    row->addWidget(new Badge(new IconLabel(icon, 20, tone), tone, {.size = 42, .radius = 12}), 0,
                   Qt::AlignTop);
    row->addLayout(texts, 1);
    return card;
}

QWidget* makeStatistics(const Invitation& invitation) {
    auto* figures = new QWidget;
    figures->setObjectName(QStringLiteral("invite_stats_cards"));
    auto* grid = new FlowLayout(16, figures);
    grid->setLeastColumnWidth(170);
    grid->addWidget(figure(Icon::users, &AppPalette::accent, &AppLocalizations::inviteCount,
                           QString::number(invitation.count), {}));
    grid->addWidget(figure(Icon::wallet, &AppPalette::success, &AppLocalizations::totalEarnings,
                           u'¥' + fixedDecimals(invitation.commission, 0),
                           &AppLocalizations::availableBalance));
    return figures;
}

QWidget* makeInstructions() {
    auto* card = new Panel;
    card->setObjectName(QStringLiteral("invite_instructions"));
    auto* column = new QVBoxLayout(card);
    column->setContentsMargins(16, 16, 16, 16);
    column->setSpacing(18);
    struct Step {
        Icon icon;
        UiText title, text;
    };
    for (const Step& step :
         {Step{Icon::share, &AppLocalizations::shareInviteLink,
               &AppLocalizations::shareInviteLinkWithFriends},
          Step{Icon::user, &AppLocalizations::friendRegisters, &AppLocalizations::friendRegistersViaLink},
          Step{Icon::gift, &AppLocalizations::getRewards, &AppLocalizations::rewardsWhenFriendsPurchase}}) {
        auto* text = new TextLabel(appTextTheme::dialogContent, step.text);
        text->setMaximumLines(0);
        auto* texts = new QVBoxLayout;
        texts->setSpacing(2);
        texts->addWidget(new TextLabel(appTextTheme::titleSmall, step.title));
        texts->addWidget(text);
        auto* row = new QHBoxLayout;
        row->setSpacing(14);
        row->addWidget(new Badge(new IconLabel(step.icon, 18, &AppPalette::accent), &AppPalette::accent,
                                 {.size = 38, .radius = 19}),
                       0, Qt::AlignTop);
        row->addLayout(texts, 1);
        column->addLayout(row);
    }
    return card;
}

// Used twice: withHeading puts this gap under a heading, and InviteParts counts it in to line up
// the block that has no heading.
constexpr int belowHeading = 12;

// The stretch at the end takes up spare height, so the content stays right under its heading when
// the grid cell is taller than the section needs.
QWidget* withHeading(const UiText& heading, QWidget* content) {
    auto* section = new QWidget;
    auto* column = new QVBoxLayout(section);
    column->setContentsMargins({});
    column->setSpacing(belowHeading);
    column->addWidget(new TextLabel(appTextTheme::titleMedium, heading));
    column->addWidget(content);
    column->addStretch();
    return section;
}

// The code beside the rest; one below the other, with the figures first, where the page is narrow.
class InviteParts : public QWidget {
public:
    // Places nothing yet. The three widgets join the grid, and so become children of this widget,
    // in the first resizeEvent, when a width is known.
    InviteParts(QWidget* code, QWidget* statistics, QWidget* instructions)
        : m_parts{code, statistics, instructions}
        , m_grid(new QGridLayout(this)) {
        m_grid->setContentsMargins({});
        m_grid->setSpacing(20);
    }

protected:
    // Lays the parts out anew when the width crosses 560. m_isWide starts empty, and an empty
    // optional equals neither true nor false, so the first event always gets past the check.
    // Later, going from 600 to 700 changes nothing, but going from 600 to 500 does.
    void resizeEvent(QResizeEvent*) override {
        const bool isWide = width() >= 560;
        if (isWide == m_isWide)
            return;
        m_isWide = isWide;
        const auto [code, statistics, instructions] = m_parts;
        // The first cards of both columns stand at one height.
        constexpr int heading = int(appTextTheme::titleMedium.size * appTextTheme::titleMedium.height) + 1;
        // The figures have no heading, so beside the code they are pushed down by the height that
        // withHeading puts above its content. The line height is cut to an integer and 1 is added
        // to make up for the lost fraction: a size of 16 with a factor of 1.4 would give 22.4,
        // hence 23, and 35 with the gap. In one column the margin goes back to 0.
        statistics->setContentsMargins(0, isWide ? heading + belowHeading : 0, 0, 0);
        // Adding a widget that the grid already holds moves it, so the same calls serve the first
        // placing and later changes. When wide, the code spans rows 0 and 1 of column 0, with
        // figures and instructions to its right. When narrow, figures, code and instructions
        // follow each other in column 0.
        m_grid->addWidget(code, isWide ? 0 : 1, 0, isWide ? 2 : 1, 1);
        m_grid->addWidget(statistics, 0, isWide ? 1 : 0);
        m_grid->addWidget(instructions, isWide ? 1 : 2, isWide ? 1 : 0);
        m_grid->setColumnStretch(0, 3);
        // The columns share a wide page 3 to 2: a width of 560 less the spacing of 20 gives 324
        // and 216, if the contents can shrink that far. When narrow, column 1 is empty and gets no
        // stretch.
        m_grid->setColumnStretch(1, isWide ? 2 : 0);
    }

private:
    const std::array<QWidget*, 3> m_parts;
    QGridLayout* m_grid;
    std::optional<bool> m_isWide;
};

// The link is taken by value because it is needed again after the dialog has closed. The build
// lambda may refer to it, since both live in the coroutine's frame while the dialog is awaited.
Task<> showInviteCode(const QWidget* context, QString link) {
    const auto build = [&](std::function<void(bool)> close) {
        auto* surface = new DialogSurface;
        surface->setAccessibleName(UiText(&AppLocalizations::shareInviteLink).in(context));
        surface->setPreferredWidth(420);
        surface->content().setSpacing(12);
        auto* header = new DialogHeader(&AppLocalizations::shareInviteLink);
        header->findChild<AppButton*>()->setObjectName(QStringLiteral("invite_qr_close_button"));
        QObject::connect(header, &DialogHeader::closeRequested, surface, [close] { close(false); });
        surface->content().addWidget(header);
        auto* code = new QrCode;
        code->setText(link);
        surface->content().addWidget(code, 0, Qt::AlignHCenter);
        surface->content().addWidget(
            centredText(appTextTheme::dialogContent, &AppLocalizations::shareInviteLinkWithFriends));
        auto* copy = new AppButton(ButtonKind::outlined, &AppLocalizations::copyLink);
        copy->setIcon(Icon::copy, 18);
        QObject::connect(copy, &QPushButton::clicked, surface, [close] { close(true); });
        surface->content().addWidget(copy);
        return surface;
    };
    const std::optional<bool> copies = co_await showAppDialog<bool>(context, build);
    // An empty result and false are both unequal to true, so nothing is copied unless the dialog
    // was closed by its copy button.
    if (copies == true)
        copyToClipboard(context, link);
}

} // namespace

InvitePage::InvitePage(ShopServices services, QWidget* parent)
    : QWidget(parent)
    , m_services(std::move(services))
    , m_page(new LoadedPage({.scenario = QStringLiteral("invite-info"), .key = QStringLiteral("invite")})) {
    auto* column = new QVBoxLayout(this);
    column->setContentsMargins({});
    column->addWidget(m_page);
    m_page->reloadWhenReopened();
    m_page->load([&commerce = m_services.commerce] { return commerce.fetchInviteInfo(); },
                 [this](const Invitation& invitation) { return makeContent(invitation); });
}

// One trailing slash is dropped because the path begins with its own: "host/" and the code AB12
// give "host/#/auth/register?code=AB12". With no airport, no domain or no code the result is
// empty, which makeCodeCard takes to mean that there is no link.
QString InvitePage::inviteLink(const QString& code) const {
    const std::optional<AirportProfile>& airport = m_services.airport.current();
    QString domain = airport ? trimmed(airport->inviteDomain.value_or(QString())) : QString();
    if (domain.endsWith(u'/'))
        domain.chop(1);
    return code.isEmpty() || domain.isEmpty() ? QString()
                                              : domain + QStringLiteral("/#/auth/register?code=") + code;
}

QWidget* InvitePage::makeContent(const Invitation& invitation) {
    auto* page = new PageColumn;
    page->setGreatestWidth(1120);
    auto* refresh = new AppButton(Icon::refresh, &AppLocalizations::refresh);
    connect(refresh, &QPushButton::clicked, m_page, &LoadedPage::reload);
    // The button is part of the content that a reload replaces. As it is the receiver here, Qt
    // drops the connection when the button is destroyed.
    connect(m_page, &LoadedPage::loadingChanged, refresh, &AppButton::setBusy);
    auto* title = new QWidget;
    auto* row = new QHBoxLayout(title);
    row->setContentsMargins({});
    row->addWidget(new TextLabel(appTextTheme::titleLarge, &AppLocalizations::inviteStatistics), 1);
    row->addWidget(refresh);
    page->add(title);
    page->add(new InviteParts(withHeading(&AppLocalizations::myInviteCode, makeCodeCard(invitation)),
                              makeStatistics(invitation),
                              withHeading(&AppLocalizations::inviteInstructions, makeInstructions())));
    return page;
}

// Code and link may be missing independently. Without a code there is a row of dashes, no copy
// button and a disabled share button. With a code but no link, the QR button is left out and
// sharing copies the bare code. With both, sharing opens the QR dialog.
QWidget* InvitePage::makeCodeCard(const Invitation& invitation) {
    const QString code = invitation.code, link = inviteLink(code);
    auto* card = new Panel;
    card->setObjectName(QStringLiteral("invite_code_card"));
    auto* text = new TextLabel({30, 800, 1.3, &AppPalette::textPrimary, 4},
                               code.isEmpty() ? QStringLiteral("----") : code);
    text->setSelectable();
    auto* codeRow = new QHBoxLayout;
    codeRow->addWidget(text, 1);
    if (!code.isEmpty()) {
        auto* copy = new AppButton(Icon::copy, {u"复制邀请码", u"Copy invite code"});
        copy->setObjectName(QStringLiteral("invite_copy_button"));
        // The handlers hold their own copies of code and link, because they run after this call,
        // when the invitation it was given by reference may be gone.
        connect(copy, &QPushButton::clicked, this, [this, code] { copyToClipboard(this, code); });
        codeRow->addWidget(copy);
    }
    if (!link.isEmpty()) {
        auto* qrCode = new AppButton(Icon::qrCode, {u"显示二维码", u"Show QR code"});
        qrCode->setObjectName(QStringLiteral("invite_qr_button"));
        connect(qrCode, &QPushButton::clicked, this, [this, link] { showInviteCode(this, link).detach(); });
        codeRow->addWidget(qrCode);
    }
    auto* share = new AppButton(ButtonKind::filled, &AppLocalizations::shareInviteLink);
    share->setIcon(Icon::share, 18);
    share->setObjectName(QStringLiteral("invite_share_button"));
    share->setEnabled(!code.isEmpty());
    connect(share, &QPushButton::clicked, this, [this, code, link] {
        if (link.isEmpty())
            copyToClipboard(this, code);
        else
            showInviteCode(this, link).detach();
    });
    auto* column = new QVBoxLayout(card);
    column->setContentsMargins(16, 16, 16, 16);
    column->setSpacing(12);
    column->addWidget(new TextLabel(appTextTheme::labelMedium, &AppLocalizations::exclusiveInviteCode));
    column->addLayout(codeRow);
    column->addWidget(share);
    addGeneration(*column);
    return card;
}

// The panel type is compared in lower case and by part of the name, so "V2Board" and "my-xboard"
// both get the button. With no airport the type is empty, matches neither, and the note is shown
// instead.
void InvitePage::addGeneration(QVBoxLayout& column) {
    const std::optional<AirportProfile>& airport = m_services.airport.current();
    const QString panel = airport ? airport->panelType.toLower() : QString();
    if (!panel.contains(u"v2board") && !panel.contains(u"xboard")) {
        column.addWidget(centredText(
            appTextTheme::labelMedium,
            {u"当前面板不支持生成新邀请码", u"Generating a new invite code is not supported on this panel"}));
        return;
    }
    auto* button = new AppButton(ButtonKind::outlined, &AppLocalizations::generateNewInviteCode);
    button->setIcon(Icon::refresh, 18);
    button->setObjectName(QStringLiteral("invite_generate_button"));
    connect(button, &QPushButton::clicked, this, [this, button] { generate(button); });
    column.addWidget(button);
}

ScopedTask InvitePage::generate(AppButton* button) {
    const UiText failed(u"生成邀请码失败", u"Couldn't generate an invite code");
    const Busy busy(button);
    try {
        // The returned code is checked for being empty and then not used again: an empty one
        // counts as a failure and leaves the page as it is, otherwise the reload fetches the
        // invitation anew.
        const QString code = co_await m_services.commerce.generateInviteCode();
        if (code.isEmpty()) {
            showAppSnackBar(this, failed, SnackBarKind::error);
            co_return;
        }
        showAppSnackBar(this, &AppLocalizations::inviteCodeGenerated, SnackBarKind::success);
        m_page->reload();
    } catch (const std::exception&) {
        showFailure(this, std::current_exception(), u"invite-generate");
    }
}

} // namespace vossik
