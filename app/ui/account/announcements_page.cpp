/*
 * Shows the notices of the service as a column of cards, under a title with a refresh button.
 * LoadedPage runs load() and hands the result to makeList(), which has makeCard() build a card for
 * a notice. load() answers from what Announcements already knows while that is fresh, unless the
 * refresh button has set m_asksAnyway. The constructor fills the page, and showing it again after
 * it was hidden reloads it. Until it is hidden, m_new keeps the marks of new notices through
 * reloads.
 */
#include "ui/account/announcements_page.h"

#include "ui/common/card_column.h"
#include "ui/common/loaded_page.h"
#include "ui/common/notices.h"
#include "ui/common/page_column.h"

#include <QVBoxLayout>

namespace vossik {

// For who waits for a list that is there already.
static Task<QList<Notice>> given(QList<Notice> notices) {
    co_return notices;
}

AnnouncementsPage::AnnouncementsPage(Announcements& announcements, FetchImage fetchPicture,
                                     AnnouncementView::OpenLink openLink, QWidget* parent)
    : QWidget(parent)
    , m_announcements(announcements)
    , m_fetchPicture(std::move(fetchPicture))
    , m_openLink(std::move(openLink))
    , m_page(new LoadedPage({.scenario = QStringLiteral("announcement-list"),
                             .failedMessage = {u"加载公告失败，请重试", u"Could not load the announcements."},
                             .emptyIcon = Icon::announcement,
                             .emptyMessage = &AppLocalizations::noAnnouncements,
                             .key = QStringLiteral("announcement")})) {
    auto* column = new QVBoxLayout(this);
    column->setContentsMargins({});
    column->addWidget(m_page);
    const auto show = [this](const QList<Notice>& notices) { return makeList(notices); };
    // What is known stands there while it is asked anew.
    if (const auto known = announcements.known(); known && !known->isEmpty() && !announcements.fresh())
        m_page->load([known] { return given(*known); }, show);
    // Comes second, so that its result takes the place of the known list. When the known list is
    // fresh, the load above is skipped and this one answers from memory.
    m_page->load([this] { return load(); }, show);
}

Task<QList<Notice>> AnnouncementsPage::load() {
    const auto known = m_announcements.fresh();
    // The exchange stands first, so the flag is cleared whatever the other conditions say, and one
    // press of the button forces one request. A known list that is empty is not taken as an
    // answer: the service is asked again.
    if (std::exchange(m_asksAnyway, false) || !known || known->isEmpty())
        return m_announcements.fetchNotices();
    return given(*known);
}

void AnnouncementsPage::showEvent(QShowEvent*) {
    // The constructor has loaded already, so the first showing does nothing here. After a hide the
    // page reloads, and load() decides whether that takes a request.
    if (std::exchange(m_wasSeen, false))
        m_page->reload();
}

void AnnouncementsPage::hideEvent(QHideEvent*) {
    m_wasSeen = true;
    // Ends the marks: makeCard() has passed these notices to markSeen(), and from here on isNew()
    // alone decides.
    m_new.clear();
}

QWidget* AnnouncementsPage::makeList(const QList<Notice>& notices) {
    if (notices.isEmpty())
        return nullptr;
    auto* title = new TextLabel(appTextTheme::titleLarge, &AppLocalizations::systemAnnouncements);
    auto* refresh = new AppButton(Icon::refresh, &AppLocalizations::refresh);
    refresh->setObjectName(QStringLiteral("announcement_refresh_button"));
    connect(refresh, &QPushButton::clicked, this, [this] {
        // Set before the reload, since load() reads it there.
        m_asksAnyway = true;
        m_page->reload();
    });
    // The button is part of the list and is made anew with it. Qt drops this connection when the
    // old button is deleted.
    connect(m_page, &LoadedPage::loadingChanged, refresh, &AppButton::setBusy);
    auto* top = new QWidget;
    auto* row = new QHBoxLayout(top);
    row->setContentsMargins({});
    row->addWidget(title, 1);
    row->addWidget(refresh);

    auto* list = new PageColumn;
    list->setObjectName(QStringLiteral("announcement_list"));
    list->add(top);
    // The function holds its own copy of the list, so it does not depend on the caller's reference
    // when a card is asked for. Object names count from one: index 0 becomes
    // announcement_notice_1.
    list->add(new CardColumn(notices.size(), [this, notices](qsizetype index) {
        QWidget* card = makeCard(notices[index]);
        card->setObjectName(QStringLiteral("announcement_notice_%1").arg(index + 1));
        return card;
    }));
    return list;
}

QWidget* AnnouncementsPage::makeCard(const Notice& notice) {
    // The notice goes into m_new before it is marked as seen, so a reload while the page is shown
    // still gives its card the mark. The marking is detached: the card does not wait for it.
    if (m_announcements.isNew(notice)) {
        m_new += notice.id;
        m_announcements.markSeen(notice.id).detach();
    }
    const bool isNew = m_new.contains(notice.id);
    const PaletteColor tone = isNew ? &AppPalette::accent : &AppPalette::textSecondary;
    auto* title = new TextLabel({17, 700, 1.35}, notice.title);
    auto* titleRow = new QHBoxLayout;
    titleRow->setSpacing(8);
    titleRow->addWidget(title, 1);
    if (isNew)
        titleRow->addWidget(new StatusChip(QStringLiteral("NEW"), tone));
    auto* dateRow = new QHBoxLayout;
    dateRow->setSpacing(6);
    if (notice.createdAt) {
        dateRow->addWidget(new IconLabel(Icon::clock, 14, &AppPalette::textTertiary));
        dateRow->addWidget(
            new TextLabel(appTextTheme::labelSmall, notice.createdAt->toString(QStringLiteral("yyyy-MM-dd"))),
            1);
    }
    auto* texts = new QVBoxLayout;
    texts->setSpacing(2);
    texts->addLayout(titleRow);
    texts->addLayout(dateRow);
    auto* top = new QHBoxLayout;
    top->setSpacing(12);
    top->addWidget(new Badge(new IconLabel(isNew ? Icon::bell : Icon::announcement, 20, tone), tone,
                             {.size = 40, .radius = 12, .fill = 0.12}),
                   0, Qt::AlignTop);
    top->addLayout(texts, 1);

    auto* card = new Panel([isNew](const AppPalette& palette) {
        Surface surface = cardSurface(palette);
        if (isNew)
            surface.border = colorWithAlpha(palette.accent, 0.42);
        return surface;
    });
    auto* column = new QVBoxLayout(card);
    column->setContentsMargins(16, 16, 16, 16);
    column->setSpacing(12);
    column->addLayout(top);
    // A notice without text keeps its heading alone, with no empty view below it.
    if (!notice.content.text.isEmpty()) {
        auto* content = new AnnouncementView(notice.content, m_fetchPicture, m_openLink);
        content->setAccessibleName(notice.title);
        column->addWidget(content);
    }
    return card;
}

} // namespace vossik
