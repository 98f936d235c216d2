/*
 * Tests the support chat page against a bench whose service the test controls: what becomes of
 * typed text while messages go out, fail or are too long, and how the page shows the state of the
 * conversation. open() builds a page on the bench's chat; a test may delete the page and open
 * another on the same chat, and the draft has to survive that. The first callback given to the
 * page answers with the clipboard member, so a test decides what can be pasted.
 */
#include "tests/customer_support/chat_bench.h"
#include "ui/account/support_chat_page.h"
#include "ui/account/support_message_list.h"
#include "ui/common/app_button.h"
#include "ui/common/notices.h"

#include <QClipboard>
#include <QGuiApplication>

namespace vossik {

using namespace std::chrono_literals;

struct SupportChatPageTest : ChatBench {
    SupportChatPageTest() {
        showInLocale(window, {QStringLiteral("en"), {}});
        window.resize(1000, 720);
    }
    // The page ends here, before the window and the base's chat that it works with. A null page is
    // fine, as after std::exchange.
    ~SupportChatPageTest() override { delete page; }

    void open() {
        page = new SupportChatPage(
            {*chat, [this]() { return given(clipboard); }, []() { return given(QString()); }}, &window);
        page->resize(window.size());
        window.show();
        settle();
    }
    // As a coroutine it keeps its own copy of value, which therefore lasts as long as the task.
    template <class T>
    static Task<T> given(T value) {
        co_return value;
    }
    MessageEditor& editor() { return *window.findChild<MessageEditor*>(); }
    AppButton& sendButton() { return *window.findChild<AppButton*>(QStringLiteral("cs_chat_send_button")); }

    QWidget window;
    QByteArray clipboard;
    SupportChatPage* page = nullptr;
};

TEST_F(SupportChatPageTest, KeepsWhatIsTypedWhileAMessageIsOnItsWay) {
    open();
    editor().setPlainText(QStringLiteral("  "));
    EXPECT_FALSE(sendButton().isEnabled());
    editor().setPlainText(QStringLiteral("hello"));
    sendButton().click();
    editor().insertPlainText(QStringLiteral(" and more"));
    settle();
    EXPECT_EQ(sent.last().text, QStringLiteral("hello"));
    EXPECT_EQ(editor().toPlainText().trimmed(), QStringLiteral("and more"));

    delete std::exchange(page, nullptr);
    open();
    EXPECT_EQ(editor().toPlainText().trimmed(), QStringLiteral("and more"));
    sendButton().click();
    delete std::exchange(page, nullptr); // while it is on its way
    open();
    EXPECT_EQ(editor().toPlainText(), QString()) << "it would be sent twice";

    clipboard = "picture";
    editor().setPlainText(QStringLiteral("first"));
    sendButton().click();
    // The first message is still on its way, so the picture is turned down with a notice.
    Q_EMIT editor().picturePasted();
    EXPECT_TRUE(std::ranges::any_of(window.findChildren<QLabel*>(), [](const QLabel* label) {
        return label->text().startsWith(u"The picture cannot be sent just now.");
    }));
    settle();

    // Keeps the follow-up question unanswered, so that the chat can send again while the page has
    // not finished with the last message.
    service.hold.emplace(); // the question for news that follows
    const Completer<> news = *service.hold;
    editor().setPlainText(QStringLiteral("once"));
    sendButton().click();
    runUntil([this] { return chat->canSend(); });
    EXPECT_FALSE(sendButton().isEnabled()) << "it would be sent twice";
    news.complete();
    settle();

    editor().setPlainText(QStringLiteral("hello"));
    service.isOffline = true;
    sendButton().setFocus();
    sendButton().click();
    EXPECT_TRUE(editor().hasFocus()) << "what he writes on would be lost";
    settle();
    EXPECT_EQ(editor().toPlainText(), QString());
    auto* const retry = window.findChild<AppButton*>(QStringLiteral("cs_chat_retry_button"));
    ASSERT_TRUE(retry);
    retry->setFocus();
    retry->click();
    EXPECT_TRUE(editor().hasFocus());
}

TEST_F(SupportChatPageTest, KeepsATextThatNoMessageCanHold) {
    open();
    // One character above the limit of 10,000: paste() is refused as a whole, while setPlainText()
    // does not pass that check, and sending then leaves the text where it is. Without its last
    // character it goes out.
    const QString text(10'001, u'x');
    QGuiApplication::clipboard()->setText(text);
    editor().paste();
    EXPECT_EQ(editor().toPlainText(), QString()) << "a longer one would hold up the window";
    editor().setPlainText(text);
    sendButton().click();
    settle();
    EXPECT_TRUE(sent.isEmpty());
    EXPECT_EQ(editor().toPlainText(), text);
    editor().setPlainText(text.chopped(1));
    sendButton().click();
    settle();
    EXPECT_EQ(sent.size(), 1);
}

TEST_F(SupportChatPageTest, ShowsHowTheConversationStands) {
    service.say(QStringLiteral("A long text without end. ").repeated(20));
    open();
    const auto* status = window.findChild<QLabel*>(QStringLiteral("cs_chat_status"));
    EXPECT_EQ(status->text(), QStringLiteral("An agent is helping you"));
    const auto bubbleWidth = [this] {
        return window.findChild<SupportMessageRow*>()->findChild<Panel*>()->width();
    };
    EXPECT_EQ(bubbleWidth(), 520);
    window.resize(600, 720);
    page->resize(window.size());
    settle();
    // Three quarters of 600. At 1000 that would be 750, but the bubble stopped at 520.
    EXPECT_EQ(bubbleWidth(), 450);

    service.isOffline = true;
    pollsIn(9s);
    EXPECT_TRUE(window.findChild<Banner*>()->isVisible());
    service.isOffline = false;
    service.status = QStringLiteral("closed");
    // Polling that is answered again both takes the banner away and brings the new status.
    pollsIn(3s);
    EXPECT_FALSE(window.findChild<Banner*>()->isVisible());
    EXPECT_EQ(status->text(), QStringLiteral("This conversation has ended"));
    EXPECT_FALSE(editor().isEnabled());
}

} // namespace vossik
