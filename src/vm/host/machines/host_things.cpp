/*
 * Finds the parts of a machine's definition that have to do with the host, such as files, devices
 * and sockets, and removes those that the machine did not have before. thingsOf() lists them, and
 * markOf() turns each into a hash. The constructor gathers the known hashes from a note file and
 * from the machine of the same UUID that libvirt has now; remember() adds to that file.
 * removeUnknown() then takes out what is neither known nor part of the host's own programs and
 * firmware, keeps a list of it in removed_, and mends what would no longer fit together.
 */
#include "vm/host/machines/host_things.h"

#include <openssl/evp.h>
#include <sys/stat.h>

#include <algorithm>
#include <array>
#include <filesystem>
#include <initializer_list>
#include <span>
#include <string_view>

#include "base/text/base64.h"
#include "platform/names/fences.h"
#include "platform/names/others_around.h"
#include "platform/names/path_map.h"
#include "vm/host/machines/state_files.h"

namespace zar {
namespace {

bool isOneOf(std::string_view word, std::initializer_list<std::string_view> words) {
    return std::ranges::find(words, word) != words.end();
}

// What may come back unasked. All else may have to do with the host, also what a later libvirt brings.
constexpr std::string_view textsOfMachine[] = {"name",        "uuid",     "genid",    "title",
                                               "description", "metadata", "resource", "clock"};
// Unlike the texts above, which are skipped unread, these are still searched, and one with a path
// in it counts as a thing of the host.
constexpr std::string_view partsOfMachine[] = {
    "memory",      "currentMemory", "maxMemory",     "memoryBacking",   "memtune",
    "vcpu",        "vcpus",         "cpu",           "cputune",         "numatune",
    "iothreads",   "iothreadids",   "blkiotune",     "defaultiothread", "features",
    "on_poweroff", "on_reboot",     "on_crash",      "on_lockfailure",  "pm",
    "perf",        "keywrap",       "launchSecurity"};
// The kernel, initrd and dtb are not among them, so they count as things of the host whatever they
// say. The loader and nvram have rules of their own in thingsOf().
constexpr std::string_view partsOfStart[] = {"type", "boot", "bootmenu", "smbios", "bios", "firmware"};
// A name alone admits every kind of that device; two words admit only the kind that kindOf() makes
// of it. So an input of type "tablet" passes, and one of type "passthrough" does not. A path
// inside makes a thing of any of them.
constexpr std::string_view devices[] = {"controller",
                                        "video",
                                        "sound",
                                        "memballoon",
                                        "watchdog",
                                        "panic",
                                        "vsock",
                                        "redirfilter",
                                        "hub",
                                        "iommu",
                                        "memory",
                                        "input tablet",
                                        "input mouse",
                                        "input keyboard",
                                        "graphics vnc",
                                        "graphics spice",
                                        "audio none",
                                        "audio spice",
                                        "rng random",
                                        "rng builtin",
                                        "crypto qemu",
                                        "tpm emulator",
                                        "redirdev spicevmc",
                                        "smartcard spicevmc"};
constexpr std::string_view cards[] = {"user", "network", "bridge", "direct", "internal", "null"};
// A part that is not listed, or has a path in it, is a thing by itself: a script is then removed
// without the card around it.
constexpr std::string_view partsOfCard[] = {
    "mac",    "model",  "link", "boot",  "rom",       "alias",       "address",   "source",
    "target", "driver", "mtu",  "guest", "bandwidth", "virtualport", "vlan",      "coalesce",
    "tune",   "port",   "ip",   "route", "acpi",      "teaming",     "filterref", "backend"};
constexpr std::string_view portsWithoutPlace[] = {"",         "pty",       "null",        "vc",
                                                  "spicevmc", "spiceport", "qemu-vdagent"};

bool isIn(std::span<const std::string_view> list, std::string_view name) {
    return std::ranges::find(list, name) != list.end();
}

// What anybody may have a machine use.
bool isForAll(std::string_view path) {
    return isOneOf(path, {"/dev/null", "/dev/random", "/dev/urandom", "/dev/hwrng"});
}

// The first path that it names; empty when there is none. QEMU takes them without a slash in front, too.
std::string pathIn(const XmlNode& thing) {
    // A slash makes a path of any attribute or text. The attributes in the loop below count
    // without one, so file="disk.img" is found but name="disk.img" is not.
    const auto isPath = [](std::string_view text) { return text.find('/') != text.npos && !isForAll(text); };
    for (const char* const attribute : {"file", "dir", "path", "socket", "xauth", "logFile"})
        if (std::string value = thing.get(attribute); !value.empty() && !isForAll(value)) return value;
    for (const auto& [name, value] : thing.attributes())
        if (isPath(value)) return value;
    // Inner parts are searched depth first, after the attributes of the element itself. Text
    // counts only where there are no parts inside.
    const std::vector<XmlNode> parts = thing.all();
    for (const XmlNode& part : parts)
        if (std::string path = pathIn(part); !path.empty()) return path;
    std::string text = parts.empty() ? thing.text() : "";
    return isPath(text) ? text : "";
}

// By what it says: not by how that is written, nor by where libvirt has plugged it in. Passwords may be in
// it.
std::string markOf(const XmlNode& thing) {
    XmlTree tree(thing.copy());
    // In a source the address is no place in the machine but says which device of the host is
    // meant, so there it has to stay in the hash. An address deeper inside, as in the source of a
    // hostdev, stays as well.
    if (thing.name() != "source")
        for (const char* const own : {"address", "alias"}) tree.root()[own].remove();
    std::string text = tree.root().copy();
    std::erase_if(text, [](char c) { return c == ' ' || c == '\n' || c == '\t'; });
    std::array<unsigned char, EVP_MAX_MD_SIZE> sum{};
    unsigned size = 0;
    // A hash lets things be compared and noted down without keeping the passwords themselves.
    // SHA-256 sets size to 32, so only that much of the buffer is used.
    EVP_Digest(text.data(), text.size(), sum.data(), &size, EVP_sha256(), nullptr);
    return toBase64({reinterpret_cast<const char*>(sum.data()), size});
}

// libvirt goes by the name again, as root, and shows the machine what it finds there.
bool everybodyReads(const std::string& file) {
    const LinuxPath place(file, Folder::Links::trusted);
    // O_PATH gives a handle to the place without opening the content, which is enough to ask for
    // owner and mode.
    const Descriptor found(place.open(O_PATH));
    struct stat about {};
    // Behind ".." it is another one as soon as somebody exchanges the folder in front of that.
    return std::filesystem::path(file).lexically_normal() == file && found.open() &&
           statOwned(found.number(), about) == 0 && S_ISREG(about.st_mode) && (about.st_mode & S_IROTH) &&
           !(about.st_mode & (S_IWGRP | S_IWOTH)) && isTrusted(about.st_uid) &&
           !othersAround(place.folder()).mayExchange() && !areSomeKeptOut(place.folder());
}

struct Thing {
    XmlNode itself;
    XmlNode whole;  // goes with it; none for what finds another place
};

void findInDisk(const XmlNode& disk, const std::set<std::string>& made, std::vector<Thing>& found) {
    const XmlNode source = disk["source"], reservations = source["reservations"];
    // Asked before the return below, so it holds for every disk. It goes first and by itself, so
    // that a disk can lose it and stay.
    if (!pathIn(reservations).empty()) found.push_back({reservations, reservations});
    const bool isDrive = isOneOf(disk.get("device"), {"cdrom", "floppy"});
    // Of hard disks only those that may be missing at the start are looked at further.
    if (!isDrive && source.get("startupPolicy") != "optional") return;
    // Whatever is in it names something: a file, or a whole disk by its PCI address.
    const bool isNamed = !source.attributes().empty() || !source.all().empty();
    // The type must fit the attribute: a disk of type "file" whose source file is in the set is no
    // thing, but with type "block" its dev is compared instead. A drive is never excused by the
    // set.
    const auto isMade = [&](const char* type, const char* place) {
        return !isDrive && disk.get("type") == type && made.contains(source.get(place));
    };
    // A drive loses only what is in it, while a hard disk goes as a whole.
    if (isNamed && !isMade("file", "file") && !isMade("block", "dev"))
        found.push_back({source, isDrive ? source : disk});
}

// One that takes an interface of the host for itself, or changes what that lets through.
bool ownsInterface(const XmlNode& card) {
    return card["source"].get("mode") == "passthrough" || card.get("trustGuestRxFilters") == "yes";
}

void findInCard(const XmlNode& card, std::vector<Thing>& found) {
    if (!isIn(cards, card.get("type")) || ownsInterface(card)) {
        // The source stands for the card where there is one, so that another MAC address does not
        // make an unknown thing of it.
        found.push_back({card["source"] ? card["source"] : card, card});
        return;
    }
    for (const XmlNode& part : card.all())
        if (!isIn(partsOfCard, part.name()) || !pathIn(part).empty()) found.push_back({part, part});
}

void findInPort(const XmlNode& port, std::vector<Thing>& found) {
    const XmlNode source = port["source"];
    const std::string type = port.get("type");
    // A unix socket without a mode counts as made anew, like one with "bind"; only "connect" needs
    // one that is there already.
    const bool isMadeAnew = type == "file" || (type == "unix" && source.get("mode") != "connect");
    if (isMadeAnew || isIn(portsWithoutPlace, type)) {
        // Without a whole, removeUnknown() leaves it in place; it is listed so that its mark gets
        // known.
        if (!pathIn(source).empty()) found.push_back({source, {}});
    } else {
        // For these three types the source says all about the place. Others, such as tcp, are
        // marked by the whole port.
        found.push_back({isOneOf(type, {"dev", "pipe", "unix"}) ? source : port, port});
    }
    if (port["log"]) found.push_back({port["log"], {}});
}

// Devices of one name are told apart by what they are made of.
std::string kindOf(const XmlNode& device) {
    // The first that is not empty wins. An rng has no type, so the model of its backend gives "rng
    // random"; a tpm gets "tpm emulator" from the type of its backend; a smartcard with a type is
    // named by that and not by its mode.
    for (const std::string& kind : {device.get("type"), device["backend"].get("model"),
                                    device["backend"].get("type"), device.get("mode")})
        if (!kind.empty()) return std::string(device.name()) + ' ' + kind;
    return std::string(device.name());
}

// libvirt gives what has the name of a file to the user that its label names.
void findLabels(const XmlNode& part, std::vector<Thing>& found) {
    // Searches at any depth, but not inside a label that it has found.
    for (const XmlNode& inner : part.all())
        if (inner.name() == "seclabel")
            found.push_back({inner, inner});
        else
            findLabels(inner, found);
}

std::vector<Thing> thingsOf(const XmlNode& machine, const std::set<std::string>& made) {
    std::vector<Thing> found;
    for (const char* const part : {"os", "devices"})
        findLabels(machine[part], found);  // before what has them
    // What is not plain is a thing in any case; what is plain only becomes one by a path inside.
    const auto find = [&](const XmlNode& part, bool isPlain) {
        if (!isPlain || !pathIn(part).empty()) found.push_back({part, part});
    };
    for (const XmlNode& part : machine.all()) {
        const std::string_view name = part.name();
        if (name == "os" || name == "devices" || isIn(textsOfMachine, name)) continue;
        if (name == "sysinfo") {  // values, or files
            // An entry with a file attribute takes its value from the host, and the whole element
            // is then one thing.
            if (std::ranges::any_of(part.all("entry"),
                                    [](const XmlNode& e) { return !e.get("file").empty(); }))
                found.push_back({part, part});
        } else {
            // A dynamic label is made up by libvirt at the start; one of any other type is a
            // thing.
            find(part, isIn(partsOfMachine, name) || (name == "seclabel" && part.get("type") == "dynamic"));
        }
    }
    for (const XmlNode& part : machine["os"].all())
        if (part.name() == "nvram")
            found.push_back({part, {}});
        else if (part.name() != "cmdline")  // which goes with the kernel
            find(part, isIn(partsOfStart, part.name()) || (part.name() == "loader" && part.text().empty()));
    for (const XmlNode& device : machine["devices"].all()) {
        const std::string_view name = device.name();
        if (name == "disk")
            findInDisk(device, made, found);
        else if (name == "interface")
            findInCard(device, found);
        else if (isOneOf(name, {"serial", "console", "parallel", "channel"}))
            findInPort(device, found);
        else
            find(device, isIn(devices, name) || isIn(devices, kindOf(device)));
    }
    return found;
}

std::string noteOf(const XmlNode& machine) {
    const std::string uuid = machine["uuid"].text();
    // The UUID becomes part of a file name, so only hexadecimal digits and hyphens are let in: a
    // slash or a dot would lead elsewhere. An empty result means that there is no note.
    const bool isOne = !uuid.empty() && uuid.find_first_not_of("0123456789abcdefABCDEF-") == uuid.npos;
    return isOne ? stateFile(uuid, "host-things") : "";
}

}  // namespace

HostThings::HostThings(virConnect* connection, const XmlNode& machine, bool isOfStranger)
    : connection_(connection) {
    // Nothing is known then, and only what isFromHost() accepts, or what has no whole, is left in
    // place.
    if (isOfStranger) return;  // he may have given it the number of any machine
    for (const std::string& mark : linesOf(noteOf(machine))) known_.insert(mark);
    const Domain same(virDomainLookupByUUIDString(connection, machine["uuid"].text().c_str()));
    // With its secrets, because they are part of the hash: a description without them would give
    // other marks.
    const XmlTree tree = descriptionOf(same.get(), withSecrets);
    for (const Thing& thing : thingsOf(tree.root(), {})) known_.insert(markOf(thing.itself));
}

// To be called with a definition whose things the machine may have again. Marks are only added, so
// a thing that was taken out of the machine meanwhile stays known.
void HostThings::remember(const XmlNode& machine) {
    const std::string note = noteOf(machine);
    if (note.empty()) return;
    std::vector<std::string> marks = linesOf(note);
    const std::size_t before = marks.size();
    for (const Thing& thing : thingsOf(machine, {}))
        if (std::string mark = markOf(thing.itself); std::ranges::find(marks, mark) == marks.end())
            marks.push_back(std::move(mark));
    // The file is written again only if a new mark has come in.
    if (marks.size() != before) (void)replaceLines(note, marks);
}

bool HostThings::has(const XmlNode& thing) const {
    return known_.contains(markOf(thing));
}

// The programs that libvirt itself starts, and firmware that everybody may read and no machine can change.
bool HostThings::isFromHost(const XmlNode& part) const {
    const std::string file = part.text();
    if (part.name() == "loader") return part.get("readonly") == "yes" && everybodyReads(file);
    if (part.name() != "emulator") return false;
    const LibvirtText text(virConnectGetCapabilities(connection_));
    const XmlTree tree(text ? text.get() : "");
    // The capabilities name a program directly below "arch" and again within single domain types,
    // so each child is compared both by its own text and by its inner emulator. If libvirt gives
    // no capabilities, the tree is empty and nothing matches.
    for (const XmlNode& guest : tree.root().all("guest"))
        for (const XmlNode& kind : guest["arch"].all())
            if (kind.text() == file || kind["emulator"].text() == file) return true;
    return false;
}

void HostThings::removeUnknown(XmlNode machine, const std::set<std::string>& made) {
    std::vector<Thing> unknown = thingsOf(machine, made);
    // Decided for all before anything is removed, since the marks are taken from the elements as
    // they came.
    std::erase_if(unknown, [&](const Thing& thing) {
        return !thing.whole || has(thing.itself) || isFromHost(thing.itself);
    });
    // Goes in the order of thingsOf(), which puts inner parts before those around them: otherwise
    // pathIn() would look into an element that is already gone.
    for (Thing& thing : unknown) {
        struct stat about {};
        const std::string path = pathIn(thing.itself), kind(thing.whole.name());
        const bool isMissingProgram =
            kind == "emulator" && stat(path.c_str(), &about) < 0;  // libvirt has another
        // A disc in a drive is noted as "source /iso/a.iso", since only its source goes, and a PCI
        // device without any path just as "hostdev". A missing emulator is removed as well, but
        // not noted.
        if (!isMissingProgram) removed_.push_back(path.empty() ? kind : kind + ' ' + path);
        thing.whole.remove();
    }
    XmlNode os = machine["os"], variables = os["nvram"];
    // These are of use only together with a kernel, which the loop above may have taken away.
    if (!os["kernel"])
        for (const char* const ofKernel : {"initrd", "cmdline", "dtb"}) os[ofKernel].remove();
    // The variables themselves stay. Their template, a file of the host that they are first copied
    // from, stays only if the whole element is known or everybody may read that file.
    if (!has(variables) && !everybodyReads(variables.get("template"))) variables.remove("template");
    // Without its own firmware it starts with what this computer has for such machines.
    if (variables && !os["loader"] && os.get("firmware").empty()) os.set("firmware", "efi");
    // Also after the loop, which may have emptied it. Type "block" or "network" would speak of a
    // source that is gone, and so would the chain of files behind it.
    for (XmlNode disk : machine["devices"].all("disk"))  // an empty drive
        if (isOneOf(disk.get("device"), {"cdrom", "floppy"}) && !disk["source"]) {
            disk.set("type", "file");
            disk["backingStore"].remove();
        }
}

}  // namespace zar
