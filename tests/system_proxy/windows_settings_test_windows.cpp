// The real settings of the user under which the tests run; each test puts back what it found.
#include "system_proxy/internet_settings_registry.h"

#include "tests/system_proxy/proxied_computer.h"

#include <QElapsedTimer>
#include <thread>
#include <windows.h>

using namespace vossik;

namespace {

class WindowsSettingsTest : public testing::Test {
protected:
    static QString key() { return WindowsSettings::internetSettingsKey; }

    WindowsSettings* const settings = systemWindowsSettings();
};

} // namespace

TEST_F(WindowsSettingsTest, RegistryValuesReadBackAndGo) {
    const QString name = QStringLiteral("VossikTest");
    settings->setValue(key(), name, {RegistryValueData::text, QByteArray("a\0\0\0", 4)});
    EXPECT_EQ(settings->queryValue(key(), name).value().asText(), QStringLiteral("a"));
    settings->setValue(key(), name, {RegistryValueData::number, QByteArray("\x01\0\0\0", 4)});
    EXPECT_EQ(settings->queryValue(key(), name).value().asNumber(), 1u);
    settings->deleteValue(name);
    settings->deleteValue(name);
    EXPECT_FALSE(settings->queryValue(key(), name));
    EXPECT_FALSE(settings->queryValue(QStringLiteral("Software\\No such key"), name));
    EXPECT_THROW(settings->setValue(QStringLiteral("Software\\No such key"), name, {}),
                 WindowsRegistryException);
}

TEST_F(WindowsSettingsTest, AreThoseOfWhoeverHasSignedIn) {
    EXPECT_TRUE(settings->areOfDesktopUser());
}

TEST_F(WindowsSettingsTest, HangingWindowsHoldTheNotificationForASecondAtMost) {
    std::atomic<bool> isReady = false, isDone = false;
    std::thread hanging([&] {
        for (int i = 0; i < 40; ++i)
            CreateWindowExW(0, L"STATIC", L"", WS_OVERLAPPED, 0, 0, 1, 1, nullptr, nullptr, nullptr, nullptr);
        isReady = true;
        while (!isDone) // never takes a message
            Sleep(10);
    });
    while (!isReady)
        Sleep(10);
    QElapsedTimer elapsed;
    elapsed.start();
    settings->notifySettingsChanged();
    const qint64 time = elapsed.elapsed();
    isDone = true;
    hanging.join();
    EXPECT_GE(time, 500); // they did hang
    EXPECT_LE(time, 1500);
}

TEST_F(WindowsSettingsTest, TheClientSetsItsProxyAndGivesTheSettingsBack) {
    ProxiedComputer computer;
    PreferencesStore preferences(computer.preferencesPath(), [](const QString&) {});
    SystemClock clock;
    QStringList log;
    const auto note = [&log](const QString& line) { log += line; };
    SystemCommandRunner commands(clock, note);
    SystemProxy proxy({.windows = settings,
                       .commands = commands,
                       .preferences = preferences,
                       .clock = clock,
                       .apiUrls = [] { return QStringList(); },
                       .log = note,
                       .print = note,
                       .journal = [](const QString&, const QString&) {}});
    const auto text = [&](const char* name) {
        const auto data = settings->queryValue(key(), QLatin1StringView(name));
        return data ? data->asText().value_or(QString::number(data->asNumber().value_or(0))) : QString();
    };
    const QString serverBefore = text("ProxyServer");
    try {
        await(proxy.enable({}));
    } catch (const StateError& error) {
        log += QStringLiteral("enable: ") + error.text(); // Wine's WinINet forgets part of what it is told
    }
    EXPECT_EQ(text("ProxyEnable"), QStringLiteral("1"));
    EXPECT_EQ(text("ProxyServer"), QStringLiteral("127.0.0.1:21081"));
    await(proxy.disable({}));
    EXPECT_NE(text("ProxyEnable"), QStringLiteral("1"));
    EXPECT_EQ(text("ProxyServer"), serverBefore);
    if (HasFailure())
        ADD_FAILURE() << log.join(u'\n').toStdString();
}

TEST_F(WindowsSettingsTest, TheRegProgramDoesWhatCannotBeCalled) {
    FakeWindowsSettings broken;
    broken.onCall = [](const QString&) { throw WindowsRegistryException(5, QStringLiteral("refused")); };
    SystemClock clock;
    SystemCommandRunner commands(clock, [](const QString&) {});
    InternetSettingsRegistry registry(broken, commands, [](const QString&) {});
    const RegistryValueState before = await(registry.readValue(InternetSetting::ProxyOverride));
    const QString text = QStringLiteral("a.test;<local>;\"b c\" %PATH%");
    await(registry.writeValue(InternetSetting::ProxyOverride, RegistryValueState::text(text)));
    EXPECT_EQ(settings->queryValue(key(), QStringLiteral("ProxyOverride")).value().asText(), text);
    EXPECT_EQ(await(registry.readValue(InternetSetting::ProxyOverride)).data, text);
    await(registry.writeValue(InternetSetting::ProxyOverride, {}));
    EXPECT_FALSE(await(registry.readValue(InternetSetting::ProxyOverride)).exists);
    await(registry.writeValue(InternetSetting::ProxyOverride, before));
}
