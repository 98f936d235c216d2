// The chat with the service's support.
#pragma once

#include "base/async/scoped_task.h"
#include "support/support_chat.h"
#include "ui/common/ui_text.h"

#include <QPlainTextEdit>

class QVBoxLayout;

namespace vossik {

class AppButton;
class Banner;
class SupportMessageList;
class TextLabel;

// Grows with its text for some lines. Enter sends it, Shift and Enter begin a new line.
class MessageEditor : public QPlainTextEdit {
    Q_OBJECT

public:
    explicit MessageEditor(QWidget* parent = nullptr);

    void setHint(const UiText& hint) { m_hint.set(hint); }

Q_SIGNALS:
    void submitted();
    // In place of a text.
    void picturePasted();
    void textRefused(); // a pasted one that is too long

protected:
    void keyPressEvent(QKeyEvent* event) override;
    void focusInEvent(QFocusEvent* event) override;
    void focusOutEvent(QFocusEvent* event) override;
    void insertFromMimeData(const QMimeData* source) override;
    void resizeEvent(QResizeEvent* event) override;
    void paintEvent(QPaintEvent* event) override;

private:
    void fitText();

    QString m_shownHint;
    FollowingText m_hint{this, [this](const QString& hint) {
                             m_shownHint = hint;
                             viewport()->update();
                             setAccessibleName(hint);
                         }};
};

class SupportChatPage : public QWidget {
    Q_OBJECT

public:
    struct Services {
        SupportChat& chat;
        std::function<Task<QByteArray>()> clipboardPicture; // empty when there is none
        std::function<Task<QString>()> choosePicture;       // a file, or empty
    };
    explicit SupportChatPage(Services services, QWidget* parent = nullptr);
    ~SupportChatPage() override;

    TaskScope& taskScope() { return m_scope; }

private:
    enum class Body { none, messages, greeting, loading, failure };

    void layOutComposer();
    void showChat();
    void showBody();
    void showSendable();
    ScopedTask sendText();
    // The text that is being sent is no draft any more; what was typed behind it is.
    QString unsentText() const;
    ScopedTask pickPicture();
    ScopedTask pastePicture();
    ScopedTask sendPicture(QByteArray picture);
    ScopedTask sendAgain(SupportChatMessage message);
    void tellTooLong();
    void tell(const std::exception_ptr& failure);

    const Services m_services;
    SupportChat& m_chat;
    TextLabel* m_status;
    Banner* m_unstable;
    QVBoxLayout* m_body;
    SupportMessageList* m_messages;
    Body m_shownBody = Body::none;
    QString m_onItsWay;           // as it stands in the editor
    bool m_isSendAwaited = false; // he pressed Enter before the chat was open
    QWidget* m_instead = nullptr; // of the messages
    QWidget* m_composer;
    MessageEditor* m_editor;
    AppButton* m_pick;
    AppButton* m_send;
    Subscription m_changes;
    TaskScope m_scope;
};

} // namespace vossik
