// The chat of a client that is signed in, with the stand-in service.
#include "support/support_chat.h"
#include "support/support_pictures.h"
#include "tests/account/live_client.h"

namespace vossik {

using namespace std::chrono_literals;
using testing::ElementsAre;
using testing::IsEmpty;

namespace {

// Changes what goes out, as somebody on the way might.
class ChangingHttp final : public HttpClient {
public:
    // Keeps a reference, so the inner client has to outlive this one.
    explicit ChangingHttp(HttpClient& inner)
        : m_inner(inner) {}

    // The request is this method's own copy, so a change reaches the service but not the caller.
    // With no change set it goes on as it is.
    Task<HttpResponse> send(HttpRequest request) override {
        if (change)
            change(request);
        return m_inner.send(std::move(request));
    }
    std::function<void(HttpRequest&)> change;

private:
    HttpClient& m_inner;
};

// Runs the chat on a signed-in client and a test service, with sending and downloading wired to
// the real calls. The members depend on one another in the order of their declaration: the service
// gives the certificate that the client trusts, and the client gives the parts for pictures and
// chat.
struct LiveSupportTest : testing::Test {
    LiveSupportTest() {
        clock.setNow(std::chrono::system_clock::now());
        // The account has to exist before the login, and the login has to be done before the chat
        // opens its conversation.
        service.control({{"event", "add_account"}, {"email", "a@example.com"}, {"password", "pass word 1"}});
        client.start();
        await(client.auth.login(QStringLiteral("a@example.com"), QStringLiteral("pass word 1")));
        await(chat.open());
    }
    void TearDown() override {
        // The chat is closed while client and service still exist, and the client's remaining work
        // ends before the members are destroyed.
        chat.close();
        client.waitUntilQuiet();
    }

    // Both ways pass on the occasion of the message. It stays the same when a message is sent
    // again, which lets the service tell a repeat from a second message with the same text.
    Task<Json> send(const SupportChatMessage& message, const QString& session) {
        if (message.isPicture())
            return pictures.uploadImage(message.picture, session, message.occasion);
        return client.api.requestFor(message.occasion, QStringLiteral("cs.send"),
                                     {{"session_uuid", session}, {"text", message.text}});
    }
    void control(Json command) { service.control(nlohmann::json(command)); }
    // The chat asks for news every three seconds, so this brings one round.
    void poll() {
        clock.advance(3s);
        client.waitUntilQuiet();
    }
    QStringList shown() const {
        QStringList texts;
        for (const SupportChatMessage& message : chat.messages())
            texts += message.isPicture() ? QStringLiteral("picture") : message.text;
        return texts;
    }

