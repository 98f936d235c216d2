/*
 * Tests the shared widgets, mostly for where the keyboard goes, which presses count and what
 * happens when something ends early or out of order. Most input is sent as events straight to a
 * widget, so a check can follow on the next line; where Qt or a task needs the event loop,
 * settle(), runUntil() or await() lets it run. A fake clock and completers that the test finishes
 * itself fix the order of timers and loads.
 */
#include "ui/common/actions.h"
#include "ui/common/busy_overlay.h"
#include "ui/common/choice_group.h"
#include "ui/common/dialogs.h"
#include "ui/common/entrance_animation.h"
#include "ui/common/form_fields.h"
#include "ui/common/home_connect_button.h"
#include "ui/common/loaded_page.h"
#include "ui/common/notices.h"
#include "ui/common/root_app.h"
#include "ui/common/row_list.h"
#include "ui/common/traffic_speed_text.h"

#include "base/error.h"
#include "tests/support/async.h"
#include "tests/support/fake_clock.h"

#include <QClipboard>
#include <QMouseEvent>
#include <QScrollBar>
#include <QTemporaryDir>
#include <gmock/gmock.h>

// Of the toolkit's own tests: events as the display would send them.
QT_BEGIN_NAMESPACE
Q_GUI_EXPORT void qt_handleMouseEvent(QWindow* window, const QPointF& local, const QPointF& global,
                                      Qt::MouseButtons state, Qt::MouseButton button, QEvent::Type type,
                                      Qt::KeyboardModifiers modifiers, int timestamp);
QT_END_NAMESPACE

using namespace vossik;
using namespace std::chrono_literals;

namespace {

// Goes straight to the widget and is handled before the call returns, with no need for the window
// to be active. No release follows.
void press(QWidget* widget, int key) {
    QKeyEvent event(QEvent::KeyPress, key, Qt::NoModifier);
    QCoreApplication::sendEvent(widget, &event);
}

// Takes the first match among all children, also those of a dialog that is about to go, hence the
// settle() between two dialogs with the same labels. Null if there is none.
QPushButton* buttonNamed(const QWidget& window, const QString& text) {
    for (auto* button : window.findChildren<QPushButton*>())
        if (button->text() == text)
            return button;
    return nullptr;
}

} // namespace

TEST(Dialogs, AnswerOnceAndGiveTheKeyboardBack) {
    QWidget window;
    auto* field = new QLineEdit(&window);
    auto* page = new QWidget(&window);
    window.show();
    window.activateWindow();
    field->setFocus();
    const auto ask = [&] {
        return showConfirmDialog(page, {.title = QStringLiteral("Sure?"),
                                        .confirmLabel = QStringLiteral("Yes"),
                                        .cancelLabel = QStringLiteral("No")});
    };

    auto answer = ask();
    QPushButton* yes = buttonNamed(window, QStringLiteral("Yes"));
    QPushButton* no = buttonNamed(window, QStringLiteral("No"));
    EXPECT_EQ(window.focusWidget(), no);
    press(no, Qt::Key_Tab);
    EXPECT_EQ(window.focusWidget(), yes);
    press(yes, Qt::Key_Tab);
    EXPECT_EQ(window.focusWidget(), no) << "the keyboard left the dialog";
    press(yes, Qt::Key_Return);
    EXPECT_TRUE(await(answer));
    EXPECT_EQ(window.focusWidget(), field);

    settle();
    answer = ask();
    press(buttonNamed(window, QStringLiteral("Yes")), Qt::Key_Escape);
    EXPECT_FALSE(await(answer));

    // Two ways in which the field can no longer take the keyboard back. The setters are paired so
    // that both take true: the first makes the field unfit, the second undoes it. With nowhere to
    // return to, the dialog leaves the keyboard to the window itself.
    for (const auto [leave, comeBack] : {std::pair(&QWidget::setDisabled, &QWidget::setEnabled),
                                         {&QWidget::setHidden, &QWidget::setVisible}}) {
        settle();
        answer = ask();
        (field->*leave)(true);
        press(buttonNamed(window, QStringLiteral("Yes")), Qt::Key_Escape);
        EXPECT_EQ(window.focusWidget(), &window) << "no key reached the page";
        (field->*comeBack)(true);
        field->setFocus();
    }

    settle();
    // With this name the page counts as the place to fall back on, so the keyboard goes to it and
    // not to the window.
    page->setObjectName(pagesBelowBanners);
    page->show();
    auto* row = new QPushButton(page);
    row->show();
    row->setFocus();
    answer = ask();
    // What had the keyboard before the dialog is gone when the dialog wants to return it.
    delete row;
    press(buttonNamed(window, QStringLiteral("Yes")), Qt::Key_Escape);
    EXPECT_EQ(window.focusWidget(), page) << "no key leads back";
    field->setFocus();

    settle();
    showAppDialog<bool>(page, [](auto) { return new BusyDialogBody(QStringLiteral("Wait")); }).detach();
    EXPECT_NE(window.focusWidget(), field) << "the page below still gets keys";

    settle();
    answer = ask();
    // An open dialog is answered with false when its page goes; otherwise the await below would
    // never end.
    delete page;
    EXPECT_FALSE(await(answer)) << "a dialog outlived the page that asked";
}

