// What somebody does with his account: he asks for help, and looks after his devices and his password.
#include "tests/journeys/client_life.h"

#include <QImage>

namespace vossik {

// Signs in before each test, works the window as a person would, and then asks the service what it
// holds for the account. One test sends words and a picture to the support. The other removes a
// device, changes the password and signs in again with the new one. Client and service go on side
// by side, so a step waits for the text that shows the one before has come through.
struct AccountLife : ClientLife {
    void SetUp() override {
        start();
        signIn();
    }
    // Takes a fresh report at each call. An account with nothing under the part gives null,
    // whereas a part that is missing altogether throws.
    nlohmann::json stored(const char* part) {
        return service.control({{"report", true}}).at("state").at(part).value(email, nlohmann::json());
    }
};

TEST_F(AccountLife, GetsHelpWithAPicture) {
    QImage picture(640, 400, QImage::Format_RGB32);
    picture.fill(Qt::darkCyan);
    // The picture button gets its file from this fake, so path and file have to be there before
    // the click.
    client->fakes.fileSelection.path = folder.filePath(QStringLiteral("error.png"));
    ASSERT_TRUE(picture.save(client->fakes.fileSelection.path));

    person->click("sidebar_customer_service");
    person->type("cs_chat_editor", QStringLiteral("It is slow"));
    person->press(Qt::Key_Return, QStringLiteral("\r"));
    person->waitForText(QStringLiteral("Which node do you use?"));
    person->click("cs_chat_picture_button");
    person->waitForText(QStringLiteral("I ask a colleague to look at it."));
    person->takePicture(QStringLiteral("support"));
    EXPECT_EQ(stored("conversations").at("pictures").size(), 1);
}

TEST_F(AccountLife, RemovesADeviceAndChangesThePassword) {
    // The client's own device must be known to the service before the map is copied below, or it
    // would be missing from what is sent back.
    runUntil([this] { return !stored("accounts").at("devices").empty(); });
    await(client->services.account.devices.fetchDeviceListShared()); // the page would take it
    nlohmann::json devices = stored("accounts").at("devices");
    devices["old"] = {{"device_name", "Old laptop"}, {"device_type", "windows"}, {"last_active", 0}};
    service.control({{"event", "change_account"}, {"email", email}, {"set", {{"devices", devices}}}});
    person->click("sidebar_nav_profile");
    person->takePicture(QStringLiteral("account 1 profile"));
    person->click("profile_devices");
    person->waitForText(QStringLiteral("Old laptop"));
    person->takePicture(QStringLiteral("account 2 devices"));
    person->click("device_remove_button");
    person->clickText(QStringLiteral("Confirm"));
    person->waitForText(QStringLiteral("Device Old laptop removed"));
    EXPECT_FALSE(stored("accounts").at("devices").contains("old"));

    const QString fresh = QStringLiteral("pass word 2");
    person->press(Qt::Key_Escape);
    person->click("profile_change_password");
    person->waitFor("change_password_submit");
    // The old password, then the new one twice. The words go in without naming a field, so their
    // order must be that of the form, and the Return after the last one sends it.
    for (const QString& word : {QString::fromUtf8(password), fresh, fresh}) {
        person->write(word);
        person->press(Qt::Key_Return, QStringLiteral("\r"));
    }
    person->waitForText(QStringLiteral("Password changed"));
    person->takePicture(QStringLiteral("account 3 password"));
    person->click("profile_logout_button");
    person->waitFor("auth_submit_button");
    person->type("auth_email_field", QString::fromUtf8(email));
    person->type("auth_password_field", fresh);
    person->press(Qt::Key_Return, QStringLiteral("\r"));
    // The nodes appear just after a sign-in that worked, so the new password is the valid one.
    person->waitForText(QStringLiteral("Hong Kong 01"));
}

} // namespace vossik
