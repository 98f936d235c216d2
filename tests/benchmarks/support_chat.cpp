// What a long conversation costs the event loop: nothing of its scrolling may take a frame (16 ms).
#include "tests/benchmarks/application.h"
#include "ui/account/support_message_list.h"

#include <QBuffer>
#include <QElapsedTimer>
#include <QScrollBar>
#include <benchmark/benchmark.h>

using namespace vossik;

namespace {

// Neighbouring pixels differ by the exclusive or of their coordinates, so the picture does not
// shrink to almost nothing as a plain area would, and decoding it is real work.
QByteArray photo() {
    QImage image(1920, 1440, QImage::Format_RGB32);
    for (int y = 0; y < image.height(); ++y)
        for (int x = 0; x < image.width(); ++x)
            image.setPixel(x, y, qRgb(x / 8, y / 8, (x ^ y) & 0xff));
    QBuffer buffer;
    image.save(&buffer, "JPEG", 82);
    return buffer.data();
}

// Kinds, roles and lengths are mixed so that the heights differ. Message 24, for example, is an
// image (24 % 8 is 0) from the user (24 % 3 is 0) with its sentence five times (1 + 24 % 5).
QList<SupportChatMessage> conversation() {
    QList<SupportChatMessage> messages;
    for (int i = 1; i <= 250; ++i)
        messages += {.number = i,
                     .role = i % 3 ? QStringLiteral("agent") : QStringLiteral("user"),
                     .contentType = i % 8 ? QStringLiteral("text") : QStringLiteral("image"),
                     .text = QStringLiteral("Message %1, which says something. ").arg(i).repeated(1 + i % 5)};
    return messages;
}

// The list is a child of the window but also a member, so it must be declared after the window: it
// is then destroyed first and leaves its parent, which would otherwise try to delete it.
struct ChatPage {
    ChatPage() {
        window.resize(1000, 720);
        list.resize(window.size());
    }

    // Takes the bytes by value, so that the coroutine owns what it returns.
    static Task<QByteArray> fetch(QByteArray bytes) { co_return bytes; }

    static inline const QByteArray picture = photo();
    QWidget window;
    SupportMessageList list{[](const SupportChatMessage&) { return fetch(picture); }, &window};
};

void openConversation(benchmark::State& state) {
    useClientStyle();
    const QList<SupportChatMessage> messages = conversation();
    for (auto _ : state) {
        ChatPage page;
        page.list.setMessages(messages);
        page.window.show();
        // Grabbing paints at once, so the layout and the first picture fall into the measured
        // time.
        page.window.grab();
    }
}

// The longest time for which the loop took nothing else, over the whole conversation.
void scrollConversation(benchmark::State& state) {
    useClientStyle();
    ChatPage page;
    page.list.setMessages(conversation());
    page.window.show();
    page.window.grab();
    QScrollBar* bar = page.list.verticalScrollBar();
    double longest = 0;
    for (auto _ : state) {
        // Goes up by 120 at a time and jumps from the top back to the end.
        bar->setValue(bar->value() <= 0 ? bar->maximum() : bar->value() - 120);
        QElapsedTimer timer;
        timer.start();
        page.window.grab();
        // Takes what painting has left in the queue, so that this work counts for the same step.
        QCoreApplication::processEvents();
        longest = std::max(longest, double(timer.nsecsElapsed()) / 1e6);
    }
    state.counters["longest_ms"] = longest;
}

} // namespace

BENCHMARK(openConversation)->Unit(benchmark::kMillisecond);
BENCHMARK(scrollConversation)->Unit(benchmark::kMillisecond)->Iterations(500);
