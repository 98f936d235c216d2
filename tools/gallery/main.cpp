// Shows every shared element of the screens, and their pages. For all of them in each theme, language and
// width class, --check names what a user would find wrong (faults.h) and --shots FOLDER writes pictures.
// --only PATTERN takes those whose names match ("fields-.*-ar"), --sizes 800x600,1000x720 shows them as in
// windows of these sizes, --colors "#FFE000,#FFF3E0,#102030" in colours that a user may have chosen, and
// QT_SCALE_FACTOR=1.5 as on a screen with 144 dpi.
#include "faults.h"
#include "page.h"
#include "sheets.h"
#include "ui/common/root_app.h"
#include "ui/common/system_look.h"

#include <QAbstractScrollArea>
#include <QApplication>
#include <QComboBox>
#include <QCommandLineParser>
#include <QDir>
#include <QElapsedTimer>
#include <QHBoxLayout>
#include <QPainter>
#include <QPointer>
#include <QRegularExpression>
#include <QTemporaryDir>

using namespace vossik;

namespace {

// Puts one sheet after another into a real application window, either for someone to look through
// or to be photographed and checked. main reads the options and then takes one of two ways:
// openWindow adds a bar of choices and leaves the rest to the event loop, while showAll goes
// through themes, languages, sizes and sheets by itself and calls back for each. The callback uses
// writeShot and nameFaults on whatever the window shows at that moment. Both ways change sheets
// through show. Without a running event loop, showAll depends on wait to get events, layouts and
// deletions done.
class Gallery {
public:
    Gallery()
        : m_preferences(m_folder.filePath(QStringLiteral("preferences.json")), [](const QString&) {})
        , m_settings(
              m_preferences, m_clock, [](const QString&) {}, [](const QString&) {})
        , m_window(m_settings, m_airport, m_store) {
        m_settings.setLanguage(QStringLiteral("en")).detach();
        m_window.setAutoFillBackground(true);
    }

    // The user's own: the accent, and the backgrounds of the light and the dark theme.
    void setColors(const QStringList& colors) {
        // Colours that are missing from the list come out as empty strings, so it may hold fewer
        // than three. Without --colors all three are empty.
        m_settings
            .setUserThemeColors({.primary = colors.value(0),
                                 .lightBackground = colors.value(1),
                                 .darkBackground = colors.value(2)})
            .detach();
    }

    void show(const Sheet& sheet) {
        // These two are looked up in the window and not in the page, so changing the screen alone
        // would leave them standing over the next sheet. Where there is none, deleting the null
        // pointer does nothing.
        for (const char16_t* name : {u"app_feedback_toast", u"banner_layer"})
            delete m_window.findChild<QWidget*>(QString::fromUtf16(name));
        m_window.setScreen(sheet.build(&m_window));
        QCoreApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete); // the one before, and its dialog
    }

    void openWindow() {
        auto* bar = new QWidget(&m_window);
        auto* row = new QHBoxLayout(bar);
        // The items are added before the signal is connected. The first item makes the box change
        // its index, which would otherwise already call chosen; that is why openWindow shows the
        // first sheet itself.
        const auto choice = [row](const QStringList& items, std::function<void(int)> chosen) {
            auto* box = new QComboBox;
            box->addItems(items);
            row->addWidget(box);
            QObject::connect(box, &QComboBox::currentIndexChanged, box, std::move(chosen));
        };
        QStringList names;
        for (const Sheet& sheet : gallerySheets())
            names += sheet.name;
        // Remembers the position as well, so that a change of language can build the same sheet
        // again.
        choice(names, [this](int index) { show(gallerySheets().at(m_sheet = index)); });
        choice({QStringLiteral("dark"), QStringLiteral("light")}, [this](int index) {
            m_settings.setThemeMode(index ? AppThemeMode::light : AppThemeMode::dark).detach();
        });
        choice(languages, [this](int index) { m_settings.setLanguage(languages.at(index)).detach(); });
        // Sheets may hold texts that were made for one language while they were built, so the
        // current one is built anew. The subscription is kept in a member to last as long as the
        // gallery.
        m_languageChange = m_settings.observe(&Settings::language,
                                              [this](const QString&) { show(gallerySheets().at(m_sheet)); });
        // Relies on the window having a vertical layout, as the cast does not check it. Position 0
        // puts the bar above the screen.
        static_cast<QVBoxLayout*>(m_window.layout())->insertWidget(0, bar);
        m_window.resize(1000, 760);
        show(gallerySheets().first());
        m_window.show();
    }

