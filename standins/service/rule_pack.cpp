/*
 * Translates between the service's JSON and the client library's rule types, so that packs, rule
 * files and single rules all pass through the client's own code. The functions stand alone: two
 * build a pack and encode it, one reads a text into entries, one brings a host to a comparable
 * form. Nothing is kept between calls.
 */
#include "rule_pack.h"
#include "routing_rules/local_rule_changes.h"
#include "routing_rules/rule_entry_validator.h"
#include "routing_rules/rule_file_parse.h"
#include <QUrl>

namespace standin {

std::string encodeRulePack(const std::string& json, const std::string& airport) {
    return vossik::RoutingRulesPack::fromInlineJson(
               vossik::Json::parse(json), QString::fromStdString(airport), std::chrono::system_clock::now())
        .encodeBinary()
        .toStdString();
}

std::string encodeRuleEntries(const nlohmann::json& entries, const std::string& defaultAction,
                              const std::string& airport, int64_t time) {
    // One moment serves for both the empty file and the changes; a look at the clock would make
    // equal entries give different bytes.
    const std::chrono::sys_seconds moment{std::chrono::seconds(time)};
    vossik::RuleEntryMutation changes;
    for (const nlohmann::json& entry : entries) {
        const std::string action = entry.value("action", defaultAction);
        changes.add += {QString::fromStdString(entry.at("host")),
                        vossik::ruleActionOf(QString::fromStdString(action)).value()};
    }
    return vossik::applyLocalChanges(
               vossik::RoutingRulesPack::emptyLocalFile(QString::fromStdString(airport), moment), changes,
               moment)
        .rules.encodeBinary()
        .toStdString();
}

// A parsed entry does not tell whether its action was written or assumed, so the text is parsed
// twice with different defaults. A line that names direct gives direct both times and keeps it; a
// bare one gives direct, then proxy, and goes without. Both parses have to yield the same entries
// in the same order.
nlohmann::json readRuleFile(const std::string& text) {
    const QString content = QString::fromStdString(text);
    const auto entries = vossik::parseRuleFileText(content, vossik::RuleAction::direct).entries;
    const auto others = vossik::parseRuleFileText(content, vossik::RuleAction::proxy).entries;
    nlohmann::json list = nlohmann::json::array();
    for (qsizetype i = 0; i < entries.size(); ++i) {
        nlohmann::json entry = {{"host", entries[i].host.toStdString()}};
        if (entries[i].action == others[i].action) {
            entry["action"] = vossik::wireText(entries[i].action).toStdString();
        }
        list.push_back(entry);
    }
    return list;
}

nlohmann::json checkRule(const std::string& host) {
    const vossik::UploadCheck check = vossik::RuleEntryValidator::checkHost(QString::fromStdString(host));
    if (!check.isUploadable()) {
        return {{"reason", vossik::name(check.reason.cause).toStdString()}};
    }
    // It also knows that a domain in another script has a second way to write it, which the client does not.
    const qsizetype colon = check.serviceForm.indexOf(u':');
    // Without a colon indexOf gives -1, so mid(0) takes the whole form and first(0) nothing. Only
    // the part behind a colon is converted: "bücher" becomes "xn--bcher-kva". An empty result
    // means that toAce could not convert it, and the form stays.
    const QByteArray ascii = QUrl::toAce(check.serviceForm.mid(colon + 1));
    const QString form =
        ascii.isEmpty() ? check.serviceForm : check.serviceForm.first(colon + 1) + QString::fromLatin1(ascii);
    return {{"form", form.toStdString()}};
}

} // namespace standin
