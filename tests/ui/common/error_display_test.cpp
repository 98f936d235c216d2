#include "ui/common/download_link.h"
#include "ui/common/error_texts.h"
#include "ui/common/feedback_toast.h"

#include "foundation/failures.h"
#include "l10n/localization.h"
#include "tests/support/async.h"
#include "tests/support/fake_clock.h"
#include "tests/support/seeded_random.h"

#include <gmock/gmock.h>

using namespace vossik;
using namespace std::chrono_literals;

namespace {

// Answers from fields that a test sets and records what it is told. The exception arguments are
// ignored, so an attached ID or failover summary applies to whatever error is being described.
struct Sources : ErrorSources {
    QList<EntryLabel> entryLabels() const override {
        return {{QStringLiteral("api.example.com"), QStringLiteral("mw#1")},
                {QStringLiteral("other.example.com"), QStringLiteral("mw#2")}};
    }
    std::optional<FailoverSummary> lastFailover() const override { return attempts; }
    std::optional<QString> traceIdOf(const std::exception_ptr&) const override { return attached; }
    QString userFacingApiMessage(const std::exception_ptr&, const std::optional<FailoverSummary>&, bool,
                                 const QString&, const QString& shownDetail) const override {
        // Handing the detail back unchanged lets a test see what the display itself did to the
        // message before asking.
        return shownDetail;
    }
    void appendErrorJournalLine(const QString& tag, const QString& text) override {
        journal += tag + u'|' + text;
    }
    void reportErrorEvent(const QString& traceId, const QString& context, const QString& type,
                          const QString& message) override {
        // Appends the four strings as one entry, with the trace ID in front, so reports.size()
        // counts reports and not strings.
        reports += QStringList{traceId, context, type, message};
    }

    // While these two are empty, the sources know of no failover and no attached ID.
    std::optional<FailoverSummary> attempts;
    std::optional<QString> attached;
    QStringList journal;
    QList<QStringList> reports;
};

class ErrorDisplayTest : public testing::Test {
protected:
    // Expectations compare English texts, so the language is fixed before each test body runs.
    ErrorDisplayTest() { showInLocale(window, {QStringLiteral("en"), {}}); }

    // Tests for isHidden() and not for isVisible(), because several tests never show the window,
    // and a child of an unshown window is not visible even after its own show(). A replaced notice
    // can still be a child of the window, hence the search for one that is not hidden. Returns
    // null when there is none.
    FeedbackToast* notice() const {
        for (auto* toast : window.findChildren<FeedbackToast*>())
            if (!toast->isHidden())
                return toast;
        return nullptr;
    }

    // With the keyboard at a button of the page.
    void showNoticeAbove(QPushButton& page) {
        window.show();
        window.activateWindow();
        // A widget has the keyboard focus only in an active window, and activation arrives through
        // the event loop. The focus must also be on the page before the notice appears, or there
        // would be nothing for the notice to give back.
        runUntil([this] { return window.isActiveWindow(); });
        page.setFocus();
        showAppSnackBar(&window, QStringLiteral("Saved"), SnackBarKind::success);
    }

    Sources sources;
    FakeClock clock;
    SeededRandom random{1};
    // Built from the three members above, so they have to stay declared before it.
    ErrorDisplay errors{sources, clock, random};
    QWidget window;
};

// A plain Error has no telling type, so only its text can say what kind of failure it is.
std::exception_ptr failure(const QString& text) {
    return std::make_exception_ptr(Error(text));
}

} // namespace

