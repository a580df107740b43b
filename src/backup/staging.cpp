#include "backup/staging.h"

#include <algorithm>
#include <iterator>

#include "base/codes.h"
#include "base/current.h"
#include "base/files/private_files.h"
#include "base/text/format.h"
#include "base/trace/trace_diagnostics.h"
#include "filedata/directory_creation.h"
#include "object/file_names.h"
#include "platform/files/files.h"
#include "platform/files/home.h"
#include "platform/names/path_map.h"
#include "platform/processes/process.h"
#include "platform/text/digits.h"
#include "platform/text/text.h"
#include "platform/volumes/mount_table.h"
#include "settings/client_options.h"
#include "settings/current_options.h"
#include "system/codes.h"
#include "system/machine/installation.h"
#include "system/machine/processes.h"
#include "system/paths/directory_listing.h"
#include "system/paths/file_removal.h"
#include "system/paths/operands.h"

namespace zar {
namespace {

constexpr std::u16string_view mark = u"KRV", ofProcess = u"psID_";
constexpr std::size_t longestPath = 1279;

// The process that a directory belongs to; 0 for another name.
std::uint32_t ownerOf(std::u16string_view path) {
    const std::size_t at = path.rfind(u'\\') + 1;
    if (!path.substr(at).starts_with(ofProcess)) return 0;
    std::uint32_t id = 0;
    return readNumber(toUtf8(path.substr(at + ofProcess.size())), id) ? id : 0;
}

// In the directory, or at its place.
bool somethingIsMounted(std::u16string_view directory) {
    const LinuxPath path(directory);
    const std::vector<MountedFileSystem> mounts = mountsOf(path.view());
    return mounts.size() != 1 || mounts.front().directory == path.view();
}

Rc removeStaging(const std::u16string& directory) {
    if (const auto* const users = current<StagingCleanUps>())
        for (const auto& dismount : users->dismount)
            if (const Rc rc = dismount(directory); rc.failed()) return rc;
    return somethingIsMounted(directory) ? rc::fileInUse : psFileRemoveDirEx(directory);
}

}  // namespace

std::u16string baGetStagingRoot() {
    const Options options = optGetCurrentOptions();
    if (options->stagingDirectory.empty()) return psGetDefaultStagingDir();
    std::u16string root = options->stagingDirectory;
    if (!root.ends_with(u'\\')) root += u'\\';
    return root.append(mark) += u'\\';
}

// Everybody may make folders where this one lies by default: who owns it gets all that is staged, and may
// have put into it what he could not delete himself.
static bool isRootOfStranger() {
    return optGetCurrentOptions()->stagingDirectory.empty() &&
           !strangerOwning(typedPathOf(psGetDefaultStagingDir())).empty();
}

Rc baGetStagingDirectory(std::u16string_view subPath, StagingOf whose, CleanUp before,
                         std::u16string& directory) {
    constexpr std::string_view operation = "baGetStagingDirectory()";
    if (before == CleanUp::yes) (void)baCleanupStagingDirectory();
    std::u16string own = baGetStagingRoot();
    if (whose == StagingOf::process) own += formatText(u"%s%04d\\", ofProcess, GetCurrentProcessId());
    directory = own + std::u16string(subPath);
    if (directory.size() > longestPath) return rc::pathTooLong;
    if (!directory.ends_with(u'\\')) directory += u'\\';

    fileSpec_t parsed;
    if (parseFullQName(directory, parsed).failed())
        return failedStep(TR_GENERAL, operation, formatText(u"parseFullQName('%s') returned NULL", directory),
                          rc::notUsable);
    // What is staged was protected where it came from, and nobody may look in before that is so here.
    Rc rc;
    if (whose == StagingOf::process) {
        bool wasThere = false;  // of a dead process with the same number
        own.pop_back();
        rc = psCreatePrivateDir(own, &wasThere);
        if (wasThere) psMakePrivate(own);
    }
    if (rc.ok()) rc = fioMkDirPath(parsed);
    if (rc.ok() && isRootOfStranger()) rc = rc::accessDenied;
    if (rc.failed())
        return failedStep(TR_GENERAL, operation, formatText(u"fioMkDirPath('%s') failed", directory), rc);
    directory.pop_back();
    return {};
}

// Whoever else works here, such as a program over the API, leaves the folders of others alone.
static bool cleansUp(ProgramType appType) {
    using enum ProgramType;
    constexpr ProgramType programs[] = {backup,     backupGui, webClient, utilityCommandLine,
                                        utilityGui, javaGui};
    return std::ranges::find(programs, appType) != std::end(programs);
}

Rc baReleaseStagingDirectory(const std::u16string& directory) {
    const Rc rc = removeStaging(directory);
    const std::u16string own = directory.substr(0, directory.rfind(u'\\'));
    if (rc.ok() && ownerOf(own) == GetCurrentProcessId())
        (void)RemoveDirectoryW(own.c_str());  // once it is empty
    return rc;
}

Rc baCleanupStagingDirectory() {
    if (!cleansUp(optGetCurrentOptions()->appType)) return {};
    const std::u16string root = baGetStagingRoot();
    if (root.find(mark) == root.npos || !psFileExists(root) || isRootOfStranger()) return {};
    std::vector<FoundEntry> entries;
    if (const Rc rc = psFileEnumEntries(entries, root, u"*", Subdirectories::no, EntryKinds::directories);
        rc.failed())
        return rc;
    FirstFailure failure;
    for (const FoundEntry& entry : entries) {
        const std::uint32_t owner = ownerOf(entry.path);
        if (owner == 0 || psIsProcessAlive(owner)) continue;
        const Rc rc = removeStaging(entry.path);
        if (rc.failed())
            failure.note(failedStep(TR_GENERAL, "baCleanupStagingDirectory()",
                                    formatText(u"'%s' stays", entry.path), rc));
    }
    return failure.result();
}

}  // namespace zar
