#include "tests/support/refused_file.h"
#include "tests/ui/settings/settings_bench.h"
#include "ui/common/dialogs.h"
#include "ui/common/text_fields.h"

namespace vossik {

using testing::HasSubstr;
using testing::Not;

struct SettingsPageTest : SettingsBench {
    void type(const QString& field, const QString& text) {
        find<FormTextField>(field)->editor().setText(text);
    }
    std::string stored(const char* key) const {
        const Json* value = preferences.value(QString::fromLatin1(key));
        return value ? value->dump() : "none";
    }
};

TEST_F(SettingsPageTest, ShowsWhatIsSetAndStoresWhatIsChosen) {
    press(QStringLiteral("settings_tunnel_mode_systemProxy"));
    EXPECT_TRUE(chosenModes.empty()) << "it is chosen already";
    press(QStringLiteral("settings_tunnel_mode_tun"));
    EXPECT_EQ(chosenModes, std::vector{TunnelMode::tun});
    await(settings.setTunnelMode(TunnelMode::proxyOnly)); // somewhere else
    EXPECT_TRUE(find(QStringLiteral("settings_tunnel_mode_proxyOnly"))->isChecked());

    press(QStringLiteral("settings_toggle_kill_switch"));
    EXPECT_TRUE(settings.current().killSwitch);
    press(QStringLiteral("settings_language_zh"));
    EXPECT_EQ(notice(), "Language set to: zh");
    press(QStringLiteral("settings_language_auto"));
    EXPECT_EQ(stored("settings_language"), "none");

    ASSERT_TRUE(refuseFile(preferencesFile));
    press(QStringLiteral("settings_language_en"));
    EXPECT_EQ(settings.current().language, u"en");
    EXPECT_THAT(notice(), Not(HasSubstr("en"))) << "told as done although the disk does not have it";
}

TEST_F(SettingsPageTest, OffersWhatTheCoreCanDo) {
    const QString strictUdp = QStringLiteral("settings_toggle_quic_strict");
    await(settings.setUdpFailLoud(true));
    EXPECT_FALSE(find(strictUdp)->isEnabled());
    EXPECT_FALSE(find(strictUdp)->isChecked());
    EXPECT_THAT(textsOf(strictUdp), HasSubstr("This feature requires a newer app version"));
    EXPECT_FALSE(isShown(QStringLiteral("settings_chain_proxy")));
    page->setCoreFeatures({.chainsNodes = true, .refusesUdp = true, .switchesNodes = true});
    EXPECT_TRUE(find(strictUdp)->isEnabled() && find(strictUdp)->isChecked());
    EXPECT_TRUE(isShown(QStringLiteral("settings_chain_proxy")));
    EXPECT_TRUE(isShown(QStringLiteral("settings_toggle_hard_cutover")));
    EXPECT_FALSE(find(QStringLiteral("settings_toggle_hard_cutover"))->isEnabled());
}

TEST_F(SettingsPageTest, TellsOnWhichPortsTheProxyListens) {
    const QString status = QStringLiteral("settings_local_proxy_status");
    EXPECT_EQ(textsOf(status), "SOCKS:--|HTTP:--|Inactive");
    connection.set({.isRunning = true, .socksPort = 3000, .httpPort = 3001});
    EXPECT_EQ(textsOf(status), "SOCKS:3000|HTTP:3001|Active");
    await(settings.setSocksProxyEnabled(false));
    EXPECT_EQ(textsOf(status), "SOCKS:OFF|HTTP:3001|Active");
    connection.set({.isRunning = true, .socksPort = 0, .httpPort = 0});
    await(settings.setSocksProxyEnabled(true));
    EXPECT_EQ(textsOf(status), "SOCKS:--|HTTP:--|Active");
}

TEST_F(SettingsPageTest, StoresPortsOnlyWhenTheyCanBeUsed) {
    const QString socks = QStringLiteral("local_ports_socks"), http = QStringLiteral("local_ports_http"),
                  save = QStringLiteral("local_ports_save");
    press(QStringLiteral("settings_configure_ports"));
    type(socks, QStringLiteral("21081"));
    EXPECT_FALSE(find(save)->isEnabled());
    for (const QString& field : {socks, http})
        EXPECT_THAT(textsOf(field), HasSubstr("must differ"));
    type(socks, QStringLiteral("80"));
    press(save);
    EXPECT_THAT(textsOf(socks), HasSubstr("Port must be within 1024-65535"));
    EXPECT_EQ(stored("settings_local_socks_port"), "none");
    EXPECT_EQ(notice(), "");

    type(socks, QStringLiteral("٤٠٠٠")); // 4000
    const QString socksSwitch = QStringLiteral("local_ports_socks_switch");
    EXPECT_THAT(textsOf(socksSwitch), HasSubstr("can use the local SOCKS5 port"));
    press(socksSwitch);
    EXPECT_THAT(textsOf(socksSwitch), HasSubstr("stays closed"));
    press(save);
    EXPECT_EQ(notice(), "Ports saved");
    EXPECT_EQ(settings.current().localSocksPort, 4000);
    EXPECT_FALSE(settings.current().enableSocksProxy);
    EXPECT_EQ(portChanges, 1);

    press(QStringLiteral("settings_configure_ports"));
    press(QStringLiteral("local_ports_reset"));
    EXPECT_EQ(stored("settings_local_socks_port") + stored("settings_local_http_port"), "nonenone");
    EXPECT_FALSE(settings.current().enableSocksProxy) << "it is no port";

    ASSERT_TRUE(refuseFile(preferencesFile));
    press(QStringLiteral("settings_configure_ports"));
    type(socks, QStringLiteral("5000"));
    press(save);
    EXPECT_THAT(textsOf(socks), HasSubstr("Save failed. Please retry."));
    EXPECT_EQ(settings.current().localSocksPort, 21080);
}

TEST_F(SettingsPageTest, TakesAddressesForNameServers) {
    const QString first = QStringLiteral("custom_dns_first"), second = QStringLiteral("custom_dns_second"),
                  row = QStringLiteral("settings_custom_dns");
    EXPECT_THAT(textsOf(row), HasSubstr("Not set"));
    press(row);
    for (const char16_t* wrong : {u"8.8.8.08", u"256.1.1.1", u"dns.example.com", u"fe80:1"}) {
        type(second, QString::fromUtf16(wrong));
        press(QStringLiteral("custom_dns_save"));
        EXPECT_THAT(textsOf(first), HasSubstr("is not a valid IP address"));
    }
    type(first, QStringLiteral(" ١.１.1.1 "));
    type(second, QStringLiteral("2606:4700::1111"));
    press(QStringLiteral("custom_dns_save"));
    EXPECT_THAT(textsOf(row), HasSubstr("1.1.1.1, 2606:4700::1111"));
}

TEST_F(SettingsPageTest, ExposesTheProxyWithCredentialsThatAreStoredOnSaving) {
    const QString share = QStringLiteral("settings_lan_share"),
                  password = QStringLiteral("lan_exposure_password");
    press(share);
    EXPECT_FALSE(isShown(password));
    press(QStringLiteral("lan_exposure_switch"));
    EXPECT_THAT(textsOf(password), HasSubstr(QString(26, u'•').toStdString()));
    EXPECT_FALSE(await(lanCredentials.read()));
    press(QStringLiteral("lan_exposure_save"));
    const std::optional<LanCredentials> saved = await(lanCredentials.read());
    ASSERT_TRUE(saved);
    EXPECT_EQ(saved->user, u"tolvenar");
    EXPECT_EQ(saved->password.size(), 26);
    EXPECT_TRUE(settings.current().lanProxyEnabled);
    EXPECT_EQ(notice(), "LAN proxy settings saved");

    press(share);
    press(QStringLiteral("lan_exposure_regenerate"));
    find(QStringLiteral("lan_exposure_save"))->click();
    root.findChild<DialogBarrier*>()->close(); // he does not wait for it
    settle();
    EXPECT_NE(await(lanCredentials.read())->password, saved->password);
    EXPECT_EQ(lanChanges, 2) << "each reaches a running connection";

    ASSERT_TRUE(refuseFile(preferencesFile));
    press(share);
    press(QStringLiteral("lan_exposure_switch"));
    press(QStringLiteral("lan_exposure_save"));
    EXPECT_EQ(notice(), "Save failed. Please retry.");
    EXPECT_TRUE(isShown(QStringLiteral("lan_exposure_dialog")));
}

} // namespace vossik