TEST_F(ErrorDisplayTest, NoticeJournalAndReportCarryOneTraceId) {
    errors.showErrorWithTraceId(&window, QStringLiteral("It failed"));
    ASSERT_TRUE(notice());
    // The ID is generated, so it is read back from the notice and then compared with the journal
    // and the report. A missing ID becomes an empty string, which fails the prefix check below.
    const QString id = extractTraceId(notice()->accessibleName()).value_or(QString());
    EXPECT_TRUE(id.startsWith(u"ui-snackbar-")) << id.toStdString();
    EXPECT_EQ(sources.journal, QStringList(QStringLiteral("ui-snackbar|trace_id=") + id +
                                           QStringLiteral(" type=String detail=It failed")));
    ASSERT_EQ(sources.reports.size(), 1);
    EXPECT_EQ(sources.reports.first().first(), id);

    // A message that already carries an ID, even with a space before the colon, is shown as it is
    // and causes no second report.
    const QString marked = QStringLiteral("Again\nTrace ID : known-1");
    errors.showErrorWithTraceId(&window, marked);
    EXPECT_EQ(notice()->accessibleName(), marked);
    EXPECT_EQ(sources.reports.size(), 1);
}

TEST_F(ErrorDisplayTest, HidesHostsAndTellsFreshAttemptsOnly) {
    sources.attached = QStringLiteral("attached-1");
    // The expected "3/4 (DNS 失败 1)" shows the order of the numbers: 4 entries in total, 1 DNS
    // failure, 3 tried. At 59 seconds the summary still counts as fresh.
    sources.attempts = FailoverSummary{4, 1, 3, clock.now() - 59s};
    // The double space and the line break must each come out as one space, and the host as its
    // label mw#1.
    auto refused = EncryptedHttpException(5, QStringLiteral("no  answer from\nhttp api.example.com"));
    refused.httpStatus = 503;
    const auto error = std::make_exception_ptr(refused);
    // The scene " list " is trimmed, and the status is the 503 set above, not the code 5 given to
    // the constructor.
    EXPECT_EQ(errors.describeUserVisibleError(error, QStringLiteral(" list ")).details,
              QStringLiteral("场景: list\n入口: mw#1\n关联ID: attached-1\n错误类型: EncryptedHttpException\n"
                             "status: 503\n尝试入口数: 3/4 (DNS 失败 1)\n详情: no answer from http mw#1"));
    // One more second makes the summary 60 seconds old, and from then on the line about attempts
    // is left out.
    clock.setNow(clock.now() + 1s);
    EXPECT_FALSE(errors.describeUserVisibleError(error, {}).details.contains(u"尝试入口数"));
    // An error without text still gets a detail line, with a fixed fallback.
    EXPECT_TRUE(errors.describeUserVisibleError(failure({}), {}).details.endsWith(u"详情: 未知错误"));
}

TEST_F(ErrorDisplayTest, AddsATraceLineWhereThereIsNone) {
    const auto append = [this](const QString& message) {
        return errors.appendTraceIdLine(failure(QStringLiteral("x")), QStringLiteral("device-list"), message,
                                        QStringLiteral("Trace ID"));
    };
    // Either label counts, on a later line or at the start, with or without a space after the
    // colon; the message then comes back unchanged.
    for (const QString& marked : {QStringLiteral("a\n关联ID: b-1"), QStringLiteral("Trace ID:9")})
        EXPECT_EQ(append(marked), marked);
    // None of these count as marked: a lower-case label, a dash in place of an ID, a full-width
    // colon, an empty message. Each gets a new line whose ID begins with the given tag.
    for (const QString& unmarked : {QStringLiteral("trace id: 9"), QStringLiteral("Trace ID: -"),
                                    QStringLiteral("Trace ID：9"), QString()})
        EXPECT_TRUE(append(unmarked).startsWith(unmarked + QStringLiteral("\nTrace ID: device-list-")));
    // Two calls at the same clock time must still give different IDs.
    EXPECT_NE(append({}), append({}));
}

