#include "support/picture_file.h"
#include "support/support_chat.h"
#include "tests/support/async.h"
#include "tests/support/fake_clock.h"
#include "tests/support/seeded_random.h"

#include <QBuffer>
#include <QImageReader>
#include <QTemporaryDir>
#include <gmock/gmock.h>

namespace vossik {

using namespace std::chrono_literals;
using testing::ElementsAre;
using testing::IsEmpty;

namespace {

// The service's side of one conversation.
class FakeSupport final : public ServiceCalls {
public:
    using ServiceCalls::request;
    Task<Json> request(QString action, Json parameters, AcceptAnswer) override {
        const bool isPoll = action == u"cs.history";
        if (isPoll)
            polls += int(*intOf(member(parameters, "since")));
        Json answer = {{"session_uuid", conversation}};
        if (isPoll)
            answer = {{"status", status}, {"messages", messagesSince(polls.last())}};
        const auto held = std::exchange(hold, std::nullopt);
        co_await nextTurn();
        if (held)
            co_await held->task();
        if (isOffline)
            throw StateError(QStringLiteral("offline"));
        co_return answer;
    }
    void say(const QString& text, int times = 1) {
        for (int i = 0; i < times; ++i)
            said.push_back({{"seq", said.size() + 1}, {"role", "agent"}, {"text", text}});
    }

    QString conversation = QStringLiteral("a/1");
    QString status = QStringLiteral("agent");
    Json said = Json::array();
    QList<int> polls;                // since which message each one asked
    std::optional<Completer<>> hold; // the next request
    bool isOffline = false;

private:
    Json messagesSince(int number) const {
        Json messages = Json::array();
        for (std::size_t i = std::size_t(number); i < said.size(); ++i)
            messages.push_back(said[i]);
        return messages;
    }
};

struct SupportChatTest : testing::Test {
    SupportChatTest() { start(); }
    void TearDown() override { settle(); }

    // As after the start of the client.
    void start() {
        chat.reset();
        chat.emplace(SupportChat::Services{
            .accountBound = accountBound,
            .calls = service,
            .cache = cache,
            .session = session,
            .airport = airport,
            .clock = clock,
            .random = random,
            .readContext = []() -> Task<SupportContext> { co_return SupportContext(); },
            .send = [this](const SupportMessage& message, const QString&) { return take(message); },
            .downloadPicture =
                [this](const QString&, std::int64_t) {
                    ++downloads;
                    return picture.task();
                },
            .log = log,
            .print = log});
    }
    Task<Json> take(SupportMessage message) {
        sent += message;
        co_await nextTurn();
        if (service.isOffline)
            throw StateError(QStringLiteral("offline"));
        service.say(message.text);
        co_return Json{{"seq", service.said.size()}};
    }
    int pollsIn(std::chrono::milliseconds time) {
        const auto before = service.polls.size();
        clock.advance(time);
        settle();
        return int(service.polls.size() - before);
    }
    QStringList shown() const {
        QStringList texts;
        for (const SupportMessage& message : chat->messages())
            texts += message.text + (message.hasFailed() ? QStringLiteral("!") : QString());
        return texts;
    }

