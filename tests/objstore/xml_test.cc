// What a store answers is read, but never blown up.
#include "objstore/xml.h"

#include <gtest/gtest.h>

TEST(Xml, ADocumentWithEntitiesOfItsOwnIsNone) {
    EXPECT_EQ(XmlDocument("<Error><Code>a &amp; b</Code></Error>").root().text_of("Code"), "a & b");
    std::string text = "<!DOCTYPE r [<!ENTITY a \"" + std::string(100000, 'A') + "\">]><Error><Code>";
    for (int i = 0; i < 100; i++) text += "&a;";
    EXPECT_FALSE(XmlDocument(text + "</Code></Error>").root());
}
