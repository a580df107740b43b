// The settings of a machine of the second family of hosts, as its description holds them: the machine itself,
// and one object for each of its devices.
//
//     CIM_StorageAllocationSettingData disk("msvm:");
//     disk.add("HostResource", path);          // a standard property: <sasd:HostResource>
//     disk.add("CachingMode", "1");            // the host's own: <msvm:CachingMode ovf:required="false">
//     disk.fileId = "d1";
//     hardware += disk.toXML();
#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

namespace zar {

// Its XML has one line for each element, so that descriptions are read line by line. All texts are UTF-8 and
// stand here as they are, without XML's escapes.
struct CIMElement {
    std::string name;
    std::string value = {};     // an element with a text writes no children
    std::string nsPrefix = {};  // with its colon
    std::vector<std::pair<std::string, std::string>> attributes = {};
    std::vector<CIMElement> children = {};

    std::string toXML() const;  // ends with a line feed
};

// One class of settings: its standard properties are its own and those of the class that it extends.
struct SettingClass {
    std::u16string_view name;
    std::string_view elementName;  // around the properties; none when it is empty
    std::string_view nsPrefix;     // of standard properties
    const SettingClass* extends;
    std::span<const std::string_view> properties;

    bool has(std::string_view property) const;
};

class CIM_ManagedElement {
public:
    explicit CIM_ManagedElement(std::string_view extNsPrefix = {});
    virtual ~CIM_ManagedElement() = default;

    std::u16string_view getClassName() const { return class_->name; }
    std::vector<CIMElement> elements;  // in the order in which they were added
    std::string extNsPrefix;           // of properties that only the host knows

    // With the prefix that the property has in this class.
    void add(std::string_view property, std::string_view value);
    std::string toXML() const;  // without a line feed at its end

protected:
    CIM_ManagedElement(const SettingClass& its, std::string_view extNsPrefix)
        : extNsPrefix(extNsPrefix), class_(&its) {}

private:
    virtual std::string textOf(const CIMElement& element) const { return element.toXML(); }

    const SettingClass* class_;
};

struct CIM_VirtualSystemSettingData : CIM_ManagedElement {
    explicit CIM_VirtualSystemSettingData(std::string_view extNsPrefix = {});
};
struct CIM_ResourceAllocationSettingsData : CIM_ManagedElement {
    explicit CIM_ResourceAllocationSettingsData(std::string_view extNsPrefix = {});
};
struct CIM_EthernetPortAllocationSettingData : CIM_ManagedElement {
    explicit CIM_EthernetPortAllocationSettingData(std::string_view extNsPrefix = {});
};

// What the user of a VHDX file keeps in it.
struct UserMetadata {
    std::string guid;
    std::string value;  // hexadecimal
    std::vector<std::uint8_t> data() const;
};

// A disk, with what is needed to make its file anew. Numbers are decimal texts.
class CIM_StorageAllocationSettingData : public CIM_ManagedElement {
public:
    explicit CIM_StorageAllocationSettingData(std::string_view extNsPrefix = {});

    std::string fileId, href;  // the file's identifier in the description, and its name
    std::string capacity, capacityAllocationUnits = "bytes", populatedSize;
    std::string format = "https://learn.microsoft.com/openspecs/windows_protocols/ms-vhdx/";
    std::string logicalSectorSize, physicalSectorSize, blockSize;
    std::string page83Data;
    std::string instanceId;
    std::string parent;
    std::vector<UserMetadata> userMetadata;

    void addUserMetadata(std::string_view guid, std::span<const std::uint8_t> data);  // nothing for no data
    std::string diskToXML(std::uint32_t diskNumber) const;

private:
    std::string textOf(const CIMElement& element) const override;  // HostResource names the disk's file
};

// One file that the description refers to.
struct OVFFile {
    std::string id, href;
    std::string size = {}, compression = {}, chunkSize = {};
    std::string toXML() const;
};

}  // namespace zar
