#include "options/statements/object_kinds.h"

#include <gtest/gtest.h>

#include "base/codes.h"
#include "object/product_levels.h"
#include "options/codes.h"
#include "options/files/option_lines.h"
#include "options/table/option_text.h"
#include "platform/test_machine.h"
#include "platform/text/text.h"
#include "settings/client_options.h"
#include "system/machine/system_objects.h"
#include "system/machine/writer_names.h"

namespace zar {
namespace {

class Session : public ObjectKindSession {
public:
    bool hasFunction(std::uint8_t function) override { return function <= newest; }
    bool actsForAnotherNode() override { return proxy; }
    Options options() override { return set.read(); }

    std::uint8_t newest = 60;
    bool proxy = false;
    OptionSet set;
};

TEST(ObjectKinds, areCheckedAgainstMachineServerAndStatements) {
    const TestMachine machine;
    Session session;
    constexpr std::uint8_t registry = 34;
    const auto check = [&](std::uint8_t code, OperationKind kind = OperationKind::incremental) {
        return clmCheckNodeType(code, kind, session);
    };
    EXPECT_EQ(check(1), rc::success);
    EXPECT_EQ(check(0), rc::kindNotSupported);
    EXPECT_EQ(check(42), rc::kindNotSupported);
    EXPECT_EQ(check(9), rc::kindNotSupported);   // no plug-in for images
    EXPECT_EQ(check(14), rc::kindNotSupported);  // no directory service
    EXPECT_EQ(check(registry), rc::success);
    EXPECT_EQ(check(registry, OperationKind::archive), rc::kindNotSupported);
    session.newest = 14;
    EXPECT_EQ(check(registry), rc::serverLacksFunction);
    session.newest = 60;
    clientOptions options;
    OptionInput input(options);
    EXPECT_EQ(optSetOptionText(input, u"EXCLUDE.SYSTEMOBJECT REGISTRY", optionSource::file), rc::success);
    EXPECT_EQ(optSetOptionText(input, u"EXCLUDE.SYSTEMSERVICE BITS", optionSource::file), rc::success);
    session.set.publish(std::move(options));
    EXPECT_EQ(check(registry), rc::objectExcluded);
    EXPECT_EQ(clmIsSysServiceIncluded(u"bits", *session.options()), rc::objectExcluded);
    session.proxy = true;
    EXPECT_EQ(check(registry), rc::notForProxy);
    EXPECT_EQ(check(1), rc::success);
}

TEST(ObjectKinds, haveNamesCodesAndAnOrder) {
    std::uint32_t kinds = 0x60;
    EXPECT_EQ(clmNextSysObjType(kinds), 0x40u);
    EXPECT_EQ(clmNextSysObjType(kinds), 0x20u);
    EXPECT_EQ(clmNextSysObjType(kinds), 0u);
    EXPECT_EQ(clmSysObjTypeToCode(0x20000), 34);
    EXPECT_EQ(clmSysObjTypeToCode(0x400), 13);
    EXPECT_EQ(clmSysObjCodeToType(34), 0x20000u);
    EXPECT_EQ(clmWriterByName(u"wmi writer")->keyword, u"WMI");
    EXPECT_EQ(clmWriterByKeyword(u"clusterdb")->name, u"Cluster Database");
    EXPECT_EQ(clmWriterByKeyword(u"clusterdb", WriterGroup::service)->name, u"Cluster Service Writer");
    EXPECT_EQ(clmWriterByName(u"WMI Writer", WriterGroup::system), nullptr);
    EXPECT_EQ(clmWriterByTitle(15061, WriterGroup::system)->keyword, u"REGISTRY");

    const ProductLevel level = utGetServerProduct(44, 0x81);
    EXPECT_EQ(level.version * 100 + level.release * 10 + level.level, 714);
    EXPECT_EQ(level.sublevel, 1);
    EXPECT_TRUE(level.marked);
    EXPECT_TRUE(utGetServerProduct(31, 0).productName.empty());
    EXPECT_EQ(utGetServerVersionCode(8, 1, 0, 4), 51);
}

TEST(OptionText, readsSizes) {
    struct {
        const char16_t* text;
        std::uint64_t bytes;
        Rc rc;
    } const cases[] = {
        {u"10K", 10240, {}},
        {u"10KB", 10240, {}},
        {u"0x10M", 16777216, {}},
        {u"15e", std::uint64_t{15} << 60, {}},
        {u"16E", 0, rc::invalidParameter},
        {u"5X", 5, rc::invalidParameter},
        {u"-1", 0, rc::invalidParameter},
        {u"99999999999999999999", ~std::uint64_t{0}, rc::invalidParameter},
        {u"", 0, rc::invalidParameter},
    };
    for (const auto& c : cases) {
        std::uint64_t bytes = 0;
        EXPECT_EQ(utParseSizeWithUnit(c.text, bytes), c.rc) << toUtf8(c.text);
        EXPECT_EQ(bytes, c.bytes) << toUtf8(c.text);
    }
}

}  // namespace
}  // namespace zar
