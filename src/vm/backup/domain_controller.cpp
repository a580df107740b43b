/*
 * Decides whether a Windows guest is a domain controller by looking for the writer "NTDS" in the
 * manifest that the host keeps with a snapshot. IsDomainController has the archive copied from the
 * datastore into the machine's local folder, reads it into memory, deletes the copy and then
 * searches the backup.xml inside it. A step that fails ends the chain, and its code goes back with
 * the flag still false. domainControllerGuestOf stands apart from this and needs only the
 * machine's record.
 */
#include "vm/backup/domain_controller.h"

#include <archive.h>
#include <archive_entry.h>

#include <algorithm>
#include <array>
#include <memory>
#include <string_view>
#include <vector>

#include "base/codes.h"
#include "base/text/strings.h"
#include "base/trace/trace.h"
#include "platform/text/xml.h"
#include "system/paths/file_removal.h"
#include "vm/machine/machine_entry.h"
#include "vm/model/host_functions.h"
#include "vm/mover/object_info.h"
#include "vm/tables/whole_files.h"

namespace zar {
namespace {

// 64 MB, which bounds both the archive as it is read from the folder and the text unpacked from
// it.
constexpr std::size_t largestArchive = 64 << 20;

struct CloseArchive {
    void operator()(archive* one) const { archive_read_free(one); }
};

// The list of those who took part. Empty when the archive has none.
Rc documentIn(const std::vector<std::uint8_t>& bytes, std::string& document) {
    const std::unique_ptr<archive, CloseArchive> file(archive_read_new());
    if (!file) return rc::noMemory;
    archive_read_support_format_zip(file.get());
    if (archive_read_open_memory(file.get(), bytes.data(), bytes.size()) != ARCHIVE_OK) return rc::readFailed;
    archive_entry* entry = nullptr;
    int found = ARCHIVE_OK;
    while ((found = archive_read_next_header(file.get(), &entry)) == ARCHIVE_OK) {
        const char* const name = archive_entry_pathname(entry);
        // The next call for a header skips the content of an entry that was passed over here.
        if (!name || std::string_view(name) != "backup.xml") continue;
        std::array<char, 65536> block;
        la_ssize_t count = 0;
        while ((count = archive_read_data(file.get(), block.data(), block.size())) > 0) {
            // A small archive can unpack to far more than its own size. The check comes before the
            // append, so the text can pass the limit by at most one block of 65,536 bytes.
            if (document.size() > largestArchive) return rc::readFailed;
            document.append(block.data(), static_cast<std::size_t>(count));
        }
        // Zero is the regular end of the entry, a negative count an error. Entries after this one
        // are not looked at.
        return count == 0 ? rc::success : rc::readFailed;
    }
    // Reaching the end without backup.xml is a success that leaves the document empty, which the
    // caller takes for "no controller".
    return found == ARCHIVE_EOF ? rc::success : rc::readFailed;
}

// Goes down the tree from the root and compares whole values, so "NTDS copy" is no match for
// "NTDS".
bool names(const XmlElement& element, std::string_view writer) {
    return element.get("writerName") == writer ||
           std::ranges::any_of(element.elements,
                               [&](const XmlElement& below) { return names(below, writer); });
}

}  // namespace

Rc IsDomainController(const viEntry& machine, const std::string& snapshot, const MachineFolder& folder,
                      bool& isController) {
    constexpr int firstWithList = 2008;
    isController = false;
    if (vmGetGuestYear(machine) < firstWithList) return {};
    std::string remote;
    Rc rc = visdk()->visdkGetVmSnapshotBackupManifest(vimP(), snapshot, machine.vmMoRefP, remote);
    // No manifest is an answer and not an error. Other failures skip the steps below and are
    // returned at the end.
    if (rc == rc::notFound || (rc.ok() && remote.empty())) return {};
    const std::u16string local = folder.below(u"manifest.zip");
    if (rc.ok()) rc = folder.make();
    if (rc.ok()) rc = visdk()->visdkCopyFileFromDatastore(vimP(), remote, local);
    std::vector<std::uint8_t> bytes;
    std::string document;
    if (rc.ok()) rc = readWholeFile(local, largestArchive, bytes);
    (void)psFileRemove(local);
    // Needs only the bytes in memory, for the local copy is already gone, whether the steps before
    // went well or not.
    if (rc.ok()) rc = documentIn(bytes, document);
    if (rc.ok() && !document.empty()) {
        const std::optional<XmlElement> writers = readXml(document);
        if (!writers) return rc::readFailed;
        isController = names(*writers, "NTDS");
    }
    ZAR_TRACE(TR_VMBACK, "IsDomainController(): EXIT, result = %d, rc = %d\n", isController, rc);
    return rc;
}

std::uint8_t domainControllerGuestOf(const viEntry& machine) {
    const auto& guests = domainControllerGuests;
    const auto found = std::ranges::find_if(
        guests, [&](std::u16string_view guest) { return StriCmp(machine.guestId.view(), guest) == 0; });
    // The position counts from one because 0 means "not in the list": the first guest of the table
    // gives 1.
    return found == guests.end() ? 0 : static_cast<std::uint8_t>(found - guests.begin() + 1);
}

}  // namespace zar
