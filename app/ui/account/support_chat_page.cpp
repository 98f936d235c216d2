/*
 * Shows one support conversation and lets the user write into it. The chat object holds the state:
 * each change it reports, and the end of the constructor, runs one redraw that sets the status
 * line, the body, the hint and the buttons. Typed text, pasted pictures, picked files and repeated
 * messages each go to the chat through a coroutine, which reports a failure in a snack bar. Text
 * being sent stays in the editor, remembered as a prefix, so what the user adds meanwhile can be
 * told apart from it. The draft is taken from the chat on construction and handed back on
 * destruction.
 */
#include "ui/account/support_chat_page.h"

#include "base/async/worker.h"
#include "base/error_as.h"
#include "base/text.h"
#include "support/picture_file.h"
#include "ui/account/support_message_list.h"
#include "ui/common/entrance_animation.h"
#include "ui/common/error_display.h"
#include "ui/common/feedback_toast.h"
#include "ui/common/notices.h"
#include "ui/common/state_panel.h"

#include <QKeyEvent>
#include <QMimeData>
#include <QPainter>
#include <QVBoxLayout>

namespace vossik {

constexpr int mostLines = 5;
// Compared with QString::size(), which counts UTF-16 units, so a character outside the basic
// plane, such as most emoji, counts as two.
constexpr qsizetype longestText = 10'000; // in any script no more than a request takes

static UiText statusText(const QString& status) {
    if (status == u"open")
        return {u"等待客服接入…", u"Waiting for support…"};
    if (status == u"agent")
        return {u"客服为您服务中", u"An agent is helping you"};
    if (status == u"ai")
        return {u"AI 助手为您解答", u"AI assistant is helping you"};
    // A status not listed above gives an empty text, and showChat() then hides the label.
    return {};
}

static const UiText endedText(u"会话已结束", u"This conversation has ended");

// --- What the user writes ---

MessageEditor::MessageEditor(QWidget* parent)
    : QPlainTextEdit(parent) {
    setFrameShape(NoFrame);
    setTabChangesFocus(true);
    setAcceptDrops(false); // a picture would have to be the one on the clipboard
    setVerticalScrollBarPolicy(Qt::ScrollBarAsNeeded);
    setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
    setFont(appFont(appTextTheme::bodyLarge));
    QPalette palette = this->palette();
    palette.setColor(QPalette::Base, Qt::transparent);
    setPalette(palette);
    connect(this, &QPlainTextEdit::textChanged, this, &MessageEditor::fitText);
    // An empty document has sent no textChanged yet, so the first height is set here.
    fitText();
}

// Keeps the editor between one and five lines high; beyond that the text scrolls. With a line
// spacing of 20 and a document margin of 4, three lines give 3 * 20 + 2 * 4 + 2 = 70 pixels, and
// eight lines are clamped to five, which gives 110.
void MessageEditor::fitText() {
    // The layout of plain texts counts its height in lines.
    const int lines = std::clamp(int(document()->size().height()), 1, mostLines);
    setFixedHeight(int(lines * QFontMetricsF(font()).lineSpacing() + 2 * document()->documentMargin()) + 2);
}

void MessageEditor::resizeEvent(QResizeEvent* event) {
    QPlainTextEdit::resizeEvent(event);
    // A new width wraps the text differently and so changes its number of lines, without any
    // textChanged.
    fitText();
}

// The toolkit's own hint has no margin on a right-to-left screen.
void MessageEditor::paintEvent(QPaintEvent* event) {
    QPlainTextEdit::paintEvent(event);
    // Text still being composed in an input method is not part of the document, so isEmpty() holds
    // while it is on screen; without the second check the hint would be drawn over it.
    if (!document()->isEmpty() || !textCursor().block().layout()->preeditAreaText().isEmpty())
        return;
    QPainter painter(viewport());
    painter.setPen(palette().placeholderText().color());
    // The painter's direction follows the language of the hint, while the side it stands on
    // follows the widget. AlignAbsolute keeps Qt from mirroring that side again when the two
    // differ.
    painter.setLayoutDirection(m_shownHint.isRightToLeft() ? Qt::RightToLeft : Qt::LeftToRight);
    const int margin = int(document()->documentMargin());
    painter.drawText(viewport()->rect().adjusted(margin, margin, -margin, 0),
                     int((isRightToLeft() ? Qt::AlignRight : Qt::AlignLeft) | Qt::AlignAbsolute),
                     m_shownHint);
}

// Enter submits and Shift+Enter goes to the base class, which breaks the line. A repeated Enter is
// swallowed: it neither submits nor adds a line.
void MessageEditor::keyPressEvent(QKeyEvent* event) {
    const bool isEnter = event->key() == Qt::Key_Return || event->key() == Qt::Key_Enter;
    if (!isEnter || event->modifiers() & Qt::ShiftModifier)
        QPlainTextEdit::keyPressEvent(event);
    else if (!event->isAutoRepeat()) // it may be held since a button that led here
        Q_EMIT submitted();
}

void MessageEditor::focusInEvent(QFocusEvent* event) {
    QPlainTextEdit::focusInEvent(event);
    // The parent is the panel from layOutComposer(), whose theme reads hasFocus() when it is asked
    // for; the editor must therefore sit in a parent widget.
    parentWidget()->update(); // its box shows it
}

void MessageEditor::focusOutEvent(QFocusEvent* event) {
    QPlainTextEdit::focusOutEvent(event);
    parentWidget()->update();
}

// An image wins over text when the clipboard offers both. The length check covers only the pasted
// piece; sendText() checks the whole text, so two pastes of 6,000 characters both get in but
// cannot be sent together.
void MessageEditor::insertFromMimeData(const QMimeData* source) {
    if (source->hasImage())
        Q_EMIT picturePasted();
    else if (source->text().size() > longestText)
        Q_EMIT textRefused(); // nobody could send it, and it would hold the window up for seconds
    else
        QPlainTextEdit::insertFromMimeData(source);
}

// --- The page ---

SupportChatPage::SupportChatPage(Services services, QWidget* parent)
    : QWidget(parent)
    , m_services(std::move(services))
    , m_chat(m_services.chat)
    , m_status(new TextLabel({13, 500, 1.4, &AppPalette::textSecondary}))
    , m_unstable(new Banner(&AppPalette::warning, Icon::noWifi,
                            {u"连接不稳定,重试中…", u"Connection unstable, retrying…"}))
    , m_body(new QVBoxLayout)
    , m_messages(new SupportMessageList(
          [this](const SupportChatMessage& message) { return m_chat.picture(message); }))
    , m_composer(new QWidget)
    , m_editor(new MessageEditor)
    , m_pick(new AppButton(
          Icon::image, {u"发送图片(也可直接 Ctrl/⌘+V 粘贴)", u"Send a picture (or paste it with Ctrl+V)"}))
    , m_send(new AppButton(ButtonKind::filled))
    , m_changes(m_chat.observe([this] { showChat(); })) {
    m_status->setAlignment(Qt::AlignCenter);
    m_status->setContentsMargins(16, 8, 16, 8);
    m_status->setObjectName(QStringLiteral("cs_chat_status"));
    m_unstable->setWorking();
    auto* banner = new QVBoxLayout;
    banner->setContentsMargins(16, 0, 16, 0);
    banner->addWidget(m_unstable);
    layOutComposer();
    auto* column = new QVBoxLayout(this);
    column->setContentsMargins({});
    column->setSpacing(0);
    column->addWidget(m_status);
    column->addLayout(banner);
    column->addLayout(m_body, 1);
    column->addWidget(m_composer);
    m_body->addWidget(m_messages);
    connect(m_messages, &SupportMessageList::sendAgainRequested, this, &SupportChatPage::sendAgain);

    // layOutComposer() has already connected textChanged, so restoring a draft also updates the
    // send button.
    m_editor->setPlainText(m_chat.draft);
    // Nobody awaits the opening; showBody() reads its progress and failure from the chat.
    m_chat.open().detach();
    showChat();
}

// The editor is a child widget and still exists here, as QWidget's destructor deletes it later.
// unsentText() leaves out what is on its way: with "abc" being sent and "abcdef" in the editor,
// the draft becomes "def", so "abc" is not offered again.
SupportChatPage::~SupportChatPage() {
    m_scope.close();
    m_chat.draft = unsentText();
    m_chat.close();
}

void SupportChatPage::layOutComposer() {
    keepNoticesAbove(m_composer);
    auto* field = new Panel([this](const AppPalette& palette) {
        return inputFieldTheme(palette, {m_editor->isEnabled(), m_editor->hasFocus(), false});
    });
    auto* inner = new QVBoxLayout(field);
    inner->setContentsMargins(4, 1, 4, 1);
    inner->addWidget(m_editor);
    m_editor->setObjectName(QStringLiteral("cs_chat_editor"));
    m_pick->setObjectName(QStringLiteral("cs_chat_picture_button"));
    m_send->setIcon(Icon::send, 20);
    m_send->setObjectName(QStringLiteral("cs_chat_send_button"));
    m_send->setFixedSize(48, 48);
    auto* row = new QHBoxLayout(m_composer);
    row->setContentsMargins(12, 8, 12, 12);
    row->setSpacing(8);
    // Aligned to the bottom, the buttons stay beside the last line while the editor grows.
    row->addWidget(m_pick, 0, Qt::AlignBottom);
    row->addWidget(field, 1, Qt::AlignBottom);
    row->addWidget(m_send, 0, Qt::AlignBottom);
    // Runs for changes made by code too, such as setPlainText() in sendText().
    connect(m_editor, &QPlainTextEdit::textChanged, this, [this] {
        m_isSendAwaited = false; // he writes more
        showSendable();
    });
    connect(m_editor, &MessageEditor::submitted, this, &SupportChatPage::sendText);
    connect(m_editor, &MessageEditor::picturePasted, this, &SupportChatPage::pastePicture);
    connect(m_editor, &MessageEditor::textRefused, this, &SupportChatPage::tellTooLong);
    connect(m_send, &QPushButton::clicked, this, &SupportChatPage::sendText);
    connect(m_pick, &QPushButton::clicked, this, &SupportChatPage::pickPicture);
    // He writes on; the button that he pressed takes no key for a while, or has gone.
    const auto writeOn = [this] { m_editor->setFocus(); };
    // Connected after sendText(), and Qt calls slots in the order of connection, so the focus
    // moves once sendText() has returned or first suspended.
    connect(m_send, &QPushButton::clicked, this, writeOn);
    connect(m_messages, &SupportMessageList::sendAgainRequested, this, writeOn);
}

void SupportChatPage::showChat() {
    const bool hasEnded = m_chat.hasEnded();
    const UiText status = hasEnded ? endedText : statusText(m_chat.status());
    m_status->setText(status);
    m_status->setVisible(!status.isEmpty());
    m_unstable->setVisible(m_chat.isUnstable());
    m_messages->setMessages(m_chat.messages());
    showBody();
    m_editor->setEnabled(!hasEnded);
    m_editor->setHint(hasEnded ? endedText : UiText(u"输入消息…", u"Type a message…"));
    m_pick->setEnabled(m_chat.canSend());
    m_send->setName(m_chat.isSending() ? UiText(u"正在发送", u"Sending")
                                       : UiText(u"发送消息", u"Send message"));
    m_send->setBusy(m_chat.isSending());
    showSendable();
    // Carries out a send that was asked for while the chat could not take it. sendText() resets
    // the flag at its start, since canSend() now holds, so further news does not send twice.
    if (m_isSendAwaited && m_chat.canSend())
        sendText();
}

// Picks what fills the middle of the page. Messages come first, so a failure to open never hides a
// conversation that is already there; the greeting is left for an open chat without messages.
void SupportChatPage::showBody() {
    const Body body = !m_chat.messages().isEmpty() ? Body::messages
                      : m_chat.openFailure()       ? Body::failure
                      : m_chat.isLoading()         ? Body::loading
                                                   : Body::greeting;
    // Stores the new kind and compares it with the old one. While the kind stays the same the
    // panel is kept, so news does not rebuild it or restart the greeting's animation.
    if (body == std::exchange(m_shownBody, body))
        return;
    if (m_instead) {
        // deleteLater() acts only once control is back in the event loop; hidden now, the old
        // panel does not show beside its successor.
        m_instead->hide();
        std::exchange(m_instead, nullptr)->deleteLater(); // its button may be what asked
    }
    m_messages->setVisible(body == Body::messages);
    // The composer stays during loading, so the user can already write and ask to send.
    m_composer->setVisible(body != Body::failure);
    if (body == Body::failure) {
        auto* panel =
            StatePanel::failed(failureText(this, m_chat.openFailure(), u"support-chat-open",
                                           {u"客服暂时不可用,请稍后重试",
                                            u"Support is temporarily unavailable. Please retry later."}),
                               &AppLocalizations::retry, QStringLiteral("cs_chat_reopen_button"));
        connect(panel, &StatePanel::actionRequested, this, [this] { m_chat.open().detach(); });
        m_instead = panel;
    } else if (body == Body::loading) {
        m_instead = new QWidget;
        auto* column = new QVBoxLayout(m_instead);
        column->addWidget(new ProgressRing(28, 3), 0, Qt::AlignCenter);
    } else if (body == Body::greeting) {
        auto* greeting = new QWidget;
        auto* column = new QVBoxLayout(greeting);
        column->setSpacing(16);
        column->addStretch();
        column->addWidget(new Badge(new IconLabel(Icon::chat, 32, &AppPalette::accent), &AppPalette::accent),
                          0, Qt::AlignHCenter);
        column->addWidget(
            centredText(appTextTheme::titleMedium, {u"有什么可以帮您?", u"How can we help you?"}));
        column->addStretch();
        m_instead = new EntranceAnimation(greeting, {}, std::chrono::milliseconds(600));
    }
    if (m_instead)
        m_body->addWidget(m_instead);
}

// Text of blanks alone cannot be sent, and text already on its way does not count.
void SupportChatPage::showSendable() {
    m_send->setEnabled(m_chat.canSend() && !trimmedView(unsentText()).isEmpty());
}

// --- Sending ---

ScopedTask SupportChatPage::sendText() {
    const QString text = unsentText(); // what was sent stays in the editor until news have come
    // Remembers the request when the chat is not ready, for showChat() to repeat. While a text
    // from this editor is on its way nothing is remembered, so a second Enter then has no effect
    // later.
    m_isSendAwaited = !m_chat.canSend() && m_onItsWay.isEmpty();
    if (!m_chat.canSend() || trimmedView(text).isEmpty())
        co_return;
    if (text.size() > longestText) {
        tellTooLong();
        co_return;
    }
    // Set before the chat is called, so that any redraw during the send already counts this text
    // as sent.
    m_onItsWay = m_editor->toPlainText();
    m_editor->moveCursor(QTextCursor::End); // what he writes on follows it
    const std::exception_ptr failure = co_await m_chat.sendText(text);
    const QString unsent = unsentText();
    // Cleared before the editor changes, because textChanged calls unsentText() again. With "a"
    // sent and "aabc" in the editor, the rest is "abc", and a prefix still set would cut it to
    // "bc".
    m_onItsWay.clear();
    // setPlainText() drops the undo history and the cursor position, so it is called only if
    // something has to go. The sent text leaves the editor after a failure as well.
    if (unsent != m_editor->toPlainText()) {
        m_editor->setPlainText(unsent);
        m_editor->moveCursor(QTextCursor::End);
    }
    tell(failure);
}

// Returns the editor's text without the part being sent. If the user has changed that part, the
// prefix no longer matches and the whole text counts as unsent. With nothing on its way the prefix
// is empty and all of it is returned.
QString SupportChatPage::unsentText() const {
    const QString text = m_editor->toPlainText();
    return text.startsWith(m_onItsWay) ? text.sliced(m_onItsWay.size()) : text;
}

ScopedTask SupportChatPage::pickPicture() {
    std::exception_ptr failure;
    try {
        const QString path = co_await m_services.choosePicture();
        // No file was chosen, so it ends without a message.
        if (path.isEmpty())
            co_return;
        // The file is read on a worker, which keeps the window responsive. Exceptions from
        // choosing or reading end up in tell() below.
        co_await sendPicture(co_await onWorker([path] { return readPictureFile(path); }));
    } catch (const std::exception&) {
        failure = std::current_exception();
    }
    tell(failure);
}

ScopedTask SupportChatPage::pastePicture() {
    const QByteArray picture = co_await m_services.clipboardPicture();
    co_await sendPicture(picture);
}

// Picked and pasted pictures both end here. The button was enabled when the file dialog opened,
// and pasting checks no state at all, so canSend() is asked again now.
ScopedTask SupportChatPage::sendPicture(QByteArray picture) {
    // The chat may have changed while the user chose it.
    if (!picture.isEmpty() && !m_chat.canSend()) {
        showAppSnackBar(this,
                        m_chat.hasEnded()
                            ? endedText
                            : UiText(u"现在还不能发送图片，请稍后再试",
                                     u"The picture cannot be sent just now. Try again in a moment."),
                        SnackBarKind::warning);
        co_return;
    }
    tell(co_await m_chat.sendPicture(std::move(picture)));
}

// Takes the message by value: a reference to the signal's argument could dangle once the coroutine
// suspends.
ScopedTask SupportChatPage::sendAgain(SupportChatMessage message) {
    tell(co_await m_chat.sendAgain(std::move(message)));
}

void SupportChatPage::tellTooLong() {
    showAppSnackBar(this,
                    {u"一条消息最多 10,000 个字符，请分成几条发送",
                     u"A message takes at most 10,000 characters. Send your text in several."},
                    SnackBarKind::warning);
}

// A null pointer means success, so callers pass on each result without checking it.
void SupportChatPage::tell(const std::exception_ptr& failure) {
    if (!failure)
        return;
    if (errorAs<PictureTooLarge>(failure))
        showAppSnackBar(
            this, {u"图片太大,压缩后仍超过 4MB", u"The picture is too large: over 4 MB even when compressed"},
            SnackBarKind::error);
    else
        showFailure(this, failure, u"support-chat-send",
                    {u"发送失败,请重试", u"Failed to send. Please retry."});
}

} // namespace vossik
