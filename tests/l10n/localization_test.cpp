/*
 * Checks how a locale leads to its strings, how values are put into them, and how widgets learn of
 * a change. Two ways to a locale are kept apart: the lookup, which reduces a name to the nearest
 * strings or throws, and the resolver, which goes through the user's preferred languages and ends
 * at English. The last test shows one widget tree in two locales, one after the other.
 */
#include "l10n/localization.h"

#include "base/error.h"
#include <gtest/gtest.h>

using namespace vossik;

namespace {

const AppLocalizations& stringsOf(const char16_t* name) {
    return lookupStringsForLocale(Locale::fromName(name));
}

} // namespace

// The names come with hyphens, underscores or an encoding. Traditional script alone is not enough
// for zh_TW, as zh_Hant gives zh. The old code "in" for Indonesian is understood, while "iw" has
// to throw and not turn into English.
TEST(Localization, EveryLocaleFindsItsStrings) {
    const struct {
        const char16_t* locale;
        const char16_t* strings;
    } cases[] = {{u"zh_TW", u"zh_TW"}, {u"zh-Hant-TW", u"zh_TW"}, {u"zh", u"zh"},          {u"zh_HK", u"zh"},
                 {u"zh_Hant", u"zh"},  {u"pt_BR", u"pt"},         {u"en_GB.UTF-8", u"en"}, {u"in", u"id"}};
    for (const auto& c : cases)
        EXPECT_EQ(stringsOf(c.locale).localeName(), QStringView(c.strings));

    EXPECT_THROW(stringsOf(u"iw"), ArgumentError);
}

TEST(Localization, MissingTextsFallBack) {
    EXPECT_EQ(stringsOf(u"de").retry(), QStringLiteral("Erneut versuchen"));
    // German has its own text for retry() but none for this one, so the English text appears.
    EXPECT_EQ(stringsOf(u"de").save(), QStringLiteral("Save"));
    EXPECT_EQ(stringsOf(u"zh_TW").save(), QStringLiteral("儲存"));
    EXPECT_EQ(stringsOf(u"zh_TW").billingOneTime(), QStringLiteral("一次性"));
}

TEST(Localization, ValuesAreJoinedInAsTheyAre) {
    EXPECT_EQ(stringsOf(u"en").systemProxyInactiveManualPorts(21081, 21080),
              QStringLiteral("System proxy is inactive or could not be verified. Connections are retained. "
                             "Set your app proxy manually: HTTP 127.0.0.1:21081 · SOCKS 127.0.0.1:21080"));
    // The values look like placeholders themselves. If they were put in one after the other, the
    // second would land in the "%2" that the first has brought along.
    EXPECT_EQ(stringsOf(u"ar").verificationFailedWithCode(QStringLiteral("%2"), QStringLiteral("{code} %1")),
              QStringLiteral("فشل التحقق (%2): {code} %1"));
    EXPECT_EQ(stringsOf(u"en").pingSuccessCount(QStringLiteral("2"), QStringLiteral("3")),
              QStringLiteral("Success: 2/3"));
}

TEST(Localization, ConnectErrorsReadAsWritten) {
    EXPECT_EQ(stringsOf(u"zh_TW").localProxyPortsInUse(QStringLiteral("21080, 21081")),
              QStringLiteral("本機代理連接埠 21080, 21081 已被占用。請關閉占用連接埠的程式，"
                             "或在「設定 → 本機代理」中修改連接埠。"));
    EXPECT_EQ(stringsOf(u"ar").networkUnavailable(),
              QStringLiteral("الشبكة غير متاحة. تحقق من الاتصال المحلي ثم أعد المحاولة."));
    EXPECT_EQ(stringsOf(u"zh").diagnosticCode(QStringLiteral("TV-C000")), QStringLiteral("诊断码：TV-C000"));
}

// The order of preference beats a closer match: zh_HK comes first and gives zh although zh_TW
// follows. French is passed over, and pt ends at English although the lookup has strings for it.
TEST(Localization, PreferredLanguagesLeadToASupportedLocale) {
    const struct {
        QList<const char16_t*> preferred;
        const char16_t* resolved;
    } cases[] = {{{}, u"en"},
                 {{u"zh_HK", u"zh_TW"}, u"zh"},
                 {{u"fr_FR", u"zh-Hant-TW", u"en"}, u"zh_TW"},
                 {{u"ar_EG"}, u"ar"},
                 {{u"pt"}, u"en"}};
    for (const auto& c : cases) {
        QList<Locale> preferred;
        for (const char16_t* name : c.preferred)
            preferred += Locale::fromName(name);
        EXPECT_EQ(resolveLocale(preferred).name(), QStringView(c.resolved));
    }
    EXPECT_EQ(localeFromLanguageSetting(QStringLiteral("zh_TW")), Locale::fromName(u"zh_TW"));
    // A setting must name a supported locale exactly: en_GB is not reduced to en here, as the
    // lookup does.
    for (const QString& code : {QStringLiteral("auto"), QString(), QStringLiteral("en_GB")})
        EXPECT_FALSE(localeFromLanguageSetting(code));
}

TEST(Localization, WidgetsFollowTheirRoot) {
    struct Label : QLabel {
        using QLabel::QLabel;
        void changeEvent(QEvent* event) override {
            // The strings are used without a null check, so they must be in place before this
            // event is sent.
            if (event->type() == QEvent::LanguageChange)
                setText(appStringsOf(this)->retry());
        }
    };
    QWidget root;
    // A dialog is a window of its own, and Qt does not pass a parent's layout direction on to
    // windows, so the label shows whether the change gets that far.
    auto* dialog = new QDialog(&root);
    auto* label = new Label(dialog);
    EXPECT_EQ(appStringsOf(label), nullptr);
    EXPECT_FALSE(isChineseLocale(label));

    showInLocale(root, Locale::fromName(u"ar"));
    EXPECT_EQ(label->text(), QStringLiteral("إعادة المحاولة"));
    EXPECT_TRUE(label->isRightToLeft());
    EXPECT_EQ(pickZhEn(label, QStringLiteral("中"), QStringLiteral("en")), QStringLiteral("en"));

    // Going on from Arabic shows that the right-to-left direction is taken back as well.
    showInLocale(root, Locale::fromName(u"zh_TW"));
    EXPECT_EQ(label->text(), QStringLiteral("重試"));
    EXPECT_FALSE(label->isRightToLeft());
    EXPECT_EQ(pickZhEn(label, QStringLiteral("中"), QStringLiteral("en")), QStringLiteral("中"));
}
