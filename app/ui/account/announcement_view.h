// The content of an announcement, as tall as it needs. Its text can be selected, and its links open outside
// the client.
#pragma once

#include "base/async/scoped_task.h"
#include "support/announcement_document.h"
#include "ui/common/service_image.h"

#include <QTextBrowser>

namespace vossik {

class AnnouncementView : public QTextBrowser {
    Q_OBJECT

public:
    using OpenLink = std::function<void(const QUrl& link)>;

    // Only allowed links and pictures reach the two functions.
    AnnouncementView(AnnouncementContent content, FetchImage fetchPicture, OpenLink openLink,
                     QWidget* parent = nullptr);

    TaskScope& taskScope() { return m_scope; }

protected:
    bool event(QEvent* event) override;
    void focusInEvent(QFocusEvent* event) override;
    bool focusNextPrevChild(bool next) override;
    void changeEvent(QEvent* event) override;
    void paintEvent(QPaintEvent* event) override;
    void resizeEvent(QResizeEvent* event) override;

private:
    void showContent();
    void fitContent();
    ScopedTask load(QUrl link);
    void showPicture(const QUrl& link); // as wide as there is room

    const AnnouncementContent m_content;
    const FetchImage m_fetchPicture;
    AnnouncementDocument* m_document = nullptr;
    QHash<QUrl, QImage> m_pictures; // as large as they are ever shown
    TaskScope m_scope;
};

} // namespace vossik
