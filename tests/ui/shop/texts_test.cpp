/*
 * Checks the text a shop shows for prices, sizes, dates and plan features. One test compares
 * formatted values with a table of expected strings. The other feeds parsePlanContent descriptions
 * in several notations, then gives planFeatures one that is far too long.
 */
#include "l10n/localization.h"
#include "ui/shop/plan_features.h"
#include "ui/shop/shop_texts.h"

#include <gmock/gmock.h>

namespace vossik {

using testing::ElementsAre;

TEST(ShopTexts, WriteAmountsAndSizesAsAShopDoes) {
    // Order amounts count hundredths, so 1990 is ¥19.90, while formatPrice takes whole units.
    // Missing amounts and dates become dashes, and a date that cannot be read stays as written.
    const std::pair<QString, const char*> cases[] = {
        {formatPrice(30), "¥30"},
        {formatPrice(20.5), "¥20.50"},
        {formatOrderAmount(1990), "¥19.90"},
        {formatOrderAmount({}), "¥--"},
        {formatAllowance(0), "0 GB"},
        {formatAllowance(1023), "1023 GB"},
        {formatAllowance(1536), "1.5 TB"},
        {formatAllowance(2048), "2 TB"},
        {formatTrafficGb(1024), "1.0TB"},
        {formatTrafficGb(1.5), "1.5GB"},
        {formatTrafficGb(0.5), "512MB"},
        {formatOrderDate({.createdAt = "soon"}), "soon"},
        {formatOrderDate({}), "--"},
    };
    for (const auto& [text, expected] : cases)
        EXPECT_EQ(text, QString::fromUtf8(expected));
}

TEST(ShopTexts, ReadWhatAPlanOffersFromAnyDescription) {
    const auto features = [](const char* content) {
        std::vector<std::string> lines;
        for (const QString& line : parsePlanContent(QString::fromUtf8(content)))
            lines.push_back(line.toStdString());
        return lines;
    };
    EXPECT_THAT(features("<p>Fast</p><BR/>Stable; ✓ Cheap"), ElementsAre("Fast", "Stable", "Cheap"));
    // The repeated "A" is dropped, "check-C" loses its prefix, null is skipped and the number 5
    // becomes text.
    EXPECT_THAT(features(R"([{"feature": "A", "content": "A"}, "B", {"features": ["check-C", null, 5]}])"),
                ElementsAre("A", "B", "C", "5"));
    EXPECT_THAT(features(" "), ElementsAre());

    // A card without end would cover the next ones and their prices. What is sold stands in it all the same.
    PlanRecord endless{.content = QString(), .deviceLimit = 3};
    for (int i = 0; i < 5'000; ++i)
        *endless.content += QString::number(i) + u'\n';
    const QStringList lines = planFeatures(endless, lookupStringsForLocale({QStringLiteral("en"), {}}));
    // 5,000 lines went in, and the device limit still comes last.
    EXPECT_LT(lines.size(), 50);
    EXPECT_EQ(lines.last(), u"3 devices");
}

} // namespace vossik
