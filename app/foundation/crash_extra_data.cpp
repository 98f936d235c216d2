/*
 * Cuts and redacts the additional data of a crash report. Every entry first passes through a
 * recursive copy that limits depth, element count and text length. The copies are then put in
 * order of importance, and entries are dropped from the end until the whole fits.
 */
#include "foundation/crash_extra_data.h"

#include "base/text.h"
#include "foundation/redaction.h"

namespace vossik {

namespace {

constexpr int deepestData = 3;
constexpr std::size_t mostElements = 32;

Json sanitized(const Json& value, int depth);

void putSanitized(Json& map, const std::string& name, const Json& value, int depth) {
    // Names that become equal after cutting and redaction share one entry, and the later value
    // wins.
    map[key(redactCrashText(truncated(QString::fromStdString(name), 64)))] = sanitized(value, depth);
}

Json sanitized(const Json& value, int depth) {
    if (value.is_null() || value.is_number() || value.is_boolean())
        return value;
    if (value.is_string())
        return redactCrashText(truncated(textForm(value), 512));
    // Values of the top object have depth 0. In {"a":{"b":{"c":{"d":{}}}}} the value of "d" has
    // depth 3 and is replaced by this text.
    if (depth >= deepestData)
        return "[nested data omitted]";
    Json result = value.is_object() ? Json::object() : Json::array();
    for (const auto& [name, element] : value.items()) {
        if (result.size() == mostElements)
            break;
        if (value.is_object())
            putSanitized(result, name, element, depth + 1);
        else
            result.push_back(sanitized(element, depth + 1));
    }
    return result;
}

} // namespace

Json sanitizedCrashData(const Json& data) {
    constexpr std::size_t mostEntries = 64;
    constexpr qsizetype largestData = 16 << 10;
    Json all = Json::object();
    for (const auto& [name, value] : data.items())
        putSanitized(all, name, value, 0);

    Json result = Json::object();
    for (const char* name :
         {"crash_type", "kill_class", "process_exit_reason", "process_exit_reason_code",
          "process_exit_status", "process_exit_importance", "process_exit_pss_kb", "process_exit_rss_kb",
          "detection_method", "exit_time_source", "rom", "manufacturer", "brand"})
        if (const Json* const value = member(all, name))
            result[name] = *value;
    for (const auto& [name, value] : all.items())
        if (!result.contains(name))
            result[name] = value;
    // The size is measured anew after each removal, since both limits must hold.
    while (result.size() > mostEntries || jsonBytes(result).size() > largestData)
        result.erase(std::prev(result.end()));
    return result;
}

QString truncated(const QString& text, qsizetype limit) {
    // The mark comes on top of the limit: 600 units cut to 512 can give 526.
    return text.size() <= limit ? text : cutUnits(text, limit) + QStringLiteral("...[truncated]");
}

} // namespace vossik