TEST(Dialogs, KeepTheKeyboardWhileOneBelowThemCloses) {
    QWidget window;
    auto* field = new QLineEdit(&window);
    window.show();
    field->setFocus();
    const auto open = [&window] {
        auto* barrier = new DialogBarrier(&window, true, [] {});
        barrier->open(new QPushButton);
        return barrier;
    };
    DialogBarrier* const lower = open();
    DialogBarrier* const upper = open();
    // The lower one closes out of turn. Its button, which had the keyboard when the upper one
    // opened, is then no place to return to, so the upper one in the end has to give the keyboard
    // to the field.
    lower->close();
    settle();
    EXPECT_TRUE(upper->isAncestorOf(window.focusWidget()));
    upper->close();
    EXPECT_EQ(window.focusWidget(), field);
}

TEST(Dialogs, KeepTheKeyboardFromThePageBelow) {
    QWidget window;
    auto* page = new QPushButton(&window);
    window.show();
    window.activateWindow();
    runUntil([&] { return window.isActiveWindow(); });
    auto* surface = new DialogSurface;
    auto* field = new QLineEdit;
    surface->content().addWidget(field);
    showAppDialog<bool>(&window, [surface](auto) { return surface; }).detach();
    page->setFocus(); // as the form below does when it comes into sight
    EXPECT_EQ(window.focusWidget(), field);
    QWidget other;
    const auto goTo = [](QWidget& active) {
        active.show();
        active.activateWindow();
        runUntil([&active] { return active.isActiveWindow(); });
    };
    goTo(other);
    // While another window is active, setFocus() only notes page as the one to get the keyboard on
    // return, so the dialog has to take it back at that moment.
    page->setFocus();
    goTo(window);
    EXPECT_EQ(window.focusWidget(), field) << "he comes back from another program";

    auto* banner = new Banner(&AppPalette::danger, Icon::warning, QStringLiteral("Blocked"));
    AppButton* const action = banner->addAction(QStringLiteral("Disconnect"));
    showAbovePages(&window, banner);
    settle();
    // A banner above the pages is not covered by the dialog, so unlike page it may take the
    // keyboard.
    action->setFocus();
    EXPECT_EQ(window.focusWidget(), action);
    delete banner;
    // Whatever has the keyboard after the banner's end must lie in the dialog, or Escape would not
    // close it.
    press(window.focusWidget(), Qt::Key_Escape);
    EXPECT_EQ(window.focusWidget(), page);
}

TEST(Dialogs, GiveNoKeyboardToWhatGoesWithThem) {
    QWidget window;
    auto* area = new QWidget(&window);
    auto* page = new QWidget(area);
    window.show();
    area->setFocus();
    showAppDialog<bool>(page, [](auto) { return new BusyDialogBody(QStringLiteral("Wait")); }).detach();
    // Takes away both the page that asked and the widget that had the keyboard, so closing the
    // dialog finds nothing to return it to.
    delete area;
    settle();
    EXPECT_EQ(window.focusWidget(), nullptr);

    page = new QWidget(&window);
    showAppDialog<bool>(page, [](auto) { return new BusyDialogBody(QStringLiteral("Wait")); }).detach();
    delete page;
    QCoreApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);
    EXPECT_FALSE(window.findChild<DialogBarrier*>()) << "it may refer to what the client ends next";

    struct BusyPage : QWidget {
        using QWidget::QWidget;
        // As a member it ends while the page is being destroyed, in the middle of the deletion of
        // area, which is what the dialog would return the keyboard to.
        const BusyDialog busy{this, QStringLiteral("Wait")};
    };
    area = new QWidget(&window);
    area->show();
    area->setFocus();
    new BusyPage(area);
    delete area;
    settle();
    EXPECT_EQ(window.focusWidget(), nullptr);
    EXPECT_FALSE(window.findChild<DialogBarrier*>());
}

TEST(Dialogs, KeepTheKeyboardWhileTheirContentChanges) {
    QWidget window;
    QLineEdit below(&window);
    window.show();
    window.activateWindow();
    auto* surface = new DialogSurface;
    auto* first = new QLineEdit;
    surface->content().addWidget(first);
    showAppDialog<bool>(&window, [surface](auto) { return surface; }).detach();
    EXPECT_EQ(window.focusWidget(), first);
    // Hiding takes the keyboard from first while no other field is there. The Tab that follows has
    // to find second, and not below, which lies under the dialog.
    first->hide();
    auto* second = new QLineEdit;
    surface->content().addWidget(second);
    second->show();
    press(window.focusWidget(), Qt::Key_Tab);
    EXPECT_EQ(window.focusWidget(), second);
}

