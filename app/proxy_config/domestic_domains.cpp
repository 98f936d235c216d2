#include "proxy_config/domestic_domains.h"

namespace vossik {

const RuleTextList& builtinDomesticDomains() {
    static const RuleTextList domains = [] {
        RuleTextList list;
        for (const char* domain : {
                 "amemv.com",       "bdurl.net",        "bdxiguaimg.com",    "bdxiguastatic.com",
                 "bdxiguavod.com",  "bytecdn.cn",       "bytecdntp.com",     "bytedance.com",
                 "bytedance.net",   "bytedns.net",      "byteeffecttos.com", "bytegecko.com",
                 "byteimg.com",     "bytescm.com",      "bytetos.com",       "douyin.com",
                 "douyincdn.com",   "douyinliving.com", "douyinpic.com",     "douyinstatic.com",
                 "douyinvod.com",   "ecombdapi.com",    "ecombdimg.com",     "feishu.cn",
                 "feishucdn.com",   "huoshan.com",      "huoshanzhibo.com",  "idouyinvod.com",
                 "iesdouyin.com",   "ixigua.com",       "ixiguavideo.com",   "jinritemai.com",
                 "oceanengine.com", "pstatp.com",       "snssdk.com",        "toutiao.com",
                 "toutiaoapi.com",  "toutiaocdn.com",   "toutiaoimg.com",    "toutiaovod.com",
                 "volccdn.com",     "volcengine.com",   "volces.com",        "zijieapi.com",
                 "zijieimg.com",
             })
            list.push_back(QByteArray("domain:") + domain);
        return list;
    }();
    return domains;
}

} // namespace vossik
