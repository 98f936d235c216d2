// The messages of the support chat, the oldest at the top.
#pragma once

#include "base/async/scoped_task.h"
#include "ui/account/support_message_row.h"

#include <QPointer>
#include <QScrollArea>
#include <QVariantAnimation>

namespace vossik {

class SupportMessageList : public QScrollArea {
    Q_OBJECT

public:
    // Gives the encoded picture of a message; empty when it has none.
    using FetchPicture = std::function<Task<QByteArray>(SupportChatMessage message)>;

    explicit SupportMessageList(FetchPicture fetchPicture, QWidget* parent = nullptr);

    // Goes to the end when there is something new.
    void setMessages(const QList<SupportChatMessage>& messages);

    TaskScope& taskScope() { return m_scope; }

Q_SIGNALS:
    void sendAgainRequested(const SupportChatMessage& message);

protected:
    void paintEvent(QPaintEvent* event) override;
    void focusInEvent(QFocusEvent* event) override;
    void focusOutEvent(QFocusEvent* event) override;
    void resizeEvent(QResizeEvent* event) override;
    void scrollContentsBy(int across, int down) override;

private:
    struct Entry {
        SupportMessageRow* row;
        QWidget* widget;   // the row, or what lets it come in
        int fittedTo = -1; // a width
        int height = 0;
    };

    Entry makeEntry(const SupportChatMessage& message,
                    std::optional<std::chrono::milliseconds> entranceDelay);
    void layOut();
    void showNear();
    void scrollToEnd();
    ScopedTask loadPicture(QPointer<SupportMessageRow> row);
    ScopedTask openPicture(SupportChatMessage message);
    void dropOldImages();

    const FetchPicture m_fetchPicture;
    std::vector<Entry> m_entries;
    QList<QPointer<SupportPicture>> m_loaded; // those with an image, the oldest first
    QVariantAnimation m_scrolling;
    TaskScope m_scope;
};

} // namespace vossik