TEST(Dialogs, KeepWhatIsTypedWhenAPressGoesAstray) {
    QWidget window;
    window.resize(800, 600);
    window.show();
    const auto pressBeside = [&window] {
        auto* barrier = window.findChild<DialogBarrier*>();
        QMouseEvent event(QEvent::MouseButtonPress, {1, 1}, barrier->mapToGlobal(QPointF(1, 1)),
                          Qt::LeftButton, {}, {});
        QCoreApplication::sendEvent(barrier, &event);
        return barrier->isHidden();
    };
    // setText() is the program filling in the field, and then the press closes the dialog;
    // insert() into the editor counts as typing, and the dialog stays. The barrier is deleted
    // after each round, because the one with typed text is still open and would be found again.
    for (const bool isTyped : {true, false}) {
        auto* surface = new DialogSurface;
        auto* field = new FormTextField(QStringLiteral("Address"));
        surface->content().addWidget(field);
        showAppDialog<bool>(&window, [surface](auto) { return surface; }).detach();
        field->setText(QStringLiteral("1.1.1.1"));
        if (isTyped)
            field->editor().insert(QStringLiteral("2"));
        EXPECT_EQ(pressBeside(), !isTyped);
        delete window.findChild<DialogBarrier*>();
    }
}

TEST(ScrollColumn, ShowsWhatTheKeyboardReachesFromOutside) {
    QWidget window;
    auto* column = new ScrollColumn(&window);
    column->resize(200, 200);
    auto* first = new QPushButton;
    column->content().addWidget(first);
    column->content().addSpacing(2000);
    auto* bar = new QPushButton(&window);
    window.show();
    window.activateWindow();
    runUntil([&] { return window.isActiveWindow(); });
    bar->setFocus();
    column->verticalScrollBar()->setValue(1000);
    // Qt sets this itself when a key moves the focus; here no key is pressed, so the test does it.
    // Then first, which was scrolled out of sight, has to come back.
    window.setAttribute(Qt::WA_KeyboardFocusChange);
    first->setFocus(Qt::TabFocusReason);
    EXPECT_FALSE(first->visibleRegion().isEmpty());
}

TEST(Banners, StandAboveDialogsAndHideNothingOfThem) {
    QWidget window;
    window.resize(1000, 700);
    window.show();
    const auto open = [&window](DialogPlacement placement) {
        auto* dialog = new QWidget;
        (new DialogBarrier(&window, true, [] {}))->open(dialog, placement);
        settle();
        return dialog;
    };
    const QWidget* before = open(DialogPlacement::side);
    auto* banner = new Banner(&AppPalette::danger, Icon::warning, QStringLiteral("Blocked"));
    showAbovePages(&window, banner);
    settle();
    const QWidget* after = open(DialogPlacement::side);
    // The last child is drawn on top, so the banner's layer stays above the dialog opened after it
    // as well.
    EXPECT_EQ(window.children().last(), banner->parentWidget());
    // The first row below the banner in the window's coordinates. It is kept as a number, since
    // the banner is deleted before the last comparison.
    const int bottom = banner->mapTo(&window, QPoint(0, banner->height())).y();
    EXPECT_GE(before->mapTo(&window, QPoint()).y(), bottom);
    EXPECT_GE(after->mapTo(&window, QPoint()).y(), bottom);
    delete banner;
    settle();
    EXPECT_LT(before->mapTo(&window, QPoint()).y(), bottom);
    EXPECT_FALSE(window.findChild<QWidget*>(QStringLiteral("banner_layer"))->isVisible())
        << "it takes presses";
}

TEST(PrimaryActionButton, ActsOncePerPressAndNotWhileBusy) {
    // In Qt's labels && is a plain ampersand, and a single & would make the next letter a
    // shortcut.
    PrimaryActionButton button(QStringLiteral("Save && &close"));
    EXPECT_TRUE(button.shortcut().isEmpty()) << "a label from outside took a key";
    int presses = 0;
    QObject::connect(&button, &QPushButton::clicked, [&presses] { ++presses; });
    press(&button, Qt::Key_Return);
    QKeyEvent held(QEvent::KeyPress, Qt::Key_Return, Qt::NoModifier, {}, true);
    QCoreApplication::sendEvent(&button, &held);
    EXPECT_EQ(presses, 1);
    button.setBusy(true);
    press(&button, Qt::Key_Return);
    EXPECT_EQ(presses, 1);
    button.setBusy(false);
    press(&button, Qt::Key_Return);
    EXPECT_EQ(presses, 2);
}

