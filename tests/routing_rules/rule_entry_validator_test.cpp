#include "routing_rules/rule_entry_validator.h"

#include <gtest/gtest.h>

using namespace vossik;

TEST(RuleEntryValidator, GivesTheServiceFormOrWhyThereIsNone) {
    const std::string label64(64, 'a');
    const std::string regexp480 = "regexp:" + std::string(480, 'x');
    const struct {
        std::string entry;
        std::string expected;
    } cases[] = {
        {"domain:*.Example.test.", "domain:example.test"},
        {"full:+.a.test", "full:a.test"},
        {"DOMAIN-SUFFIX,\"A.test\",DIRECT", "domain:a.test"},
        {"keyword:'Foo'", "keyword:foo"},
        {"regexp:^A$", "regexp:^A$"},
        {regexp480, regexp480},
        {"geoip:CN", "ip:geoip:cn"},
        {"geosite:category-games@CN", "geosite:category-games@cn"},
        {"10.0.0.1", "ip:10.0.0.1/32"},
        {"2001:DB8::1", "ip:2001:db8::1/128"},
        {"10.0.0.0/08", "ip:10.0.0.0/8"},
        {"10.0.0.0/x", "ip:10.0.0.0/x"},
        {"domain:*.", "emptyDomain"},
        {"domain:a*b.test", "characterInDomain *"},
        {"domain:a..b.test", "emptyLabel"},
        {"domain:" + label64 + ".test", "longLabel " + label64},
        {"domain:" + std::string(254, 'a'), "longDomain"},
        {"keyword:foo bar", "spaceInKeyword"},
        {"keyword:a,b", "characterInKeyword ,"},
        {"keyword:" + std::string(129, 'a'), "longKeyword"},
        {regexp480 + "x", "longExpression"},
        {"geoip:cn@x", "invalidGeoip"},
        {"keyword:a#b", "commentSign"},
        {"[section]", "firstCharacter ["},
        {"keyword:a\tb", "controlCharacter"},
        {"regexp:a\u0085b", "controlCharacter"},
        {" '' ", "emptyEntry"},
        {"regexp:" + std::string(506, 'x'), "longEntry"},
    };
    for (const auto& c : cases) {
        const UploadCheck check = RuleEntryValidator::checkHost(QString::fromStdString(c.entry));
        const QString reason = (name(check.reason.cause) + u' ' + check.reason.blamed).trimmed();
        EXPECT_EQ((check.isUploadable() ? check.serviceForm : reason).toStdString(), c.expected) << c.entry;
    }
    EXPECT_EQ(RuleEntryValidator::checkRawEntry(QString(512, u'x')), LocalOnlyReason());
}
