/*
 * Makes an enciphered disk through libvirt and fills it through QEMU, so that this process handles
 * plain data and never the cipher. makeEnciphered() creates the file. open() then cuts the
 * machine's description down to that one disk, has it held, and show() makes its QEMU offer the
 * disk on a unix socket, to which line_ connects. read() and write() need a successful open(), and
 * close() flushes the data before the machine is let go.
 */
#include "vm/host/disks/enciphered_disk.h"

#include <libnbd.h>
#include <libvirt/libvirt-qemu.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <filesystem>
#include <string_view>

#include "base/codes.h"
#include "vm/host/disks/disk_files.h"
#include "vm/host/disks/disk_rights.h"
#include "vm/host/disks/new_disk.h"
#include "vm/host/libvirt/connection.h"
#include "vm/host/libvirt/json_text.h"
#include "vm/host/machines/held_machine.h"
#include "vm/host/machines/moment.h"
#include "vm/host/machines/state_files.h"
#include "vm/model/codes.h"

namespace zar {
namespace {

constexpr std::size_t most = 1 << 20;  // of one request

// qemu-img measures how fast this computer is, and gives up now and then when others are at work.
Rc makeVolumeAtLast(virStoragePool* pool, const std::string& file, const std::string& format,
                    std::uint64_t size, const XmlNode& encryption) {
    constexpr int mostTries = 20;
    Rc rc;
    // Only the failure about CPU usage is tried again, up to 20 times; any other one ends the loop
    // at once. After the last try its failure is returned.
    for (int i = 0; i < mostTries; ++i) {
        rc = makeVolume(pool, file, format, size, encryption);
        if (rc.ok() || lastFailure().find("accurate CPU usage") == std::string::npos) break;
    }
    return rc;
}

// What QEMU calls the secret that libvirt has given it.
std::string secretIn(const std::string& nodes) {
    constexpr std::string_view word = "key-secret", letters = "-_abcdefghijklmnopqrstuvwxyz0123456789";
    const std::size_t found = nodes.find(word);
    if (found == nodes.npos) return "";
    // From "key-secret": "disk-secret0" this skips the quotes, colon and blank and takes
    // disk-secret0. If nothing follows the word, min() sets begin to the end of the text and the
    // result is empty.
    const std::size_t begin = std::min(nodes.find_first_of(letters, found + word.size()), nodes.size());
    return nodes.substr(begin, nodes.find_first_not_of(letters, begin) - begin);
}

// The file that the machine's first disk has: libvirt may have got it open, and not by its name.
std::string fileIn(const std::string& nodes, const std::string& name) {
    constexpr std::string_view lent = "/dev/fdset/";
    const std::size_t found = nodes.find(lent);
    // When nothing was found, npos plus 11 wraps to 10 and end means nothing; the next line then
    // returns the name. Otherwise "/dev/fdset/3" ends before the first character that is no digit.
    const std::size_t end = nodes.find_first_not_of("0123456789", found + lent.size());
    return found == nodes.npos ? name : nodes.substr(found, end - found);
}

Rc makeIn(const std::string& folder, virConnect* connection, const std::string& file,
          const std::string& format, std::uint64_t size, const XmlNode& encryption) {
    // libvirt makes volumes only in a pool. If none has this folder, a passing one is created,
    // with the process number in its name so that two processes do not collide.
    const StoragePool pool(virStoragePoolLookupByTargetPath(connection, folder.c_str()));
    if (pool) return makeVolumeAtLast(pool.get(), file, format, size, encryption);
    XmlTree tree("<pool type='dir'/>");
    tree.root().add("name").setText("zar-" + std::to_string(getpid()));
    tree.root().add("target").add("path").setText(folder);
    const StoragePool passing(virStoragePoolCreateXML(connection, tree.text().c_str(), 0));
    if (!passing) return failure();
    const Rc rc = makeVolumeAtLast(passing.get(), file, format, size, encryption);
    (void)virStoragePoolDestroy(passing.get());
    // Destroying the passing pool makes libvirt forget it, but leaves the file in the folder.
    return rc;
}

}  // namespace

// libvirt makes it by its name, and would follow a link that somebody puts there: then it is made in a folder
// of ours, and copied.
Rc makeEnciphered(virConnect* connection, const Datastore& datastore, const std::string& file,
                  const std::string& format, std::uint64_t size, const XmlNode& encryption) {
    // What is not kept as a file, or lies where others can't exchange it, is made in place.
    if (!datastore.keepsFiles() || !othersMayExchange(file))
        return makeIn(datastore.path, connection, file, format, size, encryption);
    const std::string own = stateFile("new", "disk-" + std::to_string(getpid()));
    Rc rc = makeIn(own.substr(0, own.rfind('/')), connection, own, format, size, encryption);
    // The copy takes the enciphered bytes as they are, so no secret is needed for it.
    if (rc.ok()) rc = copyFile(own, file);
    (void)removeFile(own);
    // libvirt did not make this file itself, and lists it only after a refresh. A refresh that
    // fails does not spoil the result, as the disk is there.
    const StoragePool pool(virStoragePoolLookupByTargetPath(connection, datastore.path.c_str()));
    if (pool) (void)virStoragePoolRefresh(pool.get(), 0);
    return rc;
}

EncipheredDisk::~EncipheredDisk() {
    // The connection ends before the machine that serves it. This also cleans up after an open()
    // that failed halfway.
    line_.reset();
    if (machine_) (void)letGo(machine_.get());
}

Rc EncipheredDisk::open(virDomain* machine, const MachineDisk& disk) {
    virConnect* const connection = virDomainGetConnect(machine);
    // libvirt leaves secrets out of a description unless asked, and this one is used to start the
    // machine anew.
    const XmlTree tree = descriptionOf(machine, withSecrets);
    if (!tree.root()) return failure();
    for (XmlNode node : tree.root()["devices"].all("disk")) {
        node["readonly"].remove();
        if (node["target"].get("dev") != disk.target) node.remove();
    }
    // The description has just lost its readonly mark, so the rights are checked for a disk that
    // is written to, too.
    MachineDisk whole = disk;
    whole.isReadOnly = false;
    DiskRights rights(connection);
    Connection lender;
    // The order matters: check() comes before libvirt opens anything, and lend() changes the
    // description that holdMachine() then uses.
    Rc rc = rights.check(whole);
    if (rc.ok()) rc = rights.lend(lender, connection, tree.root());
    if (rc.ok()) rc = holdMachine(connection, tree.root());
    if (rc.failed()) return rc;
    machine_.reset(virDomainLookupByUUIDString(connection, tree.root()["uuid"].text().c_str()));
    if (!machine_) return failure();
    const std::string socket = socketFolderOf(connection, machine_.get()) + "/new-disk";
    if (rc = show(disk, socket); rc.failed()) return rc;
    // Asked only after show(), because QEMU opens the file a second time there. Nothing has been
    // written yet.
    if (!rights.hasOpenOnlyChecked(machine_.get()))
        return failure(rc::hostRefused, "somebody exchanges its disks");
    line_.reset(nbd_create());
    if (!line_ || nbd_set_export_name(line_.get(), "new-disk") < 0 ||
        nbd_connect_unix(line_.get(), socket.c_str()) < 0)
        return refusedByNbd(rc::writeFailed);
    // nbd_get_size returns -1 on failure, which would become a huge unsigned number; it counts as
    // 0.
    size_ = static_cast<std::uint64_t>(std::max<std::int64_t>(nbd_get_size(line_.get()), 0));
    return {};
}

// libvirt has opened the file for a device, which lets nobody else write to it. So it is opened once more;
// the device never touches it.
Rc EncipheredDisk::show(const MachineDisk& disk, const std::string& socket) const {
    std::string nodes, answer;
    if (const Rc rc = ask(R"({"execute":"query-named-block-nodes"})", nodes); rc.failed()) return rc;
    const std::string secret = quotedJson(secretIn(nodes));
    std::error_code error;
    const char* const kind = std::filesystem::is_block_file(disk.file, error) ? "host_device" : "file";
    // A qcow2 image has the LUKS encryption inside its own format; for other formats LUKS lies
    // directly on the file.
    const std::string cipher =
        disk.format == "qcow2" ? R"("driver":"qcow2","encrypt":{"format":"luks","key-secret":)" + secret + '}'
                               : R"("driver":"luks","key-secret":)" + secret;
    // Each command needs the one before: the export names the node, and is added to a server that
    // already listens. The first failure ends the row.
    for (const std::string& command :
         {R"({"execute":"blockdev-add","arguments":{"node-name":"new-disk",)" + cipher +
              R"(,"file":{"driver":")" + kind + R"(","locking":"off","filename":)" +
              quotedJson(fileIn(nodes, disk.file)) + "}}}",
          R"({"execute":"nbd-server-start","arguments":{"addr":{"type":"unix","data":{"path":)" +
              quotedJson(socket) + "}}}}",
          std::string(R"({"execute":"block-export-add","arguments":{"type":"nbd","id":"new-disk",)") +
              R"("node-name":"new-disk","writable":true}})"})
        if (const Rc rc = ask(command, answer); rc.failed()) return rc;
    return {};
}

Rc EncipheredDisk::ask(const std::string& command, std::string& answer) const {
    char* text = nullptr;
    // The call succeeds even if QEMU refuses the command, so the answer itself is looked at: it
    // starts with "return" or with "error".
    if (virDomainQemuMonitorCommand(machine_.get(), command.c_str(), &text, 0) < 0) return failure();
    answer = LibvirtText(text).get();
    return answer.starts_with("{\"return\"") ? Rc() : failure(rc::hostRefused, answer);
}

Rc EncipheredDisk::write(std::uint64_t at, std::span<const std::byte> bytes) {
    const std::lock_guard lock(mutex_);
    // 2621440 bytes go out as two requests of 1048576 and one of 524288. In the last round at runs
    // past the end, but the loop is over then.
    for (; !bytes.empty(); at += most, bytes = bytes.subspan(std::min(most, bytes.size())))
        if (nbd_pwrite(line_.get(), bytes.data(), std::min(most, bytes.size()), at, 0) < 0)
            return refusedByNbd(nbd_get_errno() == ENOSPC ? rc::diskFull : rc::writeFailed);
    return {};
}

Rc EncipheredDisk::read(std::uint64_t at, std::span<std::byte> bytes) {
    const std::lock_guard lock(mutex_);
    // Cut up as in write(). After a failure the front of the buffer may already be filled.
    for (; !bytes.empty(); at += most, bytes = bytes.subspan(std::min(most, bytes.size())))
        if (nbd_pread(line_.get(), bytes.data(), std::min(most, bytes.size()), at, 0) < 0)
            return refusedByNbd(rc::readFailed);
    return {};
}

Rc EncipheredDisk::close() {
    if (!line_) return {};
    // Without the flush, data that QEMU has accepted might not be on the disk yet.
    const Rc rc = nbd_flush(line_.get(), 0) < 0 ? refusedByNbd(rc::writeFailed) : Rc();
    line_.reset();
    // letGo() stands first so that it runs even after a failed flush, whose failure is then the
    // one returned.
    return letGo(machine_.get()) || rc.failed()
               ? rc
               : failure(rc::machineBusy, "somebody has started the machine");
}

}  // namespace zar
