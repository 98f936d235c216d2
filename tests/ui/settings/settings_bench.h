// A settings page with the services it needs, in a window of its own.
#pragma once

#include "tests/support/async.h"
#include "tests/support/fake_clock.h"
#include "tests/support/seeded_random.h"
#include "ui/common/root_app.h"
#include "ui/common/text_label.h"
#include "ui/settings/settings_page.h"

#include <QAbstractButton>
#include <QTemporaryDir>
#include <gmock/gmock.h>

namespace vossik {

struct Web final : HttpClient {
    Task<HttpResponse> send(HttpRequest request) override {
        if (hold)
            co_await *hold;
        co_return HttpResponse{.status = 200, .body = answer, .url = request.url};
    }
    QByteArray answer;
    std::optional<Task<>> hold;
};

class SettingsBench : public testing::Test {
protected:
    SettingsBench() {
        await(settings.init());
        root.resize(1000, 900);
        page =
            new SettingsPage({.settings = settings,
                              .branding = branding,
                              .personalNodes = personalNodes,
                              .localProxy = {.settings = settings,
                                             .lanCredentials = lanCredentials,
                                             .connection = connection,
                                             .applyPorts = [this] { ++portChanges; },
                                             .applySettings = [this] { ++lanChanges; }},
                              .changeTunnelMode = [this](TunnelMode mode) { chosenModes.push_back(mode); }});
        root.setScreen(page);
        root.show();
        settle();
    }
    ~SettingsBench() override { settle(); }

    template <class Element = QAbstractButton>
    Element* find(const QString& name) const {
        auto* element = root.findChild<Element*>(name);
        if (!element)
            ADD_FAILURE() << "there is no " << name.toStdString();
        return element;
    }
    void press(const QString& name) {
        find(name)->click();
        settle();
    }
    bool isShown(const QString& name) const {
        const auto* element = root.findChild<QWidget*>(name);
        return element && element->isVisible();
    }
    // What stands in a part of the page, also on buttons.
    std::string textsOf(const QString& name) const {
        QStringList texts;
        for (const auto* label : find<QWidget>(name)->findChildren<TextLabel*>())
            if (label->isVisibleTo(&root))
                texts += label->text();
        return texts.join(u'|').toStdString();
    }
    std::string notice() const {
        return isShown(QStringLiteral("app_feedback_toast")) ? textsOf(QStringLiteral("app_feedback_toast"))
                                                             : std::string();
    }

    const QTemporaryDir folder;
    const QString preferencesFile = folder.filePath(QStringLiteral("preferences.json"));
    const LogLine silent = [](const QString&) {};
    FakeClock clock;
    SeededRandom random{1};
    PreferencesStore preferences{preferencesFile, silent};
    SettingsService settings{preferences, clock, silent, silent};
    SecureStorageService storage{
        preferences, random,
        []() -> Task<MachineFacts> { co_return MachineFacts{.hostName = QStringLiteral("A")}; }, silent,
        [](const QString&, const QString&) {}};
    Web web;
    UserSubscriptionService personalNodes{storage, web, clock, silent, silent};
    LanProxyCreds lanCredentials{storage, random, silent};
    Notifier<ConnectionState> connection;
    AirportConfig airport;
    BrandingStore branding;
    RootApp root{settings, airport, branding};
    SettingsPage* page;
    std::vector<TunnelMode> chosenModes;
    int portChanges = 0;
    int lanChanges = 0;
};

} // namespace vossik
