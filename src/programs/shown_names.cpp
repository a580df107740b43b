/*
 * Turns return codes, paths and object names into sentences for the console: what failed, why, and
 * what helps. failureText starts from the message that belongs to a code and adds what a look at
 * the file system shows at that moment, above all through deniedText. adviceFor supplies the
 * remedy, first from cases that depend on the current options, then from a fixed table. The checks
 * of the home and of the options file work the other way round: an empty string means no
 * objection, any other text is the reason to stop. Nothing is remembered between calls; options
 * are read anew where they are needed.
 */
#include "programs/shown_names.h"

#include <algorithm>
#include <cctype>
#include <cstdlib>
#include <filesystem>
#include <optional>

#include "base/codes.h"
#include "base/messages/messages.h"
#include "base/text/display_names.h"
#include "base/text/format.h"
#include "base/text/strings.h"
#include "base/text/words.h"
#include "filedata/codes.h"
#include "filespace/codes.h"
#include "image/codes.h"
#include "localdb/codes.h"
#include "options/codes.h"
#include "options/policy/policy_binding.h"
#include "options/statements/statement_display.h"
#include "options/statements/statement_matching.h"
#include "platform/files/home.h"
#include "platform/files/locked_files.h"
#include "platform/files/ntfs_facts.h"
#include "platform/files/unchangeable.h"
#include "platform/files/written_by.h"
#include "platform/names/fences.h"
#include "platform/names/path_map.h"
#include "platform/security/accounts.h"
#include "platform/system_info.h"
#include "platform/text/text.h"
#include "platform/volumes/places_of_disks.h"
#include "session/codes.h"
#include "settings/client_options.h"
#include "settings/current_options.h"
#include "status/codes.h"
#include "status/return_code_messages.h"
#include "system/codes.h"
#include "system/paths/file_list.h"
#include "wire/codes.h"

