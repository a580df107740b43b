/*
 * Keeps on a backup store, under "rescue" and a machine's name, a shell script and the programs
 * with which it restores that machine from a rescue system. The programs are those of the running
 * process: findPieces lists them, versionOf turns the list into a folder's name, writePieces
 * copies them there, and textOfScript puts that name into the script. The home remembers a digest
 * of what was written, so that exchangedRecoveryClients can judge folders of another version, too.
 * findPieces has to come first, as the later steps rely on the sizes that it fills in.
 */
#include "sysstate/recovery_client.h"

#include <algorithm>
#include <filesystem>
#include <system_error>
#include <vector>

#include "base/codes.h"
#include "base/files/file_replacement.h"
#include "base/files/files.h"
#include "base/files/whole_file.h"
#include "base/messages/message_repository.h"
#include "base/messages/messages.h"
#include "base/text/format.h"
#include "base/win32_rc.h"
#include "platform/files/files.h"
#include "platform/files/home.h"
#include "platform/files/names_in.h"
#include "platform/names/path_map.h"
#include "platform/processes/loaded_libraries.h"
#include "platform/text/text.h"
#include "reduction/digest.h"
#include "session/conversation/stores_of_home.h"
#include "system/machine/installation.h"
#include "system/paths/file_removal.h"

namespace zar {
namespace {

// The script's text also calls itself $here/rebuild, so both have to change together.
constexpr std::string_view scriptName = "rebuild";

// Only the shell's own commands: there may be no others. "%s" is the programs' folder, or the loader there;
// the last ones ask for the source. The loader looks for libraries where it lies itself, whatever characters
// the path has.
constexpr std::string_view script = R"(#!/bin/sh
# An empty disk becomes what this machine's was. In any rescue system with util-linux and the mkfs of the
# file systems, as root:
#     sh rebuild /dev/sda
#     sh rebuild /dev/sda sdb /dev/sdc             # and /dev/sdc what its disk sdb was
#     sh rebuild /dev/sda -pitdate=2026-12-24      # as it was then
#     sh rebuild /dev/sda -backupsetname=FILE      # out of a backup set, or off a tape
# Everything else is a command of zarc with these backups:
#     sh rebuild query backup
case $0 in */*) here=${0%%/*} ;; *) here=. ;; esac
here=$(CDPATH= cd "$here" && pwd) || exit
machine=${here##*/}
case $here in
*[!A-Za-z0-9/._-]*) ZAR_TYPED_AS="sh '$here/rebuild'" ;;
*) ZAR_TYPED_AS="sh $here/rebuild" ;;
esac
export ZAR_TYPED_AS ZAR_GOES_ON= ZAR_MACHINE="$machine"
starts() {
    "$1/%s" --help >/dev/null 2>&1
    [ $? != 126 ]
}
# Desktops mount some disks so that no program on them starts.
copy=
if ! starts "$here/%s"; then
    trap '[ -z "$copy" ] || rm -rf "$copy"' EXIT
    trap 'exit 130' INT TERM HUP
    copy=$(mktemp -d) && cp "$here/%s/"* "$copy" && chmod 700 "$copy/%s" && starts "$copy" || {
        echo "This disk is mounted so that no program on it starts. That changes it:" >&2
        echo "mount -o remount,exec '$(df -P "$here" | sed -n '$s/.*%% //p')'" >&2
        exit 1
    }