    const QTemporaryDir folder;
    const LogLine log = [](const QString&) {};
    FakeClock clock;
    standin::Service service;
    SecureSocketContextProvider trust{log, QByteArray::fromStdString(service.rootCertificate())};
    LiveClient client{folder.path(), clock, service, trust};
    ChangingHttp http{client.http};
    // Pictures alone go through the changing client; texts use client.api, which http.change does
    // not touch.
    SupportPictures pictures{{.http = http,
                              .mutations = client.mutations,
                              .airport = client.airport,
                              .session = client.generation,
                              .deviceId = client.deviceId,
                              .authority = [this] { return client.identity.identityRequestContext(true); },
                              .clock = clock}};
    SupportCache cache{client.preferences, folder.path(), []() -> Task<QString> { co_return QString(); }};
    AccountBoundList accountBound;
    SupportChat chat{
        {.accountBound = accountBound,
         .calls = client.api,
         .cache = cache,
         .session = client.generation,
         .airport = client.airport,
         .clock = clock,
         .random = client.random,
         .readContext = []() -> Task<SupportContext> { co_return SupportContext(); },
         .send = [this](const SupportChatMessage& message,
                        const QString& session) { return send(message, session); },
         .downloadPicture = [this](const QString& session,
                                   std::int64_t number) { return pictures.downloadImage(session, number); },
         .log = log,
         .print = log}};
    const QByteArray picture = QByteArray(1000, 'p');
};

} // namespace

TEST_F(LiveSupportTest, SendsEachMessageOnceAndTheSameTextTwice) {
    const QString hello = QStringLiteral("hello");
    control({{"event", "answer_as_support"}, {"script", Json::array()}});
    control({{"fault", "lost"}, {"for", "cs.send"}});
    // Sending yields an exception pointer: true means that it failed, false that the message was
    // sent.
    EXPECT_TRUE(await(chat.sendText(hello)));
    EXPECT_FALSE(await(chat.sendAgain(chat.messages().first())));
    EXPECT_FALSE(await(chat.sendText(hello)));
    poll();
    // Three sendings give two messages: the repeat of the first counts as the same one, and the
    // later "hello" as a new one.
    EXPECT_THAT(shown(), ElementsAre(hello, hello));
    EXPECT_THAT(service.complaints(), IsEmpty());
}

TEST_F(LiveSupportTest, SendsPicturesAndGetsThemBack) {
    // The script holds one reply, so "seen" follows the first picture and the second gets no
    // answer.
    control({{"event", "answer_as_support"}, {"script", {"seen"}}, {"busy", 1}});
    EXPECT_TRUE(await(chat.sendPicture(picture))) << "the operation is still at work";
    EXPECT_FALSE(await(chat.sendAgain(chat.messages().first())));
    EXPECT_FALSE(await(chat.sendPicture(picture)));
    poll();
    EXPECT_THAT(shown(),
                ElementsAre(QStringLiteral("picture"), QStringLiteral("seen"), QStringLiteral("picture")));
    // Called without a script, the command serves here to learn the id of the conversation; the
    // picture is its message 1. It must come back byte for byte.
    EXPECT_EQ(await(pictures.downloadImage(
                  QString::fromStdString(service.control({{"event", "answer_as_support"}})["id"]), 1)),
              picture);
    EXPECT_THAT(service.complaints(), IsEmpty());
    // Finished uploads may leave no entry in the journal, not even the one that had to be
    // repeated.
    EXPECT_THAT(await(client.journal.readClientMutations(await(client.identity.deviceScope()))), IsEmpty());
}

TEST_F(LiveSupportTest, SendsAPictureAgainUnderANewKey) {
    control({{"event", "answer_as_support"}, {"script", Json::array()}});
    // The fixture has already signed in and opened the chat, so the client still counts on its key
    // and learns of the loss through a failure.
    control({{"event", "forget_keys"}});
    EXPECT_TRUE(await(chat.sendPicture(picture)));
    poll(); // notices it, and gets a new key
    EXPECT_FALSE(await(chat.sendAgain(chat.messages().first())));
}

TEST_F(LiveSupportTest, TakesNoPictureThatIsNotProven) {
    // Changed one at a time, so each header is shown to matter by itself. The comparison heeds
    // case, so the names must be spelled as the client sends them; a name that matches nothing
    // would let the upload through and fail the test.
    const char* const headers[] = {"authorization",
                                   "X-Device-ID",
                                   "X-Key-ID",
                                   "X-CS-Session-UUID",
                                   "X-CS-Image-Proof",
                                   "Idempotency-Key",
                                   "X-Client-Operation-Created-At"};
    for (const char* name : headers) {
        // Swaps the last character for "1", or for "2" if it is "1" already, so the value differs
        // but keeps its length. The name is captured by value because the function stays set after
        // the round ends.
        http.change = [name](HttpRequest& request) {
            for (auto& [header, value] : request.headers)
                if (header == QLatin1StringView(name))
                    value.back() = value.back() == u'1' ? u'2' : u'1';
        };
        EXPECT_TRUE(await(chat.sendPicture(picture))) << name;
    }
    // Here the headers stay as they were, so the refusal must come from a body that no longer fits
    // them.
    http.change = [](HttpRequest& request) { request.body->back() = 'q'; };
    EXPECT_TRUE(await(chat.sendPicture(picture)));
    // From here on the answers are changed, not the requests, so the uploads must go out
    // untouched.
    http.change = {};

    control({{"fault", "tampered"}, {"for", "/api/v3/client/cs/image"}});
    EXPECT_EQ(errorText(await(chat.sendPicture(picture))), QStringLiteral("客服图片响应解密失败"));
    // The clock is brought level with the system's again, since the checks below hang on a few
    // seconds. An answer 303 seconds old is refused as expired and one 290 seconds old is taken,
    // so the limit lies between them.
    clock.setNow(std::chrono::system_clock::now());
    control({{"clock_skew", -303}});
    EXPECT_EQ(errorText(await(chat.sendPicture(picture))), QStringLiteral("客服图片响应已过期"));
    control({{"clock_skew", -290}});
    EXPECT_FALSE(await(chat.sendPicture(picture)));
}

} // namespace vossik