TEST_F(ErrorDisplayTest, ShowsANoticeOnceAndReplacesOthers) {
    const QString text = QStringLiteral("Saved");
    showAppSnackBar(&window, text, SnackBarKind::success);
    FeedbackToast* first = notice();
    const auto timers = first->findChildren<QTimer*>();
    // With all timers stopped, one that is active after the repeated call can only have been
    // started by that call.
    for (QTimer* timer : timers)
        timer->stop();
    showAppSnackBar(&window, text, SnackBarKind::success);
    EXPECT_EQ(notice(), first);
    EXPECT_TRUE(std::ranges::any_of(timers, &QTimer::isActive)) << "it answers a second press too";
    // The same text with another kind is a different notice: the old one is hidden and a new one
    // takes its place.
    showAppSnackBar(&window, text, SnackBarKind::warning);
    EXPECT_TRUE(first->isHidden());
    EXPECT_NE(notice(), nullptr);

    // At 960 the notice keeps a width of 380 and ends at 560 + 380 = 940, 20 from the right edge.
    // One pixel narrower, it fills the window with 16 free on both sides: 959 - 32 = 927, and
    // likewise 400 - 32 = 368.
    const struct {
        int window, left, width;
    } cases[] = {{960, 560, 380}, {959, 16, 927}, {400, 16, 368}};
    for (const auto& c : cases) {
        window.resize(c.window, 700);
        // The window is not shown here, and Qt holds back the resize event of a hidden widget
        // until it is shown, so the test delivers the event itself.
        QResizeEvent resized(window.size(), {});
        QCoreApplication::sendEvent(&window, &resized);
        EXPECT_EQ(notice()->width(), c.width);
        EXPECT_EQ(notice()->x(), c.left);
    }
}

TEST_F(ErrorDisplayTest, NoticesGoAlsoWhenAClosedPageLeftThemTheFocus) {
    QPushButton page(&window);
    showNoticeAbove(page);
    // The QPointer turns null once the notice is deleted, which is what the last line waits for.
    const QPointer<FeedbackToast> toast = notice();
    page.hide();
    // Hiding the focused button makes Qt pass the focus on. If it did not land inside the notice,
    // the rest would not test the case in question.
    ASSERT_TRUE(toast->isAncestorOf(window.focusWidget()));
    // Only timers already running are shortened; starting an idle one could set off something that
    // the notice had not planned.
    for (QTimer* timer : toast->findChildren<QTimer*>())
        if (timer->isActive())
            timer->start(0);
    runUntil([&toast] { return !toast; });
}

TEST_F(ErrorDisplayTest, NoticesGiveTheKeyboardBack) {
    QPushButton page(&window);
    showNoticeAbove(page);
    QWidget* close = notice()->findChild<QWidget*>(QStringLiteral("app_feedback_dismiss"));
    // Moves the focus from the page into the notice, so that Escape has something to hand back.
    close->setFocus();
    QKeyEvent escape(QEvent::KeyPress, Qt::Key_Escape, Qt::NoModifier);
    QCoreApplication::sendEvent(close, &escape);
    EXPECT_TRUE(page.hasFocus());
    // The notice may still be on screen after Escape, but must then be marked as dismissed.
    EXPECT_TRUE(!notice() || notice()->isDismissed());
}

TEST_F(ErrorDisplayTest, NoticesLeaveTheButtonsAtTheLowerEdgeFree) {
    window.resize(1000, 700);
    QWidget bar(&window);
    // Covers the rows from 580 to the lower edge at 700, where a notice would otherwise stand.
    bar.setGeometry(0, 580, 1000, 120);
    keepNoticesAbove(&bar);
    bar.hide();
    window.show();
    // Set only around the call that creates the notice, so that later tests in the same process do
    // not inherit it.
    qputenv("VOSSIK_REDUCED_MOTION", "1");
    showAppSnackBar(&window, QStringLiteral("a"), SnackBarKind::info);
    qunsetenv("VOSSIK_REDUCED_MOTION");
    // QRect::bottom() is the last row inside the rectangle, so being less than bar.y() means that
    // no row is shared. The notice is looked up and measured anew on each call.
    const auto isFree = [&] { return notice()->geometry().bottom() < bar.y(); };
    // A hidden bar reserves no room. The notice has to move up when the bar appears and down again
    // when it goes, without being shown anew.
    EXPECT_FALSE(isFree());
    bar.show(); // a page with it opens
    EXPECT_TRUE(isFree());
    bar.hide();
    EXPECT_FALSE(isFree());
}

