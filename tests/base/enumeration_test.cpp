/*
 * Checks that the macro's values turn into names and back.
 */
#include "base/enumeration.h"

#include <gtest/gtest.h>

namespace {

VOSSIK_ENUMERATION(Fruit, apple, redPear, plum);

} // namespace

TEST(Enumeration, ValuesHaveTheirNames) {
    using namespace vossik;
    EXPECT_EQ(name(Fruit::redPear), QStringLiteral("redPear"));
    EXPECT_EQ(textForm(Fruit::plum), QStringLiteral("Fruit.plum"));
    EXPECT_EQ(valueNamed<Fruit>(u"redPear"), Fruit::redPear);
    // The lookup takes one whole name in its exact case: a part, a list or empty text gives no
    // value.
    for (const char16_t* other : {u"", u"redpear", u"apple, redPear", u"Pear"})
        EXPECT_FALSE(valueNamed<Fruit>(other));
}
