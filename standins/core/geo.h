// The named sets of domains and networks that "geosite:" and "geoip:" rules refer to.
#pragma once

#include "support.h"
#include <filesystem>
#include <map>
#include <vector>

namespace standin {

// One data file: lines of a set's name, a blank and one rule. The first line tells it from other data.
struct GeoFile {
    std::map<std::string, std::vector<std::string>> sets;
    std::string digest;
    std::uintmax_t size = 0;
    bool loaded = false;

    static GeoFile read(const std::filesystem::path& path);
    const std::vector<std::string>& rules(std::string name) const;
    Json names() const;
};

struct GeoData {
    GeoFile sites;
    GeoFile networks;

    Json capability() const;
};

} // namespace standin
