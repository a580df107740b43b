#include "sysstate/system_objects.h"

#include <vector>

#include "base/files/files.h"
#include "base/files/long_path.h"
#include "base/files/private_files.h"
#include "base/win32_rc.h"
#include "platform/security/security.h"
#include "system/paths/file_removal.h"

namespace zar {
namespace {

constexpr std::u16string_view drive = u"C:";
constexpr std::string_view stagings = "staging";

// Some have had another name in backups since before their keywords.
std::u16string_view folderOf(const SystemObject& object) {
    if (object.keyword == u"REGISTRY") return u"W2KReg";
    if (object.keyword == u"COMPLUSDB") return u"COMPDB";
    return object.keyword;
}

}  // namespace

std::u16string systemStateStaging() {
    return std::u16string(drive) + u"\\velk.sys";
}

namespace {

std::u16string turnFile() {
    return systemStateStaging() + u".lock";
}

// Who can open the file can lock it as well, and nobody else would get a turn.
void makeTurnFile() {
    const std::vector<BYTE> ownerOnly = ownerOnlySecurity();
    const SECURITY_ATTRIBUTES security{ownerOnly};
    DWORD error = 0;
    const FileHandle made(uc_CreateFile(turnFile(), GENERIC_READ | GENERIC_WRITE,
                                        FILE_SHARE_READ | FILE_SHARE_WRITE | FILE_SHARE_DELETE, CREATE_NEW,
                                        FILE_ATTRIBUTE_NORMAL, error, &security));
    if (error == ERROR_FILE_EXISTS) psMakePrivate(turnFile());  // a killed run has left it
}

}  // namespace

Rc SystemStateTurn::take(psLockFile::Wait wait) {
    // Before the lock's own file is there, which a kill leaves.
    if (!isNoted_)
        if (const DWORD error = debt_.begin(stagings, "")) return TransWin32Err(error);
    isNoted_ = true;
    while (!isTaken_) {
        makeTurnFile();
        Rc rc = lock_.open(turnFile());
        if (rc.ok()) rc = lock_.lock(wait);
        if (rc.failed()) return rc;
        isTaken_ = lock_.isAt(turnFile());
        if (!isTaken_) lock_.close();  // who had it has taken the file away
    }
    return {};
}

SystemStateTurn::~SystemStateTurn() {
    if (isTaken_) (void)psFileRemove(turnFile());
    debt_.end();
}

void clearSystemStateStaging() {
    payDebts(stagings, [](const std::string&) {
        SystemStateTurn turn;  // who has it clears up as well
        if (turn.take(psLockFile::Wait::no).ok()) (void)psFileRemoveDirEx(systemStateStaging());
        return true;
    });
}

std::u16string SystemObjectJob::exported() const {
    return (systemStateStaging() + u'\\').append(folderOf(object));
}

std::u16string SystemObjectJob::exportedThen() const {
    const std::u16string place = from + exported().substr(drive.size());
    const std::u16string byKeyword =
        from + systemStateStaging().substr(drive.size()) + u'\\' + object.keyword;
    return !psFileExists(place) && psFileExists(byKeyword) ? byKeyword : place;  // of an older backup
}

Rc beginExport(const SystemObjectJob& job) {
    if (const Rc rc = psFileRemoveDirEx(job.exported()); rc.failed()) return rc;
    for (const std::u16string& one : {systemStateStaging(), job.exported()})
        if (const Rc rc = psCreatePrivateDir(one); rc.failed()) return rc;
    return {};
}

}  // namespace zar
