/*
 * Lists the devices of the account with a summary of how many are online, and lets the user remove
 * any but the current one. LoadedPage fetches the list and passes it to makeContent(), which
 * builds summary, cards and tips anew after each load. The widgets keep no link to later data, so
 * a change shows after a reload, by the refresh button or after a removal. confirmAndRemove()
 * leads through a removal: question, bounded wait, then a notice of the outcome.
 */
#include "ui/account/device_management_page.h"

#include "base/text.h"
#include "ui/common/card_column.h"
#include "ui/common/dialogs.h"
#include "ui/common/error_display.h"
#include "ui/common/feedback_toast.h"
#include "ui/common/layout.h"
#include "ui/common/loaded_page.h"
#include "ui/common/notices.h"
#include "ui/common/page_column.h"

#include <QVBoxLayout>

namespace vossik {

// How long the user has to wait for a removal. After that its outcome comes as a notice.
static constexpr std::chrono::seconds longestWait(15);

// Compares in lower case, so "macOS" and "macos" both give the laptop. An empty or unknown
// platform falls through to the general icon.
static Icon platformIcon(const QString& platform) {
    const QString name = platform.toLower();
    if (name == u"windows")
        return Icon::desktop;
    if (name == u"macos")
        return Icon::laptop;
    if (name == u"linux")
        return Icon::terminal;
    if (name == u"android" || name == u"ios")
        return Icon::phone;
    return Icon::core;
}

// Gives a short age for the last week, and the date before that. Division drops the rest: 59
// minutes give "59m", 119 give "1h", 1440 give "1d", and 10079 still give "6d". From 10080
// minutes, which is seven days, the date stands instead. A time in the future gives a negative
// number and so reads "now", which also covers a clock that runs a little behind the service.
QString formatLastActivity(std::int64_t lastActive, std::chrono::system_clock::time_point now) {
    const QDateTime time = QDateTime::fromSecsSinceEpoch(lastActive);
    const qint64 minutes = time.secsTo(utcDateTime(now)) / 60;
    if (minutes < 1)
        return QStringLiteral("now");
    if (minutes < 60)
        return QStringLiteral("%1m").arg(minutes);
    if (minutes < 24 * 60)
        return QStringLiteral("%1h").arg(minutes / 60);
    if (minutes < 7 * 24 * 60)
        return QStringLiteral("%1d").arg(minutes / (24 * 60));
    return time.toString(QStringLiteral("M/d"));
}

DeviceManagementPage::DeviceManagementPage(Services services, QWidget* parent)
    : QWidget(parent)
    , m_services(std::move(services))
    , m_page(new LoadedPage({.scenario = QStringLiteral("device-list"),
                             .failedMessage = &AppLocalizations::deviceListFetchFailed,
                             .key = QStringLiteral("device")})) {
    auto* column = new QVBoxLayout(this);
    column->setContentsMargins({});
    column->addWidget(m_page);
    // The page is a parameter and not a capture, because this lambda is a coroutine: its captures
    // live in the lambda object, which may be gone when the coroutine resumes, while parameters
    // are kept in the coroutine itself.
    const auto fetch = [](DeviceManagementPage* page) -> Task<DeviceListResult> {
        DeviceListResult list = co_await page->m_services.fetch();
        // The service can answer and still report a failure within the answer. Thrown here, it
        // takes the same way through LoadedPage as a request that failed, instead of being shown
        // as a list without devices.
        if (!list.isOk)
            throw StateError(list.message.value_or(QStringLiteral("Failed to get device list")));
        co_return list;
    };
    m_page->load([this, fetch] { return fetch(this); },
                 [this](const DeviceListResult& list) { return makeContent(list); });
}

QWidget* DeviceManagementPage::makeContent(const DeviceListResult& list) {
    auto* column = new PageColumn;
    column->add(makeSummary(list));

    auto* devices = new QWidget;
    auto* rows = new QVBoxLayout(devices);
    rows->setContentsMargins({});
    rows->setSpacing(12);
    rows->addWidget(new TextLabel(appTextTheme::titleMedium, &AppLocalizations::registeredDevices));
    // The function holds its own copy of the devices, since the list belongs to the caller and a
    // card may be asked for after this method has returned.
    rows->addWidget(
        new CardColumn(qsizetype(list.devices.size()),
                       [this, devices = list.devices](qsizetype index) { return makeCard(devices[index]); }));
    // With no devices the card column has nothing to show, so an icon and a line of text take its
    // place under the heading. The summary and the tips stay.
    if (list.devices.empty()) {
        rows->addSpacing(12);
        rows->addWidget(new IconLabel(Icon::laptop, 48, &AppPalette::textTertiary), 0, Qt::AlignHCenter);
        rows->addWidget(centredText(appTextTheme::bodyMedium, &AppLocalizations::noDeviceRecords));
    }
    column->add(devices);

    auto* notes = new Panel;
    auto* lines = new QVBoxLayout(notes);
    lines->setContentsMargins(16, 16, 16, 16);
    lines->setSpacing(8);
    auto* heading = new QHBoxLayout;
    heading->setSpacing(8);
    heading->addWidget(new IconLabel(Icon::info, 18, &AppPalette::accent));
    heading->addWidget(new TextLabel(appTextTheme::titleSmall, &AppLocalizations::deviceManagementTips), 1);
    lines->addLayout(heading);
    for (const UiText& note : {UiText(&AppLocalizations::devicesAutoRegisteredTip),
                               UiText(&AppLocalizations::multiDeviceAccountTip),
                               UiText(&AppLocalizations::removedDevicesOfflineTip),
                               UiText(&AppLocalizations::removeOldDevicesTip)}) {
        // Each line copies its note, because the notes of the loop are gone when the loop ends,
        // while the label may ask for its text again.
        auto* line = new TextLabel(
            {14, 400, 1.45, &AppPalette::textSecondary},
            [note](const AppLocalizations& strings) { return QStringLiteral("•  ") + note.in(strings); });
        line->setMaximumLines(0);
        lines->addWidget(line);
    }
    column->add(notes);
    return column;
}

QWidget* DeviceManagementPage::makeSummary(const DeviceListResult& list) {
    const int online = list.onlineDevices();
    const bool hasNoLimit = list.hasNoLimit();
    const auto maximum = list.maxDevices;
    // These two functions copy the figures they need and do not refer to the list, so the labels
    // can call them after it is gone.
    const auto limit = [hasNoLimit, maximum](const AppLocalizations& strings) {
        return hasNoLimit ? strings.unlimitedDevices() : strings.maxDevicesAllowed(maximum);
    };
    const auto count = [hasNoLimit, online, maximum](const AppLocalizations& strings) {
        // With a limit of 5 and 2 devices online this reads "2 / 5". Without a limit there is
        // nothing to compare with, and the number online stands alone.
        return hasNoLimit ? strings.devicesOnlineCount(online)
                          : QStringLiteral("%1 / %2").arg(online).arg(maximum);
    };
    auto* refresh = new AppButton(Icon::refresh, &AppLocalizations::refresh);
    connect(refresh, &QPushButton::clicked, m_page, &LoadedPage::reload);
    // The button goes with the content at a reload, and Qt ends this connection with it. The next
    // content brings its own.
    connect(m_page, &LoadedPage::loadingChanged, refresh, &AppButton::setBusy);

    auto* texts = new QVBoxLayout;
    texts->setSpacing(2);
    texts->addWidget(new TextLabel({18, 700, 1.35}, &AppLocalizations::deviceManagementTitle));
    auto* limitLabel = new TextLabel({14, 400, 1.4, &AppPalette::textSecondary}, limit);
    limitLabel->setMaximumLines(2);
    texts->addWidget(limitLabel);
    auto* top = new QHBoxLayout;
    top->setSpacing(14);
    top->addWidget(new Badge(new IconLabel(Icon::laptop, 24, &AppPalette::accent), &AppPalette::accent,
                             {.size = 48, .radius = 14, .fill = 0.12}));
    top->addLayout(texts, 1);
    top->addWidget(refresh);

    auto* figures = new QHBoxLayout;
    figures->addWidget(
        new TextLabel({14, 500, 1.4, &AppPalette::textSecondary}, &AppLocalizations::onlineDevices), 1);
    auto* number = new TextLabel({16, 700, 1.4}, count);
    number->setObjectName(QStringLiteral("device_online_count"));
    figures->addWidget(number);

    auto* card = new Panel;
    auto* column = new QVBoxLayout(card);
    column->setContentsMargins(16, 16, 16, 16);
    column->setSpacing(14);
    column->addLayout(top);
    column->addLayout(figures);
    // The test for a positive maximum also keeps the division below from dividing by zero.
    if (!hasNoLimit && maximum > 0) {
        auto* bar = new UsageBar;
        // Of 5 allowed devices, 2 online fill 0.4 of the bar. Should 6 be online, 1.2 is cut down
        // to a full bar.
        bar->setShare(std::clamp(double(online) / double(maximum), 0.0, 1.0));
        column->addWidget(bar);
    }
    return card;
}

QWidget* DeviceManagementPage::makeCard(const DeviceInfo& device) {
    auto* name = new TextLabel({15, 500, 1.4}, device.deviceName);
    auto* nameRow = new QHBoxLayout;
    nameRow->setSpacing(8);
    nameRow->addWidget(name);
    if (device.isCurrent)
        nameRow->addWidget(new StatusChip(&AppLocalizations::currentDevice, &AppPalette::accent));
    nameRow->addStretch(1);

    const PaletteColor tone = device.isOnline ? &AppPalette::success : &AppPalette::textTertiary;
    constexpr TextStyle small{13, 400, 1.4, &AppPalette::textSecondary};
    auto* state = new TextLabel(small, [isOnline = device.isOnline](const AppLocalizations& strings) {
        return QStringLiteral("● ") + (isOnline ? strings.deviceOnline() : strings.deviceOffline());
    });
    // Replaces the colour of the shared style, so the dot and the word show at a glance whether
    // the device is online.
    state->setColor(tone);
    // A device of type "windows" with version "1.2.0" reads "windows  v1.2.0". Without a version,
    // or with an empty one, the type stands alone.
    QString about = device.deviceType;
    if (device.clientVersion && !device.clientVersion->isEmpty())
        about += QStringLiteral("  v") + *device.clientVersion;
    auto* stateRow = new QHBoxLayout;
    stateRow->setSpacing(10);
    stateRow->addWidget(state);
    stateRow->addWidget(new TextLabel(small, about), 1);
    // Worked out once, when the card is made: the age does not grow while the page stands open,
    // until a reload builds the card again.
    const QString time = formatLastActivity(device.lastActive, m_services.clock.now());

    auto* texts = new QVBoxLayout;
    texts->setSpacing(2);
    texts->addLayout(nameRow);
    texts->addLayout(stateRow);
    texts->addWidget(
        new TextLabel(small, [time](const AppLocalizations& strings) { return strings.lastActivity(time); }));

    const PaletteColor iconTone = device.isOnline ? &AppPalette::accent : &AppPalette::textTertiary;
    auto* card = new Panel([isCurrent = device.isCurrent](const AppPalette& palette) {
        Surface surface = cardSurface(palette);
        if (isCurrent)
            surface.border = colorWithAlpha(palette.accent, 0.42);
        return surface;
    });
    auto* row = new QHBoxLayout(card);
    setRowMargins(*row, 16, 8, 12);
    row->setSpacing(14);
    row->addWidget(new Badge(new IconLabel(platformIcon(device.deviceType), 22, iconTone), iconTone,
                             {.size = 44, .radius = 12, .fill = 0.12}));
    row->addLayout(texts, 1);
    // The current device gets no button, so this page offers no way to remove the device it runs
    // on.
    if (!device.isCurrent) {
        auto* remove = new AppButton(Icon::remove, &AppLocalizations::removeDevice);
        remove->setIconColor(&AppPalette::danger);
        remove->setObjectName(QStringLiteral("device_remove_button"));
        // The device is copied into the handler, because the reference ends with this call and the
        // click comes later.
        connect(remove, &QPushButton::clicked, this, [this, device] { confirmAndRemove(device); });
        row->addWidget(remove);
    }
    return card;
}

// Takes the device by value: the coroutine waits several times, and a reference could outlive what
// it refers to.
ScopedTask DeviceManagementPage::confirmAndRemove(DeviceInfo device) {
    const QString name = device.deviceName;
    if (!co_await showConfirmDialog(
            this,
            {.icon = Icon::remove,
             .title = &AppLocalizations::removeDevice,
             .message = [name](const AppLocalizations& strings) { return strings.confirmRemoveDevice(name); },
             .confirmLabel = &AppLocalizations::confirm,
             .cancelLabel = &AppLocalizations::cancel,
             .isDestructive = true}))
        co_return;
    // Kept in a variable because it is awaited twice: first for a limited time, then to its end.
    const Task<DeviceRemovalResult> removing = m_services.remove(device.deviceId);
    {
        const BusyDialog busy(this, &AppLocalizations::removingDevice);
        // Running out of time ends this wait and not the removal. If the service answers after 20
        // seconds, the busy dialog closes after 15 and the notice follows 5 seconds later. An
        // answer within the limit ends the wait early.
        co_await waitAtMost(m_services.clock, removing, longestWait);
    }
    co_await nextTurn(); // in which the dialog closes
    // Yields the result at once if the removal has ended by now, and otherwise waits on without
    // blocking the user.
    const DeviceRemovalResult removal = co_await removing;
    if (removal.isOk) {
        showAppSnackBar(
            this, [name](const AppLocalizations& strings) { return strings.deviceRemoved(name); },
            SnackBarKind::success);
        // Fetches the list again, so that the cards and the number online agree with the service.
        m_page->reload();
        co_return;
    }
    // A message of nothing but blanks counts as none, and the general text for a failed removal is
    // shown instead.
    const QString message = trimmed(removal.message);
    // The service reported this failure in its answer and nothing was thrown, so an exception is
    // made from the message for showFailure(), which takes one. The list is not reloaded here.
    showFailure(this, std::make_exception_ptr(StateError(message)), u"device-remove",
                message.isEmpty() ? UiText(&AppLocalizations::deviceRemoveFailed) : UiText(message));
}

} // namespace vossik