fi
zarc() {
    set -- "-storage=${here%%/*/*}" "$@"
    [ -n "$copy" ] || exec "$here/%s/%s" --library-path '$ORIGIN' "$here/%s/zarc" "$@"
    "$copy/%s" --library-path '$ORIGIN' "$copy/zarc" "$@"
}
case ${1:-} in
'') echo "sh rebuild DEVICE: it becomes the disk of $machine" ;;
/dev/*)
    set= named=
    for one do
        shift
        case $one in
        -[Bb]*[Ss][Ee][Tt][Nn]*=* | --[Bb]*[Ss][Ee][Tt][Nn]*=*) set=${one#*=} named=yes && continue ;;
        -[Ss][Tt][Oo]*=* | --[Ss][Tt][Oo]*=* | -[Tt][Cc][Pp][Ss]*=* | --[Tt][Cc][Pp][Ss]*=*) named=yes ;;
        esac
        set -- "$@" "$one"
    done
    if [ -z "$named" ] && [ -t 0 ] && [ -t 1 ]; then
        echo "%s"
        echo "%s"
        echo "%s"
        echo "%s"
        while read -r from || exit; do
            case $from in
            1 | '') break ;;
            2) echo "%s" && read -r set && [ -f "$set" ] && break ;;
            3) echo "%s" && read -r set && set=${set:-/dev/nst0} && [ -c "$set" ] && break ;;
            esac
            echo "1, 2, 3?"
            set=
        done
    fi
    [ -n "$set" ] && of= ZAR_MACHINE= || of=$machine:  # a set is of one machine
    (
        ZAR_GOES_ON=yes
        for one do  # what stays out is a matter of the files alone
            shift
            case $one in -[Ee][Xx][Cc]* | --[Ee][Xx][Cc]*) ;; *) set -- "$@" "$one" ;; esac
        done
        zarc restore systemstate ${of:+"$of"} asr "$@" /mnt/new/ -asrmode=yes ${set:+"-backupsetname=$set"}
    ) || exit
    # Options such as -pitdate are for the files, too.
    for one do
        shift
        case $one in -[Nn][Oo][Pp]*) ;; -*) set -- "$@" "$one" ;; esac
    done
    zarc restore ${set:+backupset "$set"} "$of/" /mnt/new/ "$@" -subdir=yes -replace=all
    ;;
*)
    [ ! -b "/dev/$1" ] || { echo "The disk is typed with its whole name: /dev/$1" >&2; exit 1; }
    zarc "$@"
    ;;
esac
)";

// For names as Linux lists them and for names of machines, which appendWindowsName fits into a
// Windows path. Fixed names and versions are joined without it.
std::u16string below(std::u16string folder, std::string_view name) {
    appendWindowsName(folder += u'\\', name);
    return folder;
}

// The store may be a folder that is open, whatever has its name by now.
std::vector<std::string> filesIn(const std::u16string& folder, std::error_code& failed) {
    return namesIn(LinuxPath(folder).view(), failed);
}

// Facts are both stored and looked up by this value, so the two sides have to get it here to
// match.
std::string identityOf(std::u16string_view store) {
    return StoresOfHome::identityOf(std::string(LinuxPath(store).view()));
}

struct Piece {
    std::u16string name, from;
    // The script starts this piece itself and hands it zarc as an argument.
    bool isLoader = false;
    // 0 until findPieces has asked for it; versionOf, isWhole and the check for room need the real
    // one.
    std::uint64_t size = 0;
};

// Takes the libraries from those that this process has loaded, so the copy gets the very files in
// use here. Without a loader among them the result is notFound, since the script could start
// nothing. After a failure the pieces may lack sizes and are not to be used.
Rc findPieces(std::vector<Piece>& pieces, std::string& loader) {
    pieces = {{.name = u"zarc", .from = psGetProgramDir() + u"\\zarc"},
              {.name = u"qveenu.txt", .from = messagesDirectory() + u"\\qveenu.txt"}};
    for (const LoadedLibrary& library : loadedLibraries()) {
        pieces.push_back({.name = toUtf16(library.name),
                          .from = windowsPathOf(library.file),
                          .isLoader = library.isLoader});
        if (library.isLoader) loader = library.name;
    }
    for (Piece& piece : pieces)
        if (const Rc rc = psFileGetFileSize(piece.from, piece.size); rc.failed()) return rc;
    return loader.empty() ? rc::notFound : rc::success;
}

// Changes with each of them.
Rc versionOf(const std::vector<Piece>& pieces, std::string& version) {
    // One line for each piece, with its name, size and time of last writing. The contents are not
    // read, so a file that was merely touched makes a new version as well.
    std::string all;
    for (const Piece& piece : pieces) {
        FileHandle file;
        FileTimes times;
        Rc rc = psFileOpen(file, piece.from, GENERIC_READ, FILE_SHARE_READ, OPEN_EXISTING);
        if (rc.ok()) rc = psFileGetTime(file, times);
        if (rc.failed()) return rc;
        all += formatNarrow("%s %llu %u %u\n", piece.name, piece.size, times.lastWrite.dwHighDateTime,
                            times.lastWrite.dwLowDateTime);
    }
    // Sixteen hexadecimal digits with leading zeros: 0x1f becomes 000000000000001f. The name
    // stands in a path and in the script, and these characters need no quoting in either.
    version = formatNarrow("%016llx", shortDigestOf(all));
    return {};
}

// Somebody who had the disk may have put other programs there: they are to run as root one day.
// The loader would also take libraries that lie beside ours.
bool isWhole(const std::u16string& folder, const std::vector<Piece>& pieces) {
    std::error_code failed;
    // The number of files rules out extra ones, as each piece is then looked for by its name. With
    // six pieces, a seventh file fails here even when the six are right.
    if (filesIn(folder, failed).size() != pieces.size() || failed) return false;
    return std::ranges::all_of(pieces, [&](const Piece& piece) {
        const std::u16string copy = folder + u'\\' + piece.name;
        // Sizes are compared first, so files of another length need not be mapped. The bytes have
        // to follow, because the folder's name rests on sizes and times of the originals and
        // proves nothing about the copies.
        std::uint64_t size = 0;
        FileView own, there;
        return psFileGetFileSize(copy, size).ok() && size == piece.size && psFileMap(own, piece.from).ok() &&
               psFileMap(there, copy).ok() && std::ranges::equal(own.bytes(), there.bytes());
    });
}

// The target must not exist yet, as CopyFileW is told to fail in that case; the fresh folder of
// writePieces sees to that. zarc goes the way of the plain files, since the loader reads it and
// the shell does not start it.
Rc copyPiece(const Piece& piece, const std::u16string& to) {
    if (!piece.isLoader) {
        FileView view;
        const Rc rc = psFileMap(view, piece.from);
        return rc.ok() ? replaceFile(to, view.bytes()) : rc;
    }
    // This one is started, so it needs the rights of a program.
    if (!CopyFileW(piece.from.c_str(), to.c_str(), TRUE)) return TransWin32RC(GetLastError(), u"CopyFile");
    // CopyFileW does not promise that the data has reached the disk, so the copy is opened again
    // and synced before its folder gets the final name.
    FileHandle copy;
    const Rc rc = psFileOpen(copy, to, GENERIC_WRITE, FILE_SHARE_READ, OPEN_EXISTING);
    return rc.ok() ? psFileSync(copy) : rc;
}

Rc writePieces(const std::u16string& folder, const std::vector<Piece>& pieces) {
    // The pieces gather under another name, so that a folder gets the version's name only once all
    // of them are in it. A ".new" that is already there comes from a run that did not end, and
    // goes first.
    const std::u16string beside = folder + u".new";
    Rc rc = psFileRemoveDirEx(beside);
    if (rc.ok()) rc = psFileCreateDir(beside);
    for (const Piece& piece : pieces)
        if (rc.ok()) rc = copyPiece(piece, beside + u'\\' + piece.name);
    if (rc.ok()) rc = psFileRemoveDirEx(folder);  // when something was missing in it
    if (rc.ok()) rc = psFileRename(beside, folder);
    // A failed step skips those after it and leads here, where the unfinished copy is dropped.
    if (rc.failed()) (void)psFileRemoveDirEx(beside);
    return rc;
}

// Former programs, and what a run that was killed has left.
void removeOthers(const std::u16string& folder, const std::string& version) {
    std::error_code ignored;
    for (const std::string& name : filesIn(folder, ignored)) {
        // Spares only what the new script needs, so this may run only after that script is in
        // place.
        if (name == scriptName || name == version) continue;
        const std::u16string path = below(folder, name);
        // The name may be that of a file or of a folder, so what cannot be removed as the one is
        // tried as the other. What resists both stays until the next run.
        if (psFileRemove(path).failed()) (void)psFileRemoveDirEx(path);
    }
}

std::string textOfScript(const std::string& version, const std::string& loader) {
    // The numbers 1 to 3 given to these messages are the answers that the script's menu takes.
    const std::string network = toUtf8(nlMsgTextW(1841, 1)), file = toUtf8(nlMsgTextW(1842, 2)),
                      tape = toUtf8(nlMsgTextW(1994, 3));
    return formatNarrow(script, loader, version, version, loader, version, loader, version, loader,
                        toUtf8(nlMsgTextW(1840)), network, file, tape, toUtf8(nlMsgTextW(1843)),
                        toUtf8(nlMsgTextW(1844)));
}

// What a home remembers of a script with its programs.
StoreFact factOf(const std::string& store, const std::string& machine, std::string text,
                 const std::u16string& programs) {
    std::error_code failed;
    std::vector<std::string> names = filesIn(programs, failed);
    // A listing has no fixed order, and the digest would change with it.
    std::ranges::sort(names);
    for (const std::string& name : names) {
        const std::u16string path = below(programs, name);
        FileView view;
        // A file that cannot be read still counts, with 0 in place of 1, so the digest differs
        // from that of the readable file.
        const bool isRead = psFileMap(view, path).ok();
        const std::string_view bytes(reinterpret_cast<const char*>(view.bytes().data()), view.bytes().size());
        text += formatNarrow("%s %d %016llx\n", name, isRead, shortDigestOf(bytes));
    }
    // The last part is digest, space, machine, and isRemembered looks for the machine at its end.
    // The digest covers the script and the name and bytes of each program, so a change to one of
    // them makes another fact.
    return {store, "rescue", formatNarrow("%016llx %s", shortDigestOf(text), machine)};
}

// The one of these folders that the script starts, whatever lies beside it.
bool startsIn(std::string_view script, const std::string& programs) {
    // The version 0123456789abcdef is found as $here/0123456789abcdef/zarc" in the line that
    // starts the loader. What stands before and behind it keeps a part of a longer name from
    // matching.
    return script.find("$here/" + programs + "/zarc\"") != script.npos;
}

// By the head of a program. 0 for none.
std::uint16_t processorOf(const std::u16string& program) {
    // The two bytes from here on make the number, the low one first: 62 and 0 give 62, 0 and 1
    // give 256. A file of less than 20 bytes gives 0.
    constexpr std::size_t place = 18;
    FileView view;
    if (psFileMap(view, program).failed() || view.bytes().size() < place + 2) return 0;
    return static_cast<std::uint16_t>(view.bytes()[place] | view.bytes()[place + 1] << 8);
}

// Of no other version than those that this home has put there, when it remembers any.
bool isRemembered(const StoreFacts& known, const std::string& store, const std::string& machine,
                  const std::u16string& folder) {
    // The space before the name keeps the machine "b" from matching a fact about "ab".
    const auto isOfMachine = [&](const StoreFact& fact) {
        return fact.store == store && fact.kind == "rescue" && fact.about.ends_with(' ' + machine);
    };
    std::string text;
    if (psReadWholeFile(folder + u'\\' + toUtf16(scriptName), text).failed())
        return true;  // none starts them
    std::error_code failed;
    // A home that remembers nothing of this machine at this store cannot judge, so the folder
    // passes. Otherwise one of the folders has to be the one that the script starts, and script
    // and programs together have to give a known fact.
    return std::ranges::none_of(known, isOfMachine) ||
           std::ranges::any_of(filesIn(folder, failed), [&](const std::string& name) {
               const std::u16string programs = below(folder, name);
               return startsIn(text, name) &&
                      std::ranges::find(known, factOf(store, machine, text, programs)) != known.end();
           });
}

}  // namespace

// The programs are in place before the script names them, and the former ones go last, so a stop
// in between, on a change of version, leaves the old script with its programs. folder is set
// before the first step that can fail, so a caller can name it either way.
Rc writeRecoveryClient(std::u16string_view store, std::u16string_view node, std::u16string& folder) {
    folder = below(std::u16string(store) + u"\\rescue", toUtf8(node));
    std::vector<Piece> pieces;
    std::string loader, version;
    Rc rc = findPieces(pieces, loader);
    if (rc.ok()) rc = versionOf(pieces, version);
    if (rc.ok()) rc = psFileCreateDir(folder);
    if (rc.failed()) return rc;
    const std::u16string programs = folder + u'\\' + toUtf16(version);
    // A copy that is right is not written again. The folder's name alone does not settle that, so
    // its bytes are compared.
    if (!isWhole(programs, pieces)) rc = writePieces(programs, pieces);
    const std::string text = textOfScript(version, loader);
    if (rc.ok())  // first: killed behind it, a later check would know nothing of them
        (void)StoresOfHome(homeDirectory()).change([&](StoreFacts& facts) {
            // factOf reads the copies back from the store, so they have to be written by now.
            facts.put(factOf(identityOf(store), toUtf8(node), text, programs));
        });
    if (rc.ok()) rc = replaceFile(folder + u'\\' + toUtf16(scriptName), text);
    if (rc.ok()) removeOthers(folder, version);
    return rc;
}

std::vector<std::string> renewRecoveryClients(std::u16string_view store) {
    std::vector<std::string> older;
    const std::u16string rescue = std::u16string(store) + u"\\rescue";
    const std::uint16_t own = processorOf(psGetProgramDir() + u"\\zarc");
    std::error_code ignored;
    for (const std::string& machine : filesIn(rescue, ignored)) {
        std::u16string folder = below(rescue, machine);
        std::string text;
        // A folder without a readable script is neither renewed nor reported.
        if (psReadWholeFile(folder + u'\\' + toUtf16(scriptName), text).failed()) continue;
        // Renewing puts this computer's programs there, which would be of no use to a client for
        // another processor. So the zarc that the script starts has to be for the same one;
        // otherwise the folder is left alone and reported.
        const bool runsHere = std::ranges::any_of(filesIn(folder, ignored), [&](const std::string& name) {
            return startsIn(text, name) && processorOf(below(folder, name) + u"\\zarc") == own;
        });
        // The call sets folder to the same path again, also when it fails, so it can be named
        // below.
        if (!runsHere || writeRecoveryClient(store, toUtf16(machine), folder).failed())
            older.push_back(typedPathOf(folder));
    }
    return older;
}

// Looks only for a folder of this version; whether its contents are right is for
// exchangedRecoveryClients to tell. When the pieces or the free room cannot be determined, the
// answer is isCurrent.
RecoveryClient stateOfRecoveryClient(std::u16string_view store, std::u16string_view node) {
    using enum RecoveryClient;
    constexpr unsigned shareOfRoom = 10;
    const std::u16string folder = below(std::u16string(store) + u"\\rescue", toUtf8(node));
    std::vector<Piece> pieces;
    std::string loader, version;
    if (findPieces(pieces, loader).failed() || versionOf(pieces, version).failed() ||
        psFileExists(folder + u'\\' + toUtf16(version)))
        return isCurrent;
    // A client of another version counts as missing, however little room there is.
    if (psFileExists(folder + u'\\' + toUtf16(scriptName))) return isMissing;
    std::uint64_t size = 0;
    for (const Piece& piece : pieces) size += piece.size;
    std::error_code failed;
    const std::filesystem::space_info room = std::filesystem::space(LinuxPath(store).view(), failed);
    // The pieces have to stay below a tenth of the free room. With 30,000,000 bytes of them,
    // 300,000,000 free bytes give 30,000,000 again, which is not more, so the answer is hasNoRoom;
    // ten bytes more are enough.
    return failed ? isCurrent : room.available / shareOfRoom > size ? isMissing : hasNoRoom;
}

// A folder of this version is compared with the running programs byte for byte; another one can
// only be held against what the home remembers. When the pieces cannot be listed the result is
// empty, which then says nothing about the folders.
std::vector<ExchangedClient> exchangedRecoveryClients(std::u16string_view store) {
    std::vector<ExchangedClient> exchanged;
    std::vector<Piece> pieces;
    std::string loader, version;
    if (findPieces(pieces, loader).failed() || versionOf(pieces, version).failed()) return exchanged;
    const std::u16string rescue = std::u16string(store) + u"\\rescue";
    const std::string identity = identityOf(store);
    const StoreFacts known = StoresOfHome(homeDirectory()).facts();
    std::error_code ignored;
    for (const std::string& machine : filesIn(rescue, ignored)) {
        const std::u16string folder = below(rescue, machine);
        const std::u16string programs = folder + u'\\' + toUtf16(version);
        std::string begins;
        if (!psFileExists(programs)) {  // of another computer, or version
            // The true sets apart the entries that rest on the home's memory instead of a
            // comparison with the programs here.
            if (!isRemembered(known, identity, machine, folder))
                exchanged.push_back({typedPathOf(folder), true});
            continue;
        }
        // Right programs are of no use when the script starts something else, so its whole text
        // has to match, too. One that cannot be read counts as exchanged.
        if (!isWhole(programs, pieces) ||
            psReadWholeFile(folder + u'\\' + toUtf16(scriptName), begins).failed() ||
            begins != textOfScript(version, loader))
            exchanged.push_back({typedPathOf(folder)});
    }
    return exchanged;
}

}  // namespace zar
