#include "admin/hardware_scan.h"

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <optional>

#include "base/codes.h"
#include "base/files/file_times.h"
#include "base/files/files.h"
#include "base/files/log_file.h"
#include "base/messages/messages.h"
#include "base/text/dates.h"
#include "base/threads/threads.h"
#include "base/trace/trace.h"
#include "platform/files/files.h"
#include "platform/files/home.h"
#include "platform/names/path_map.h"
#include "platform/text/parts.h"
#include "platform/text/text.h"
#include "settings/client_options.h"
#include "settings/current_options.h"
#include "system/machine/commands.h"
#include "system/machine/installation.h"

namespace zar {
namespace {

constexpr std::uint64_t longestInventory = 1 << 20;
constexpr std::size_t longestLine = 249, longestValue = 30;
constexpr std::string_view firstLine = "<?xml version=";

enum class Content { usable, missing, denied };

// What a damaged or foreign file may hold is read up to a limit.
Content readInventory(const std::u16string& path, std::string& content, std::int64_t& modified) {
    FileHandle file;
    const Rc opened = psFileOpen(file, path, GENERIC_READ, FILE_SHARE_READ | FILE_SHARE_WRITE, OPEN_EXISTING);
    if (opened.failed()) {
        const bool isDenied = opened == rc::accessDenied;
        ZAR_TRACE(TR_GENERAL, "HBJ information file %s %s\n", path,
                  isDenied ? "exists but access is denied" : "does not exist");
        return isDenied ? Content::denied : Content::missing;
    }
    FileTimes times;
    std::uint64_t length = 0;
    std::size_t size = 0;
    if (psFileGetFileSize(path, length).ok()) content.resize(std::min(length, longestInventory));
    const std::span<std::uint8_t> room(reinterpret_cast<std::uint8_t*>(content.data()), content.size());
    if (psFileGetTime(file, times).failed() || psFileReadFull(file, room, size).failed()) size = 0;
    content.resize(size);
    modified = fileTimeToTime(times.lastWrite);
    return content.starts_with(firstLine) ? Content::usable : Content::missing;
}

bool xmlFileOld(std::int64_t modified, std::uint16_t refreshDays) {
    constexpr std::int64_t day = 86'400;
    const std::int64_t now = dateToTime(dateGetCurrent()), due = modified + refreshDays * day;
    const bool isOld = refreshDays != 0 && now > due;
    ZAR_TRACE(TR_GENERAL, "%s() comparing today date %s to refresh date: %s\n  Refresh days is %d: %s\n",
              __func__, dateToString(dateFromTime(now)), dateToString(dateFromTime(due)), refreshDays,
              isOld ? "out of date" : "fresh");
    return isOld;
}

std::u16string forProgram(const std::u16string& path) {
    const LinuxPath linux(path);
    return toUtf16(linux.view());
}

// Its arguments are names that nothing reads as commands. Root leaves nothing in somebody else's folder, and
// nobody tries again and again where he can't write.
Rc scan(const InventoryPlaces& places) {
    const LinuxPath folder(places.inventory.substr(0, places.inventory.rfind(u'\\') + 1));
    if (!isOwn(std::string(folder.view()))) {
        ZAR_TRACE(TR_GENERAL, "%s lies in somebody else's folder: not scanned\n", places.inventory);
        return rc::refused;
    }
    if (!psFileExists(places.scanner)) {
        ZAR_TRACE(TR_GENERAL, "Unable to find scanner: %s\n", places.scanner);
        return rc::refused;
    }
    Program program;
    program.arguments = {places.scanner, u"-o", forProgram(places.inventory), u"-c",
                         forProgram(places.configuration)};
    program.output = Program::Output::capture;
    ProgramResult result;
    const Rc rc = psCmdExecute(program, result);
    ZAR_TRACE(TR_GENERAL, "Scan command messages: %s\n", result.output);
    if (rc.ok() && result.status == 0) return {};
    ZAR_TRACE(TR_GENERAL, "The scanner ended with %d, rc = %d\n", result.status, rc);
    return rc::refused;
}

// The value of "<Name>value</Name>" in a line.
std::optional<std::string_view> valueOf(std::string_view line, std::string_view element) {
    const std::size_t at = line.find(element);
    if (at == line.npos) return std::nullopt;
    line.remove_prefix(std::min(line.find('>') + 1, line.size()));
    const std::string_view value = line.substr(0, line.find('<'));
    return value.empty() ? std::nullopt : std::optional(value.substr(0, longestValue));
}

void take(std::string_view line, std::string_view element, std::u16string& text) {
    if (const auto value = valueOf(line, element)) text = toUtf16(*value);
}

}  // namespace

InventoryPlaces InventoryPlaces::ofThisMachine() {
    // One of one's own, else ours: beside the programs, or where an installation has their parts.
    const std::u16string beside = psGetProgramDir() + u'\\';
    std::u16string client = psGetZarDir().value_or(beside);
    if (!client.ends_with(u'\\')) client += u'\\';
    for (const std::u16string& place :
         {beside, beside.substr(0, beside.rfind(u'\\', beside.size() - 2) + 1) + u"lib\\zar\\"})
        if (!psFileExists(client + u"hbj")) client = place;
    const std::u16string log = optGetCurrentOptions()->errorLogName;
    const std::size_t end = log.rfind(u'\\');
    return {client + u"hbj\\bin\\hbjscan", client + u"hbj\\hbjConfig.xml",
            (end == log.npos ? client : log.substr(0, end + 1)) + u"hbjScanOutput.xml"};
}

Rc hbjScanHardware(const InventoryPlaces& places, std::uint16_t refreshDays, MayScan mayScan,
                   HardwareInventory* inventory) {
    if (testFlag(TEST_HBJSCANDISABLE)) {
        ZAR_TRACE(TR_GENERAL, "TEST_HBJSCANDISABLE is enabled, do not perform scan\n");
        return rc::refused;
    }
    std::string xml;
    std::int64_t modified = 0;
    Content content = readInventory(places.inventory, xml, modified);
    const bool due =
        content == Content::missing || (content == Content::usable && xmlFileOld(modified, refreshDays));
    if (due && (mayScan == MayScan::yes || testFlag(TEST_DISABLEHBJPRESCAN))) {
        if (const Rc rc = scan(places); rc.failed()) return rc;
        // It may still be writing when it has ended.
        constexpr int pauses = 2;
        content = readInventory(places.inventory, xml, modified);
        for (int i = 0; i < pauses && content == Content::missing && psSleepSeconds(1).ok(); ++i)
            content = readInventory(places.inventory, xml, modified);
    }
    if (!inventory) return {};
    if (content != Content::usable) {
        if (mayScan == MayScan::yes) return {};
        const int error = content == Content::denied ? EACCES : ENOENT;
        if (psFileExists(places.scanner))
            (void)errorLogWrite(nlMsgText(1836, places.inventory, error, std::strerror(error)));
        return rc::refused;
    }
    *inventory = hbjParseScanOutput(xml);
    ZAR_TRACE(TR_GENERAL, "HBJ information: %s, %s, %s, %s, %s, %s, %d processors\n", inventory->vendor,
              inventory->brand, inventory->model, inventory->type, inventory->macAddress,
              inventory->hypervisor, inventory->processors);
    return {};
}

HardwareInventory hbjParseScanOutput(std::string_view xml) {
    HardwareInventory found;
    std::string address;
    bool inProcessor = false;
    while (!xml.empty()) {
        const std::string_view line = takePart(xml, '\n').substr(0, longestLine);
        ZAR_TRACE(TR_GENERAL, "Parsing line: %s\n", line);
        if (line.find("<PhysicalProcessor version") != line.npos) {
            if (found.processors < 0xFFFF) ++found.processors;
            inProcessor = true;
        }
        if (line.find("</PhysicalProcessor>") != line.npos) {
            inProcessor = false;
        } else if (inProcessor) {
            take(line, "<Manufacturer>", found.vendor);
            take(line, "<Family>", found.brand);
            take(line, "<Type>", found.model);
            take(line, "<CorePerPackageCount>", found.type);
        }
        // The smallest one, for adapters come in any order.
        if (const auto value = valueOf(line, "<PermanentAddress>");
            value && (address.empty() || *value < address))
            address = *value;
        take(line, "<HypervisorType>", found.hypervisor);
    }
    found.macAddress = toUtf16(address);
    return found;
}

Rc HardwareInventoryScan::read(std::uint16_t refreshDays, HardwareInventory& inventory) {
    return hbjScanHardware(InventoryPlaces::ofThisMachine(), refreshDays, MayScan::no, &inventory);
}

void HardwareInventoryScan::refresh(std::uint16_t refreshDays) {
    (void)hbjScanHardware(InventoryPlaces::ofThisMachine(), refreshDays, MayScan::yes, nullptr);
}

}  // namespace zar