    const QTemporaryDir folder;
    const LogLine log = [](const QString&) {};
    FakeClock clock;
    SeededRandom random{1};
    SessionGeneration session;
    AirportConfig airport;
    QString account = QStringLiteral("7");
    PreferencesStore preferences{folder.filePath(QStringLiteral("preferences.json")), log};
    SupportCache cache{preferences, folder.path(), [this]() -> Task<QString> {
                           const Completer<QString> known;
                           known.complete(account);
                           return known.task();
                       }};
    FakeSupport service;
    QList<SupportMessage> sent;
    Completer<QByteArray> picture;
    int downloads = 0;
    AccountBoundList accountBound;
    std::optional<SupportChat> chat;
};

} // namespace

TEST_F(SupportChatTest, ShowsTheAccountsLastConversationAtOnce) {
    service.say(QStringLiteral("old"), 250);
    await(chat->open());
    EXPECT_EQ(chat->messages().size(), 200);
    EXPECT_EQ(chat->messages().first().number, 51);
    settle();

    const auto openAgain = [this] {
        start();
        service.hold.emplace();
        const Completer<> opened = *service.hold;
        chat->open().detach();
        settle();
        const auto shownBefore = chat->messages().size();
        opened.complete();
        settle();
        return shownBefore;
    };
    EXPECT_EQ(openAgain(), 200);
    EXPECT_EQ(service.polls.last(), 250);
    EXPECT_EQ(chat->messages().size(), 200);

    service.conversation = QStringLiteral("b");
    service.said.clear();
    service.say(QStringLiteral("new"));
    EXPECT_EQ(openAgain(), 200);
    EXPECT_EQ(service.polls.last(), 0);
    EXPECT_THAT(shown(), ElementsAre(QStringLiteral("new")));

    account = QStringLiteral("8");
    EXPECT_EQ(openAgain(), 0);
    account = QStringLiteral("7");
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
    EXPECT_EQ(service.polls.size() - before, 1);
    EXPECT_EQ(pollsIn(3s), 1);

    service.isOffline = true;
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
    EXPECT_EQ(pollsIn(60s), 0);
}

TEST_F(SupportChatTest, DropsWhatComesLateFromAnotherConversation) {
    service.say(QStringLiteral("old"));
    await(chat->open());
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

TEST_F(SupportChatTest, KeepsWhatCouldNotBeSentUntilItIsSentAgain) {
    const QString hello = QStringLiteral("hello");
    await(chat->open());
    service.isOffline = true;
    EXPECT_TRUE(await(chat->sendText(QStringLiteral(" hello "))));
    EXPECT_THAT(shown(), ElementsAre(QStringLiteral("hello!")));
    service.isOffline = false;
    EXPECT_FALSE(await(chat->sendText(hello))) << "a second one on purpose";
    EXPECT_THAT(shown(), ElementsAre(QStringLiteral("hello!"), hello));
    chat->close();
    await(chat->open());
    EXPECT_FALSE(await(chat->sendAgain(chat->messages().first())));
    EXPECT_THAT(shown(), ElementsAre(hello, hello));
    EXPECT_NE(sent[0].occasion, sent[1].occasion);
    EXPECT_EQ(sent[0].occasion, sent[2].occasion);

    service.isOffline = true;
    await(chat->sendText(hello));
    start();
    service.isOffline = false;
    await(chat->open());
    EXPECT_THAT(shown(), ElementsAre(hello, hello));
}

TEST_F(SupportChatTest, KeepsAWholePictureAndAsksAgainForABrokenOne) {
    service.conversation = QStringLiteral("a:b");
    await(chat->open());
    await(cache.savePicture(service.conversation, 3, {}));
    const Task<QByteArray> asked = chat->picture({.number = 3});
    picture.complete(QByteArray("PNG"));
    EXPECT_EQ(await(asked), "PNG");
    settle();
    EXPECT_EQ(await(chat->picture({.number = 3})), "PNG");
    EXPECT_EQ(downloads, 1);
    EXPECT_TRUE(QFile::exists(folder.filePath(QStringLiteral("cs_cache/img_a_b_3"))));
}

TEST_F(SupportChatTest, MakesLargePicturesSmaller) {
    const auto encoded = [](QSize size, const char* format) {
        QImage image(size, QImage::Format_ARGB32);
        image.fill(Qt::transparent);
        SeededRandom random(2);
        const QByteArray noise = random.bytes(1'100'000);
        std::ranges::copy(noise, reinterpret_cast<char*>(image.bits()));
        QBuffer buffer;
        image.save(&buffer, format);
        return buffer.data();
    };
    const struct {
        QSize size;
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
        EXPECT_EQ(reader.read().pixelColor(c.sent.width() - 1, c.sent.height() - 1), QColor(Qt::white));
    }
    const QByteArray text(4 * 1024 * 1024, 'x');
    EXPECT_FALSE(await(chat->sendPicture(text)));
    EXPECT_EQ(sent.last().picture, text);
    const std::exception_ptr refusal = await(chat->sendPicture(text + 'x'));
    EXPECT_EQ(errorText(refusal), QStringLiteral("图片太大,压缩后仍超过 4MB"));
    EXPECT_TRUE(chat->canSend());
}

} // namespace vossik
