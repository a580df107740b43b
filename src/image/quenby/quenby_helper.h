// Quenby protects machines by snapshots of their volumes in its repositories. What the client needs of it
// goes through its command shell, a program of its own:
//
//     Rc rc;
//     const auto quenby = psQuenbyHlpr::instance(rc);
//     std::vector<std::u16string> clients;
//     if (quenby) rc = quenby->getQuenbyInformation(QuenbyInfo::clients, {repository, policy}, clients);
#pragma once

#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "base/files/files.h"
#include "base/rc.h"
#include "base/secret.h"
#include "system/machine/commands.h"
#include "system/paths/file_removal.h"

namespace zar {

enum class QuenbyInfo : std::uint32_t { policies = 12, clients = 13, volumes = 14 };

struct QuenbyNames {
    std::u16string repository = {}, policy = {}, client = {}, volume = {};
};
struct QuenbyLogin {
    std::u16string domain, userId;
    Secret password;
};

// What backups know of a machine whose volumes are mounted here. Those of virtual machines use the same
// record.
struct QuenbyMachine {
    std::u16string qjPolicyName;
    std::u16string hostAddress, vmName;
    std::u16string krvNodeName;  // of the machine, at the server
    std::u16string vmMountpointDirString, vmMountpointDirStringfilelevel, vmMountpointDirStringFullVm;
    std::uint32_t platformType = 0, vmBackupType = 1;
    struct FileSystem {
        std::u16string fsName, fsKrvFS;  // its own name, and that of its backup
        std::u16string fsAccess;         // where it is mounted
    };
    std::vector<FileSystem> vmFSList;
    std::vector<std::u16string> vmDomainList;
    Rc vmFinalRC{-1}, vmFinalRCInternal{-1};
};

class psQuenbyHlpr {
public:
    // Null with why: Quenby is not installed.
    static std::unique_ptr<psQuenbyHlpr> instance(Rc& rc);
    explicit psQuenbyHlpr(std::u16string installDir) : installDir_(std::move(installDir)) {}

    // Of a hub. -1 when it names none.
    Rc getHubLocations(std::vector<std::u16string>& locations) const;
    Rc getHubRepositories(std::u16string_view hubLocation, std::vector<std::u16string>& names) const;

    // Each value once. -1 for no match, rc::notFound without an answer, rc::invalidParameter without a login.
    Rc getQuenbyInformation(QuenbyInfo what, const QuenbyNames& of,
                            std::vector<std::u16string>& values) const;

    // The last snapshot of a volume, read-only, at the drive's letter below `root`. 6322: it is there
    // already.
    Rc executeQJMountVolume(const QuenbyNames& volume, std::u16string_view root) const;
    Rc disMountQjVolume(std::u16string_view target) const;

    // A place of its own below the staging directory, where the machine's volumes are mounted.
    static Rc getStagingDirectory(QuenbyMachine& machine);
    // Of a Quenby server, as `zarc set password -type=quenby` keeps it. rc::invalidParameter for none.
    static Rc getQuenbyCredentials(std::u16string_view serverName, QuenbyLogin& login);

    const std::u16string& installDir() const { return installDir_; }

private:
    Rc run(std::vector<std::u16string> arguments, ProgramResult& result) const;

    const std::u16string installDir_;
};

// Names come from dumps, options and servers: nothing in them that a command interpreter takes for its own,
// and of a name that becomes part of a path, nothing that leads elsewhere.
bool isPlainText(std::u16string_view text);
bool isPlainName(std::u16string_view name);
// Without the blanks around it.
std::u16string_view trimmed(std::u16string_view text);

// A machine that has neither Quenby's server nor its hub.
bool hasQuenbyShellAlone();

// A file for another program, which goes with this object. Only its owner can read it.
class PrivateFile {
public:
    PrivateFile() = default;
    ~PrivateFile() {
        if (!path_.empty()) (void)psFileRemove(path_);
    }
    PrivateFile(const PrivateFile&) = delete;
    PrivateFile& operator=(const PrivateFile&) = delete;

    Rc make(std::u16string_view directory, std::string_view content = {}) {
        FileHandle file;
        Rc rc = psCreateTempFile(file, path_, directory);
        if (rc.failed()) return rc;
        rc = psFileWrite(file, {reinterpret_cast<const std::uint8_t*>(content.data()), content.size()});
        const Rc closed = file.close();
        return rc.failed() ? rc : closed;
    }
    const std::u16string& path() const { return path_; }

private:
    std::u16string path_;
};

}  // namespace zar
