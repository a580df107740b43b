#include "platform/text/xml.h"

#include <gtest/gtest.h>

namespace zar {
namespace {

// Names of files are any bytes, and one of them must not spoil a whole document.
TEST(Xml, keepsWhateverANameHolds) {
    std::string all;
    for (int byte = 1; byte < 256; ++byte) all += static_cast<char>(byte);
    for (const std::string& value :
         {all, std::string("<\"&'\">\t\r\n "), std::string("caf\xE9 \xC3\xA9 \xE2\x82\xAC \xF0\x9F\x98\x80"),
          std::string("\xEF\xBF\xBE\xEF\xBF\xBF\xED\xA0\x80"),
          std::string("\xF4\x8F\xBF\xBF\xF4\x8F\xBB\xBF\xF4")}) {
        XmlElement element{"A"};
        element.add("B").set("name", std::string_view(value)).set("other", std::string_view("x"));
        const std::optional<XmlElement> back = readXml(element.text());
        ASSERT_TRUE(back);
        EXPECT_EQ(back->elements.at(0).get("name"), value);
        EXPECT_EQ(back->elements.at(0).get("other"), "x");
    }
}

}  // namespace
}  // namespace zar
