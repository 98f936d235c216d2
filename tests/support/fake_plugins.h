// The ten plugins as a test has them: they keep what they are told and say what the test wants.
#pragma once

#include "engine/engine.h"
#include "engine/plugins/clipboard.h"
#include "engine/plugins/connectivity.h"
#include "engine/plugins/deep_links.h"
#include "engine/plugins/device_identifier.h"
#include "engine/plugins/displays.h"
#include "engine/plugins/file_selection.h"
#include "engine/plugins/local_notifications.h"
#include "engine/plugins/plugins.h"
#include "engine/plugins/tray.h"
#include "engine/plugins/url_launcher.h"
#include "engine/plugins/window_manager.h"

namespace vossik {

// Hands out `link` as the link of the launch. A test sets it before its subject asks.
struct FakeDeepLinks final : DeepLinks {
    QString link;
    QString launchLink() const override { return link; }
};

// Notes the type asked for, then ends with `path` and opens no dialog. An empty `path` is the
// answer until a test sets one.
struct FakeFileSelection final : FileSelection {
    QString path;
    FileType askedFor;
    Task<QString> chooseFile(FileType type) override {
        askedFor = type;
        co_return path;
    }
};

struct FakeDeviceIdentifier final : DeviceIdentifier {
    QString identifier = QStringLiteral("machine");
    QString machineIdentifier() const override { return identifier; }
};

// Keeps the titles in the order they came and drops the second text, so a test can check only
// titles here. Every notification counts as shown.
struct FakeLocalNotifications final : LocalNotifications {
    QString name;
    QStringList titles;
    void setUp(const QString& applicationName) override { name = applicationName; }
    bool notify(const QString& title, const QString&) override {
        titles << title;
        return true;
    }
};

// Text and picture are independent: setText() leaves `png` alone, so a test can offer both at once
// or either by itself.
struct FakeClipboard final : Clipboard {
    QString content;
    QByteArray png;
    void setText(const QString& text) override { content = text; }
    QString text() const override { return content; }
    Task<QByteArray> image() const override { co_return png; }
};

struct FakeDisplays final : Displays {
    QSize size{1920, 1080};
    QSize resolution() const override { return size; }
};

// Each setter overwrites the last value, so a test sees only the latest icon, tool tip and menu,
// while pop-ups are counted. The setters work the same with `isThere` off.
struct FakeTray final : Tray {
    QString icon;
    QString toolTip;
    QList<TrayMenuItem> menu;
    int popUps = 0;
    bool isThere = true;
    bool isAvailable() const override { return isThere; }
    void setIcon(const QString& path) override { icon = path; }
    void setToolTip(const QString& text) override { toolTip = text; }
    void setMenu(const QList<TrayMenuItem>& items) override { menu = items; }
    void popUpMenu() override { ++popUps; }
};

struct FakeUrlLauncher final : UrlLauncher {
    QList<QUrl> opened;
    bool works = true;
    // The link is noted even when `works` is false, so a test of a failed launch can still see
    // what was tried.
    bool open(const QUrl& link) override {
        opened << link;
        return works;
    }
};

// Requests that change a state end up in the flags and `options`; those without a state to read
// back are noted in `calls`. The flags don't influence each other: minimize() leaves `visible` as
// it is, and restore() leaves `maximized`.
struct FakeWindowManager final : WindowManager {
    WindowOptions options;
    // The task from waitUntilReadyToShow() ends when the test completes this, so the test decides
    // when the window counts as ready.
    Completer<> ready;
    bool visible = false;
    bool minimized = false;
    bool maximized = false;
    bool fullScreen = false;
    bool preventClose = false;
    // In the order they came, which lets a test check that order. An icon is noted with its path,
    // as in "setIcon a.png".
    QStringList calls;

    void ensureInitialized() override { calls << QStringLiteral("ensureInitialized"); }
    void setTitleBarStyle(TitleBarStyle style) override { options.titleBarStyle = style; }
    Task<> waitUntilReadyToShow(WindowOptions wanted) override {
        // Replaces all options, also a title or title bar style set earlier; later setters change
        // the new ones.
        options = wanted;
        return ready.task();
    }
    bool isVisible() const override { return visible; }
    bool isMinimized() const override { return minimized; }
    bool isMaximized() const override { return maximized; }
    bool isFullScreen() const override { return fullScreen; }
    void setTitle(const QString& title) override { options.title = title; }
    void show() override { visible = true; }
    void hide() override { visible = false; }
    void focus() override { calls << QStringLiteral("focus"); }
    void minimize() override { minimized = true; }
    void restore() override { minimized = false; }
    void maximize() override { maximized = true; }
    void unmaximize() override { maximized = false; }
    void center() override { calls << QStringLiteral("center"); }
    void startDragging() override { calls << QStringLiteral("startDragging"); }
    void setIcon(const QString& path) override { calls << QStringLiteral("setIcon ") + path; }
    // Only noted: the window stays visible, and `preventClose` is not consulted.
    void close() override { calls << QStringLiteral("close"); }
    void setPreventClose(bool prevent) override { preventClose = prevent; }
    bool isPreventClose() const override { return preventClose; }
};

// One object for each plugin, owned here, so a test can prepare and inspect them by name.
// Connectivity is the engine's own class, not a fake.
struct FakePlugins {
    FakeDeepLinks deepLinks;
    Connectivity connectivity;
    FakeFileSelection fileSelection;
    FakeDeviceIdentifier deviceIdentifier;
    FakeLocalNotifications localNotifications;
    FakeClipboard clipboard;
    FakeDisplays displays;
    FakeTray tray;
    FakeUrlLauncher urlLauncher;
    FakeWindowManager windowManager;

    Plugins plugins() {
        // Braces fill by position, so this order must follow that of the members of Plugins.
        return {deepLinks, connectivity, fileSelection, deviceIdentifier, localNotifications,
                clipboard, displays,     tray,          urlLauncher,      windowManager};
    }
};

} // namespace vossik
