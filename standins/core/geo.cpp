#include "geo.h"
#include <fstream>
#include <openssl/sha.h>
#include <sstream>

namespace standin {

GeoFile GeoFile::read(const std::filesystem::path& path) {
    GeoFile result;
    std::ifstream file(path, std::ios::binary);
    std::string line;
    if (!file || !std::getline(file, line) || line != "# vlkcore stand-in geo data") {
        return result;
    }
    std::ostringstream content;
    content << file.rdbuf();
    const std::string text = line + '\n' + content.str();
    unsigned char digest[SHA256_DIGEST_LENGTH];
    SHA256(reinterpret_cast<const unsigned char*>(text.data()), text.size(), digest);
    result.digest = hexText(digest, sizeof digest);
    result.size = text.size();
    result.loaded = true;
    std::istringstream lines(content.str());
    for (std::string name, rule; lines >> name >> rule;) {
        result.sets[name].push_back(rule);
    }
    return result;
}

const std::vector<std::string>& GeoFile::rules(std::string name) const {
    static const std::vector<std::string> none;
    const auto found = sets.find(lowerCase(std::move(name)));
    return found == sets.end() ? none : found->second;
}

Json GeoFile::names() const {
    Json names = Json::array();
    for (const auto& [name, rules] : sets) {
        names.push_back(name);
    }
    return names;
}

Json GeoData::capability() const {
    return {{"site",
             {{"loaded", sites.loaded},
              {"sha256", sites.digest},
              {"regex_v1", true},
              {"deferred", false},
              {"size_bytes", sites.size},
              {"category_count", sites.sets.size()},
              {"available_categories", sites.names()}}},
            {"ip",
             {{"loaded", networks.loaded},
              {"country_count", networks.sets.size()},
              {"available_countries", networks.names()}}}};
}

} // namespace standin
