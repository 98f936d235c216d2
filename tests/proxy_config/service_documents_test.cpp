#include "proxy_config/service_documents.h"

#include <gtest/gtest.h>

namespace vossik {

TEST(ServiceDocuments, AreReadUnderEitherName) {
    EXPECT_EQ(h2Profiles({{"h2_profiles", " a "}, {"h2Profiles", "b"}}), QStringLiteral("a"));
    EXPECT_EQ(h2Profiles({{"h2Profiles", {{"a", 1}}}}), QStringLiteral(R"({"a":1})"));
    for (const Json& empty : {Json("{}"), Json("  "), Json::object(), Json(3), Json()})
        EXPECT_EQ(tlsClientHelloSpecs({{"tls_clienthello_specs", empty}}), std::nullopt);
}

} // namespace vossik