TEST_F(ErrorDisplayTest, CopiesTheTraceIdAndMarksItForAWhile) {
    showAppSnackBar(&window, QStringLiteral("a\nTrace ID: b-1"), SnackBarKind::error);
    window.show();
    auto* copy = window.findChild<QPushButton*>(QStringLiteral("app_feedback_copy_trace"));
    ASSERT_TRUE(copy);
    EXPECT_EQ(copy->accessibleName(), QStringLiteral("Copy trace ID"));
    copy->click();
    // The second click comes while the button still says that it has copied; it must neither
    // change that text nor add another timer.
    copy->click();
    EXPECT_EQ(QGuiApplication::clipboard()->text(), QStringLiteral("b-1"));
    EXPECT_EQ(copy->accessibleName(), QStringLiteral("Copied to clipboard"));
    QList<QTimer*> running;
    // Picks out the timer that restores the label by its interval of 3 seconds. Exactly one may
    // run after two clicks.
    for (QTimer* timer : notice()->findChildren<QTimer*>())
        if (timer->isActive() && timer->intervalAsDuration() == 3s)
            running += timer;
    ASSERT_EQ(running.size(), 1);
    running.first()->start(0);
    runUntil([copy] { return copy->accessibleName() == u"Copy trace ID"; });
}

TEST_F(ErrorDisplayTest, RefusesDownloadsFromElsewhere) {
    // Accepts links by their prefix alone, and its openOutside() always throws, so no browser
    // starts and the failing path is certain to be taken.
    struct Links : DownloadLinks {
        std::optional<QUrl> allowedDownloadUrl(const QString& link) const override {
            return link.startsWith(u"https:") ? std::optional(QUrl(link)) : std::nullopt;
        }
        bool openOutside(const QUrl&) override { throw Error(QStringLiteral("no browser")); }
    } links;
    // The refused link must stop before openOutside(), whose failure would give the other message,
    // as the https link below shows.
    openDownloadLink(&window, QStringLiteral("http://example.com/a"), links, errors);
    EXPECT_TRUE(notice()->accessibleName().startsWith(u"The download link is invalid.\n"));
    openDownloadLink(&window, QStringLiteral("https://example.com/a"), links, errors);
    EXPECT_TRUE(notice()->accessibleName().startsWith(u"Could not open the download link.\n"));
}

TEST(ErrorTexts, NameTheKindOfFailure) {
    const AppLocalizations& strings = lookupStringsForLocale({QStringLiteral("en"), {}});
    // Some rows contain two hints and fix which one wins: "FormatException" over "timed out", and
    // the code 2002 over "timeout". Among HTTP statuses, 503 is blamed on the server while 404
    // gets the general advice to try later.
    const struct {
        const char16_t* error;
        QString shown;
    } cases[] = {{u"FormatException: timed out", strings.networkErrorTryLater()},
                 {u"SocketException: x", strings.networkError()},
                 {u"HTTP 503", strings.serverError()},
                 {u"HTTP 404", strings.networkErrorTryLater()},
                 {u"timeout (2002)", strings.loginSessionExpired()},
                 {u"provider_v3_response_validator_unavailable", strings.bundledEngineStartFailed()}};
    for (const auto& c : cases)
        EXPECT_EQ(sessionAwareErrorMessage(failure(QString::fromUtf16(c.error)), strings), c.shown);
    // Our own failures tell it by their type.
    EXPECT_EQ(
        networkErrorMessage(std::make_exception_ptr(FormatError(QStringLiteral("invalid JSON"))), strings),
        strings.serverError());
    // The text "x" says nothing, so the network error can only come from the exception's type.
    EXPECT_EQ(networkErrorMessage(std::make_exception_ptr(RhttpNetworkException(
                                      QStringLiteral("GET"), QStringLiteral("https://a.test"), 1, false,
                                      QStringLiteral("x"))),
                                  strings),
              strings.networkError());
}

