/*
 * Runs IsDomainController against a fake host whose two functions report a manifest and "copy" it
 * by writing the bytes of the current case into the test machine's folder. A table pairs guests
 * and manifests with the expected code and flag, and after each call the local copy must be gone.
 */
#include "vm/backup/domain_controller.h"

#include <gtest/gtest.h>

#include <archive.h>
#include <archive_entry.h>

#include "base/codes.h"
#include "platform/test_machine.h"
#include "vm/model/test_host.h"

namespace zar {
namespace {

// At namespace scope, so that the lambdas without captures can read it. The loop sets it before
// each call.
std::string manifest;  // what the host has beside the snapshot; empty: nothing

// Makes a zip with a single entry in memory. The buffer of 100,000 bytes is cut to what was really
// written.
std::string archiveWith(std::string_view name, std::string_view content) {
    std::string bytes(100'000, '\0');
    std::size_t size = 0;
    archive* const file = archive_write_new();
    archive_write_set_format_zip(file);
    archive_write_open_memory(file, bytes.data(), bytes.size(), &size);
    archive_entry* const entry = archive_entry_new();
    archive_entry_set_pathname(entry, std::string(name).c_str());
    archive_entry_set_size(entry, static_cast<la_int64_t>(content.size()));
    archive_entry_set_filetype(entry, AE_IFREG);
    archive_write_header(file, entry);
    archive_write_data(file, content.data(), content.size());
    archive_entry_free(entry);
    // Closing writes the directory at the end of the zip, so the size is final only after it.
    archive_write_close(file);
    archive_write_free(file);
    return bytes.substr(0, size);
}

TEST(DomainController, isKnownByTheWritersOfItsSnapshot) {
    // Static, so that the copying lambda can use it without capturing it.
    static TestMachine machine;
    FakeHost host;
    host.functions.visdkGetVmSnapshotBackupManifest = [](VimBinding*, const std::string&, Reference,
                                                         std::string& path) {
        if (manifest.empty()) return Rc(rc::notFound);
        path = "[ssd] dc/manifest.zip";
        return Rc();
    };
    // Writes to the place that the folder made below from C:\work, "dc" and "1" stands for.
    host.functions.visdkCopyFileFromDatastore = [](VimBinding*, const std::string&, const std::u16string&) {
        machine.write("work/dc-1/manifest.zip", manifest);
        return Rc();
    };
    host.begin();
    const MachineFolder folder(u"C:\\work", u"dc", u"1");

    // NTDS is the second writer, so the search has to go on past the first one.
    const std::string with =
        R"(<BACKUP_COMPONENTS><WRITER_COMPONENTS writerName="System Writer"/><WRITER_COMPONENTS writerName="NTDS"/></BACKUP_COMPONENTS>)";
    // A name that only begins with NTDS must not count.
    const std::string without =
        R"(<BACKUP_COMPONENTS><WRITER_COMPONENTS writerName="NTDS copy"/></BACKUP_COMPONENTS>)";
    // The last two rows carry a manifest with NTDS and still expect false: the guest's kind alone
    // decides there. An empty manifest is no error, while a broken archive or broken XML is.
    const struct {
        const char16_t* guest;
        std::string manifest;
        Rc rc;
        bool isController;
    } cases[] = {
        {u"Microsoft Windows Server 2012 (64-bit)", archiveWith("backup.xml", with), {}, true},
        {u"Microsoft Windows Server 2012 (64-bit)", archiveWith("backup.xml", without), {}, false},
        {u"Microsoft Windows Server 2012 (64-bit)", archiveWith("writer1.xml", with), {}, false},
        {u"Microsoft Windows Server 2012 (64-bit)", "", {}, false},
        {u"Microsoft Windows Server 2012 (64-bit)", "no archive", rc::readFailed, false},
        {u"Microsoft Windows Server 2012 (64-bit)", archiveWith("backup.xml", "<cut"), rc::readFailed, false},
        {u"Microsoft Windows Server 2003", archiveWith("backup.xml", with), {}, false},
        {u"Debian GNU/Linux", archiveWith("backup.xml", with), {}, false},
    };
    for (const auto& c : cases) {
        viEntry guest{};
        ASSERT_TRUE(guest.guestFullName.put(std::u16string(c.guest)));
        manifest = c.manifest;
        // Starts as the opposite of what is expected, so a call that leaves the flag untouched
        // fails the test.
        bool isController = !c.isController;
        EXPECT_EQ(IsDomainController(guest, "now", folder, isController), c.rc) << &c - cases;
        EXPECT_EQ(isController, c.isController) << &c - cases;
        // Holds for the failing cases too, such as "no archive", where the copy was made before
        // reading failed.
        EXPECT_FALSE(machine.exists("work/dc-1/manifest.zip"));
    }
}

}  // namespace
}  // namespace zar
