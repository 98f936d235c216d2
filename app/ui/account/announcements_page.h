// What the service tells all its users, the newest first as the service sends it.
#pragma once

#include "support/announcements.h"
#include "ui/account/announcement_view.h"

namespace vossik {

class LoadedPage;

class AnnouncementsPage : public QWidget {
    Q_OBJECT

public:
    AnnouncementsPage(Announcements& announcements, FetchImage fetchPicture,
                      AnnouncementView::OpenLink openLink, QWidget* parent = nullptr);

protected:
    void showEvent(QShowEvent* event) override;
    void hideEvent(QHideEvent* event) override;

private:
    QWidget* makeList(const QList<Notice>& notices);
    QWidget* makeCard(const Notice& notice);
    Task<QList<Notice>> load();

    Announcements& m_announcements;
    const FetchImage m_fetchPicture;
    const AnnouncementView::OpenLink m_openLink;
    LoadedPage* m_page;
    bool m_asksAnyway = false; // because the user wants it
    bool m_wasSeen = false;
    QSet<std::int64_t> m_new; // for as long as the page is seen
};

} // namespace vossik
