/*
 * Follows an announcement from raw text to the screen. readAnnouncement filters the text and
 * decides its kind, AnnouncementDocument lays the outcome out and asks for pictures by signal, and
 * Announcements fetches notices and pictures and remembers which were seen. The content and
 * document tests work on plain values. The fixture tests put canned answers, a redirecting HTTP
 * client and a clock moved by hand under Announcements, so ages and refusals can be checked
 * exactly.
 */
#include "support/announcement_document.h"
#include "support/announcements.h"
#include "tests/identity/fake_service_calls.h"
#include "tests/support/async.h"
#include "tests/support/fake_clock.h"

#include <QTemporaryDir>
#include <QTextBlock>
#include <gmock/gmock.h>

namespace vossik {

using namespace std::chrono_literals;
using testing::ElementsAre;
using testing::IsEmpty;
using Kind = AnnouncementContentKind;

TEST(AnnouncementContent, KeepsWhatIsHarmlessAndTakesOutTheRest) {
    const struct {
        const char* text;
        const char* shown;
        // Cases that name no kind expect html.
        Kind kind = Kind::html;
    } cases[] = {
        {"Two nodes more.\nHave fun!", "Two nodes more.\nHave fun!", Kind::plainText},
        {"1 < 2 & 3 > 2", "1 < 2 & 3 > 2", Kind::plainText},
        {"A **sale**", "A **sale**", Kind::markdown},
        {"see [us](https://e.test/a_(b)) or [me](javascript:alert(1))",
         "see [us](https://e.test/a_(b)) or me", Kind::markdown},
        {"# Hi\n![a](https://cdn.localhost/a.png)![b](http://localhost/b.png)![c](/c.png)",
         "# Hi\n![a](https://cdn.localhost/a.png)[image: host-not-allowed][image: host-not-allowed]",
         Kind::markdown},
        {"<p onclick=\"x()\">Hi</p><script>evil()</script>", "<p>Hi</p>"},
        {"a</unknown>", "a"},
        {"<div style='color:red'>a<br/>b</div>", "<div>a<br>b</div>"},
        {"<a class=x href='https://e.test/?a=1&amp;b=2'>t</a><a href=\"file:///etc\">u</a><a href=/r>v</a>",
         "<a href=\"https://e.test/?a=1&amp;b=2\">t</a>u<a href=\"/r\">v</a>"},
        {"<b>x</b><img src=https://localhost/a.png><img src=https://evil.test/a.png><img>",
         "<b>x</b><img src=\"https://localhost/a.png\">[image: host-not-allowed]"},
        {"<iframe><iframe><iframe></iframe></iframe></iframe><b>x</b>", "<b>x</b>"},
        {"<b>open<i>", "<b>open<i>"},
        // Ways round the rules
        {"<scr<scr<script></script>ipt>ipt>alert(1)</script><b>x</b>", "alert(1)<b>x</b>"},
        {"<scr onclick=''ipt>alert(1)</scr onclick=''ipt><b>x</b>", "<b>x</b>"},
        {"<a href='https://e.test/\"/onclick=\"alert(1)'>t</a>",
         "<a href=\"https://e.test/&quot;/onclick=&quot;alert(1)\">t</a>"},
        {"<b>x</b><table background='\\\\evil.test\\a'><tr><td rowspan=999999999>y",
         "<b>x</b><table><tr><td>y"},
    };
    for (const auto& c : cases) {
        // The kind is decided from the text alone: "1 < 2 & 3 > 2" has angle brackets but no tag
        // and stays plain text, unescaped, while "a</unknown>" counts as html although nothing of
        // its tag is left.
        const AnnouncementContent content = readAnnouncement(QString::fromUtf8(c.text));
        EXPECT_EQ(content.text.toStdString(), c.shown) << c.text;
        EXPECT_EQ(content.kind, c.kind) << c.text;
    }
}

TEST(AnnouncementContent, GivesUpOnNoText) {
    // A link target that does not end within 60,000 characters. The text has to come back
    // unchanged as plain text, not cut or half converted.
    const QString link = QStringLiteral("[a](") + QString(60'000, u'x');
    EXPECT_EQ(readAnnouncement(link), (AnnouncementContent{Kind::plainText, link}));
    QString nested = QStringLiteral("<b>x</b>");
    // Each round puts "<scr" in front and "ipt>" behind, so taking out inner markup can bring
    // outer halves together. However deep the layers go, no opening script tag may be left; what
    // other text remains is not checked.
    for (int i = 0; i < 200; ++i)
        nested = QStringLiteral("<scr") + nested + QStringLiteral("ipt>");
    nested.replace(QStringLiteral("<b>"), QStringLiteral("<script></script><b>"));
    EXPECT_FALSE(readAnnouncement(nested).text.contains(QStringLiteral("<script")));
}

// The toolkit looks at the whole text after each edit, so many of them take minutes.
TEST(AnnouncementDocument, GetsItsLookInAFewEditsHoweverLongItIs) {
    // revision() rises as the document is edited, so the same value for 1 and for 100 paragraphs
    // shows that the number of edits does not grow with the text.
    const auto edits = [](int words) {
        return AnnouncementDocument({Kind::html, QStringLiteral("<p><b>a</b> b</p>").repeated(words)}, {})
            .revision();
    };
    EXPECT_EQ(edits(100), edits(1));
}

// The same link used twice is asked for once. In markdown, http and a bare path are refused and
// https on the service's host is taken, so one of three remains; an html img tag inside markdown
// asks for nothing.
TEST(AnnouncementDocument, AsksOnlyForPicturesOfTheService) {
    const struct {
        Kind kind;
        const char* text;
        int needed;
    } cases[] = {
        {Kind::html, "<img src=\"https://localhost/a.png\"><img src=\"https://localhost/a.png\">", 1},
        {Kind::markdown,
         "![a][1] ![b][2] ![c][3]\n\n[1]: http://localhost/a.png\n[2]: /etc/b.png\n"
         "[3]: https://localhost/c.png\n",
         1},
        {Kind::markdown, "x <img src=\"https://localhost/a.png\">", 0},
    };
    for (const auto& c : cases) {
        QList<QUrl> needed;
        AnnouncementDocument document({c.kind, QString::fromUtf8(c.text)}, {});
        // Connected before the width is set and the size is read, because a request emitted
        // earlier would not be counted.
        QObject::connect(&document, &AnnouncementDocument::pictureNeeded,
                         [&needed](const QUrl& link) { needed += link; });
        document.setTextWidth(400);
        EXPECT_GT(document.size().height(), 0);
        EXPECT_EQ(needed.size(), c.needed) << c.text;
        const double height = document.size().height();
        for (const QUrl& link : needed)
            document.setPicture(link, QImage(50, 300, QImage::Format_RGB32));
        // The picture is 300 high and fits the width of 400, so it must add more than 250, which
        // leaves room for what stood in its place. Without a request the loop sets nothing and the
        // height stays.
        EXPECT_EQ(document.size().height() > height + 250, c.needed > 0) << c.text;
    }
}

// Each held up the client for many seconds when its page opened.
TEST(AnnouncementDocument, ShowsAsMuchOfAnEndlessTextAsCanBeLaidOut) {
    const std::pair<const char16_t*, Kind> parts[] = {{u"\n", Kind::plainText},
                                                      {u"- a\n", Kind::markdown},
                                                      {u"<li>a", Kind::html},
                                                      {u"<b>a</b> ", Kind::html},
                                                      {u"a", Kind::plainText}};
    for (const auto& [part, kind] : parts) {
        const QString unit = QString::fromUtf16(part);
        // Dividing by the length of the unit gives each text about 100,000 characters: "- a\n" is
        // repeated 25,000 times, "a" 100,000 times.
        const AnnouncementContent content = readAnnouncement(u'a' + unit.repeated(100'000 / unit.size()));
        EXPECT_EQ(content.kind, kind);
        AnnouncementDocument document(content, {});
        document.setTextWidth(400);
        EXPECT_GT(document.size().height(), 0);
        // Two limits are needed. 100,000 line breaks are few characters each but far too many
        // blocks, while 100,000 times "a" is a single block that only the limit on characters can
        // cut.
        EXPECT_LE(document.blockCount(), 2001);
        EXPECT_LT(document.characterCount(), 51'000);
        if (kind != Kind::html) // where the last list item has the rest
            EXPECT_TRUE(document.toPlainText().endsWith(u'…')) << qPrintable(unit);
    }
}

// Answers each request with a redirect to a foreign host and notes the address asked for, so a
// test can tell a refusal before the request from one after the answer.
struct RedirectingHttp final : HttpClient {
    Task<HttpResponse> send(HttpRequest request) override {
        // The caller has to switch redirects off itself, or the HTTP client could go to the
        // foreign host before the caller sees the 302.
        EXPECT_FALSE(request.followsRedirects);
        asked += request.url.toString();
        co_return HttpResponse{
            .status = 302, .headers = {{QStringLiteral("location"), QStringLiteral("https://evil.test")}}};
    }
    QStringList asked;
};

struct AnnouncementsTest : testing::Test {
    // Runs before the members are destroyed, so tasks that settle() still lets finish find them
    // alive.
    void TearDown() override { settle(); }

    const QTemporaryDir folder;
    const LogLine log = [](const QString&) {};
    FakeClock clock;
    FakeServiceCalls calls;
    SessionGeneration session;
    AirportConfig airport;
    PreferencesStore preferences{folder.filePath(QStringLiteral("preferences.json")), log};
    RedirectingHttp http;
    // Declared last because its initializer uses the members above; it is also destroyed before
    // them.
    Announcements announcements{{calls, http, preferences, session, airport, clock}};
};

TEST_F(AnnouncementsTest, KeepsTheListForAnHourAndForOneAccount) {
    calls.answers[QStringLiteral("notice.list")] = {{"items", {{{"id", 1}, {"title", "a & b"}}}}};
    EXPECT_EQ(await(announcements.fetchNotices()).first().title, QStringLiteral("a & b"));
    // Exactly one hour still counts as fresh, and one millisecond more does not.
    clock.advance(1h);
    EXPECT_TRUE(announcements.fresh());
    clock.advance(1ms);
    EXPECT_FALSE(announcements.fresh());
    // The clock now stands about 23 hours before the fetch. A negative age must not pass for a
    // fresh list.
    clock.setNow(clock.now() - 24h);
    EXPECT_FALSE(announcements.fresh());
    // known() does not depend on age: an outdated list can still be shown until the session
    // changes.
    EXPECT_TRUE(announcements.known());
    session.advance();
    EXPECT_FALSE(announcements.known());

    // An answer whose items are not a list gives no notices instead of an error.
    calls.answers[QStringLiteral("notice.list")] = {{"items", "none"}};
    EXPECT_THAT(await(announcements.fetchNotices()), IsEmpty());
}

TEST_F(AnnouncementsTest, FetchesPicturesFromTheServiceAlone) {
    for (const char16_t* link :
         {u"https://evil.test/a.png", u"http://localhost/a.png", u"https://localhost.evil.test/",
          u"https://localhost@evil.test/", u"file:///etc/passwd", u"https://localhost/a.png"})
        EXPECT_THROW(await(announcements.fetchPicture(QUrl(QString::fromUtf16(link)))), Error);
    EXPECT_EQ(http.asked, QStringList(QStringLiteral("https://localhost/a.png")));
}

TEST_F(AnnouncementsTest, ShowsAsNewOnceWhatHasADate) {
    await(preferences.open());
    // Notices 1 to 3 give the same instant as a number, as ISO text and as digits in a string.
    // Notice 4 has a creation time of 0, which updated_at must not replace, and the time of notice
    // 5 lies thousands of years ahead; neither counts as new.
    calls.answers[QStringLiteral("notice.list")] = {
        {"items",
         {{{"id", 1}, {"created_at", 1'700'000'000}},
          {{"id", 2}, {"createdAt", "2023-11-14T22:13:20Z"}},
          {{"id", 3}, {"createdAt", "1700000000"}},
          {{"id", 4}, {"created_at", 0}, {"updated_at", 1'700'000'000}},
          {{"id", 5}, {"created_at", 253'402'300'800}}}}};
    const QList<Notice> notices = await(announcements.fetchNotices());
    QList<std::int64_t> fresh;
    for (const Notice& notice : notices)
        if (announcements.isNew(notice)) {
            // The time is read without a check, so isNew() may be true only for a notice that has
            // one.
            EXPECT_EQ(notice.createdAt->toSecsSinceEpoch(), 1'700'000'000) << notice.id;
            fresh += notice.id;
        }
    EXPECT_THAT(fresh, ElementsAre(1, 2, 3));
    await(announcements.markSeen(2));
    // A second object on the same preferences knows what the first one marked. Notice 3 bears the
    // same time as notice 2 and stays new, so a mark kept by time alone would fail here.
    Announcements next({calls, http, preferences, session, airport, clock});
    EXPECT_FALSE(next.isNew(notices[1]));
    EXPECT_TRUE(next.isNew(notices[2]));
}

} // namespace vossik
