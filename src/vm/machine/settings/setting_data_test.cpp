/*
 * Compares the exact XML text that the setting objects give: the escapes and line breaks of
 * elements, the prefix chosen for a property, and a disk's two forms, as an item of the hardware
 * and as a Disk element. Whole strings are compared, so a change in the order of attributes or in
 * a line feed shows up here.
 */
#include "vm/machine/settings/setting_data.h"

#include <gtest/gtest.h>

namespace zar {
namespace {

TEST(CIMElement, isWrittenByLines) {
    // The line feed in the value must come out as a character reference, since the element has to
    // stay on one line.
    const CIMElement value{"ElementName", "a<b&\"c\"\n<Item>", "rasd:", {{"k", "it's"}}};
    EXPECT_EQ(
        value.toXML(),
        "<rasd:ElementName k=\"it&apos;s\">a&lt;b&amp;&quot;c&quot;&#10;&lt;Item&gt;</rasd:ElementName>\n");
    const CIMElement nested{"A", {}, {}, {}, {CIMElement{"B", {}, {}, {}, {CIMElement{"C"}}}}};
    EXPECT_EQ(nested.toXML(), "<A>\n<B>\n<C></C>\n</B>\n</A>\n");
}

TEST(SettingData, propertiesOfTheHostAreMarked) {
    CIM_ResourceAllocationSettingsData memory("msvm:");
    memory.add("ResourceType", "4");
    memory.add("VirtualQuantity", "2048");
    memory.add("DynamicMemoryEnabled", "false");
    EXPECT_EQ(memory.toXML(),
              "<Item>\n<rasd:ResourceType>4</rasd:ResourceType>\n"
              "<rasd:VirtualQuantity>2048</rasd:VirtualQuantity>\n"
              "<msvm:DynamicMemoryEnabled ovf:required=\"false\">false</msvm:DynamicMemoryEnabled>\n</Item>");
    CIM_EthernetPortAllocationSettingData card("msvm:");
    card.add("Caption", "x");
    card.add("PortVID", "3");
    // Both are standard properties in this class, so neither takes the msvm: given to the
    // constructor.
    EXPECT_EQ(card.elements[0].nsPrefix + card.elements[1].nsPrefix, "epasd:epasd:");
}

TEST(SettingData, aDiskTellsHowItsFileIsMade) {
    CIM_StorageAllocationSettingData disk("msvm:");
    disk.add("HostResource", "C:\\a.vhdx");
    disk.fileId = "d1";
    disk.format = "f";
    EXPECT_EQ(disk.toXML(),
              "<StorageItem>\n<sasd:HostResource>ovf:/disk/d1</sasd:HostResource>\n</StorageItem>");
    // The path gives way to the file's identifier only in the output; the stored element keeps it.
    EXPECT_EQ(disk.elements[0].value, "C:\\a.vhdx");
    disk.page83Data = "p";
    // Adds nothing, so the entry with the two bytes is the one at index 0 below.
    disk.addUserMetadata("{g}", {});
    const std::vector<std::uint8_t> bytes = {0x0A, 0xFF};
    disk.addUserMetadata("{g}", bytes);
    EXPECT_EQ(
        disk.diskToXML(3),
        "<Disk ovf:format=\"f\" ovf:capacityAllocationUnits=\"bytes\" ovf:fileref=\"d1\" ovf:diskId=\"3\" "
        "ovf:capacity=\"\" ovf:populatedSize=\"\">\n"
        "<krv:Page83Data ovf:required=\"false\">p</krv:Page83Data>\n<krv:UserMetadataGroup>\n"
        "<krv:UserMetadata krv:guid=\"{g}\">0AFF</krv:UserMetadata>\n</krv:UserMetadataGroup>\n</Disk>\n");
    EXPECT_EQ(disk.userMetadata[0].data(), bytes);
    EXPECT_EQ((OVFFile{"d1", "a&b.vhdx", "1024"}).toXML(),
              "<ovf:File ovf:id=\"d1\" ovf:href=\"a&amp;b.vhdx\" ovf:size=\"1024\"></ovf:File>\n");
}

}  // namespace
}  // namespace zar
