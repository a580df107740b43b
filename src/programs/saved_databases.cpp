/*
 * Finds the databases that writers have backed up by themselves and tells a person of them, either
 * as a plain list or, for those that belong to restored folders, with the command that brings each
 * back. Both ways start from the same query, filtered and sorted newest first, and know a database
 * by its title, so that several backups of it are told as one. The other functions turn names of
 * file spaces and components into words for people.
 */
#include "programs/saved_databases.h"

#include <algorithm>
#include <set>

#include "base/messages/global_rc.h"
#include "base/text/shown_lines.h"
#include "base/text/words.h"
#include "filespace/known_names.h"
#include "filespace/server_corr_table.h"
#include "platform/names/path_map.h"
#include "platform/text/text.h"
#include "programs/command_line.h"
#include "session/session.h"
#include "settings/option_ids.h"
#include "system/paths/operands.h"
#include "verbs/high_level_queries.h"
#include "vm/mover/server_groups.h"
#include "vss/backup_catalogue.h"
#include "vss/component_restore.h"
#include "vss/writer_selection.h"

namespace zar {
namespace {

std::vector<VssStoredBackup> savedDatabases(const std::shared_ptr<SessionObject>& session,
                                            const dsDate& pitDate = {}) {
    std::vector<VssStoredBackup> found;
    const SessionLock lock(*session);
    // A failed query counts as no backups: whatever it had put in the list is dropped.
    if (vssQueryBackup(*session, {.pitDate = pitDate}, found).failed()) found.clear();
    std::erase_if(found, [](const VssStoredBackup& one) {
        return one.component.usage != VSS_UT_USERDATA || one.component.writerName == writerName::fileSystem;
    });
    // tellSavedDatabasesIn() relies on this order: the first backup that it meets of a title is
    // the newest.
    std::ranges::stable_sort(found, std::ranges::greater(),
                             [](const auto& one) { return one.component.backupTime; });
    return found;
}

// The ordinary backups have it, too, when nobody has saved it by itself for a day.
bool comesWithItsFolder(SessionObject& session, const std::u16string& place, ObjState state,
                        const dsDate& pitDate) {
    const SessionLock lock(session);
    ServerCorrTable table;
    ServerFileSpaces server(table, session);
    fileSpec_t spec;
    // A failure here reads as "not there", so that a person hears of a backup once too often
    // rather than not at all.
    if (server.load().failed() || parseRestOperand(place, server, spec).failed()) return false;
    FoundVersion version;
    (void)hlQryNewestBackup(session, {.spec = spec, .objState = state, .pitDate = pitDate}, version);
    return version.found();
}

}  // namespace

std::string shownFileSpace(const ServerCorrEntry& fileSpace, const std::string& machine) {
    const std::u16string& name = fileSpace.fsName;
    vssCompInfo component;
    if (isVmFileSpace(name))
        return (name.starts_with(vappPrefix)         ? "virtual machines of "
                : name.starts_with(vappMemberPrefix) ? "... with virtual machine "
                                                     : "virtual machine ") +
               toUtf8(vmNameOf(name));
    if (fileSpace.fsType == u"VSS" && vssParseFSName(name, component).ok())
        return toUtf8(vssTitleOf(component));
    const std::string path = typedPathOf(name);
    // In "C:/" the ":/" is at 1, after a drive letter; in "anna-pc:/" it is at 7, after a
    // computer's name, and `machine` must not stand before that. With "PC1:", "/srv" becomes
    // "PC1:/srv".
    const bool namesAnother = path.find(":/") != path.npos && path.find(":/") > 1;  // "anna-pc:/"
    return namesAnother ? path : machine + path;
}

std::u16string groupOfMachine(std::u16string_view fileSpace) {
    if (!fileSpace.starts_with(vappMemberPrefix)) return {};
    fileSpace.remove_prefix(vappMemberPrefix.size());
    // The last "::" parts the group from its member: of "a::b::c" behind the prefix, "a::b" is
    // kept. Without one, rfind() gives npos and the whole rest stays.
    return std::u16string(vappPrefix) += fileSpace.substr(0, fileSpace.rfind(u"::"));
}

std::string titleOf(std::u16string_view writer, std::u16string_view component) {
    if (writer == writerName::fileSystem && component.starts_with(u'/')) return "Drive " + toUtf8(component);
    if (writer == writerName::fileSystem)
        return "Drive " + typedPathOf(std::u16string(component.substr(0, 2)) + u'\\');
    return toUtf8(writer) + " " + toUtf8(component);
}

std::string titleOf(const VssStoredBackup& backup) {
    std::u16string path = backup.component.componentFullPath;
    std::ranges::replace(path, u'\\', u'/');
    return titleOf(backup.component.writerName, path);
}

bool tellSavedDatabases(const std::shared_ptr<SessionObject>& session, Console& console,
                        std::string_view title) {
    std::vector<std::string> titles;
    for (const VssStoredBackup& one : savedDatabases(session))
        if (std::ranges::find(titles, titleOf(one)) == titles.end()) titles.push_back(titleOf(one));
    if (titles.empty()) return false;
    console.say(std::string(title));
    for (const std::string& one : titles) console.say("  " + one);
    return true;
}

bool tellSavedDatabasesIn(const std::vector<std::u16string>& folders, Came came,
                          const std::shared_ptr<SessionObject>& session, Console& console,
                          const CommandLine& line, const dsDate& pitDate) {
    const std::string machine = line.machine.empty() ? "" : forShell(toUtf8(line.machine) + ':') + ' ';
    // Documents that can't be read, for want of their key, say nothing of the files that came back.
    GlobalRC* const status = globalRC();
    const std::int32_t before = status ? status->getMax() : 0;
    std::vector<std::u16string> told;
    bool isAnyMissing = false;
    std::set<std::string> known;  // of each the newest backup says enough
    std::string day;
    for (const std::string& word : line.options.words())
        if (word.starts_with("-pit")) day += ' ' + forShell(word);
    const bool comeDeleted = line.options.has(u"LATEST") || line.options.has(u"INACTIVE");
    // With a date, the version that was current then may be inactive by now, so any state will do.
    const ObjState ofThen = pitDate.isZero() ? ObjState::active : ObjState::any;
    for (const VssStoredBackup& one : savedDatabases(session, line.options.pitDate.value_or(dsDate()))) {
        // The title is noted before the checks below, so no older backup is tried in the place of
        // a newest one that drops out there.
        if (!known.insert(titleOf(one)).second) continue;
        VssRestore restore(session);
        if (restore.vssReadPlaces(one.token).failed() || restore.formerPlaces().empty()) continue;
        const std::u16string& place = restore.formerPlaces().front();
        bool liesIn = false, isAround = false;
        for (const std::u16string& folder : folders) {
            // The closing backslash keeps "C:\srv" from taking in "C:\srv2\data". When nothing
            // came back, the name "C:\srv\data\base" also finds a database at "C:\srv\data", which
            // lies around it.
            const std::u16string named = folder.ends_with(u'\\') ? folder : folder + u'\\';
            liesIn |= place.starts_with(named);
            isAround |= came == Came::nothing && named.starts_with(place + u'\\');
        }
        if ((!liesIn && !isAround) || std::ranges::find(told, place) != told.end()) continue;
        told.push_back(place);
        // The server is asked only about places that passed the tests above. If the ordinary
        // backup has the place, it comes with its folder and needs no word.
        if (liesIn && comesWithItsFolder(*session, place, ofThen, pitDate)) continue;
        isAnyMissing = true;
        // Deleted versions were asked for, and the ordinary backup has the place in some state:
        // the text then says "newer" and leaves out that it did not come back.
        const bool isOld = liesIn && comeDeleted && comesWithItsFolder(*session, place, ObjState::any, {});
        console.say(titleOf(one) + (isOld ? " has a newer backup of its own" : " has a backup of its own") +
                    (came == Came::rest && !isOld ? " and did not come back with its folder" : "") + ": " +
                    "'zarc restore writer " + machine + nameForShell(toUtf8(one.component.writerName)) + " " +
                    forShell(typedPathOf(place)) + day + optionsAgain(line, {OptionId::replace}) +
                    "' brings it.");
    }
    if (status) status->overrideMaxRCs(before);
    return isAnyMissing;
}

}  // namespace zar
