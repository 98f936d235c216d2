#include "tests/support/plain_error_sources.h"
#include "tests/ui/settings/settings_bench.h"
#include "ui/common/row_list.h"
#include "ui/common/text_fields.h"
#include "ui/settings/chain_proxy_loading.h"

namespace vossik {

using testing::HasSubstr;

struct ChainProxyTest : SettingsBench {
    ChainProxyTest() {
        setErrorDisplay(root, errors);
        page->setCoreFeatures({.chainsNodes = true, .chainsSafely = true});
    }
    void open() { press(QStringLiteral("settings_chain_proxy")); }
    void import(const QString& link) {
        find<FormTextField>(QStringLiteral("chain_proxy_link"))->setText(link);
        press(QStringLiteral("chain_proxy_import"));
    }
    void choose(const QString& node) {
        for (auto* row : find<RowList>(QStringLiteral("chain_proxy_node_list"))->findChildren<TextRow*>())
            if (row->isVisible() && row->text().startsWith(node))
                row->click();
        settle();
    }
    std::string message() const { return textsOf(QStringLiteral("chain_proxy_dialog")); }

    PlainErrorSources sources;
    ErrorDisplay errors{sources, clock, random};
};

TEST_F(ChainProxyTest, ChainsOnlyWhatCanBeChained) {
    open();
    for (const char16_t* none : {u"  ", u"ftp://example.com/nodes"}) {
        import(QString::fromUtf16(none));
        EXPECT_THAT(message(), HasSubstr("Enter a valid HTTP(S) subscription URL"));
    }
    const QString link = QStringLiteral("https://nodes.example.com/list?token=secret");
    import(link); // answers nothing
    EXPECT_THAT(message(), HasSubstr("Import failed"));
    EXPECT_TRUE(personalNodes.subscriptions().isEmpty());

    web.answer = "trojan://p@h:1#A\ntuic://u:p@h:2#B";
    import(link);
    const Completer<> answering;
    web.hold = answering.task();
    import(link);
    auto* field = find<FormTextField>(QStringLiteral("chain_proxy_link"));
    field->setText(QStringLiteral("https://next.example"));
    answering.complete();
    settle();
    EXPECT_EQ(field->text(), u"https://next.example") << "he typed it meanwhile";
    ASSERT_EQ(personalNodes.subscriptions().size(), 1);
    EXPECT_EQ(personalNodes.subscriptions()[0].name, u"nodes.example.com");
    EXPECT_THAT(message(), HasSubstr("2 nodes"));
    choose(QStringLiteral("B"));
    EXPECT_FALSE(personalNodes.isChainExitActive()) << "a UDP node became the exit";
    choose(QStringLiteral("A"));
    EXPECT_TRUE(personalNodes.isChainExitActive());
    EXPECT_THAT(notice(), HasSubstr("Chain proxy saved."));
    EXPECT_THAT(textsOf(QStringLiteral("settings_chain_proxy")), HasSubstr("Selected: A"));

    open();
    press(QStringLiteral("chain_proxy_disable"));
    EXPECT_FALSE(personalNodes.isChainEnabled());
}

TEST_F(ChainProxyTest, CanAlwaysBeTurnedOffOnceItIsOn) {
    // An exit that could not be read leaves the chain on, and nothing connects.
    await(storage.write(storedNames::chainProxyEnabled, QStringLiteral("true")));
    UserSubscriptionService stored(storage, web, clock, silent, silent);
    ChainProxySection section(stored);
    root.setScreen(&section);
    settle();
    EXPECT_THAT(textsOf(QStringLiteral("settings_chain_proxy")), HasSubstr("On · no exit chosen"));
    open();
    press(QStringLiteral("chain_proxy_disable"));
    EXPECT_FALSE(stored.isChainEnabled());
    EXPECT_TRUE(section.isHidden()) << "this core chains nothing";
}

TEST_F(ChainProxyTest, SaysWhyThereIsNoNodeToChain) {
    const auto load = [&](bool canChain) { return await(loadPersonalNodes(&root, personalNodes, canChain)); };
    EXPECT_EQ(load(false), u"The current app does not support safe two-hop TCP chaining.");
    EXPECT_EQ(load(true), QString()) << "without subscriptions there is nothing to load";
    await(personalNodes.add({.id = QStringLiteral("a"),
                             .url = QStringLiteral("https://a.example.com"),
                             .addedAt = QDateTime::currentDateTime()}));
    EXPECT_THAT(load(true).toStdString(), HasSubstr("Personal nodes could not be loaded."));
    web.answer = "trojan://p@h:1#A";
    EXPECT_EQ(load(true), QString());

    web.answer = "<html>";
    open();
    press(QStringLiteral("chain_proxy_refresh"));
    EXPECT_THAT(message(), HasSubstr("Unable to refresh personal nodes. Please retry."));
    EXPECT_THAT(message(), HasSubstr("1 nodes"));
}

} // namespace vossik