    // Without sizes each sheet is as high as it needs, in three widths. Names each picture that it shows.
    void showAll(const QRegularExpression& wanted, const QList<QSize>& sizes,
                 const std::function<void(const QString& name)>& look) {
        // The window must be visible and active before any sheet is looked at, since only an
        // active window has the keyboard focus that the check and the focus pictures move about.
        m_window.show();
        m_window.activateWindow();
        for (const AppThemeMode theme : {AppThemeMode::dark, AppThemeMode::light}) {
            for (const QString& language : languages) {
                m_settings.setThemeMode(theme).detach();
                m_settings.setLanguage(language).detach();
                wait(50);
                // A height of 0 stands for the height that the sheet asks for. With the three
                // widths here, two themes and four languages, each sheet is shown 24 times.
                for (const QSize size :
                     sizes.isEmpty() ? QList<QSize>{{420, 0}, {760, 0}, {1080, 0}} : sizes) {
                    for (const Sheet& sheet : gallerySheets()) {
                        // Gives for example page-home-idle-dark-en-420. The width is filled in by
                        // a second call, because the first one takes only strings. The height is
                        // not part of the name, so two sizes of the same width share it.
                        const QString name = QStringLiteral("%1-%2-%3-%4")
                                                 .arg(sheet.name,
                                                      theme == AppThemeMode::dark ? QStringLiteral("dark")
                                                                                  : QStringLiteral("light"),
                                                      language)
                                                 .arg(size.width());
                        // The pattern may match anywhere in the name. Without --only it is empty,
                        // which matches every name.
                        if (!wanted.match(name).hasMatch())
                            continue;
                        // Resized before the sheet is built, so that it is laid out for this width
                        // from the beginning.
                        m_window.resize(size.width(), size.height() > 0 ? size.height() : sheet.height);
                        show(sheet);
                        // Waits for presses that are still being worked on, but for no more than
                        // 20 rounds of 50 ms, about a second. After that the sheet is looked at as
                        // it is, so one that never finishes cannot hold up the rest.
                        for (int rounds = 0; rounds < 20 && m_window.findChild<QObject*>(pressesUnderWay);
                             ++rounds)
                            wait(50);
                        wait(reducedMotionDuration(260));
                        look(name);
                    }
                }
            }
        }
    }

    void writeShot(const QDir& folder, const QString& name) {
        const QString file = name + QStringLiteral(".png");
        m_window.grab().save(folder.filePath(file));
        // The focus pictures are made for one language and one width only, so there is one per
        // sheet and theme. Sizes without a width of 760 give none.
        if (name.endsWith(u"-en-760"))
            pictureOfFocus().save(folder.filePath(QStringLiteral("focus-") + file));
    }

    // Returns how many there are.
    qsizetype nameFaults(const QString& name) {
        const QStringList faults = findFaults(m_window);
        for (const QString& fault : faults)
            QTextStream(stdout) << name << QStringLiteral(": ") << fault << Qt::endl;
        return faults.size();
    }

private:
    QRect areaOf(const QWidget* widget) const { return {widget->mapTo(&m_window, QPoint()), widget->size()}; }

    static inline const QStringList languages{QStringLiteral("en"), QStringLiteral("zh"),
                                              QStringLiteral("zh_TW"), QStringLiteral("ar")};

    // Each element as it looks when the keyboard has reached it.
    QPixmap pictureOfFocus() {
        // Begins with the plain picture and pastes over it the area of each element at the moment
        // it has the focus. The result shows all of them focused at once, which the window itself
        // never does.
        QPixmap picture = m_window.grab();
        QPainter painter(&picture);
        // Tells Qt that the focus is being moved by keyboard, so that styles draw their focus
        // marks. It is taken back at the end, or later pictures would show them too.
        m_window.setAttribute(Qt::WA_KeyboardFocusChange);
        // Guarded pointers, because wait handles events and deletions, and a widget may be gone
        // before its turn comes.
        QList<QPointer<QWidget>> widgets;
        for (QWidget* widget : m_window.findChildren<QWidget*>())
            widgets += widget;
        for (const QPointer<QWidget>& widget : widgets) { // a notice may go meanwhile
            if (!widget || !widget->isVisible() || !widget->isEnabled() ||
                !(widget->focusPolicy() & Qt::TabFocus))
                continue;
            widget->setFocus(Qt::TabFocusReason);
            wait(widget->testAttribute(Qt::WA_InputMethodEnabled) ? 200 : 0); // until its label has moved up
            QWidget* shown = widget;
            // Goes up to the window and keeps the outermost ancestor that passes its focus on to
            // this widget. A frame around an input field is then pasted whole, not just the field
            // inside it.
            for (QWidget* above = widget; above; above = above->parentWidget())
                if (above->focusProxy() == widget)
                    shown = above; // draws what the keyboard's place looks like
            // A scroll area 200 pixels high or more is left out, because pasting it would cover
            // the focused elements already painted inside it.
            if (!qobject_cast<QAbstractScrollArea*>(shown) || shown->height() < 200)
                painter.drawPixmap(shown->mapTo(&m_window, QPoint()), m_window.grab(areaOf(shown)));
        }
        m_window.setAttribute(Qt::WA_KeyboardFocusChange, false);
        return picture;
    }

