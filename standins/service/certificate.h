// The service's own root, and the certificate that it signs for 127.0.0.1 and localhost.
#pragma once

#include <filesystem>
#include <string>

namespace standin {

struct Certificates {
    std::string root; // all in PEM
    std::string certificate;
    std::string key;
};

// The root is made once and kept in the folder, so that a client that trusts it need not learn a new one.
Certificates makeCertificates(const std::filesystem::path& folder);

} // namespace standin
