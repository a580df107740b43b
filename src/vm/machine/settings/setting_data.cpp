/*
 * Writes the settings, disks and files of a machine's description as XML. Constant tables tell
 * which properties a class of settings knows, and add() asks them for the prefix of an element
 * when it is added; toXML() later writes the elements in that same order. Disks and files are put
 * together as a CIMElement when their text is wanted. CIMElement::toXML() does the escaping, so
 * values are handed over as they are and must not be escaped before.
 */
#include "vm/machine/settings/setting_data.h"

#include <algorithm>
#include <cstdlib>

#include "base/text/strings.h"
#include "vm/machine/descriptor_text.h"

namespace zar {
namespace {

// clang-format off
constexpr std::string_view managedElement[] = {"Caption", "Description", "ElementName"};
// A list has only what its class adds; the rest is found through the class it extends. A property
// missing here is still written, but with the caller's prefix and as not required.
constexpr std::string_view settingData[] = {"InstanceID"};
constexpr std::string_view virtualSystem[] = {
    "AutomaticRecoveryAction", "AutomaticShutdownAction", "AutomaticStartupAction", "AutomaticStartupActionDelay",
    "AutomaticStartupActionSequenceNumber", "ConfigurationDataRoot", "ConfigurationFile", "ConfigurationID",
    "CreationTime", "LogDataRoot", "Notes", "RecoveryFile", "SnapshotDataRoot", "SuspendDataRoot",
    "SwapFileDataRoot", "VirtualSystemIdentifier", "VirtualSystemType"};
constexpr std::string_view resource[] = {
    "Address", "AddressOnParent", "AllocationUnits", "AutomaticAllocation", "AutomaticDeallocation", "Connection",
    "ConsumerVisibility", "HostResource", "Limit", "MappingBehavior", "OtherResourceType", "Parent", "PoolID",
    "Reservation", "ResourceType", "ResourceSubType", "VirtualQuantity", "VirtualQuantityUnits", "Weight"};
constexpr std::string_view storage[] = {
    "Access", "HostExtentName", "HostExtentNameFormat", "HostExtentNameNamespace", "HostExtentStartingAddress",
    "HostResourceBlockSize", "OtherHostExtentNameFormat", "OtherHostExtentNameNamespace",
    "VirtualResourceBlockSize"};
constexpr std::string_view ethernetPort[] = {
    "AllowedPriorities", "AllowedToReceiveMACAddresses", "AllowedToReceiveVLANs", "AllowedToTransmitMACAddresses",
    "AllowedToTransmitVLANs", "DefaultPortVID", "DefaultPriority", "DesiredVLANEndpointMode", "GroupID",
    "ManagerID", "NetworkPortProfileID", "NetworkPortProfileIDType", "OtherEndpointMode",
    "OtherNetworkPortProfileIDTypeInfo", "PortCorrelationID", "PortVID", "Promiscuous", "ReceiveBandwidthLimit",
    "ReceiveBandwidthReservation", "SourceMACFilteringEnabled"};

// A class stands after the one it extends, whose address it takes. This one and the next have no
// element name and no prefix: their elements are written bare, with nothing around them.
constexpr SettingClass managedElementClass{u"CIM_ManagedElement", "", "", nullptr, managedElement};
constexpr SettingClass settingDataClass{u"CIM_SettingData", "", "", &managedElementClass, settingData};
constexpr SettingClass virtualSystemClass{
    u"CIM_VirtualSystemSettingData", "System", "vssd:", &settingDataClass, virtualSystem};
constexpr SettingClass resourceClass{
    u"CIM_ResourceAllocationSettingData", "Item", "rasd:", &settingDataClass, resource};
// Extends resourceClass, so it knows "Limit" and "Caption" too. They get this class's own prefix,
// "sasd:Limit", not that of the class that lists them.
constexpr SettingClass storageClass{
    u"CIM_StorageAllocationSettingData", "StorageItem", "sasd:", &resourceClass, storage};
constexpr SettingClass ethernetPortClass{
    u"CIM_EthernetPortAllocationSettingData", "EthernetPortItem", "epasd:", &resourceClass, ethernetPort};
// clang-format on

// Any reader of XML gets back what it was: the engine's own "|0A" for a line's end is not used here.
std::string asXml(std::string_view text) {
    std::string xml;
    // Goes byte by byte, so ovfXmlEscape never sees a character of several bytes as a whole. Of
    // "|0A" only the bar is replaced, and the rest follows in the next rounds: "a|0Ab" becomes
    // "a&#124;0Ab".
    for (std::size_t i = 0; i < text.size(); ++i)
        if (text[i] == '\n')
            xml += "&#10;";
        else if (text.substr(i).starts_with("|0A"))
            xml += "&#124;";
        else
            xml += ovfXmlEscape(text.substr(i, 1));
    return xml;
}

// Tells a reader of OVF that it may skip an element it does not know.
const std::pair<std::string, std::string> notRequired{"ovf:required", "false"};

}  // namespace

std::string CIMElement::toXML() const {
    // Nothing is put between the two, so a prefix has to bring its colon.
    const std::string tag = nsPrefix + name;
    std::string out = "<" + tag;
    for (const auto& [attribute, text] : attributes) out += " " + attribute + "=\"" + asXml(text) + "\"";
    out += ">" + asXml(value);
    // A text wins over children, which are then left out. With neither, the start and end tags
    // stand on one line.
    if (value.empty() && !children.empty()) {
        out += "\n";
        for (const CIMElement& child : children) out += child.toXML();
    }
    return out + "</" + tag + ">\n";
}

bool SettingClass::has(std::string_view property) const {
    // Looks in the class's own list first, then up through the classes it extends until there is
    // none. Case matters.
    return std::ranges::find(properties, property) != properties.end() || (extends && extends->has(property));
}

// The constructors differ in the table they hand on. extNsPrefix is for properties that this table
// does not know.
CIM_ManagedElement::CIM_ManagedElement(std::string_view extNsPrefix)
    : CIM_ManagedElement(managedElementClass, extNsPrefix) {}
CIM_VirtualSystemSettingData::CIM_VirtualSystemSettingData(std::string_view extNsPrefix)
    : CIM_ManagedElement(virtualSystemClass, extNsPrefix) {}
CIM_ResourceAllocationSettingsData::CIM_ResourceAllocationSettingsData(std::string_view extNsPrefix)
    : CIM_ManagedElement(resourceClass, extNsPrefix) {}
CIM_EthernetPortAllocationSettingData::CIM_EthernetPortAllocationSettingData(std::string_view extNsPrefix)
    : CIM_ManagedElement(ethernetPortClass, extNsPrefix) {}
CIM_StorageAllocationSettingData::CIM_StorageAllocationSettingData(std::string_view extNsPrefix)
    : CIM_ManagedElement(storageClass, extNsPrefix) {}

void CIM_ManagedElement::add(std::string_view property, std::string_view value) {
    CIMElement element{std::string(property), std::string(value)};
    // With "krv:" as extNsPrefix, an unknown "Colour" of "red" comes out as <krv:Colour
    // ovf:required="false">red</krv:Colour>. Adding a property twice gives two elements, as
    // nothing here looks for an earlier one.
    if (class_->has(property)) {
        element.nsPrefix = class_->nsPrefix;
    } else {
        element.nsPrefix = extNsPrefix;
        element.attributes.push_back(notRequired);
    }
    elements.push_back(std::move(element));
}

std::string CIM_ManagedElement::toXML() const {
    std::string text;
    for (const CIMElement& element : elements) text += textOf(element);
    const std::string name(class_->elementName);
    // No line feed follows the end tag, unlike in CIMElement::toXML(): the caller adds it if
    // needed.
    return name.empty() ? text : "<" + name + ">\n" + text + "</" + name + ">";
}

std::string CIM_StorageAllocationSettingData::textOf(const CIMElement& element) const {
    if (element.name != "HostResource") return element.toXML();
    // A copy, so the element keeps the value it was added with. fileId is read only now and may be
    // set after add().
    CIMElement reference = element;
    reference.value = "ovf:/disk/" + fileId;
    return reference.toXML();
}

std::vector<std::uint8_t> UserMetadata::data() const {
    std::vector<std::uint8_t> bytes;
    // Two digits make a byte: "0AFF" gives 10 and 255. A single digit left at the end is dropped,
    // and a pair that is not hexadecimal counts as 0.
    for (std::size_t i = 0; i + 1 < value.size(); i += 2)
        bytes.push_back(static_cast<std::uint8_t>(std::strtoul(value.substr(i, 2).c_str(), nullptr, 16)));
    return bytes;
}

void CIM_StorageAllocationSettingData::addUserMetadata(std::string_view guid,
                                                       std::span<const std::uint8_t> data) {
    // Empty data leaves no entry, so diskToXML() writes no group for it. The bytes are kept as
    // hexadecimal text, which UserMetadata::data() turns back.
    if (!data.empty()) userMetadata.push_back({std::string(guid), BytesToHexStr(data)});
}

std::string CIM_StorageAllocationSettingData::diskToXML(std::uint32_t diskNumber) const {
    CIMElement disk{.name = "Disk"};
    // These are written even when empty, unlike the facts below, which are left out then.
    disk.attributes = {{"ovf:format", format},     {"ovf:capacityAllocationUnits", capacityAllocationUnits},
                       {"ovf:fileref", fileId},    {"ovf:diskId", std::to_string(diskNumber)},
                       {"ovf:capacity", capacity}, {"ovf:populatedSize", populatedSize}};
    // The pairs refer to the members and do not copy them.
    const std::pair<const char*, const std::string&> facts[] = {
        {"LogicalSectorSize", logicalSectorSize},
        {"PhysicalSectorSize", physicalSectorSize},
        {"Blocksize", blockSize},
        {"Page83Data", page83Data},
        {"InstanceID", instanceId},
        {"Parent", parent},
    };
    for (const auto& [name, value] : facts)
        if (!value.empty()) disk.children.push_back({name, value, "krv:", {notRequired}});
    if (!userMetadata.empty()) {
        // The reference holds only as long as disk.children does not grow, so nothing may be added
        // to the disk while the group is being filled. The group has no text of its own, or its
        // children would not be written.
        CIMElement& group = disk.children.emplace_back(CIMElement{"UserMetadataGroup", {}, "krv:"});
        for (const UserMetadata& item : userMetadata)
            group.children.push_back({"UserMetadata", item.value, "krv:", {{"krv:guid", item.guid}}});
    }
    return disk.toXML();
}

std::string OVFFile::toXML() const {
    // id and href are always written; size, compression and chunkSize only if they are known. As a
    // file has neither text nor children, all of it stands in attributes.
    CIMElement file{"File", {}, "ovf:", {{"ovf:id", id}, {"ovf:href", href}}};
    const std::pair<const char*, const std::string&> more[] = {
        {"ovf:size", size}, {"ovf:compression", compression}, {"ovf:chunkSize", chunkSize}};
    for (const auto& [name, value] : more)
        if (!value.empty()) file.attributes.emplace_back(name, value);
    return file.toXML();
}

}  // namespace zar