    // Until animations have ended.
    static void wait(int milliseconds) {
        QCoreApplication::processEvents(); // the first picture of a sheet can take longer than they do
        QElapsedTimer timer;
        timer.start();
        // Runs at least once, so wait(0) still handles the events that are due.
        do
            QCoreApplication::processEvents(QEventLoop::AllEvents, 10);
        while (timer.elapsed() < milliseconds);
        // What one round of the layout finds out may need another.
        for (int rounds = 0; rounds < 8; ++rounds)
            QCoreApplication::processEvents();
        // processEvents leaves deferred deletions alone when no event loop is running, as in
        // showAll, so they are sent here by hand.
        QCoreApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);
    }

    // The order is needed: the settings are built on the folder, the clock and the preferences,
    // and the window on the settings. Destruction runs the other way, so the subscription ends
    // first and the folder is removed last.
    const QTemporaryDir m_folder;
    SystemClock m_clock;
    PreferencesStore m_preferences;
    SettingsService m_settings;
    AirportConfig m_airport;
    BrandingStore m_store;
    RootApp m_window;
    int m_sheet = 0;
    Subscription m_languageChange;
};

} // namespace

int main(int argc, char** argv) {
    QApplication application(argc, argv);
    QCommandLineParser arguments;
    const QCommandLineOption shots(QStringLiteral("shots"), QStringLiteral("Write pictures into a folder."),
                                   QStringLiteral("folder"));
    arguments.addOption(shots);
    const QCommandLineOption check(QStringLiteral("check"), QStringLiteral("Name what is wrong with them."));
    arguments.addOption(check);
    const QCommandLineOption only(QStringLiteral("only"),
                                  QStringLiteral("Take only the sheets with these names."),
                                  QStringLiteral("pattern"));
    arguments.addOption(only);
    const QCommandLineOption sizes(QStringLiteral("sizes"), QStringLiteral("Sizes of the window."),
                                   QStringLiteral("list"));
    arguments.addOption(sizes);
    const QCommandLineOption colors(QStringLiteral("colors"),
                                    QStringLiteral("Accent, light and dark background, as #RRGGBB."),
                                    QStringLiteral("list"));
    arguments.addOption(colors);
    arguments.addHelpOption();
    // Ends the program right here for --help and for options that it does not know.
    arguments.process(application);

    // Set before the gallery is created, so that everything in it finds the variable from the
    // start. With --shots it is left alone, even if --check is given too.
    if (arguments.isSet(check) && !arguments.isSet(shots))
        qputenv("VOSSIK_REDUCED_MOTION", "1"); // so that the check need not wait for the end of movements
    Gallery gallery;
    gallery.setColors(arguments.value(colors).split(u','));
    if (arguments.isSet(shots) || arguments.isSet(check)) {
        // With --check alone the value is empty, which stands for the current folder. That exists
        // already, and nothing is written into it.
        const QDir folder(arguments.value(shots));
        if (!folder.mkpath(QStringLiteral(".")))
            return 1;
        QList<QSize> wantedSizes;
        // "800x600" gives 800 by 600. A bare "800" has no second part, so its height becomes 0 and
        // the sheet's own height is used.
        for (const QString& size : arguments.value(sizes).split(u',', Qt::SkipEmptyParts))
            wantedSizes += {size.section(u'x', 0, 0).toInt(), size.section(u'x', 1, 1).toInt()};
        qsizetype faults = 0;
        // The picture is taken before the check, because the check sends the keyboard through the
        // window and would leave the focus somewhere in it.
        gallery.showAll(QRegularExpression(arguments.value(only)), wantedSizes, [&](const QString& name) {
            if (arguments.isSet(shots))
                gallery.writeShot(folder, name);
            if (arguments.isSet(check))
                faults += gallery.nameFaults(name);
        });
        // A script can tell from the exit code whether any fault was named. With --shots alone the
        // count stays 0, so only a folder that cannot be made leads to 1.
        return faults > 0 ? 1 : 0;
    }
    gallery.openWindow();
    return QApplication::exec();
}
