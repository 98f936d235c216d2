// What the service tells its users comes as plain text, Markdown or HTML, and may hold anything: here it
// becomes something that a view can show.
#pragma once

#include <QString>
#include <QUrl>

namespace vossik {

enum class AnnouncementContentKind { plainText, markdown, html };

struct AnnouncementContent {
    AnnouncementContentKind kind = AnnouncementContentKind::plainText;
    QString text;

    bool operator==(const AnnouncementContent&) const = default;
};

// Takes out what could run, and links and pictures that may not be shown; of HTML only known elements stay. A
// text that cannot be cleaned is plain text, which shows its mark-up and follows none of it. Hostile texts
// take long: call it on a worker.
AnnouncementContent readAnnouncement(const QString& text);

// The same for a text that is shown as it stands, such as a title.
QString cleanedAnnouncementTitle(const QString& text);

// What stands in place of a picture that may not be shown.
QString refusedPictureText();

// Whether a press on the link may open it, outside the client.
bool isAnnouncementLink(const QUrl& link);
// Whether the picture lies where the service keeps its own.
bool isAnnouncementPicture(const QUrl& link);

} // namespace vossik
