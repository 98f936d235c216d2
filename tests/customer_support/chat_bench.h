// A support chat whose service does what the test says, in virtual time.
#pragma once

#include "base/error.h"
#include "support/support_chat.h"
#include "tests/support/async.h"
#include "tests/support/fake_clock.h"
#include "tests/support/seeded_random.h"

#include <QTemporaryDir>
#include <gmock/gmock.h>

namespace vossik {

// The service's side of one conversation.
class FakeSupport final : public ServiceCalls {
public:
    using ServiceCalls::request;
    // The answer is put together before the waits, so a held request returns the messages and
    // status of the moment it was asked. isOffline is read after them, so a test can still make a
    // waiting request fail.
    Task<Json> request(QString action, Json parameters, AcceptAnswer) override {
        const bool isPoll = action == u"cs.history";
        if (isPoll)
            polls += int(*intOf(member(parameters, "since")));
        Json answer = {{"session_uuid", conversation}};
        if (isPoll)
            answer = {{"status", status}, {"messages", messagesSince(polls.last())}};
        // Taken out before the first wait, so that it holds this request and not one that comes in
        // meanwhile.
        const auto held = std::exchange(hold, std::nullopt);
        co_await nextTurn();
        if (held)
            co_await held->task();
        if (isOffline)
            throw StateError(QStringLiteral("offline"));
        co_return answer;
    }
    // Numbers run on from the size of the list: the first message is 1, and after said.clear()
    // counting starts at 1 again.
    void say(const QString& text, int times = 1, const char* role = "agent") {
        for (int i = 0; i < times; ++i)
            said.push_back({{"seq", said.size() + 1}, {"role", role}, {"text", text}});
    }

    QString conversation = QStringLiteral("a/1");
    QString status = QStringLiteral("agent");
    Json said = Json::array();
    QList<int> polls;                // since which message each one asked
    std::optional<Completer<>> hold; // the next request
    bool isOffline = false;

private:
    // Message n stands at index n - 1, so starting at index number gives those after it: with five
    // messages, 3 yields 4 and 5. A number at or past the end yields an empty array.
    Json messagesSince(int number) const {
        Json messages = Json::array();
        for (std::size_t i = std::size_t(number); i < said.size(); ++i)
            messages.push_back(said[i]);
        return messages;
    }
};

struct ChatBench : testing::Test {
    ChatBench() { start(); }
    void TearDown() override { settle(); }

    // As after the start of the client.
    void start() {
        // Only the chat is replaced. Service, cache, account and the list of sent messages stay,
        // so the new chat meets what the last one left behind.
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
            .send = [this](const SupportChatMessage& message, const QString&) { return take(message); },
            .downloadPicture =
                [this](const QString&, std::int64_t) {
                    // Downloads share one completer and so one outcome; the count tells a picture
                    // from the cache from one fetched again.
                    ++downloads;
                    return picture.task();
                },
            .log = log,
            .print = log});
    }
    // Takes the message by value, since the coroutine goes on after the caller's reference may
    // have ended. Attempts are noted before they can fail, so sent also counts those the service
    // did not get.
    Task<Json> take(SupportChatMessage message) {
        sent += message;
        co_await nextTurn();
        if (service.isOffline)
            throw StateError(QStringLiteral("offline"));
        service.say(message.text, 1, "user");
        // Read before the wait below, so the number stays that of this message even if more is
        // said meanwhile.
        const Json answer{{"seq", service.said.size()}};
        // The message is in the history by now, so a poll can show it while its sending still
        // waits or fails.
        if (lostAnswer)
            co_await lostAnswer->task();
        co_return answer;
    }
    // Counts the requests for history, including those that fail offline.
    int pollsIn(std::chrono::milliseconds time) {
        const auto before = service.polls.size();
        clock.advance(time);
        settle();
        return int(service.polls.size() - before);
    }
    // A trailing "!" marks a message that could not be sent, so "ok!" is a failed "ok".
    QStringList shown() const {
        QStringList texts;
        for (const SupportChatMessage& message : chat->messages())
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
    // Asks for the account at each call, so a test changes accounts by assigning to the field.
    SupportCache cache{preferences, folder.path(), [this]() -> Task<QString> {
                           const Completer<QString> known;
                           known.complete(account);
                           return known.task();
                       }};
    FakeSupport service;
    QList<SupportChatMessage> sent;
    std::optional<Completer<>>
        lostAnswer; // to messages that the service takes; its failure is that of the sending
    Completer<QByteArray> picture;
    int downloads = 0;
    AccountBoundList accountBound;
    std::optional<SupportChat> chat;
};

} // namespace vossik
