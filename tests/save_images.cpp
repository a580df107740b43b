// Backs disk images up as the disks of a virtual machine, for scripts that need no host of machines:
//     save_images MACHINE IMAGE... [DOCUMENT.xml] [-OPTION=VALUE...]
// The document is what the machine has written down of its databases.
// GUEST_SYSTEM in the environment is what its host calls its system.
// The next backup of the machine sends where its images differ from these, so they have to stay.
#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <vector>

#include "platform/files/descriptor.h"
#include "platform/text/text.h"
#include "programs/client.h"
#include "programs/commands/commands.h"
#include "session/session.h"
#include "settings/client_options.h"
#include "vm/backup/disk_sending.h"
#include "vm/backup/side_objects.h"
#include "vm/machine/descriptor.h"
#include "vm/machine/work_folders.h"
#include "vm/model/machine_folder.h"
#include "vm/mover/job_services.h"
#include "vm/mover/session_start.h"
#include "vm/mover/storage_policy.h"

namespace zar {
namespace {

class Image final : public DiskReader {
public:
    explicit Image(const std::string& path) : file_(::open(path.c_str(), O_RDONLY | O_CLOEXEC)) {
        (void)file_.size(size_);
    }
    std::uint64_t size() const override { return size_; }
    Rc read(std::uint64_t at, std::span<std::byte> bytes) override {
        DWORD count = 0;
        const bool good = file_.read({reinterpret_cast<BYTE*>(bytes.data()), bytes.size()}, count, &at);
        return good && count == bytes.size() ? rc::success : rc::systemError;
    }
    std::optional<Areas> areas(const std::string& changeId) override {
        Areas found;
        constexpr std::uint64_t block = 65536;
        const Image before(changeId == "*" ? "/dev/null" : changeId);
        std::vector<std::byte> old(block), now(block);
        for (std::uint64_t at = 0; at < size_; at += block) {
            if (changeId == "*") {
                const off_t data = lseek(file_.number(), static_cast<off_t>(at), SEEK_DATA);
                if (data < 0) break;
                at = static_cast<std::uint64_t>(data) / block * block;
            }
            const std::uint64_t count = std::min(block, size_ - at);
            now.resize(count);
            old.resize(count);
            if (changeId != "*" && const_cast<Image&>(before).read(at, old).ok() && read(at, now).ok() &&
                old == now)
                continue;
            const vmExtent extent{at / diskSectorSize, count / diskSectorSize};
            if (!found.empty() && found.back().end() == extent.start)
                found.back().count += extent.count;
            else
                found.push_back(extent);
        }
        return found;
    }

private:
    Descriptor file_;
    std::uint64_t size_ = 0;
};

struct Host final : VmBackupHost {
    Rc vmBackupPostMessage(VmMessageKind, const std::u16string& text) override {
        std::printf("%s\n", toUtf8(text).c_str());
        return {};
    }
    Rc ovfPutConfiguration(std::vector<std::uint8_t>& document) override {
        visdkVmDeviceOptions machine;
        if (const char* const system = std::getenv("GUEST_SYSTEM")) machine.guestId = system;
        std::string text;
        const Rc rc = zar::ovfPutConfiguration(machine, text);
        document.assign(text.begin(), text.end());
        return rc;
    }
};

Rc save(const std::shared_ptr<SessionObject>& session, std::vector<std::string> words) {
    std::string document;
    if (words.back().ends_with(".xml") || words.back().ends_with(".XML")) {
        document = words.back();
        words.pop_back();
    }
    Host host;
    vmBackupData_t backup(session, host);
    backup.operation = VmOperation::ifIncr;
    backup.vmName = toUtf16(words[0]);
    backup.fsName = vmFileSpaceOf(backup.vmName);
    backup.machine.uuid = u"4d0e1d9e-0000-0000-0000-000000000001";
    backup.snapshot.time = VmFormatTimeStamp();
    const MachineFolder folder(vmWorkingFolder(*session->options()), backup.vmName, backup.machine.uuid);
    VmFilespaceNews news;
    VmObjInfo last, info;
    std::uint16_t since = 0;
    SentDisks sent;
    Rc rc = VmStartAPISession(session, backup.api);
    if (rc.ok()) rc = backup.turn.take(backup.vmName);
    if (rc.ok()) rc = VmSetDATAndCTLMgmtClasses(backup);
    if (rc.ok()) (void)VmIsCompressionEnabled(backup);
    if (rc.ok()) rc = VmAddOrUpdateVmFilespace(backup, u"KRVVM", news);
    if (rc.ok()) rc = VmGetPreviousBackupInfo(backup, last, since);
    if (backup.previous.full == 0) backup.operation = VmOperation::ifFull;
    if (!backup.previous.objInfo.empty()) backup.mblkNameLength = last.mblkNameLength;
    if (rc.ok()) rc = VmRebindBackups(backup);
    info.size = u"1";
    info.databaseProtection = document.empty() ? 0 : 1;
    if (rc.ok()) rc = VmCreateGroup(backup, info);
    if (rc.ok()) rc = VmSendOVF(backup);
    for (std::uint32_t number = 1; number < words.size() && rc.ok(); ++number) {
        Image image(words[number]);
        rc = VmSendDisk(backup,
                        {.number = number,
                         .uuid = u"disk",
                         .changeId = toUtf16(words[number]),
                         .location = toUtf16(words[number]),
                         .reader = &image},
                        folder.below(u"CDF_Local"), sent);
    }
    info.numberOfDisks = static_cast<std::uint16_t>(words.size() - 1);
    if (rc.ok()) rc = VmCommitBackup(backup, info);
    if (rc.failed() || document.empty()) return rc;
    const std::size_t name = document.rfind('/');
    return vmBackupAcmObjects(backup, enginePath(document.substr(0, name)), {document.substr(name + 1)});
}

int run(const std::vector<std::string>& arguments) {
    constexpr Command saving{"save", "", optionIn::backupVm, "", nullptr};
    CommandLine line = readCommandLine({"backup", "vm"});
    line.command = &saving;
    std::vector<std::string> words;
    for (std::size_t i = 1; i < arguments.size(); ++i) {
        const std::string& argument = arguments[i];
        const std::size_t equals = argument.find('=');
        if (argument.starts_with('-') && equals != argument.npos)
            line.settings.push_back({argument.substr(1, equals - 1), argument.substr(equals + 1)});
        else
            words.push_back(argument);
    }
    Console console;
    Client client(console);
    std::shared_ptr<SessionObject> session;
    Rc rc = client.start(line, arguments);
    if (rc.ok()) rc = client.openSession(session);
    if (rc.ok()) rc = save(session, words);
    if (rc.failed()) std::printf("rc = %d\n", rc.number());
    return rc.ok() ? 0 : 1;
}

}  // namespace
}  // namespace zar

int main(int argc, char** argv) {
    return zar::run({argv, argv + argc});
}
