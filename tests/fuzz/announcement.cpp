// Whatever the service tells its users, a view of it asks for nothing but the service's own pictures.
#include "support/announcement_document.h"

#include <QGuiApplication>
#include <QTextBlock>

using namespace vossik;

// It keeps its configuration until the end.
extern "C" const char* __lsan_default_suppressions() {
    return "leak:libfontconfig";
}

extern "C" int LLVMFuzzerInitialize(int* argc, char*** argv) {
    qputenv("QT_QPA_PLATFORM", "offscreen");
    new QGuiApplication(*argc, *argv);
    return 0;
}

extern "C" int LLVMFuzzerTestOneInput(const char* data, std::size_t size) {
    const AnnouncementContent content = readAnnouncement(QString::fromUtf8(data, qsizetype(size)));
    AnnouncementDocument document(content, {});
    QObject::connect(&document, &AnnouncementDocument::pictureNeeded, [](const QUrl& link) {
        if (!isAnnouncementPicture(link))
            std::abort();
    });
    // The toolkit looks for files of these names while it lays the text out.
    for (QTextBlock block = document.begin(); block.isValid(); block = block.next())
        for (auto fragment = block.begin(); !fragment.atEnd(); ++fragment) {
            const QTextImageFormat picture = fragment.fragment().charFormat().toImageFormat();
            if (picture.isValid() && !isAnnouncementPicture(QUrl(picture.name())))
                std::abort();
        }
    document.setTextWidth(400);
    document.size();
    return 0;
}
