/*
 * Builds the sample screens of the gallery and lists them by name in one table. A builder takes
 * the window, fetches its strings from there where it needs them, puts elements into fixed states
 * without any user input, and returns the finished widget. A few helpers add the same section to
 * several screens, and some builders start from another builder's page and lay a dialog or an
 * overlay over it. Messages shown in the window itself are started beside the returned widget and
 * are not part of its layout. The table is joined with the lists that other functions deliver and
 * then kept for the life of the process.
 */
#include "sheets.h"

#include "page.h"
#include "trial_pages.h"

#include "ui/common/actions.h"
#include "ui/common/branding.h"
#include "ui/common/busy_overlay.h"
#include "ui/common/dialogs.h"
#include "ui/common/error_texts.h"
#include "ui/common/feedback_toast.h"
#include "ui/common/form_fields.h"
#include "ui/common/home_connect_button.h"
#include "ui/common/layout.h"
#include "ui/common/loaded_page.h"
#include "ui/common/notices.h"
#include "ui/common/page_header_bar.h"
#include "ui/common/state_panel.h"
#include "ui/common/toggle_switch.h"
#include "ui/common/trace_id.h"
#include "ui/common/traffic_speed_text.h"
#include "ui/common/window_buttons.h"

#include <QHBoxLayout>
#include <QMenu>
#include <QPlainTextEdit>
#include <QTextEdit>

