#include "tests/support/fake_clock.h"
#include "ui/common/expandable_card.h"
#include "ui/settings/bundle_status_panel.h"
#include "ui/settings/policy_rows.h"

#include <gmock/gmock.h>

namespace vossik {

using testing::Contains;
using testing::Not;

namespace {

std::string in(const UiText& text) {
    return text.in(lookupStringsForLocale({QStringLiteral("en"), {}})).toStdString();
}

std::vector<std::string> textsIn(const QWidget& widget) {
    std::vector<std::string> texts;
    for (const auto* label : widget.findChildren<QLabel*>())
        if (label->isVisibleTo(&widget))
            texts.push_back(label->text().toStdString());
    return texts;
}

} // namespace

TEST(BundleStatus, TellsHowLongTheServiceIsAway) {
    using enum BundleBannerLevel;
    for (const auto& [age, level] : {std::pair{3600, none},
                                     {3601, info},
                                     {86400, info},
                                     {86401, warning},
                                     {259200, warning},
                                     {259201, error}})
        EXPECT_EQ(bundleBannerLevel({.lkgLoaded = true, .lkgAgeSeconds = age}), level) << age;
    EXPECT_EQ(bundleBannerLevel({.lkgAgeSeconds = 259201}), none);
    EXPECT_EQ(bundleBannerLevel({.legacyFallback = true}), error);
    for (const auto& [age, text] :
         {std::pair{59, u"59s"}, {60, u"1m"}, {3599, u"59m"}, {86399, u"23h"}, {86400, u"1d"}})
        EXPECT_EQ(formatAge(age), QStringView(text));
}

TEST(BundleStatus, ShowsTheKindsThatTheCoreTakes) {
    FakeClock clock;
    Notifier<BundleRuntimeStatus> status;
    int refreshes = 0;
    BundleStatusPanel page({.status = status,
                            .refresh = [&refreshes] { ++refreshes; },
                            .payloadKinds = {QStringLiteral("flow_persona")},
                            .clock = clock});
    page.resize(900, 700);
    page.show();
    const QList<ExpandableCard*> sections = page.findChildren<ExpandableCard*>();
    ASSERT_EQ(sections.size(), 1);
    EXPECT_THAT(textsIn(page), Contains("Loading"));

    status.set({.running = true,
                .lkgLoaded = true,
                .lkgAgeSeconds = 259201,
                .killSwitchEngaged = true,
                .flowPersonas = QList<FlowPersonaStatus>{{{QStringLiteral("quiet"), 1, 4}}}});
    sections.first()->setExpanded(true);
    EXPECT_THAT(textsIn(page), Contains("quiet"));
    EXPECT_THAT(textsIn(page), Contains("Bundle kill switch ENGAGED"));
    EXPECT_THAT(textsIn(page), Contains("Ready (3d)"));
    page.findChild<QPushButton*>(QStringLiteral("bundle_status_banner_retry"))->click();
    EXPECT_EQ(refreshes, 1);
    page.findChild<QPushButton*>(QStringLiteral("flow_persona_row_quiet"))->click();
    EXPECT_TRUE(page.window()->findChild<QWidget*>(QStringLiteral("phase_c_row_detail_dialog")));

    status.set({.running = true, .lkgAgeSeconds = 5, .flowPersonas = QList<FlowPersonaStatus>()});
    EXPECT_FALSE(page.findChild<QWidget*>(QStringLiteral("bundle_status_banner_retry")));
    EXPECT_THAT(textsIn(page), Contains("No flow personas active"));
    EXPECT_THAT(textsIn(page), Not(Contains("Bundle kill switch ENGAGED")));
}

TEST(PolicyRows, ShowWhatNobodyNamedAsItIs) {
    const auto show = [](TappableSurface* row) {
        const std::unique_ptr<QWidget> owned(row);
        return textsIn(*row);
    };
    EXPECT_THAT(show(scenarioPolicyRow({{.id = QStringLiteral("s1")}, QStringLiteral("fastest"), 3}, 0)),
                testing::AllOf(Contains("s1"), Contains("fastest"), Contains("3")));
    EXPECT_THAT(show(scenarioPolicyRow({}, 0)), testing::AllOf(Contains("(no id)"), Contains("(unknown)")));
    EXPECT_THAT(show(packetTemplateRow({}, 0)), testing::AllOf(Contains("record: "), Contains("?")));
}

TEST(PolicyRows, TellSinceWhenAPolicyIsActive) {
    for (const auto& [now, text] : {std::pair{1059, "Active for 59s"},
                                    {1060, "Active for 1m"},
                                    {4599, "Active for 59m"},
                                    {4600, "Active for 1h"},
                                    {87400, "Active for 1d"},
                                    {999, "Active since (unix): 1000"}})
        EXPECT_EQ(in(activeSinceText(1000, now)), text);
    EXPECT_EQ(in(activeSinceText(0, 5)), "Active since: unknown");
}

} // namespace vossik
