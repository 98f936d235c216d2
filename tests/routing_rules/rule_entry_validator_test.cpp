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
        {"domain:*.", "域名为空"},
        {"domain:a*b.test", "域名不能包含 \"*\""},
        {"domain:a..b.test", "域名有空的分段（连续的点）"},
        {"domain:" + label64 + ".test", "域名分段 \"" + label64 + "\" 超过 63 字节"},
        {"domain:" + std::string(254, 'a'), "域名超过 253 字节"},
        {"keyword:foo bar", "关键词不能包含 空格"},
        {"keyword:a,b", "关键词不能包含 \",\""},
        {"keyword:" + std::string(129, 'a'), "关键词超过 128 字节"},
        {regexp480 + "x", "正则超过 480 个字符"},
        {"geoip:cn@x", "geoip 标签只能是字母、数字、下划线和连字符（不支持 @ 属性）"},
        {"keyword:a#b", "不能包含 #（服务端会当成注释截断）"},
        {"[section]", "不能以 [ 开头（服务端会当成注释/节标题整行丢弃）"},
        {"keyword:a\tb", "含控制字符"},
        {"regexp:a\u0085b", "含控制字符"},
        {" '' ", "内容为空"},
        {"regexp:" + std::string(506, 'x'), "整条超过 512 字节"},
    };
    for (const auto& c : cases) {
        const UploadCheck check = RuleEntryValidator::checkHost(QString::fromStdString(c.entry));
        EXPECT_EQ((check.isUploadable() ? check.serviceForm : check.reason).toStdString(), c.expected)
            << c.entry;
    }
    EXPECT_TRUE(RuleEntryValidator::checkRawEntry(QString(512, u'x')).isEmpty());
}