TEST(ErrorTexts, AreInTheReadersLanguage) {
    const AppLocalizations& english = lookupStringsForLocale({QStringLiteral("en"), {}});
    const auto refused = std::make_exception_ptr(EncryptedHttpException(2002, QStringLiteral("登录已过期")));
    EncryptedHttpException refusal(4001, QStringLiteral("原密码错误"));
    // Marks the refusal as a business error, whose text is meant to reach the user even if there
    // is no translation for it.
    refusal.isBusinessError = true;
    const auto wrongPassword = std::make_exception_ptr(refusal);
    EncryptedHttpException coupon(4001, QStringLiteral("This coupon is not for your subscription"));
    coupon.isBusinessError = true;
    // Known Chinese messages are translated as a whole, and a message already in English stays.
    // One without a translation is quoted after an English introduction, and a leading "错误: " is
    // dropped from the quote.
    const struct {
        std::exception_ptr error;
        const char16_t* message;
        QString shown;
    } cases[] = {
        {refused, u"登录已过期", english.loginSessionExpired()},
        {failure({}), u"错误: 操作失败，请稍后重试", english.networkErrorTryLater()},
        {failure({}), u"登录失败：设备时间不正确。",
         QStringLiteral("The clock of this device is wrong. Correct it, then try again.")},
        {failure({}), u"错误: Too many codes", QStringLiteral("Error: Too many codes")},
        {std::make_exception_ptr(coupon), u"This coupon is not for your subscription", coupon.message()},
        {wrongPassword, u"原密码错误", QStringLiteral("The service refused this:\n原密码错误")},
        {wrongPassword, u"错误: 原密码错误", QStringLiteral("The service refused this:\n原密码错误")}};
    for (const auto& c : cases) {
        // The result is not bound to a language until in() is called, so one value serves both
        // readers. The Chinese one gets the original message back unchanged.
        const UiText told = failureMessage(c.error, QString::fromUtf16(c.message));
        EXPECT_EQ(told.in(english), c.shown);
        EXPECT_EQ(told.in(lookupStringsForLocale({QStringLiteral("zh"), {}})), QStringView(c.message));
    }
}

TEST(ErrorTexts, AreCutBetweenCharacters) {
    // The emoji takes two UTF-16 units, the third and fourth of five here. A plain cut after three
    // units would leave half of it in front of the ellipsis. A text of exactly the allowed length
    // stays whole.
    EXPECT_EQ(ellipsize(QStringLiteral("ab😀c"), 3), QStringLiteral("ab…"));
    EXPECT_EQ(ellipsize(QStringLiteral("abc"), 3), QStringLiteral("abc"));
}

TEST(ErrorTexts, TellTransientNetworkFailures) {
    const auto socket = [](int code, const char16_t* text) {
        return std::make_exception_ptr(
            RhttpNetworkException(QStringLiteral("GET"), QStringLiteral("https://subscription.example.com"),
                                  code, false, QString::fromUtf16(text)));
    };
    const auto service = [](int code, const char16_t* text) {
        return std::make_exception_ptr(EncryptedHttpException(code, QString::fromUtf16(text)));
    };
    // With "x" as the text only the code can decide: 10061 counts as transient, 10060 does not.
    // With code 1 the text decides instead.
    EXPECT_TRUE(isTransientNetworkError(socket(10061, u"x")));
    EXPECT_FALSE(isTransientNetworkError(socket(10060, u"x")));
    EXPECT_TRUE(isTransientNetworkError(socket(1, u"No route to host")));
    EXPECT_TRUE(isTransientNetworkError(service(2001, u"x")));
    EXPECT_FALSE(isTransientNetworkError(service(7, u"x")));
    // The phrase alone is not enough in a plain Error; the exception's type matters too.
    EXPECT_FALSE(isTransientNetworkError(failure(QStringLiteral("no route to host"))));
}