TEST(HomeConnectButton, CanBePressedExceptWhileItWorks) {
    QWidget window;
    showInLocale(window, {QStringLiteral("en"), {}});
    HomeConnectButton button(&window);
    // Qt moves the focus on when its widget is disabled; this gives it somewhere to go, so that a
    // button which keeps it proves something.
    QLineEdit other(&window);
    window.show();
    window.activateWindow();
    button.setFocus();
    // Where two flags meet, connecting wins over connected, and the retry wins over disconnecting
    // and makes the button available again.
    const struct {
        HomeConnectState state;
        const char* label;
        bool isEnabled;
    } cases[] = {{{.isConnected = true}, "Disconnect", true},
                 {{.isConnected = true, .isConnecting = true}, "Connecting…", false},
                 {{.isDisconnecting = true}, "Disconnecting…", false},
                 {{.isDisconnecting = true, .canRetryCleanup = true}, "Retry", true},
                 {{}, "Connect", true}};
    for (const auto& c : cases) {
        button.setState(c.state);
        EXPECT_EQ(button.text().toStdString(), c.label);
        EXPECT_EQ(button.isEnabled(), c.isEnabled) << c.label;
        EXPECT_EQ(window.focusWidget(), &button) << "the next press would hit another element";
    }

    int presses = 0;
    QObject::connect(&button, &QPushButton::clicked, [&presses] { ++presses; });
    // Qt reports a double click as press, release, double click, release; only the first pair may
    // count.
    for (const auto type : {QEvent::MouseButtonPress, QEvent::MouseButtonRelease, QEvent::MouseButtonDblClick,
                            QEvent::MouseButtonRelease}) {
        QMouseEvent event(type, {9, 9}, button.mapToGlobal(QPointF(9, 9)), Qt::LeftButton, {}, {});
        QCoreApplication::sendEvent(&button, &event);
    }
    EXPECT_EQ(presses, 1) << "a double click would connect and disconnect";

    const auto pressAt = [&button](quint64 time) {
        for (const auto type : {QEvent::MouseButtonPress, QEvent::MouseButtonRelease}) {
            QMouseEvent event(type, {9, 9}, button.mapToGlobal(QPointF(9, 9)), Qt::LeftButton, {}, {});
            event.setTimestamp(time);
            QCoreApplication::sendEvent(&button, &event);
        }
    };
    // The press at 10'000 falls on a busy button. The one 600 ms later hits an enabled button that
    // would now disconnect, but it still belongs to the same impatience and is dropped; at 12'000,
    // 1400 ms after the last press, it counts again.
    button.setState({.isConnecting = true});
    pressAt(10'000);
    button.setState({.isConnected = true});
    pressAt(10'600);
    EXPECT_EQ(presses, 1) << "his impatience ended the connection";
    pressAt(12'000);
    EXPECT_EQ(presses, 2);
}

TEST(VerificationCodeField, OffersACodeOnlyWhenOneCanBeSent) {
    QWidget window;
    showInLocale(window, {QStringLiteral("en"), {}});
    VerificationCodeField field(&window);
    field.setCountdown(42);
    auto* send = field.findChild<QPushButton*>();
    EXPECT_EQ(send->text(), QStringLiteral("42s"));
    EXPECT_FALSE(send->isEnabled());
    field.setCountdown(0);
    EXPECT_EQ(send->text(), QStringLiteral("Send Code"));
    EXPECT_TRUE(send->isEnabled());
    field.setSending(true);
    EXPECT_FALSE(send->isEnabled());
}

TEST(FormTextField, EnterLeadsToTheNextFieldAndThenSubmits) {
    QWidget window;
    showInLocale(window, {QStringLiteral("en"), {}});
    auto* code = new VerificationCodeField(&window);
    auto* password = new PasswordField(&AppLocalizations::newPassword, &window);
    int submitted = 0;
    QObject::connect(password, &FormTextField::submitted, [&submitted] { ++submitted; });
    window.show();
    code->setFocus();
    // Enter has to pass over the field's own button for sending a code. In the last field it leads
    // nowhere further and submits.
    press(&code->editor(), Qt::Key_Return);
    EXPECT_EQ(window.focusWidget(), &password->editor());
    press(&password->editor(), Qt::Key_Return);
    EXPECT_EQ(submitted, 1);
}

TEST(FormTextField, TakesAPastedTextWithoutItsLineEnds) {
    // Line ends at the edges vanish, and one between two lines becomes a single space. The space
    // before the line end in the first text stays, as it may belong to the password.
    const std::initializer_list<std::pair<QString, QString>> cases{
        {QStringLiteral("N3w secret \n"), QStringLiteral("N3w secret ")},
        {QStringLiteral("\r\na.com\r\nb.com"), QStringLiteral("a.com b.com")}};
    for (const auto& [pasted, text] : cases) {
        PasswordField field;
        QGuiApplication::clipboard()->setText(pasted);
        field.editor().paste();
        EXPECT_EQ(field.text(), text);
    }
}

TEST(TrafficSpeedText, ShowsWhatFlows) {
    // Units change at 1024 and 1048576. One byte less than the latter is 1023.999 KB, which rounds
    // to 1024 and is still shown in KB.
    const struct {
        double bytes;
        const char* text;
    } cases[] = {{1023, "1023 B/s"}, {1024, "1 KB/s"}, {1048575, "1024 KB/s"}, {1048576, "1.0 MB/s"}};
    for (const auto& c : cases)
        EXPECT_EQ(formatSpeed(c.bytes).toStdString(), c.text);

    Notifier<LiveSpeeds> speeds;
    TrafficSpeedText text(speeds, QStringLiteral("a"));
    EXPECT_TRUE(text.sizeHint().isEmpty());
    // Each pair is up and down: "a" sends nothing and receives 2048 B/s, which is 2 KB/s. The
    // entry for "b" is not the one this text was made for.
    speeds.set({{QStringLiteral("a"), {0, 2048}}, {QStringLiteral("b"), {1, 1}}});
    EXPECT_EQ(text.text(), QStringLiteral("↑0 B/s  ↓2 KB/s"));
}

// The order in which a screen has its members: what runs ends before what it writes to.
TEST(Screens, EndTheirTimersAndTasksBeforeTheirFields) {
    class Screen : public QWidget {
    public:
        Screen(FakeClock& clock, Notifier<int>& value, Task<QString> text)
            : m_field(new QLineEdit(this))
            , m_timer(clock.every(1s, [this] { m_field->setText(QStringLiteral("tick")); }))
            , m_subscription(value.observe([this](int) { m_field->clear(); })) {
            load(std::move(text));
        }
        TaskScope& taskScope() { return m_scope; }

    private:
        ScopedTask load(Task<QString> text) { m_field->setText(co_await text); }

        // Belongs to QWidget as a child and is deleted by its destructor, after the members have
        // ended. Those end in reverse order: scope, subscription, timer.
        QLineEdit* m_field;
        Timer m_timer;
        Subscription m_subscription;
        TaskScope m_scope;
    };

    FakeClock clock;
    Notifier<int> value;
    Completer<QString> text;
    auto screen = std::make_unique<Screen>(clock, value, text.task());
    clock.advance(1s);
    EXPECT_EQ(screen->findChild<QLineEdit*>()->text(), QStringLiteral("tick"));
    // From here on nothing is compared. The clock, the notifier and the completer outlive the
    // screen, and a timer, subscription or load that did so too would write to the deleted field.
    screen.reset();
    clock.advance(5s);
    value.set(1);
    text.complete(QStringLiteral("late"));
    settle();
}

TEST(Branding, BuildsColoursFromTheServiceAndTheUser) {
    EXPECT_EQ(parseBrandColor(QStringLiteral("#5b59c9")), QColor(0x5B, 0x59, 0xC9));
    for (const char16_t* wrong : {u"5B59C9", u"#5B59C", u"#5B59C9FF", u"#5B59CG", u""})
        EXPECT_FALSE(parseBrandColor(QString::fromUtf16(wrong)));

    BrandingStore store;
    int changes = 0;
    const auto subscription = store.observe([&changes] { ++changes; });
    EXPECT_EQ(store.schemeForBrightness(false), defaultScheme(false));
    EXPECT_EQ(store.backgroundForBrightness(false), QColor(0x11, 0x14, 0x19));
    EXPECT_EQ(store.displayName(), QStringLiteral("vossik"));

    UserThemeColors user{.primary = QStringLiteral("#FFE000")};
    store.setInputs({}, user);
    // The same input again is no change, so observers hear of it once.
    store.setInputs({}, user);
    EXPECT_EQ(changes, 1);
    EXPECT_EQ(store.schemeForBrightness(true).accent, QColor(0xFF, 0xE0, 0));
    EXPECT_EQ(store.schemeForBrightness(true).onAccent, QColor(Qt::black));
    EXPECT_EQ(store.backgroundForBrightness(false), QColor(0x0B, 0x0D, 0x11));

    user = {.darkBackground = QStringLiteral("#102030")};
    const AirportBranding brand{.appName = QStringLiteral(" "),
                                .primaryColor = QStringLiteral("#112233"),
                                .gradientStart = QStringLiteral("#445566"),
                                .surfaceColor = QStringLiteral("nonsense")};
    store.setInputs(brand, user);
    EXPECT_EQ(store.displayName(), QStringLiteral("vossik"));
    EXPECT_EQ(store.gradientsForBrightness(false).brandGradient.first(), QColor(0x44, 0x55, 0x66));
    EXPECT_EQ(store.backgroundForBrightness(false), QColor(0x10, 0x20, 0x30));
    EXPECT_EQ(store.schemeForBrightness(false).background, QColor(0x10, 0x20, 0x30));
}

TEST(BrandLogo, AsksOnlyForWebLinksAndKeepsTheLetterOnFailure) {
    QStringList asked;
    BrandLogo logo([&asked](QUrl link) -> Task<QByteArray> {
        asked += link.toString();
        // There is no co_return, so this is a plain function that throws at the call itself
        // instead of giving back a failed task. The logo has to bear that too.
        throw Error(QStringLiteral("offline"));
    });
    for (const char16_t* link : {u"ftp://example.com/a.png", u"a.png", u"", u"https://example.com/a.png"})
        logo.show(QString::fromUtf16(link), QStringLiteral("name"));
    settle();
    EXPECT_EQ(asked, QStringList(QStringLiteral("https://example.com/a.png")));
}

TEST(RootApp, FollowsSettingsAndBranding) {
    const QTemporaryDir folder;
    PreferencesStore preferences(folder.filePath(QStringLiteral("preferences.json")), [](const QString&) {});
    FakeClock clock;
    SettingsService settings(preferences, clock, [](const QString&) {}, [](const QString&) {});
    await(settings.setLanguage(QStringLiteral("pt")));
    AirportConfig airport;
    BrandingStore store;
    RootApp root(settings, airport, store);
    struct Page : Localized<QWidget> {
        void retranslate(const AppLocalizations& strings) override {
            ++translations;
            text = strings.connect();
        }
        int translations = 0;
        QString text;
    };
    auto* page = new Page;
    root.setScreen(page);
    root.show();
    EXPECT_EQ(appStringsOf(page)->localeName(), QStringLiteral("en")) << "Portuguese is not on offer";
    EXPECT_EQ(appPaletteOf(page).canvas, defaultScheme(false).background);

    settings.setLanguage(QStringLiteral("ar")).detach();
    EXPECT_TRUE(page->isRightToLeft());
    EXPECT_EQ(page->text, lookupStringsForLocale({QStringLiteral("ar"), {}}).connect());
    // Changes that do not touch the language must not cost another translation of the screen.
    const int translations = page->translations;
    settings.setAutoConnect(true).detach();
    settings.setThemeMode(AppThemeMode::light).detach();
    EXPECT_EQ(page->translations, translations);
    runUntil([page] { return appPaletteOf(page).canvas == defaultScheme(true).background; });

    AirportProfile profile;
    profile.branding.appName = QStringLiteral("Blue");
    airport.setConfig(profile);
    EXPECT_EQ(root.windowTitle(), QStringLiteral("Blue"));
    await(settings.setLanguage(QStringLiteral("en")));
}

TEST(RootApp, LeavesASecondPressToWhatTheFirstOneMet) {
    const QTemporaryDir folder;
    PreferencesStore preferences(folder.filePath(QStringLiteral("preferences.json")), [](const QString&) {});
    FakeClock clock;
    SettingsService settings(preferences, clock, [](const QString&) {}, [](const QString&) {});
    AirportConfig airport;
    BrandingStore store;
    RootApp root(settings, airport, store);
    root.resize(400, 300);
    auto* buy = new QPushButton;
    int bought = 0, paid = 0;
    // The click on buy puts pay in exactly the same place, so a second press meant for the first
    // button lands on the new one.
    QObject::connect(buy, &QPushButton::clicked, &root, [&] {
        ++bought;
        auto* pay = new QPushButton(buy->parentWidget());
        QObject::connect(pay, &QPushButton::clicked, &root, [&paid] { ++paid; });
        pay->setGeometry(buy->geometry());
        pay->show();
    });
    root.setScreen(buy);
    root.show();
    int time = 0;
    // Adds pause to the time of the last click and sends press and release the way the display
    // would, so that they pass through the root's own handling. The place is turned into a global
    // one first, so a popup and the root are hit at the same spot on the screen.
    const auto click = [&root, &time](int pause, QPointF place = {200, 150}, QWidget* popup = nullptr) {
        const QPointF there = root.mapToGlobal(place);
        QWidget* const window = popup ? popup : &root;
        time += pause;
        for (const auto& [buttons, type] : {std::pair(Qt::LeftButton, QEvent::MouseButtonPress),
                                            {Qt::NoButton, QEvent::MouseButtonRelease}})
            qt_handleMouseEvent(window->windowHandle(), window->mapFromGlobal(there), there, buttons,
                                Qt::LeftButton, type, {}, time);
    };
    // buy is pressed at 10'000. The clicks at 10'150 and 10'300 find pay, which was not there for
    // the first press, and are dropped, although the last lies a few pixels off. At 11'300 pay
    // counts, and at 11'450 too, since the press before it met pay already.
    click(10'000);
    click(150);
    click(150, {210, 162}); // a finger
    EXPECT_EQ(bought, 1);
    EXPECT_EQ(paid, 0);
    click(1'000);
    EXPECT_EQ(paid, 1);
    click(150);
    EXPECT_EQ(paid, 2) << "it was there";

    QPushButton entry;
    // A popup is a window of its own; it covers the middle of the root and hides on the first
    // click, at 12'450. The second, at 12'600, goes to the root at the same spot and must not
    // reach pay.
    entry.setWindowFlag(Qt::Popup);
    QObject::connect(&entry, &QPushButton::clicked, &entry, &QWidget::hide);
    entry.setGeometry(QRect(root.mapToGlobal(QPoint(150, 100)), QSize(100, 100)));
    entry.show();
    click(1'000, {200, 150}, &entry);
    EXPECT_TRUE(entry.isHidden());
    click(150);
    EXPECT_EQ(paid, 2) << "a double click in a menu pressed what stood below it";
}

TEST(UiText, FollowsTheLanguageOfItsWindow) {
    QWidget window;
    auto* label = new TextLabel(appTextTheme::bodyLarge, &AppLocalizations::retry, &window);
    // The first text is for Chinese, the second for the other languages here, so Arabic gets
    // "Ports", while the label has a translation of its own.
    auto* button = new AppButton(ButtonKind::text, {u"端口", u"Ports"}, &window);
    auto* fixed = new AppButton(ButtonKind::text, QStringLiteral("Tokyo && 1"), &window);
    const struct {
        const char16_t* locale;
        const char16_t* retry;
        const char16_t* ports;
    } cases[] = {
        {u"ar", u"إعادة المحاولة", u"Ports"}, {u"zh_TW", u"重試", u"端口"}, {u"en", u"Retry", u"Ports"}};
    for (const auto& c : cases) {
        showInLocale(window, Locale::fromName(c.locale));
        EXPECT_EQ(label->text(), QString::fromUtf16(c.retry));
        EXPECT_EQ(button->text(), QString::fromUtf16(c.ports));
        EXPECT_EQ(fixed->text(), QStringLiteral("Tokyo && 1"));
    }
}

TEST(Busy, TakesNoPressKeepsTheKeyboardAndLeavesTheButtonAsItWas) {
    QWidget window;
    auto* save = new AppButton(ButtonKind::filled, QStringLiteral("Save"), &window);
    QLineEdit other(&window);
    window.show();
    window.activateWindow();
    save->setFocus();
    {
        const Busy busy(save);
        EXPECT_FALSE(save->isEnabled()) << "screen readers offer it";
        EXPECT_EQ(window.focusWidget(), save);
        // Made while Busy holds the button, this must last beyond it: the end of Busy may not
        // bring back the enabled state it found.
        save->setEnabled(false); // the form became invalid meanwhile
    }
    EXPECT_FALSE(save->isEnabled());
    save->setEnabled(true);
    {
        const Busy busy(save);
    }
    EXPECT_TRUE(save->isEnabled());
}

TEST(BusyOverlay, KeepsTheKeyboardFromWhatItCovers) {
    QWidget window;
    QPushButton beside(&window);
    QWidget page(&window);
    QLineEdit field(&page);
    BusyOverlay overlay(&page);
    window.show();
    window.activateWindow();
    runUntil([&window] { return window.isActiveWindow(); });
    beside.setFocus();
    overlay.setBusy(true);
    // Without the overlay Tab would go from beside to field. The overlay stops it, and when it
    // ends it hands the keyboard to the field it had covered.
    press(&beside, Qt::Key_Tab);
    EXPECT_EQ(window.focusWidget(), &overlay);
    overlay.setBusy(false);
    EXPECT_EQ(window.focusWidget(), &field);
}

TEST(ChoiceGroup, ChoosesByKeyboardAndTellsOnlyWhatTheUserDid) {
    ChoiceGroup group(ChoiceLook::segments, QStringLiteral("Mode"));
    QList<int> chosen, again;
    QObject::connect(&group, &ChoiceGroup::chosen, [&](int index) { chosen += index; });
    QObject::connect(&group, &ChoiceGroup::pressedAgain, [&](int index) { again += index; });
    group.setChoices({{.title = QStringLiteral("A"), .description = QStringLiteral("first")},
                      {.title = QStringLiteral("B"), .isEnabled = false},
                      {.title = QStringLiteral("C")}});
    group.show();
    group.activateWindow();
    runUntil([&group] { return group.isActiveWindow(); });
    const auto buttons = group.findChildren<QPushButton*>();
    EXPECT_EQ(buttons.first()->text(), QStringLiteral("Mode: A. first"));
    buttons.first()->setFocus();
    // Passes over B and chooses C, index 2. The click on C that follows is therefore a press on
    // the current choice and goes to again. setCurrent(-1) clears the choice without a signal, so
    // the last click chooses 2 once more: chosen is {2, 2}, again {2}.
    press(buttons.first(), Qt::Key_Right);
    EXPECT_EQ(group.current(), 2) << "the next that is enabled";
    buttons.last()->click();
    group.setCurrent(-1);
    EXPECT_FALSE(buttons.last()->isChecked());
    buttons.last()->click();
    EXPECT_EQ(chosen, QList<int>({2, 2}));
    EXPECT_EQ(again, QList<int>({2}));
}

TEST(LoadedPage, ShowsTheLastLoadAloneAndKeepsContentWhenARefreshFails) {
    QWidget window;
    auto* page = new LoadedPage({.key = QStringLiteral("order")}, &window);
    QList<Completer<QString>> loads;
    page->load(
        [&loads] {
            loads += Completer<QString>();
            return loads.last().task();
        },
        [](const QString& text) { return text.isEmpty() ? nullptr : new QLabel(text); });
    const auto shown = [page] {
        settle();
        const auto* label = page->findChild<QLabel*>({}, Qt::FindDirectChildrenOnly);
        return label ? label->text()
                     : page->findChild<QWidget*>({}, Qt::FindDirectChildrenOnly)->objectName();
    };
    loads[0].fail(std::make_exception_ptr(Error(QStringLiteral("offline"))));
    EXPECT_EQ(shown(), QStringLiteral("order_error_state"));
    // Starts load 1, and reload() at once load 2. Load 2 ends first and is shown; the late answer
    // to load 1 must not replace it.
    page->findChild<QPushButton*>(QStringLiteral("order_retry_button"))->click();
    page->reload();
    loads[2].complete(QStringLiteral("new"));
    EXPECT_EQ(shown(), QStringLiteral("new"));
    loads[1].complete(QStringLiteral("old"));
    EXPECT_EQ(shown(), QStringLiteral("new"));
    page->reload();
    loads[3].fail(std::make_exception_ptr(Error(QStringLiteral("offline"))));
    EXPECT_EQ(shown(), QStringLiteral("new"));
    page->reload();
    // An empty text makes the builder return null, which stands for nothing to show.
    loads[4].complete({});
    EXPECT_EQ(shown(), QStringLiteral("order_empty_state"));
}

TEST(LoadedPage, TellsAFailureAgainInAnotherLanguage) {
    QWidget window;
    showInLocale(window, {QStringLiteral("en"), {}});
    // The message is a member of AppLocalizations and not a text, so it can be looked up again in
    // another language.
    auto* page = new LoadedPage({.failedMessage = &AppLocalizations::serverError}, &window);
    const Completer<int> load;
    load.fail(std::make_exception_ptr(Error(QStringLiteral("offline"))));
    page->load([&load] { return load.task(); }, [](int) { return new QLabel; });
    const auto isTold = [page](const char16_t* text) {
        settle();
        return std::ranges::any_of(page->findChildren<QLabel*>(), [text](const QLabel* label) {
            return label->text() == QStringView(text);
        });
    };
    EXPECT_TRUE(isTold(u"Server error"));
    showInLocale(window, {QStringLiteral("zh"), {}});
    EXPECT_TRUE(isTold(u"服务器错误"));
}

TEST(LoadedPage, HasItsPlaceInTheOrderOfTheKeyboard) {
    QWidget window;
    auto* page = new LoadedPage({.key = QStringLiteral("order")}, &window);
    // Made before the rows are, so by order of creation Tab would reach it before them.
    auto* after = new QPushButton(&window);
    QList<Completer<int>> loads;
    page->load(
        [&loads] {
            loads += Completer<int>();
            return loads.last().task();
        },
        [](int count) {
            RowList* list = RowList::of<TextRow>([](TextRow&, int) {});
            list->setCount(count);
            return list;
        });
    window.show();
    window.activateWindow();
    loads[0].fail(std::make_exception_ptr(Error(QStringLiteral("offline"))));
    settle();
    auto* retry = page->findChild<QPushButton*>(QStringLiteral("order_retry_button"));
    retry->setFocus();
    // The retry button has the keyboard and goes when the load succeeds; the page must keep its
    // place, so that one Tab leads to a row. The three rows are a single stop, and the next Tab
    // leaves the page.
    retry->click();
    loads[1].complete(3);
    settle();
    press(window.focusWidget(), Qt::Key_Tab);
    EXPECT_TRUE(qobject_cast<TextRow*>(window.focusWidget()));
    press(window.focusWidget(), Qt::Key_Tab);
    EXPECT_EQ(window.focusWidget(), after);
}

TEST(EntranceAnimation, EndsWithAllInItsPlace) {
    auto* child = new QWidget;
    EntranceAnimation entrance(child, 1ms, 1ms);
    entrance.resize(200, 100);
    entrance.show();
    EXPECT_EQ(child->y(), 10);
    // The effect is taken off at the end, which is the sign that the animation is over.
    runUntil([&] { return !child->graphicsEffect(); });
    EXPECT_EQ(child->geometry(), entrance.rect());
}
