/*
 * Drives one chat through opening, polling, sending and pictures, with the service and the time of
 * ChatBench in the test's hands. A test changes what the service says, moves the clock by the
 * three seconds between two polls and compares what is shown. To play out races, it sets
 * service.hold, keeps a copy of the completer and completes it once the other events have
 * happened. Sending yields an exception pointer, which is empty on success.
 */
#include "support/picture_file.h"
#include "tests/customer_support/chat_bench.h"

#include <QBuffer>
#include <QImageReader>

namespace vossik {

using namespace std::chrono_literals;
using testing::ElementsAre;
using testing::IsEmpty;

using SupportChatTest = ChatBench;

TEST_F(SupportChatTest, ShowsTheAccountsLastConversationAtOnce) {
    service.say(QStringLiteral("old"), 250);
    await(chat->open());
    // Of 250 messages the latest 200 are kept, so the first one shown is number 51.
    EXPECT_EQ(chat->messages().size(), 200);
    EXPECT_EQ(chat->messages().first().number, 51);
    settle();

    // Opens a new chat while its first request is held and returns how many messages it shows by
    // then, which can come only from the cache. Afterwards the answer is let through.
    const auto openAgain = [this] {
        start();
        service.hold.emplace();
        // The request takes the completer out of hold, so a copy is needed to complete it later.
        const Completer<> opened = *service.hold;
        chat->open().detach();
        settle();
        const auto shownBefore = chat->messages().size();
        opened.complete();
        settle();
        return shownBefore;
    };
    EXPECT_EQ(openAgain(), 200);
    // With the cache in place, only messages after number 250 are asked for.
    EXPECT_EQ(service.polls.last(), 250);
    EXPECT_EQ(chat->messages().size(), 200);

    service.conversation = QStringLiteral("b");
    service.said.clear();
    service.say(QStringLiteral("new"));
    // The cached messages of the old conversation appear first. Once the service names another one
    // they must go, and the asking starts from 0, or message 1 of the new conversation would be
    // missed.
    EXPECT_EQ(openAgain(), 200);
    EXPECT_EQ(service.polls.last(), 0);
    EXPECT_THAT(shown(), ElementsAre(QStringLiteral("new")));

    account = QStringLiteral("8");
    EXPECT_EQ(openAgain(), 0);
    account = QStringLiteral("7");
    // Leaving the account must leave nothing to show, even when the same account opens the chat
    // again.
    await(chat->leaveAccount());
    EXPECT_EQ(openAgain(), 0);
}

TEST_F(SupportChatTest, AsksWhileItIsSeenAndTheConversationLasts) {
    await(chat->open());
    EXPECT_EQ(pollsIn(6s), 2);
    chat->setVisible(false);
    EXPECT_EQ(pollsIn(60s), 0);
    const auto before = service.polls.size();
    chat->setVisible(true);
    // Counted without moving the clock: a chat that comes back into view asks at once and does not
    // wait for the next round.
    EXPECT_EQ(service.polls.size() - before, 1);
    EXPECT_EQ(pollsIn(3s), 1);

    service.isOffline = true;
    // Failures do not stop the polling. Two in a row are still put up with, the third makes the
    // chat unstable, and one success clears it.
    EXPECT_EQ(pollsIn(6s), 2);
    EXPECT_FALSE(chat->isUnstable());
    pollsIn(3s);
    EXPECT_TRUE(chat->isUnstable());
    service.isOffline = false;
    pollsIn(3s);
    EXPECT_FALSE(chat->isUnstable());

    service.status = QStringLiteral("closed");
    pollsIn(3s);
    EXPECT_FALSE(chat->canSend());
    // A closed conversation ends the polling as well as the sending.
    EXPECT_EQ(pollsIn(60s), 0);

    chat->close();
    service.status = QStringLiteral("agent"); // support has taken it up again
    service.isOffline = true;
    // Opens without reaching the service. The chat must keep asking all the same, and must not
    // hold on to the closed state from before.
    await(chat->open());
    service.isOffline = false;
    EXPECT_EQ(pollsIn(3s), 1);
    EXPECT_TRUE(chat->canSend());
}

TEST_F(SupportChatTest, DropsWhatComesLateFromAnotherConversation) {
    service.say(QStringLiteral("old"));
    await(chat->open());
    // Said before the poll, so the held answer contains it. It is number 2, above the one message
    // of the new conversation, and would show up if the answer were still taken.
    service.say(QStringLiteral("late"));
    service.hold.emplace();
    const Completer<> answered = *service.hold;
    clock.advance(3s);
    settle();
    chat->close();
    service.conversation = QStringLiteral("b");
    service.said.clear();
    service.say(QStringLiteral("new"));
    chat->open().detach();
    settle();
    answered.complete();
    settle();
    EXPECT_THAT(shown(), ElementsAre(QStringLiteral("new")));
}

TEST_F(SupportChatTest, ShowsAMessageAsSoonAsItIsSent) {
    await(chat->open());
    // The poll is asked before the message is sent, so its answer lacks it. That must not remove
    // the message from view.
    service.hold.emplace();
    const Completer<> answered = *service.hold;
    clock.advance(3s);
    chat->sendText(QStringLiteral("hello")).detach();
    settle();
    answered.complete(); // without the message
    settle();
    EXPECT_THAT(shown(), ElementsAre(QStringLiteral("hello")));
}

TEST_F(SupportChatTest, FollowsAServiceThatCountsAnew) {
    service.say(QStringLiteral("old"), 3);
    await(chat->open());
    // The chat has seen number 3, but the service now gives "hello" number 1 and "reply" number 2.
    // Asking on from 3 would return nothing, so the chat has to notice the lower number and drop
    // its old messages.
    service.said.clear(); // it was restored from an older copy
    await(chat->sendText(QStringLiteral("hello")));
    service.say(QStringLiteral("reply"));
    pollsIn(3s);
    EXPECT_THAT(shown(), ElementsAre(QStringLiteral("hello"), QStringLiteral("reply")));
}

TEST_F(SupportChatTest, KeepsWhatCouldNotBeSentUntilItIsSentAgain) {
    const QString hello = QStringLiteral("hello");
    await(chat->open());
    service.isOffline = true;
    // The spaces around the text are taken off before it is shown and sent.
    EXPECT_TRUE(await(chat->sendText(QStringLiteral(" hello "))));
    EXPECT_THAT(shown(), ElementsAre(QStringLiteral("hello!")));
    service.isOffline = false;
    EXPECT_FALSE(await(chat->sendText(hello))) << "a second one on purpose";
    EXPECT_THAT(shown(), ElementsAre(QStringLiteral("hello!"), hello));
    // A failed message outlives closing and opening the same chat.
    chat->close();
    await(chat->open());
    EXPECT_FALSE(await(chat->sendAgain(chat->messages().first())));
    EXPECT_THAT(shown(), ElementsAre(hello, hello));
    EXPECT_NE(sent[0].occasion, sent[1].occasion);
    // The failed attempt was noted too, so sent holds the first try, the second message and the
    // repeat. The repeat keeps the occasion of the first try.
    EXPECT_EQ(sent[0].occasion, sent[2].occasion);

    service.isOffline = true;
    await(chat->sendText(hello));
    // A new chat does not get the failed message back: it was kept in the old object and not in
    // the cache.
    start();
    service.isOffline = false;
    await(chat->open());
    EXPECT_THAT(shown(), ElementsAre(hello, hello));
}

TEST_F(SupportChatTest, ShowsATextOnceWhoseAnswerWasLost) {
    const QString ok = QStringLiteral("ok"), failedOk = QStringLiteral("ok!");
    await(chat->open());
    await(chat->sendText(ok));
    lostAnswer.emplace();
    // Failed in advance, so each sending from here on reaches the history and still reports an
    // error.
    lostAnswer->fail(std::make_exception_ptr(StateError(QStringLiteral("lost"))));
    EXPECT_TRUE(await(chat->sendText(ok)));
    EXPECT_TRUE(await(chat->sendText(ok)));
    EXPECT_THAT(shown(), ElementsAre(ok, failedOk, failedOk)) << "the first is another one";
    pollsIn(3s);
    // Each failed text is matched with one entry of the history, so three sendings stay three
    // messages and lose their marks.
    EXPECT_THAT(shown(), ElementsAre(ok, ok, ok));

    // The history comes before the failure.
    const Completer<> slow = lostAnswer.emplace();
    const Task<std::exception_ptr> sending = chat->sendText(ok);
    pollsIn(3s);
    slow.fail(std::make_exception_ptr(StateError(QStringLiteral("lost"))));
    // The poll has already shown that the message arrived, so the late failure is not reported.
    EXPECT_FALSE(await(sending));
    EXPECT_THAT(shown(), ElementsAre(ok, ok, ok, ok));

    // Whoever is faster than the history sends nothing twice.
    EXPECT_TRUE(await(chat->sendText(QStringLiteral("last"))));
    const SupportChatMessage last = chat->messages().last();
    service.isOffline = true;
    // Before it sends anything again, the chat looks into the history. Offline that look fails,
    // and the message stays as it was.
    EXPECT_TRUE(await(chat->sendAgain(last)));
    EXPECT_EQ(chat->messages().last(), last);
    service.isOffline = false;
    EXPECT_FALSE(await(chat->sendAgain(last)));
    // One plain "ok", two with a lost answer, the slow one and "last" make five. Neither call of
    // sendAgain added to them, as the history already had the message.
    EXPECT_EQ(sent.size(), 5);
    EXPECT_FALSE(chat->messages().last().hasFailed());
}

TEST_F(SupportChatTest, KeepsAWholePictureAndAsksAgainForABrokenOne) {
    service.conversation = QStringLiteral("a:b");
    await(chat->open());
    // An empty picture in the cache counts as broken, so the chat has to download it despite the
    // entry.
    await(cache.savePicture(service.conversation, 3, {}));
    const Task<QByteArray> asked = chat->picture({.number = 3});
    picture.complete(QByteArray("PNG"));
    EXPECT_EQ(await(asked), "PNG");
    settle();
    EXPECT_EQ(await(chat->picture({.number = 3})), "PNG");
    // The second request was answered from the cache. In the file name the colon of "a:b" has
    // become an underscore.
    EXPECT_EQ(downloads, 1);
    EXPECT_TRUE(QFile::exists(folder.filePath(QStringLiteral("cs_cache/img_a_b_3"))));
}

TEST_F(SupportChatTest, MakesLargePicturesSmaller) {
    const auto encoded = [](QSize size, const char* format) {
        QImage image(size, QImage::Format_ARGB32);
        image.fill(Qt::transparent);
        SeededRandom random(2);
        // Noise hardly compresses, which keeps the PNG above 1 MiB. It fills just the first
        // 1,100,000 bytes, fewer than the 3,200,000 of the smallest image, so the last pixel stays
        // transparent.
        const QByteArray noise = random.bytes(1'100'000);
        std::ranges::copy(noise, reinterpret_cast<char*>(image.bits()));
        QBuffer buffer;
        image.save(&buffer, format);
        return buffer.data();
    };
    const struct {
        QSize size;
        // The longer side is brought down to 1920 and the shape is kept: 4000 by 3000 is scaled by
        // 0.48 to 1920 by 1440, and 600 by 3000 by 0.64 to 384 by 1920. A picture of 1000 by 800
        // keeps its size but still becomes a JPEG.
        QSize sent;
    } cases[] = {{{4000, 3000}, {1920, 1440}}, {{1000, 800}, {1000, 800}}, {{600, 3000}, {384, 1920}}};
    await(chat->open());
    for (const auto& c : cases) {
        const QByteArray picture = encoded(c.size, "PNG");
        ASSERT_GT(picture.size(), 1024 * 1024);
        EXPECT_FALSE(await(chat->sendPicture(picture)));
        QByteArray taken = sent.last().picture;
        QBuffer buffer(&taken);
        QImageReader reader(&buffer);
        EXPECT_EQ(reader.format(), "jpeg");
        EXPECT_EQ(reader.size(), c.sent);
        // JPEG has no transparency, so the clear corner must come out white, not black.
        EXPECT_EQ(reader.read().pixelColor(c.sent.width() - 1, c.sent.height() - 1), QColor(Qt::white));
    }
    // These bytes are no image and cannot be made smaller. Exactly 4 MiB goes out unchanged, and
    // one byte more is refused without blocking the chat.
    const QByteArray text(4 * 1024 * 1024, 'x');
    EXPECT_FALSE(await(chat->sendPicture(text)));
    EXPECT_EQ(sent.last().picture, text);
    const std::exception_ptr refusal = await(chat->sendPicture(text + 'x'));
    EXPECT_EQ(errorText(refusal), QStringLiteral("图片太大,压缩后仍超过 4MB"));
    EXPECT_TRUE(chat->canSend());
}

} // namespace vossik
