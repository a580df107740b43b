/*
 * Carries what a machine is from the Hyper-V host into a text that goes with its backup, and from
 * that text back again. On the way out, hypervGetOvfInfo() fills a MachineDescription from the
 * host's settings objects and the disks' own files, and descriptionText() writes it as an OVF
 * envelope. On the way back, readDescription() parses that text, and only then can
 * readConfigurationFiles() look for the configuration files, since the description holds their
 * path. becomeAnother() comes last, when both are read, because it has to change the identifier in
 * the description and in the files alike.
 */
#include "vm/exported/description.h"

#include <algorithm>

#include "base/codes.h"
#include "base/text/bytes.h"
#include "base/text/strings.h"
#include "disks/vhdx/disk_chain.h"
#include "disks/vhdx/vhdx_guid.h"
#include "platform/text/text.h"
#include "reduction/digest.h"
#include "vm/described/codes.h"
#include "vm/machine/descriptor.h"
#include "vm/machine/descriptor_text.h"
#include "vm/mover/server_groups.h"
#include "vm/restore/codes.h"

namespace zar {
namespace {

constexpr std::string_view envelope = "Envelope", clusterElement = "krv:InFailoverCluster";

// A property as it stands in descriptions; empty ones don't.
std::vector<std::string> textsOf(const ManagementValue& value) {
    // One overload for each kind of value a property can hold. An array gives one text per item,
    // so it becomes as many elements of the same name; an unset value and a reference to another
    // object give none and leave no trace in the description.
    struct Texts {
        std::vector<std::string> operator()(std::monostate) const { return {}; }
        std::vector<std::string> operator()(std::uint64_t number) const { return {std::to_string(number)}; }
        std::vector<std::string> operator()(const std::u16string& text) const { return {toUtf8(text)}; }
        std::vector<std::string> operator()(const std::vector<std::uint64_t>& numbers) const {
            std::vector<std::string> texts;
            for (const std::uint64_t number : numbers) texts.push_back(std::to_string(number));
            return texts;
        }
        std::vector<std::string> operator()(const std::vector<std::u16string>& texts) const {
            std::vector<std::string> narrow;
            for (const std::u16string& text : texts) narrow.push_back(toUtf8(text));
            return narrow;
        }
        std::vector<std::string> operator()(const ManagementRef&) const { return {}; }
    };
    return std::visit(Texts(), value);
}

// Names that end in "Enabled" are written as words: the number 0 becomes "false", and 1 or another
// number "true". Other texts go in as they are, and an empty one is left out.
void addProperties(const ManagementObject& object, CIM_ManagedElement& settings) {
    for (const auto& [name, value] : object.properties)
        for (const std::string& text : textsOf(value))
            if (name.ends_with(u"Enabled"))  // numbers here, as all of them
                settings.add(toUtf8(name), text == "0" ? "false" : "true");
            else if (!text.empty())
                settings.add(toUtf8(name), text);
}

// `folder`: the machine's. The disk comes back as one file in the place of that to which the machine writes:
// its configuration names no other.
Rc describeDisk(const ManagementObject& object, std::u16string_view folder,
                CIM_StorageAllocationSettingData& settings) {
    std::vector<std::u16string> files;
    // HostResource names the file that the device is attached to. The chain is opened from there,
    // so this has to be the newest file and not its base.
    if (const Rc rc = WMIProperty::GetProperty(object, u"HostResource", files); rc.failed()) return rc;
    if (files.empty()) return rc::diskFileMissing;
    DiskChain chain;
    if (const Rc rc = chain.open(files.front()); rc.failed()) return rc;
    // The chain lists its files from the one the machine writes to, at the front, down to the base
    // at the back. Sector sizes, block size and identity are taken from the base, the name and the
    // metadata items from the front.
    const VhdxFile& base = *chain.files().back();
    const VhdxFacts& facts = base.facts();
    if (facts.page83.isZero()) return rc::readFailed;
    // A new identifier at each call. It has no meaning outside this one text, where it ties the
    // disk's element to the ovf:File element that holds its name.
    settings.fileId = toUtf8(VhdxGuid::make().ToText());
    settings.page83Data = toUtf8(facts.page83.ToText());
    settings.capacity = std::to_string(chain.size());
    settings.populatedSize = std::to_string(facts.keepsBlocks ? facts.virtualSize : base.fileSize());
    settings.logicalSectorSize = std::to_string(facts.logicalSectorSize);
    settings.physicalSectorSize = std::to_string(facts.physicalSectorSize);
    settings.blockSize = std::to_string(facts.blockSize);
    const VhdxFile& last = *chain.files().front();
    // A disk below the machine's folder keeps its path from there on, another one only its file
    // name. With the folder D:\VMs\web, the file D:\VMs\web\Disks\a.vhdx becomes Disks\a.vhdx, and
    // E:\pool\a.vhdx becomes a.vhdx. The backslash added to the folder keeps D:\VMs\web2 from
    // counting as inside.
    const bool isInside = last.path().starts_with(std::u16string(folder) + u'\\');
    settings.href = toUtf8(last.path().substr((isInside ? folder.size() : last.path().rfind(u'\\')) + 1));
    for (const VhdxItem& item : last.facts().items)
        settings.addUserMetadata(toUtf8(item.id.bracedText()), item.data);
    // These two are extras: a device that doesn't have them is described all the same.
    std::u16string instance;
    if (WMIProperty::GetProperty(object, u"InstanceID", instance).ok())
        settings.instanceId = toUtf8(instance);
    std::u16string parent;
    if (WMIProperty::GetProperty(object, u"Parent", parent).ok()) settings.parent = toUtf8(parent);
    return {};
}

// The disks' elements of a text that is being read.
void readDisk(OvfReader& in, DescribedDisk& disk) {
    CIM_StorageAllocationSettingData& settings = disk.settings;
    // An attribute that is missing reads as an empty text, so a disk with gaps is still taken in,
    // and its number is then 0.
    const auto attribute = [&](std::string_view name) {
        return ovfXmlUnescape(in.attribute(name).value_or(std::string_view()));
    };
    settings.fileId = attribute("ovf:fileref");
    settings.capacity = attribute("ovf:capacity");
    settings.populatedSize = attribute("ovf:populatedSize");
    disk.number = static_cast<std::uint32_t>(std::strtoul(attribute("ovf:diskId").c_str(), nullptr, 10));
    // The attributes above belong to the line on which the disk's element opens, so they have to
    // be read before this call moves the reader on to the lines within.
    static_cast<void>(in.eachLineOf("Disk", [&] {
        const std::string value = ovfXmlUnescape(in.value().value_or(std::string_view()));
        if (in.tag() == "krv:LogicalSectorSize") settings.logicalSectorSize = value;
        if (in.tag() == "krv:PhysicalSectorSize") settings.physicalSectorSize = value;
        if (in.tag() == "krv:Blocksize") settings.blockSize = value;
        if (in.tag() == "krv:Page83Data") settings.page83Data = value;
        if (in.tag() == "krv:Parent") settings.parent = value;
        if (in.tag() == "krv:InstanceID") settings.instanceId = value;
        if (in.tag() == "krv:UserMetadata") settings.userMetadata.push_back({attribute("krv:guid"), value});
    }));
}

}  // namespace

// Of what other machines have besides, down to the OperatingSystemSection, nothing is known here.
std::string descriptionText(const MachineDescription& machine) {
    // References and disks are gathered in one pass, so that each fileId is in both sections. The
    // hardware is already XML and is only strung together.
    ReadySections own;
    for (const DescribedDisk& disk : machine.disks) {
        own.references += OVFFile{disk.settings.fileId, disk.settings.href}.toXML();
        own.disks += disk.settings.diskToXML(disk.number);
    }
    for (const std::string& device : machine.hardware) own.hardware += device + "\n";
    visdkVmDeviceOptions options;
    options.name = machine.name;
    options.hostName = machine.host;
    options.vmPathName = machine.configuration;
    options.folderPath = machine.folder;
    options.uuid = machine.id;
    options.instanceUuid = machine.instance;
    options.inFailoverCluster = machine.isClustered;
    std::string text;
    // A failure shows only as an empty text, which readDescription() would refuse for lack of a
    // closing envelope.
    return ovfPutConfiguration(options, text, &own).ok() ? text : std::string();
}

bool readDescription(std::string_view text, MachineDescription& machine) {
    // What the caller had in the machine is dropped first, so after a failure it holds what this
    // text gave and nothing older.
    machine = {};
    std::vector<std::pair<std::string, std::string>> files;
    bool isWhole = false, isRaw = false;
    OvfReader in(text);
    while (in.getNextOvfLine()) {
        // An element that comes twice overwrites what was read before, which is how the two
        // spellings of the name can share one field.
        const auto read = [&](std::string_view tag, std::string& value) {
            if (in.tag() == tag) value = in.value().value_or(std::string_view());
        };
        if (in.tag() == "ovf:File")
            files.emplace_back(ovfXmlUnescape(in.attribute("ovf:id").value_or(std::string_view())),
                               ovfXmlUnescape(in.attribute("ovf:href").value_or(std::string_view())));
        if (in.tag() == "Disk") readDisk(in, machine.disks.emplace_back());
        read("Name", machine.name);
        read("krv:Name", machine.name);  // as older versions wrote it
        read("krv:Uuid", machine.id);
        read("krv:InstanceUuid", machine.instance);
        read("krv:HostName", machine.host);
        read("krv:FolderPath", machine.folder);
        read("krv:VmPathName", machine.configuration);
        if (in.tag() == clusterElement) machine.isClustered = in.value() == "true";
        // Whether the text is of the newer form is known only once all of it is read, so values
        // are stored raw in the loop and unescaped after it.
        isRaw = isRaw || in.tag() == "krv:VmTemplate";
        isWhole = isWhole || in.closes(envelope);
    }
    if (!isRaw)  // earlier versions escaped these, and wrote fewer elements
        for (std::string* const value : {&machine.name, &machine.host, &machine.configuration})
            *value = ovfXmlUnescape(*value);
    // The name of a disk's file is in the references, not in its own element, and is found by the
    // identifier that both carry. Without a match href stays empty.
    for (DescribedDisk& disk : machine.disks) {
        const auto file =
            std::ranges::find(files, disk.settings.fileId, [](const auto& each) { return each.first; });
        if (file != files.end()) disk.settings.href = file->second;
    }
    VhdxGuid id;
    // A text that was cut off never closes its envelope, and so is refused even if the fields
    // before the cut are complete. Name and identifier are the only fields that must be there; the
    // identifier also has to parse as a GUID.
    return isWhole && !machine.name.empty() && id.Parse(std::string_view(machine.id));
}

Rc hypervGetOvfInfo(HyperVApi& host, const WMIVM& machine, MachineDescription& description) {
    if (machine.guidName.empty() || machine.WMISettingsPath.empty()) return rc::invalidParameter;
    description.name = toUtf8(machine.vssCaption);
    description.id = toUtf8(machine.guidName);
    description.host = toUtf8(host.GetServerName());
    description.isClustered = machine.IsClustered;
    description.folder = toUtf8(machine.ConfigDir);
    // Needs the configuration file to be below ConfigDir: the folder's length and one backslash
    // are cut off in front. With D:\VMs\web, ten characters, the text goes on from position 11, so
    // D:\VMs\web\Virtual Machines\A.xml becomes Virtual Machines\A.xml.
    if (!machine.configFilePath.empty())
        description.configuration = toUtf8(machine.configFilePath.substr(machine.ConfigDir.size() + 1));
    // A machine without a recovery snapshot is no failure; its instance then stays empty.
    ManagementRef snapshot;
    std::u16string instance;
    if (host.GetMostRecentRecoverySnapshot(machine, snapshot).ok() &&
        WMIProperty::GetProperty(*snapshot, u"ConfigurationID", instance).ok())
        description.instance = toUtf8(instance);
    ManagementRef own;
    if (const Rc rc = host.GetObject(machine.WMISettingsPath, own); rc.failed()) return rc;
    CIM_VirtualSystemSettingData system("msvm:");
    addProperties(*own, system);
    description.hardware.push_back(system.toXML());
    std::vector<ManagementRef> devices;
    if (const Rc rc = host.AssociationQuery(machine.WMISettingsPath,
                                            u"Msvm_VirtualSystemSettingDataComponent", {}, devices);
        rc.failed())
        return rc;
    // Disks go into two lists: their settings are among the hardware like those of other devices,
    // and they also stand in description.disks, in the order in which the host names them. The
    // numbers are still 0 here; the caller gives them.
    for (const ManagementRef& device : devices) {
        const auto describe = [&](CIM_ManagedElement settings) {
            addProperties(*device, settings);
            description.hardware.push_back(settings.toXML());
        };
        if (device->className == u"Msvm_EthernetPortAllocationSettingData") {
            describe(CIM_EthernetPortAllocationSettingData("msvm:"));
            continue;
        }
        if (device->className != u"Msvm_StorageAllocationSettingData") {
            describe(CIM_ResourceAllocationSettingsData("msvm:"));
            continue;
        }
        DescribedDisk& disk = description.disks.emplace_back();
        disk.settings.extNsPrefix = "msvm:";
        addProperties(*device, disk.settings);
        // One disk that can't be described ends the whole call, and the description is then only
        // partly filled.
        if (const Rc rc = describeDisk(*device, machine.ConfigDir, disk.settings); rc.failed()) return rc;
        description.hardware.push_back(disk.settings.toXML());
    }
    return {};
}

Rc readDescription(vmAPISendData& api, const BackupContents& backup, MachineDescription& machine) {
    std::vector<std::uint8_t> text;
    if (const Rc rc = readObject(api, backup.configuration, text); rc.failed()) return rc;
    // Only a view of the bytes just read, so they have to outlive the parsing.
    const std::string_view whole(reinterpret_cast<const char*>(text.data()), text.size());
    return readDescription(whole, machine) ? rc::success : rc::backupIncomplete;
}

Rc readConfigurationFiles(vmAPISendData& api, const BackupContents& backup, const MachineDescription& machine,
                          std::vector<ConfigurationFile>& files) {
    files.clear();
    if (machine.configuration.empty()) return {};
    // With Virtual Machines\AB.xml the stem is Virtual Machines\AB, and the name begins at 17,
    // after the backslash at 16. Without a backslash rfind() gives npos, and adding 1 makes it 0,
    // so the whole text counts as the name.
    const std::u16string whole = toUtf16(machine.configuration), stem = whole.substr(0, whole.rfind(u'.'));
    const std::size_t name = whole.rfind(u'\\') + 1;
    std::vector<vmQueryEntry> members;
    if (const Rc rc = vmMembersOf(api, backup.fs, backup.leader, members); rc.failed()) return rc;
    bool found = false;
    for (const vmQueryEntry& member : members)
        for (const std::u16string& file : {whole, stem + u".vmrs"}) {
            // Members of the group are named by a backslash and the bare file name, without the
            // folder. The folder is put back in front from the description.
            if (StriCmp(member.ll, u'\\' + file.substr(name)) != 0) continue;
            ConfigurationFile& one = files.emplace_back(whole.substr(0, name) + member.ll.substr(1));
            if (const Rc rc = readObject(api, member.objId, one.bytes); rc.failed()) return rc;
            // Only the configuration file itself counts as found. A .vmrs file beside it is taken
            // along when there is one, but can't stand in for it.
            found = found || file == whole;
        }
    return found ? rc::success : rc::backupIncomplete;
}

void becomeAnother(MachineDescription& machine, std::vector<ConfigurationFile>& files,
                   std::u16string_view name) {
    // The old identifier is copied before machine.id is overwritten, since the replacing below
    // searches for it. The new one is made from a digest of the old identifier, a slash and the
    // new name, so the same two always give the same result. A GUID takes 16 of the digest's 20
    // bytes.
    const std::string old = machine.id, seed = old + '/' + toUtf8(name);
    Sha1Value digest{};
    (void)digestOf(DigestType::sha1, {reinterpret_cast<const std::uint8_t*>(seed.data()), seed.size()},
                   digest);
    ByteReader reader(digest);
    const std::string braced = toUtf8(VhdxGuid::read(reader).bracedText());
    machine.id = braced.substr(1, braced.size() - 2);
    const auto renamed = [&](std::string text) {
        // An empty old identifier would be found at each position without moving on, and the loop
        // would not end.
        for (std::size_t at = 0; !old.empty() && (at = text.find(old, at)) != text.npos; at += old.size())
            text.replace(at, old.size(), machine.id);
        return text;
    };
    // The path in the description and the names of the files go through the same replacing, so
    // they still match each other afterwards.
    machine.configuration = renamed(machine.configuration);
    for (ConfigurationFile& file : files) {
        file.name = toUtf16(renamed(toUtf8(file.name)));
        // Only the bytes of .xml files are changed. Other files get the new name but keep their
        // content.
        if (!file.name.ends_with(u".xml")) continue;
        const std::string text = renamed({file.bytes.begin(), file.bytes.end()});
        file.bytes.assign(text.begin(), text.end());
    }
}

// Reads the configuration files in full and then drops them, so it costs as much as a real read
// but also shows that their bytes can be fetched.
Rc checkConfiguration(vmAPISendData& api, const BackupContents& backup) {
    MachineDescription machine;
    std::vector<ConfigurationFile> files;
    const Rc rc = readDescription(api, backup, machine);
    return rc.ok() ? readConfigurationFiles(api, backup, machine, files) : rc;
}

}  // namespace zar
