#include "programs/stored_run.h"

#include <filesystem>
#include <memory>

#include "base/codes.h"
#include "base/text/name_tests.h"
#include "base/text/strings.h"
#include "base/text/words.h"
#include "base/threads/shutdown.h"
#include "platform/files/files.h"
#include "platform/files/home.h"
#include "platform/files/written_by.h"
#include "platform/names/path_map.h"
#include "platform/security/accounts.h"
#include "platform/volumes/mount_table.h"
#include "programs/client.h"
#include "programs/stored_objects.h"
#include "programs/subfolders.h"
#include "session/conversation/stores_of_home.h"
#include "settings/client_options.h"
#include "settings/current_options.h"
#include "settings/option_ids.h"
#include "system/codes.h"
#include "vserver/sets/set_file.h"

namespace zar {

bool namesFolder(std::string_view typed) {
    const std::string_view last = typed.substr(typed.find_last_of("/\\") + 1);
    return last.empty() || last == "." || last == "..";
}

std::u16string withoutEnd(std::u16string path) {
    while (path.ends_with(u'\\')) path.pop_back();
    return path;
}

bool isFolderHere(const std::string& typed) {
    if (namesFolder(typed)) return true;
    const DWORD attributes = GetFileAttributesW(enginePath(typed + '/').c_str());  // also behind a link
    return attributes != INVALID_FILE_ATTRIBUTES && (attributes & FILE_ATTRIBUTE_DIRECTORY);
}

void refuseTwoMeanings(Console& console, const CommandLine& line, std::span<const std::string> others,
                       const std::string& typedSet) {
    const std::string agent = line.agent.empty() ? "" : "-agent=" + forShell(line.agent) + ' ';
    const std::string command = "\n  zarc " + agent + std::string(line.command->words) +
                                (typedSet.empty() ? "" : ' ' + forShell(typedSet));
    const std::string options = line.options.again() + optionsAgain(line), last = line.operands.back();
    std::string names;
    for (const std::string& name : others) names += ' ' + forShell(name);
    console.fail(
        "\"" + last +
        "\" could be the place for the others, or come back as they do. Nothing was restored. This puts "
        "them into it:" +
        command + names + ' ' + forShell(last + '/') + options + "\nThis brings all of them back:" + command +
        names + options + command + ' ' + forShell(last) + options);
}

// One file alone may come back under another name, beside what is there now.
static bool isNewName(std::span<const std::string> others, const std::string& last,
                      const std::function<Stored(const std::string& typed)>& storedAs) {
    const std::string folder = last.substr(0, last.rfind('/') + 1);
    return others.size() == 1 && !psFileExists(changedPath(last)) &&
           (folder.empty() || isFolderHere(folder)) && !clmHasWildcards(changedPath(last)) &&
           !clmHasWildcards(changedPath(others.front())) && storedAs(others.front()) == Stored::file;
}

Rc takePlace(Console& console, const CommandLine& line, std::vector<std::string>& sources,
             const std::function<Stored(const std::string& typed)>& storedAs, std::u16string& place,
             const std::string& typedSet) {
    std::string last = sources.back();
    if (!namesFolder(last)) {
        const Stored stored = storedAs(last);
        if (stored == Stored::file) return {};
        if (stored == Stored::folder) {
            refuseTwoMeanings(console, line, std::span(sources).first(sources.size() - 1), typedSet);
            return rc::invalidParameter;
        }
        if (!isFolderHere(last)) {
            if (isNewName(std::span(sources).first(sources.size() - 1), last, storedAs)) {
                place = changedPath(last);
                sources.pop_back();
                return {};
            }
            console.noteMissing();
            refuseUnknownPlace(console, last);
            return rc::notFound;
        }
    }
    if (last.ends_with("/.")) last.pop_back();
    place = withoutEnd(withNamesThatAreThere(changedPath(last + '/'), psFileExists)) + u'\\';
    if (clmHasWildcards(place)) {
        refuseUnknownPlace(console, last);
        return rc::notFound;
    }
    sources.pop_back();
    return {};
}

void refuseUnknownPlace(Console& console, const std::string& typed) {
    const bool mayBeNew = typed.find_first_of("*?") == typed.npos;
    console.fail("\"" + typed + "\" is no folder here, and not in the backup. Nothing was restored.\n" +
                 (mayBeNew ? "A new folder to restore into is typed with a / at its end: " + typed + "/"
                           : "A new folder to restore into has neither * nor ? in its name."));
}

bool leavesOutSubfolders() {
    return !typedSubfolders().value_or(true);
}

// A store that this home has begun is known by its key, wherever its disk has been.
static std::string whoElseWroteStoreText(const StoreFolder& store) {
    const std::string folder = typedPathOf(store.path()), opened = store.linuxName(),
                      catalogue = "/catalogue.db";
    if (!StoresOfHome(homeDirectory()).facts().isOwn(StoresOfHome::identityOf(opened)))
        return whoElseWroteText(opened + catalogue, folder + catalogue);
    std::string text;
    for (const std::string& part : {std::string(), std::string("/data"), catalogue})
        if (text.empty()) text = whoElseWritesText(opened + part, folder + part);
    return text;
}

// Each file of a set has a part of it.
static std::string whoElseWroteSetText(const std::string& set) {
    std::string text = whoElseWroteText(set, set);
    for (std::size_t number = 2; text.empty(); ++number) {
        const std::u16string next = volumeOfSet(windowsPathOf(set), number);
        if (!psFileExists(next)) break;
        text = whoElseWroteText(typedPathOf(next), typedPathOf(next));
    }
    return text;
}

std::string whoElseWroteBackupsText(const Client& client, const std::string& set) {
    const StoreFolder* const store = client.openedStore();
    return !set.empty() ? whoElseWroteSetText(set) : store ? whoElseWroteStoreText(*store) : std::string();
}

Rc refuseOldPlacesOfOthers(const Client& client, Console& console, const std::string& set) {
    const std::string why = whoElseWroteBackupsText(client, set);
    if (why.empty()) return {};
    return console.refuse("These backups could be somebody else's work, and replace any file here: " + why +
                          ". Name the folder that takes them at the end of the line, as in /tmp/old/" +
                          (set.empty() ? "." : ", or / for their old places."));
}

bool isDeletion(RestoreFunc func) {
    return func == RestoreFunc::deleteBackup || func == RestoreFunc::deleteArchive ||
           func == RestoreFunc::expire;
}

void chooseNames(restoreSpec& request, std::u16string_view path, const CommandOptions& options,
                 Selection::Contents contents, Selection::Contents ofPattern) {
    const fileSpec_t& source = request.srcFileSpec;
    const bool isFolder = path.ends_with(u'\\');
    const bool fits = !isFolder && isPattern(source);
    const std::optional<bool> below = isDeletion(request.func) ? subfoldersToDelete() : wantedSubfolders();
    Selection::Words words{.named = source,
                           .contents = isFolder ? contents
                                       : fits   ? ofPattern
                                                : Selection::Contents::none,
                           .inSubfolders = fits && below.value_or(false),  // a name is this alone
                           .isFolder = isFolder,
                           .preserve = preservePathOf(options.value(u"PRESERVEPATH"))};
    if (isFolder) words.named.ll = {};
    if (fits && source.ll == u"\\*" && !words.preserve) request.preservePath = PreservePath::noBase;
    request.subdir = words.contents != Selection::Contents::none;
    request.selection = std::make_shared<const Selection>(words);
}

DisksBelow::DisksBelow(const std::vector<std::u16string>& folders, bool areNamed) {
    for (const std::u16string& folder : folders) {
        std::filesystem::path place = typedPathOf(withoutEnd(folder));
        std::error_code ignored;
        // Another object may come in the place of a link.
        const auto stays = [&] {
            return std::filesystem::exists(place, ignored) &&
                   (areNamed || !std::filesystem::is_symlink(place, ignored));
        };
        while (place.has_relative_path() && !stays()) place = place.parent_path();
        disks_.emplace_back(place, diskOf(place));
    }
}

Rc DisksBelow::check(Console& console, const std::string& line) const {
    FirstFailure failure;
    for (const auto& [folder, disk] : disks_) {
        if (diskOf(folder) == disk) continue;
        console.fail("The disk at " + folder +
                     " was taken out while files came back to it, and not all of them are there. "
                     "Connect it, and type: " +
                     line);
        failure.note(rc::fileSystemUnusable);
    }
    return failure.result();
}

std::string replacingLine(const CommandLine& line, const std::string& typedSet) {
    std::string text = "zarc " + std::string(line.command->words);
    if (!typedSet.empty()) text += ' ' + forShell(typedSet);
    for (const std::string& operand : line.operands) text += ' ' + forShell(operand);
    return text + line.options.again() + optionsAgain(line, {OptionId::replace}) + " -replace=all";
}

std::optional<PreservePath> preservePathOf(std::string_view value) {
    constexpr std::pair<std::string_view, PreservePath> words[] = {{"subtree", PreservePath::subtree},
                                                                   {"complete", PreservePath::complete},
                                                                   {"nobase", PreservePath::noBase},
                                                                   {"none", PreservePath::none}};
    for (const auto& [word, path] : words)
        if (value.size() >= 2 && StriCmp(value, word.substr(0, value.size())) == 0) return path;
    return std::nullopt;
}

void chooseObjects(const CommandOptions& options, restoreSpec& request) {
    request.subdir = wantedSubfolders().value_or(false);
    request.inactive = options.has(u"INACTIVE");
    request.latest = options.has(u"LATEST");
    request.restoreIfNewer = options.has(u"IFNEWER");
    request.pick = options.has(u"PICK");
    request.filesOnly = options.kinds() == ObjType::file;
    request.dirsOnly = options.kinds() == ObjType::directory;
    request.pitDate = options.pitDate;
    request.fromDate = options.fromDate;
    request.toDate = options.toDate;
    request.preservePath = preservePathOf(options.value(u"PRESERVEPATH")).value_or(request.preservePath);
}

Rc runRequests(RunOutput& output, const QzcRestoreController::Run& run, const AddRequests& addRequests) {
    const StopAtInterrupt interrupt([&] { output.stop(); });
    QzcRestoreController controller;
    controller.setStatusOutput(&output, {.console = wantedDetail() == Detail::verbose});
    if (const Rc rc = controller.init(run); rc.failed()) return rc;
    FirstFailure failure;
    failure.note(addRequests(controller));
    failure.note(controller.queueDoneToken());
    controller.setShutdownMark();
    failure.note(controller.waitTillComplete());
    return failure.result();
}

}  // namespace zar