namespace vossik {

namespace {

// The error is set right here, so the block shows its failed look without any login having been
// tried. Both overview and fields call this, so a change shows on both sheets, though on overview
// just when the window is wide.
void addForm(Page& page, const AppLocalizations& strings) {
    QVBoxLayout& form = page.section(QStringLiteral("FormTextField, PasswordField"));
    auto* email = new FormTextField(Icon::mail, strings.email());
    email->setText(QStringLiteral("someone@example.com"));
    form.addWidget(email);
    form.addWidget(new PasswordField);
    form.addWidget(new PrimaryActionButton(strings.login()));
    auto* failure = new InlineErrorBlock(strings.copyDiagnostics());
    failure->setError(strings.loginStatusCheckFailed(), QStringLiteral("details"));
    form.addWidget(failure);
}

// Adds one button for each state, from top to bottom in the order of the list. An empty list
// leaves a section without buttons.
void addConnectButtons(Page& page, const QList<HomeConnectState>& states) {
    QVBoxLayout& connect = page.section(QStringLiteral("HomeConnectButton"));
    for (const HomeConnectState& state : states) {
        auto* button = new HomeConnectButton;
        button->setState(state);
        connect.addWidget(button);
    }
}

// Shows the tile checked, plain and disabled. The state helpers hand back the widget they get,
// which is why they can wrap a new tile right inside the list for row.
void addTiles(Page& page, const AppLocalizations& strings) {
    page.section(QStringLiteral("SelectableTile"))
        .addWidget(
            row({checked(new SelectableTile(strings.globalMode())), new SelectableTile(strings.ruleMode()),
                 disabled(new SelectableTile(strings.ruleMode()))}));
}

// A bit of everything, side by side where the window has room.
QWidget* overview(QWidget* window) {
    // The pointer is dereferenced at once, so the window must have its strings before this builder
    // runs. The same holds for the other builders that begin this way.
    const AppLocalizations& strings = *appStringsOf(window);
    auto* sheet = new QWidget(window);
    auto* columns = new QHBoxLayout(sheet);
    // Without margins and spacing the two pages meet edge to edge and look like one sheet; the
    // space around the elements is left to the pages themselves.
    columns->setContentsMargins({});
    columns->setSpacing(0);
    auto* first = new Page(window);
    addConnectButtons(*first, {{}, {.isConnecting = true}, {.isConnected = true}});
    addTiles(*first, strings);
    // With a stretch of 1 on each page, two pages share the width equally, and a single one takes
    // all of it.
    columns->addWidget(first, 1);
    // The width is looked at once, while the sheet is built. Resizing the window later neither
    // adds nor removes the second column; for that the sheet has to be built again.
    if (isWideWidth(window)) {
        auto* second = new Page(window);
        addForm(*second, strings);
        columns->addWidget(second, 1);
    }
    showAppSnackBar(window, strings.diagnosticInfoCopied(), SnackBarKind::success);
    return sheet;
}

QWidget* buttons(QWidget* window) {
    const AppLocalizations& strings = *appStringsOf(window);
    auto* page = new Page(window);
    QVBoxLayout& kinds = page->section(QStringLiteral("AppButton"));
    // Each pass adds one row with the same five states, so three kinds give fifteen buttons.
    // hovered and pressed fix looks that would otherwise need a mouse, so they can be seen side by
    // side.
    for (const ButtonKind kind : {ButtonKind::filled, ButtonKind::outlined, ButtonKind::text})
        kinds.addWidget(
            row({new AppButton(kind, strings.connect()), hovered(new AppButton(kind, strings.connect())),
                 pressed(new AppButton(kind, strings.connect())),
                 disabled(new AppButton(kind, strings.connect())),
                 withIcon(new AppButton(kind, strings.refresh()), Icon::refresh)}));
    // These buttons are made from an icon and a text, without a ButtonKind, so they form a row of
    // their own and not a pass of the loop above.
    kinds.addWidget(row({new AppButton(Icon::settings, strings.settings()),
                         hovered(new AppButton(Icon::history, strings.connectionHistoryTitle())),
                         disabled(new AppButton(Icon::copy, strings.copyLink())),
                         new AppButton(Icon::back, strings.cancel())}));

    // Hands the button back after changing it, so that it can stand inside the list for row and
    // also wrap the result of withIcon.
    const auto working = [](AppButton* button) {
        button->setBusy(true);
        return button;
    };
    auto* favorite = new AppButton(Icon::favorite, strings.connect());
    // The icon was already given to the constructor; it is set again because the size of 20 and
    // the filled shape can be passed along here.
    favorite->setIcon(Icon::favorite, 20, IconFill::shape);
    page->section(QStringLiteral("AppButton::setBusy, IconFill::shape"))
        .addWidget(
            row({working(new AppButton(ButtonKind::filled, strings.connect())),
                 working(withIcon(new AppButton(ButtonKind::outlined, strings.refresh()), Icon::refresh)),
                 working(new AppButton(Icon::refresh, strings.refresh())), favorite}));

    QVBoxLayout& dialog = page->section(QStringLiteral("DialogButton"));
    // The row steps through the two flags of DialogButton: both left out, the first one set, both
    // set, and then the first one again on a disabled button.
    dialog.addWidget(row({new DialogButton(strings.cancel()), new DialogButton(strings.confirm(), true),
                          new DialogButton(strings.clearAll(), true, true),
                          disabled(new DialogButton(strings.confirm(), true))}));

    QVBoxLayout& primary = page->section(QStringLiteral("PrimaryActionButton"));
    auto* busy = new PrimaryActionButton(strings.login());
    busy->setBusy(true);
    primary.addWidget(new PrimaryActionButton(strings.login()));
    primary.addWidget(busy);
    primary.addWidget(disabled(new PrimaryActionButton(strings.login())));

    addTiles(*page, strings);
    return page;
}

// Texts are given as pairs of Chinese and English or as pointers to members of AppLocalizations,
// not as finished strings. That is why this builder, unlike most of its neighbours, fetches no
// strings from the window. covered builds on the page it returns.
QWidget* textFields(QWidget* window) {
    auto* page = new Page(window);
    QVBoxLayout& lines = page->section(QStringLiteral("FormTextField"));
    auto* port = new FormTextField({u"HTTP 端口", u"HTTP port"});
    port->setMessage({u"1024 到 65535 之间", u"Between 1024 and 65535"});
    auto* wrong = new FormTextField(Icon::mail, &AppLocalizations::email);
    wrong->setText(QStringLiteral("someone"));
    // The flag sets this message apart from the plain one of the port field above, which leaves it
    // out.
    wrong->setMessage({u"这不是邮箱地址", u"This is no e-mail address"}, true);
    auto* hinted = new FormTextField(Icon::globe, {u"服务器", u"Server"});
    hinted->setHint(QStringLiteral("1.1.1.1"));
    // The elements of a braced list in such a loop must all have the same type, so disabled has to
    // hand back a FormTextField pointer here; a plain QWidget pointer would not compile.
    for (FormTextField* field : {port, wrong, hinted, disabled(new FormTextField({u"服务器", u"Server"}))})
        lines.addWidget(field);
    // Asked for after the loop has put the field into its place. A window has one focus widget at
    // a time, so no second field on this sheet can show the focused look.
    hinted->setFocus();

    auto* search = new SearchField(&AppLocalizations::searchNodes);
    search->setText(QStringLiteral("Tokyo"));
    QVBoxLayout& searches = page->section(QStringLiteral("SearchField"));
    searches.addWidget(new SearchField(&AppLocalizations::searchNodes));
    searches.addWidget(search);
    return page;
}

QWidget* covered(QWidget* window) {
    QWidget* page = textFields(window);
    // The overlay is made for the finished page and joins no layout here, so the fields keep their
    // places beneath it.
    auto* overlay = new BusyOverlay(page);
    overlay->setText({u"正在提交订单…", u"Submitting the order…"});
    // The text is set first, so the overlay already has its words when it turns busy.
    overlay->setBusy(true);
    // The colour is asked for as a function of the palette, but this one ignores its argument: the
    // banner has the same dark grey, 58 in each channel, with every palette.
    auto* banner = new Banner([](const AppPalette&) { return QColor(0x3A, 0x3A, 0x3A); }, Icon::none,
                              {u"连接已断开，正在自动重连…", u"Connection lost, reconnecting…"}, {},
                              Banner::Fill::solid);
    banner->setWorking();
    showAbovePages(page, banner);
    return page;
}

QWidget* fields(QWidget* window) {
    const AppLocalizations& strings = *appStringsOf(window);
    auto* page = new Page(window);
    addForm(*page, strings);

    QVBoxLayout& account = page->section(QStringLiteral("VerificationCodeField, RemarkBox"));
    auto* code = new VerificationCodeField;
    // Puts the field into its waiting state with a given number, without any code having been
    // sent.
    code->setCountdown(42);
    auto* password = new PasswordField(&AppLocalizations::newPassword);
    password->setText(QStringLiteral("secret"));
    // The flag is the one that textFields passes along with a text. Here the message is empty, so
    // what the flag does to the field shows without words.
    password->setMessage({}, true);
    account.addWidget(code);
    account.addWidget(new RemarkBox(strings.enterEmailVerificationCode(), false));
    account.addWidget(password);
    account.addWidget(new RemarkBox(strings.networkErrorTryLater(), true));
    account.addWidget(disabled(new FormTextField(Icon::user, strings.email())));

    QVBoxLayout& plain = page->section(QStringLiteral("QLineEdit, QPlainTextEdit, QCheckBox, ToggleSwitch"));
    auto* line = new QLineEdit;
    line->setPlaceholderText(strings.searchNodes());
    auto* area = new QPlainTextEdit(strings.enterEmailVerificationCode());
    // A QPlainTextEdit would otherwise claim far more height and stretch the section.
    area->setFixedHeight(84);
    // By default Tab types a tab character into a QPlainTextEdit, and the keyboard could not leave
    // the field that way. With this set, Tab moves on to the next element.
    area->setTabChangesFocus(true);
    // Neither of these two plain fields has a label beside it, so assistive tools need a name set
    // by hand.
    line->setAccessibleName(strings.searchNodes());
    area->setAccessibleName(strings.verificationCode());
    plain.addWidget(line);
    plain.addWidget(area);
    plain.addWidget(
        row({new QCheckBox(strings.rememberAccount()), checked(new QCheckBox(strings.rememberAccount())),
             disabled(checked(new QCheckBox(strings.rememberAccount())))}));
    // A ToggleSwitch is made without a text, so each one passes through named before its state is
    // set.
    plain.addWidget(
        row({named(new ToggleSwitch), checked(named(new ToggleSwitch)), disabled(named(new ToggleSwitch))}));
    return page;
}

QWidget* home(QWidget* window) {
    const AppLocalizations& strings = *appStringsOf(window);
    auto* page = new Page(window);
    // An entry that names some members leaves the others at their defaults, so each state differs
    // from the first, empty one just in what it spells out. The last two differ in canRetryCleanup
    // alone.
    addConnectButtons(*page, {{},
                              {.isConnecting = true},
                              {.isConnected = true},
                              {.isDisconnecting = true},
                              {.isDisconnecting = true, .canRetryCleanup = true}});

    QVBoxLayout& small =
        page->section(QStringLiteral("WindowDotButton, WindowCaptionButton, TrafficSpeedText"));
    // Static, because the text element is given this object and stays on screen after the builder
    // has returned. The key "node" must match the one handed to TrafficSpeedText below, or its
    // speeds would not be found. The two values lie in different size steps: 2048 is 2 × 1024, and
    // 3.5 × 1024 × 1024 is 3,670,016.
    static Notifier<LiveSpeeds> speeds({{QStringLiteral("node"), {2048, 3.5 * 1024 * 1024}}});
    // Both colours are functions that derive from the text colour of the palette they are given,
    // so they suit light and dark alike. The alpha is 0.1 for faint and 0.7 for half.
    const auto faint = [](const AppPalette& palette) { return colorWithAlpha(palette.textPrimary, 0.1); };
    const auto half = [](const AppPalette& palette) { return colorWithAlpha(palette.textPrimary, 0.7); };
    // One text serves all six window buttons below, whatever their icon.
    const QString close = strings.cancel();
    small.addWidget(
        row({new WindowDotButton(QStringLiteral("window_control_close"), close, 0xFFFF5F57, Icon::close),
             new WindowDotButton(QStringLiteral("window_control_minimize"), close, 0xFFFFBD2E, Icon::minus),
             new WindowDotButton(QStringLiteral("window_control_zoom"), close, 0xFF28C840, Icon::plus),
             new WindowCaptionButton(close, Icon::minus, {faint, half}),
             new WindowCaptionButton(close, Icon::maximize, {faint, half}),
             new WindowCaptionButton(close, Icon::close, {faint, half}),
             new TrafficSpeedText(speeds, QStringLiteral("node"))},
            0));

    QVBoxLayout& type = page->section(QStringLiteral("appTextTheme"));
    for (const TextStyle& style :
         {appTextTheme::displayLarge, appTextTheme::displayMedium, appTextTheme::titleLarge,
          appTextTheme::titleMedium, appTextTheme::bodyLarge, appTextTheme::bodyMedium,
          appTextTheme::bodySmall, appTextTheme::labelSmall}) {
        auto* label = new TextLabel(style, strings.connectionTimedOut());
        // In the largest styles the text would take many lines in a narrow window; the limit keeps
        // each sample to two.
        label->setMaximumLines(2);
        type.addWidget(label);
    }
    return page;
}

// Puts content below a header bar, for failure, empty and loading, so the three share the same
// top. The layout makes content a child of the page. The page itself gets no parent here, since
// window is used just for the strings, so whoever receives it has to place it or delete it.
QWidget* subPage(QWidget* window, QWidget* content) {
    const AppLocalizations& strings = *appStringsOf(window);
    auto* page = new QWidget;
    auto* column = new QVBoxLayout(page);
    column->setContentsMargins({});
    column->setSpacing(0);
    auto* header = new PageHeaderBar(strings.connectionHistoryTitle());
    header->setTrailing(new AppButton(Icon::refresh, strings.refresh()));
    column->addWidget(header);
    // The stretch gives content all the height that the header leaves over.
    column->addWidget(content, 1);
    return page;
}

QWidget* failure(QWidget* window) {
    const AppLocalizations& strings = *appStringsOf(window);
    // The same message appears twice on this sheet, here and in the panel below. The id here has
    // two groups more than the one in the panel, so the two texts break into lines differently.
    showAppSnackBar(window,
                    strings.networkErrorTryLater() + u'\n' + traceIdLabel(window) +
                        QStringLiteral(": device-list-0f8fad5b-d9cb-469f-a165-70867728950e"),
                    SnackBarKind::error);
    // The panel gets the key of its retry button as the last argument; no handler is connected to
    // the button here.
    return subPage(window, StatePanel::failed(strings.networkErrorTryLater() + u'\n' + traceIdLabel(window) +
                                                  QStringLiteral(": device-list-0f8fad5b-d9cb-469f"),
                                              strings.retry(), QStringLiteral("announcement_retry_button")));
}

QWidget* empty(QWidget* window) {
    const AppLocalizations& strings = *appStringsOf(window);
    showAppSnackBar(window, strings.diagnosticInfoCopied(), SnackBarKind::success);
    return subPage(window, StatePanel::empty(Icon::history, strings.noConnectionRecords(),
                                             strings.localUsageRecordsNotice(), strings.refresh(),
                                             QStringLiteral("announcement_refresh_button")));
}

QWidget* loading(QWidget* window) {
    const AppLocalizations& strings = *appStringsOf(window);
    showAppSnackBar(window, strings.networkErrorTryLater(), SnackBarKind::warning);
    // Nothing ever completes this, so the task taken from it stays pending and the page keeps its
    // loading look. The function that would turn a result into content is not reached. Being
    // static, it outlives this call and the lambda can use it without a capture.
    static const Completer<int> never;
    auto* page = new LoadedPage({});
    page->load([] { return never.task(); }, [](int) { return nullptr; });
    return subPage(window, page);
}

QWidget* question(QWidget* window) {
    const AppLocalizations& strings = *appStringsOf(window);
    QWidget* page = buttons(window);
    // The dialog is a task that ends when somebody answers. This builder has to return its page
    // while the question is still open, so the task is detached and the answer is dropped.
    showConfirmDialog(page, {.icon = Icon::remove,
                             .title = strings.clearAll(),
                             .message = strings.clearAllConnectionHistory(),
                             .confirmLabel = strings.clearAll(),
                             .cancelLabel = strings.cancel(),
                             .isDestructive = true})
        .detach();
    return page;
}

QWidget* waiting(QWidget* window) {
    QWidget* page = fields(window);
    // The argument handed to the lambda is ignored, so the body cannot end the dialog with a
    // result, and the bool is not read by anybody here. The lambda captures the window and looks
    // up the strings when it runs.
    showAppDialog<bool>(page, [window](auto) {
        auto* surface = new DialogSurface;
        surface->setPreferredWidth(320);
        surface->content().addWidget(new BusyDialogBody(appStringsOf(window)->connectingLabel()));
        return surface;
    }).detach();
    return page;
}

// Shows a picture of a menu and not an open one. A QMenu is a popup that floats above the window
// and closes at the next click, while its image can stand in a section like any other element. The
// picture is taken once and does not follow later changes of style.
QWidget* menu(QWidget* window) {
    const AppLocalizations& strings = *appStringsOf(window);
    auto* page = new Page(window);
    // The page owns the menu, so the menu is deleted along with it although it is never opened.
    auto* menu = new QMenu(page);
    menu->addAction(strings.copyLink())->setShortcut(QKeySequence::Copy);
    menu->addAction(strings.refresh())->setEnabled(false);
    menu->addSeparator();
    QAction* mode = menu->addAction(strings.globalMode());
    mode->setCheckable(true);
    mode->setChecked(true);
    // Highlights this entry as if the pointer were on it, so the picture shows a checked and
    // active entry at once.
    menu->setActiveAction(mode);
    menu->addMenu(strings.settings())->addAction(strings.cancel());
    auto* picture = new QLabel;
    // The order counts: polishing applies the style, the size hint is then measured with the right
    // fonts and padding, and the grab needs the final size. The menu has never been shown, so none
    // of this has happened by itself.
    menu->ensurePolished();
    menu->resize(menu->sizeHint());
    picture->setPixmap(menu->grab());
    page->section(QStringLiteral("QMenu")).addWidget(picture);
    showAppSnackBar(window, strings.diagnosticInfoCopied(), SnackBarKind::info);
    return page;
}

QWidget* boot(QWidget* window) {
    // Static, so that it outlives the screen it is handed to.
    static const BrandingStore store;
    return new BootBrandScreen(store, {}, window);
}

} // namespace

// The table is built at the first call, and later calls return the same one, so the reference
// stays valid until the process ends. The functions that add lists must not call this one, since
// that would enter the initialization of the static a second time. An entry without a height gets
// the 760 from Sheet.
const QList<Sheet>& gallerySheets() {
    // The type has to be written out, because a bare braced list cannot be an operand of +. The
    // entries written here come first, then the added lists in the order of the calls.
    static const QList<Sheet> sheets =
        QList<Sheet>{{QStringLiteral("overview"), overview, 600},
                     {QStringLiteral("buttons"), buttons, 1340},
                     {QStringLiteral("fields"), fields, 1300},
                     {QStringLiteral("text-fields"), textFields, 1080},
                     {QStringLiteral("covered"), covered},
                     {QStringLiteral("choices"), choicesSheet, 1480},
                     {QStringLiteral("settings"), settingRowsSheet, 860},
                     {QStringLiteral("lists"), listsSheet, 980},
                     {QStringLiteral("notices"), noticesSheet, 820},
                     {QStringLiteral("values"), valuesSheet, 860},
                     {QStringLiteral("side"), sidePanelSheet},
                     {QStringLiteral("bottom"), bottomSheetSheet},
                     {QStringLiteral("trial-list"), trialListPage},
                     {QStringLiteral("trial-settings"), trialSettingsPage, 820},
                     {QStringLiteral("trial-form"), trialFormPage},
                     {QStringLiteral("trial-dashboard"), trialDashboardPage},
                     {QStringLiteral("sign-in"), signInSheet, 600},
                     {QStringLiteral("sign-in-again"), signInAgainSheet, 600},
                     {QStringLiteral("sign-in-refused"), refusedSignInSheet, 600},
                     {QStringLiteral("sign-in-register"), registrationSheet, 600},
                     {QStringLiteral("sign-in-reset"), resetPasswordSheet, 600},
                     {QStringLiteral("sign-in-qr"), qrLoginSheet, 600},
                     {QStringLiteral("sign-in-qr-expired"), expiredQrLoginSheet, 600},
                     {QStringLiteral("home"), home, 1240},
                     {QStringLiteral("failure"), failure},
                     {QStringLiteral("empty"), empty},
                     {QStringLiteral("loading"), loading},
                     {QStringLiteral("question"), question},
                     {QStringLiteral("waiting"), waiting},
                     {QStringLiteral("menu"), menu},
                     {QStringLiteral("boot"), boot}} +
        homeSheets() + homeNoticeSheets() + accountSheets() + settingsPageSheets() + rulePageSheets() +
        shopSheets();
    return sheets;
}

} // namespace vossik