TEST_F(ErrorDisplayTest, NoticesAreSeenWithoutAnimationsAndTellTheWholeText) {
    qputenv("VOSSIK_REDUCED_MOTION", "1");
    window.resize(400, 700);
    window.show();
    // 20 × 23 + 12 = 472 characters, far more than the notice shows at first in a window 400 wide.
    const QString text =
        QStringLiteral("The connection failed. ").repeated(20) + QStringLiteral("Code TV-C000");
    showAppSnackBar(&window, text + QStringLiteral("\nTrace ID: b-1"), SnackBarKind::error);
    qunsetenv("VOSSIK_REDUCED_MOTION");
    EXPECT_FALSE(notice()->graphicsEffect()) << "it stays invisible";
    auto* message = notice()->findChild<TextLabel*>();
    // The label holds the full text even while it is cut on screen, and the trace ID line is kept
    // out of it.
    EXPECT_EQ(message->text(), text);
    // Whether the text is cut is known only after the pending layout has run, so events are
    // processed before each check.
    settle();
    EXPECT_TRUE(message->isCut());
    // Pressing on the notice itself, away from its buttons, unfolds the whole text.
    QMouseEvent press(QEvent::MouseButtonPress, {5, 5}, {5, 5}, Qt::LeftButton, Qt::LeftButton, {});
    QCoreApplication::sendEvent(notice(), &press);
    settle();
    EXPECT_FALSE(message->isCut());
}

TEST_F(ErrorDisplayTest, ScreensShowFailuresWithTheMessageOfTheirChoice) {
    const auto error = std::make_exception_ptr(Error(QStringLiteral("password=secret refused")));
    // No display has been set for the window yet; even then the raw text of the error must not get
    // through.
    EXPECT_FALSE(failureText(&window, error, u"device-list").contains(u"secret"));
    // Set on the window but used through its child page below, which therefore has to find it by
    // way of its parent.
    setErrorDisplay(window, errors);
    const QWidget page(&window);
    // The last argument gives the page's own message in Chinese and English; the window's language
    // picks the second.
    const QString text = failureText(&page, error, u"device-list", {u"失败", u"Could not load"});
    EXPECT_TRUE(text.startsWith(QStringLiteral("Could not load\nTrace ID: device-list-")))
        << text.toStdString();

    // A full disk explains more than what the page could not do for it.
    const auto full = std::make_exception_ptr(StateError(QStringLiteral("storage recovery write failed")));
    EXPECT_TRUE(failureText(&page, full, u"support-chat-open", {u"失败", u"Support is unavailable"})
                    .startsWith(u"Nothing can be written to the disk."));

    const auto offline = std::make_exception_ptr(
        RhttpNetworkException(QStringLiteral("GET"), QStringLiteral("https://a"), {}, true, {}));
    showInLocale(window, {QStringLiteral("en"), {}});
    // Without a message from the page, the failure's own kind supplies the first line.
    EXPECT_TRUE(failureText(&page, offline, u"device-list").startsWith(QStringLiteral("Network error\n")));
    const auto wrongTime =
        std::make_exception_ptr(EncryptedHttpException(1003, QStringLiteral("请求时间戳无效")));
    EXPECT_TRUE(failureText(&page, wrongTime, u"login").startsWith(QStringLiteral("The clock of this ")));
    // Only the beginning is compared, since these messages may go on with details after the part
    // that is recognized.
    for (const auto& [chinese, english] : {std::pair{u"中间件连接异常：服务拒绝访问", u"Network error"},
                                           {u"证书验证失败 — 已尝试", u"The service's certificate"},
                                           {u"请求结果尚未确认", u"The service has not confirmed"}}) {
        const auto told = std::make_exception_ptr(Error(QString::fromUtf16(chinese)));
        EXPECT_TRUE(failureText(&page, told, u"login").startsWith(QStringView(english)));
    }
    const auto coreMissing = std::make_exception_ptr(
        ProviderV3ContractIncompatibility(QStringLiteral("provider_v3_response_validator_unavailable")));
    EXPECT_TRUE(failureText(&page, coreMissing, u"device-list").startsWith(QStringLiteral("The bundled ")));
}