namespace zar {
namespace {

// The text is a view, so an entry has to point to a literal or to something else that lives as
// long as the program.
struct Advice {
    Rc rc;
    std::string_view text;
};

constexpr std::string_view whereTheServerIs =
    "Does the server run? TCPSERVERADDRESS and TCPPORT say where it is looked for.";
// One text for the three certificate and key database codes in the table below.
constexpr std::string_view whomToTrust =
    "Put the server's certificate, or that of its signer, into \"zarcert.kdb\" beside the options file.";

// adviceFor takes the first entry whose code fits, so a second entry for the same code would not
// be reached. Texts that need a value from the options can't stand here; they are built in
// adviceFor before the table is searched.
constexpr Advice advices[] = {
    {rc::connectionClosed, whereTheServerIs},
    {rc::outOfSequence, "Does a storage server answer at TCPSERVERADDRESS and TCPPORT, or something else?"},
    {rc::authenticationFailure,
     "Who runs the server can replace a forgotten one. If it is that of another user here, or of another\n"
     "machine with the same name, NODENAME in the options file gives this one a name of its own."},
    {rc::tlsRequired, "The server wants TLS: SSL YES in the options file, or -ssl=yes."},
    {rc::tlsFailed, "Does the server speak TLS? The end of \"zarerror.log\" says more."},
    {rc::keyDatabaseMissing, whomToTrust},
    {rc::certificateUntrusted, whomToTrust},
    {rc::certificateUnknown, whomToTrust},
    {rc::certificateNamesOther, "Use the name in TCPSERVERADDRESS that the certificate was made for."},
    {Rc(abortReason::noMatch),
     "'zarc query backup FOLDER -inactive -subdir=yes' lists all versions; with -latest deleted files come "
     "back."},
    {rc::serverAborted, "What zarserver shows where it runs says why, and what helps."},
    {rc::crcMismatch, "'zarc check' names all that is damaged in the backups."},
    {rc::volumeInUse,
     "Nothing was read. An image needs a volume that is not mounted, or one on LVM, which is read from a\n"
     "snapshot by itself. -dynamicimage reads any other as it is, while it changes."},
    {rc::imageVolumeLocked, "Nothing was written. Unmount the volume first."},
    {rc::noServerSpace,
     "It needs a larger disk. Where 'zarc query backup FOLDER -inactive -subdir=yes' shows older versions,\n"
     "'zarc delete backup FOLDER -deltype=inactive -subdir=yes' removes them."},
};

// Nobody denies access to it.
bool isOwnFolder(const std::string& path) {
    // symlink_status looks at the name itself, so a link to a folder does not count as one. A
    // failed look leaves a type that is no directory, and the answer is false.
    std::error_code ignored;
    return std::filesystem::is_directory(std::filesystem::symlink_status(path, ignored)) &&
           canKeepFiles(path);
}

// The capital X gives the right to enter folders without making plain files executable that were
// not so before.
std::string unlockText(const std::string& path) {
    return "Its mode keeps even you out, who own it: chmod u+rwX " + forShell(path);
}

// Why access to it was denied, and what helps.
std::string deniedText(const std::string& path) {
    // The causes are tried in turn and the first that fits is told. A lock against all changes
    // comes first, because neither another mode nor another owner would help while it lasts.
    if (const std::string locked = lockedForEverybody(path); !locked.empty())
        return locked + " is locked against all changes, also by root. 'chattr -i -a " + forShell(locked) +
               "' unlocks it.";
    // The user can keep files in this folder, so rights are not the cause: something else than a
    // folder was wanted under its name.
    if (isOwnFolder(path)) return "A folder of this name is in the way.";
    if (isEncipheredByWindows(windowsPathOf(path)))
        return "Windows has enciphered it. With its key it is backed up from a disk that is mounted by "
               "'ntfs-3g -o efs_raw'.";
    if (const auto fixed = unchangeableAt(path))
        return "Not even root can change " + fixed->place + " before: chattr -" + fixed->flag + " " +
               forShell(fixed->place);
    // The command has to name the place that ownButLocked found, not the path that was asked
    // about. Only when it finds none is the owner given as the cause.
    const std::string locked = ownButLocked(path);
    return locked.empty() ? "It belongs to " + ownerOf(path) + "." : unlockText(locked);
}

// The file that keeps a folder from being made below it; mostly there is none.
std::string fileAbove(std::filesystem::path path) {
    // Climbs until something exists, or until nothing is left but the root. With a plain file
    // /srv/a, the path /srv/a/b/c is shortened to /srv/a/b and then to /srv/a, which exists and is
    // no directory, so "/srv/a" is returned. An error while looking counts as "not there" and the
    // climb goes on.
    std::error_code ignored;
    while (path.has_relative_path() && !std::filesystem::exists(path, ignored)) path = path.parent_path();
    return std::filesystem::is_directory(path, ignored) ? std::string() : path.string();
}

}  // namespace

std::string shownPath(const ObjectNames& names) {
    return typedPathOf(names.fs, names.hl, names.ll);
}

// The root keeps its slash because of the size check: "/srv//" becomes "/srv", while "//" becomes
// "/".
std::string withoutSlash(std::string path) {
    while (path.size() > 1 && path.ends_with('/')) path.pop_back();
    return path;
}

std::string unreadableText(const std::string& path) {
    // The owner can help himself with chmod; with a file of somebody else only root gets further,
    // hence the two endings.
    if (const std::string locked = ownButLocked(path); !locked.empty())
        return path + " can't be read. " + unlockText(locked);
    return path + " can't be read: it belongs to " + ownerOf(path) + ". Try it with sudo.";
}

static std::string linkedHomeText(const std::string& home) {
    // Only this one error counts. A home that is missing or can't be opened for another reason
    // gives an empty text here and is left to the other checks.
    if (LinuxPath(home, Folder::Links::trusted).error() != ERROR_UNTRUSTED_MOUNT_POINT) return {};
    return home +
           " leads through a link that others can change: they could have zarc run commands by other "
           "options. Let ZAR_HOME name the folder itself.";
}

// In place of that in the home.
static std::string namedOptionsFile(const std::vector<std::string>& arguments) {
    // The first such argument wins over ZAR_CONFIG. An empty "-optfile=" also ends the search, and
    // the caller then treats it as if no file were named. The null check matters, since a
    // std::string must not be made from a null pointer.
    constexpr std::string_view option = "-optfile=";
    for (const std::string& argument : arguments)
        if (StriCmp(argument.substr(0, option.size()), option) == 0) return argument.substr(option.size());
    const char* const named = std::getenv("ZAR_CONFIG");
    return named ? named : "";
}

// Whoever can exchange the folder exchanges them, too.
static std::string exposedOptionsText(const std::string& folder) {
    // On a stick all may be root's by the hand of who has made it.
    if (RunningAsAdministrator() && isForPassingDisk(folder))
        return "The disk of " + folder +
               " may come from anybody, who could have zarc run commands by the options there. A copy on "
               "another disk counts, and so does a disk that /etc/fstab names: one that can be unplugged by "
               "its "
               "name in /dev/disk/by-id.";
    // The reason found becomes part of the sentence. An empty one is passed on as empty, which
    // strangersHomeText takes for consent.
    const std::string exposed = exposedPlaceText(folder);
    if (exposed.empty()) return {};
    return "Somebody could exchange root's options in " + folder +
           ", and have zarc run commands by them: " + exposed +
           ". Give that folder to root alone, or name another one.";
}

// A named options file is judged first, and the home is judged as well even when that file has
// passed. The first objection is returned and ends the checks.
std::string strangersHomeText(const std::string& home, const std::vector<std::string>& arguments) {
    if (const std::string file = namedOptionsFile(arguments); !file.empty()) {
        if (const std::string other = otherWriting(file); !other.empty())
            return "The options in " + file + " are not yours: " + other +
                   " could have zarc run commands by them. A copy that you have made counts.";
        std::error_code failed;
        // The name may be relative: "my.opt" alone has an empty parent, but made absolute in
        // /srv/books it gives /srv/books, the folder that has to be judged.
        const std::string folder = std::filesystem::absolute(file, failed).parent_path();
        if (const std::string why = exposedOptionsText(folder); !why.empty()) return why;
        // A file that does not exist has no writer to ask about; its folder was judged already.
        const bool isThere = std::filesystem::exists(file, failed);
        if (const std::string why = isThere ? whoElseWroteText(file, file) : ""; !why.empty())
            return "The options in " + file +
                   " could be somebody else's, who could have zarc run commands by them: " + why +
                   ". A copy in a folder of your own counts.";
    }
    // The text is made for everybody but stops only root here. For other users fullHomeText raises
    // the same objection.
    if (const std::string why = linkedHomeText(home); RunningAsAdministrator() && !why.empty()) return why;
    // The home is asked about first, then the two names in it, and only as long as nobody was
    // found. So the message names the first stranger.
    std::string owner = otherWriting(home);
    // In a folder like /tmp each may be somebody else's.
    for (const char* const believed : {"/zar.opt", "/machine"})
        if (owner.empty()) owner = otherWriting(home + believed);
    // Everything belongs to the right user, but the folder itself may still be open to exchange by
    // others.
    if (owner.empty()) return exposedOptionsText(home);
    if (!RunningAsAdministrator())
        return "The options in " + home + " are not yours: " + owner +
               " could have zarc run commands by them. Let ZAR_HOME name a folder that you have made.";
    // Root is refused the options but not the backups: the suggested -storage leads to them from a
    // home of root's own.
    return "Root doesn't work with the options in " + home + ": " + owner +
           " could have it run commands by them. With a ZAR_HOME of root's, -storage=" +
           forShell(home + "/storage") + " leads to the backups there, unless STORAGE in " + home +
           "/zar.opt names another folder.";
}

std::string fullHomeText(const std::string& home) {
    // The link is judged first, so errorOfKeeping is not called for a home that is reached through
    // a link others can change.
    if (const std::string why = linkedHomeText(home); !why.empty()) return why;
    const std::string why = errorOfKeeping(home);
    return why.empty() ? why
                       : "Nothing can be written to " + home + ": " + why +
                             ". Make room there, or let ZAR_HOME name a folder on another disk.";
}

std::string failureText(Rc rc, std::string_view path, Issue issue) {
    if (rc == rc::dbDownlevel)
        return "A newer version of this program has written what is there. Update this one.";
    // A folder can't be made below a plain file. If /srv/a is a file and /srv/a/b was wanted, the
    // message is that /srv/a is no directory. The inner call has another code, so it goes no
    // deeper than this one step, and the issue is passed on so that only the inner message is
    // logged.
    if (rc == rc::folderNotMade)
        if (const std::string file = fileAbove(path); !file.empty())
            return failureText(rc::notDirectory, file, issue);
    const MessageNumber message = QzcRCMap::ccMap(rc);
    // Trailing line ends are cut off because the additions below continue the same line.
    std::string text =
        issue == Issue::logged ? nlMsgTextLog(message, path, "", "") : nlMsgText(message, path, "", "");
    while (text.ends_with('\n')) text.pop_back();
    // Without a path the message would begin with empty quotes. "'': no room" loses these four
    // characters and becomes "No room". The cast to unsigned char is needed because toupper is
    // undefined for negative values.
    constexpr std::string_view ofNobody = "'': ";
    if (const std::size_t at = text.find(ofNobody); path.empty() && at != text.npos) {
        text.erase(at, ofNobody.size());
        text[at] = static_cast<char>(std::toupper(static_cast<unsigned char>(text[at])));
    }
    // Messages that do not mention the object get it in parentheses, as in " (/srv/a)"; the others
    // would name it twice.
    if (!path.empty() && text.find(path) == text.npos) text.append(" (").append(path).append(")");
    // deniedText looks the path up on the disk, so it is asked only about names that begin at the
    // root.
    if (rc == rc::accessDenied && path.starts_with('/')) text += " " + deniedText(std::string(path));
    // fileAbove found no plain file in the way if this is reached, which leaves the rights above
    // as a cause.
    if (rc == rc::folderNotMade && !canKeepFiles(std::string(path)))
        text += " What is above it belongs to " + ownerOf(std::string(path)) + ".";
    if (rc == rc::directoryExpected)
        text +=
            " Move it away, and restore again. Of a link -replace=all makes the folder, and "
            "-followsymbolic=yes goes to where it leads.";
    if (rc == rc::folderLocked) text += " Somebody must unlock it; what was backed up of it stays.";
    return text;
}

std::string excludedText(const std::string& path, RunKind run) {
    const Options options = optGetCurrentOptions();
    BindRules rules;
    rules.statements = statementsOf(*options);
    // Every run that is neither a restore nor an archive is judged by the rules for backups.
    const OperationKind kind = run == RunKind::restore   ? OperationKind::restore
                               : run == RunKind::archive ? OperationKind::archive
                                                         : OperationKind::backup;
    const auto found = pbStatementExcluding(rules, windowsPathOf(path), kind);
    if (!found) return failureText(rc::excludedFromBackup, path, Issue::shown);
    // For a generated statement the message gets the path alone, without a statement text or a
    // source.
    if (found->sourceId == static_cast<std::uint32_t>(StatementOrigin::generated))
        return nlMsgText(15647, path);
    // Splits the statement at its first quote: in EXCLUDE "X" that is position 8, so "EXCLUDE " is
    // kept as it is and the pattern behind it is unquoted and turned into the form people type. A
    // quote has to be there, since substr throws when it begins at npos.
    const std::size_t quote = found->text.find(u'"');
    const std::u16string pattern(optUnquoted(std::u16string_view(found->text).substr(quote)));
    const std::u16string source = mxGetSourceName(*options, found->sourceId, found->sourceBits);
    return nlMsgText(15646, path,
                     found->text.substr(0, quote) + utQuoteIfBlank(toUtf16(mxTypedPattern(pattern))),
                     typedPathOf(optUnquoted(source)));
}

std::string readableFilesText(const ObjectNames& folder) {
    const Options options = optGetCurrentOptions();
    const std::u16string path = folder.fs + folder.hl + folder.ll;
    // Asks whether the encryption statements include a name; without any list nothing is
    // enciphered.
    const auto isEnciphered = [&](const std::u16string& name) {
        return options->inclExcl && mxMatchOptionList(*options->inclExcl, name, IeKind::encryption,
                                                      matchCase()) == IeMode::include;
    };
    // "x" stands for any file directly in the folder. If the folder matches and this made-up child
    // does not, the line covers the folder alone, and that is the one case worth a word.
    if (!isEnciphered(path) || isEnciphered(path + u"\\x")) return {};
    const std::string shown = shownPath(folder);
    return "The files in " + shown +
           " are stored readable: your line enciphers the folder alone. This one has them all: " +
           toUtf8(u"INCLUDE.ENCRYPT " + utQuoteIfBlank(toUtf16(shown + "/.../*")));
}

// The text begins with a blank because it is appended to a finished sentence.
std::string rootSeesMore() {
    return RunningAsAdministrator() ? "" : " Root sees more: try it with sudo.";
}
std::string noMachineText(std::string_view name) {
    // A star or question mark makes it a pattern, for which "there is no machine" would be the
    // wrong wording.
    const bool isPattern = name.find_first_of("*?") != name.npos;
    return (isPattern ? "No virtual machine fits '" : "There is no virtual machine '") + std::string(name) +
           "'." + rootSeesMore();
}

// The data folder has to be there, or the whole store may just be away. The key counts as missing
// only when the system says that it does not exist; a look that fails, for instance for lack of
// rights, gives another type and the answer is false.
bool lacksKey(const std::string& store) {
    std::error_code failed;
    return std::filesystem::is_directory(store + "/data", failed) &&
           std::filesystem::status(store + "/key", failed).type() == std::filesystem::file_type::not_found;
}

std::string damagedCatalogueText(const std::string& store) {
    // Comes first because a repair can't succeed without the key.
    if (lacksKey(store)) return std::string(missingKeyText);
    return "The catalogue of the backups is damaged or missing; 'zarc check " + forShell(store) +
           " -repair' makes it anew.";
}

// Cases that need the options come before the table. A code may stand in both:
// authenticationFailure gets its own text on a cluster node and the one of the table otherwise.
std::string adviceFor(Rc rc) {
    if (rc == rc::serverNotResolved) {
        const std::string server = toUtf8(optGetCurrentOptions()->tcpServerAddress);
        const bool saysMore = server.find_first_of(":/@") != server.npos;
        const std::size_t colon = server.rfind(':');
        const bool hasPort = colon != server.npos && colon + 1 < server.size() &&
                             server.find_first_not_of("0123456789", colon + 1) == server.npos;
        return saysMore ? "TCPSERVERADDRESS is a name alone, and not '" + server +
                              "'. The port has a line of its own: TCPPORT " +
                              (hasPort ? server.substr(colon + 1) : "1500")
                        : "This computer knows no '" + server + "'. Is TCPSERVERADDRESS spelt right?";
    }
    if (isCommFailure(rc)) {
        const std::string server = toUtf8(optGetCurrentOptions()->tcpServerAddress);
        // A link-local address needs the network card behind a percent sign: "fe80::1" becomes
        // "fe80::1%eth0" in the advice. Other addresses go on to the cases and the table below.
        if (server.starts_with("fe80:") && server.find('%') == server.npos)
            return server +
                   " is known on one network card alone, which is named behind it: TCPSERVERADDRESS " +
                   server + "%eth0";
    }
    if (rc == rc::authenticationFailure && optGetCurrentOptions()->clusterNode)
        return "All nodes of a cluster have one. Who runs the server can replace a forgotten one.";
    if (rc == rc::notClusterDrive || rc == rc::notClusterVolume)
        return "A disk of the cluster needs a letter, the same on each node: a line 'F: /srv/books' in " +
               homeDirectory() + "/machine/drives.";
    if (rc == rc::clusterNotRunning)
        return "With CLUSTERNODE YES a text in " + homeDirectory() +
               "/machine/outside names the cluster and its nodes. This one has to stand there as 'node " +
               toUtf8(computerName()) + "'.";
    if (rc == rc::mayNotActFor) {
        const Options options = optGetCurrentOptions();
        // Refers into the options, so these are held in a variable until the text is made. When no
        // other node is set, OTHER stands in for its name.
        const std::u16string& other = options->asNodeName;
        return formatNarrow("'PROXY %s %s' in the server's options lets it.", options->nodeName,
                            other.empty() ? u"OTHER" : other);
    }
    if (rc == rc::pipeFailed || rc == rc::pipeTransferFailed || rc == rc::pipeBroken)
        return "Does a server serve '" + toUtf8(optGetCurrentOptions()->namedPipeName) +
               "' on this computer? NAMEDPIPENAME names another pipe.";
    if (rc == rc::dbCorrupt) return damagedCatalogueText(typedPathOf(optGetCurrentOptions()->storage));
    const auto* const advice = std::ranges::find(advices, rc, &Advice::rc);
    return advice == std::end(advices) ? std::string() : std::string(advice->text);
}

}  // namespace zar
