/*
 * Brings the text of the owner's file into the settings that sessions read, and writes the lines
 * of classes back into it. lookAtFile takes a change up once two looks in a row agree;
 * lookAtProxies waits only briefly and handles the PROXY lines alone. takeUp parses the file and
 * hands the result to set, which also enacts it in the catalogue while the store is open. Settings
 * are replaced as a whole, so a session keeps those it got from current(). writeClasses comes
 * before takeUpWritten or undoWritten, which use what it has noted.
 */
#include "storage/settings/settings_in_force.h"

#include <algorithm>
#include <chrono>
#include <iterator>
#include <utility>

#include "base/codes.h"
#include "base/files/file_replacement.h"
#include "base/files/log_file.h"
#include "base/messages/messages.h"
#include "base/text/format.h"
#include "base/text/words.h"
#include "base/threads/threads.h"
#include "platform/errors.h"
#include "platform/machine.h"
#include "platform/names/path_map.h"
#include "platform/text/letters.h"
#include "platform/text/text.h"
#include "settings/codes.h"
#include "storage/catalogue/proxy_rights.h"
#include "storage/settings/sending_words.h"
#include "storage/settings/waiting_classes.h"

namespace zar {
namespace {

// Nothing for a missing file.
Rc read(const std::u16string& file, std::string& content) {
    content.clear();
    const LinuxPath path(file);
    const DWORD error = path.error() != 0 ? path.error() : readWholeFile(path.c_str(), content);
    // A missing file counts as read, with empty content; other errors make the callers leave
    // things as they are.
    return error == 0 || error == ERROR_FILE_NOT_FOUND ? rc::success : rc::accessDenied;
}

// The reverse of readDays, which reads NOLIMIT back as the same number.
std::string shown(std::uint16_t number) {
    return number == noLimit ? "NOLIMIT" : std::to_string(number);
}

// The words of a line in capitals, as far as they tell what it sets.
struct Line {
    explicit Line(std::string_view text) {
        // Each pass skips blanks, takes a word and drops it from the text: "archive week 30" gives
        // ARCHIVE, WEEK and 30. Without the min a line with too few words would remove more than
        // it has; so its missing words are just empty.
        for (std::string* const word : {&name, &of, &to}) {
            text.remove_prefix(std::min(text.find_first_not_of(" \t"), text.size()));
            *word = asciiUpper(text.substr(0, text.find_first_of(" \t\r\n")));
            text.remove_prefix(word->size());
        }
    }
    // The name has to come in capitals, as the words here are. LANFREE is not among these lines:
    // linesOf writes none, so withClass must keep the one that is there.
    bool isAbout(const std::string& mgmtClass) const {
        return (name == "CLASS" || name == "ARCHIVE" || name == "BACKUP") && of == mgmtClass;
    }
    bool gives(const ProxyRight& right) const {
        return name == "PROXY" && toUtf16(of) == right.agent && toUtf16(to) == right.target;
    }
    std::string name, of, to;
};

bool hasLineFor(std::string_view content, const ProxyRight& right) {
    while (!content.empty()) {
        // The last line may lack its line feed: find then gives npos, and the min makes end the
        // size of the rest. "A\nB" is cut at 2, then at 1.
        const std::size_t end = std::min(content.find('\n'), content.size() - 1) + 1;
        if (Line(content.substr(0, end)).gives(right)) return true;
        content.remove_prefix(end);
    }
    return false;
}

// Both copy groups must exist, as they do in a class from classThatKeeps. A default class WEEK
// that keeps 7, 1, no limit and 365 gives "CLASS WEEK 7 1 NOLIMIT 365 DEFAULT".
std::string linesOf(const MgmtClass& mgmtClass, bool isDefault) {
    const CopyGroup& backup = *mgmtClass.backup;
    const CopyGroup& archive = *mgmtClass.archive;
    std::string lines = formatNarrow("CLASS %s %s %s %s %s%s\n", mgmtClass.name, shown(backup.versionsExists),
                                     shown(backup.versionsDeleted), shown(backup.retainExtra),
                                     shown(backup.retainOnly), isDefault ? " DEFAULT" : "");
    lines += formatNarrow("ARCHIVE %s %s", mgmtClass.name, shown(archive.retainVersion));
    if (archive.retentionInit == retentionFromEvent) lines += " EVENT " + shown(archive.retentionMinimum);
    lines += '\n';
    // The line is left out when it would only repeat what a CLASS line sets by itself. The numbers
    // passed here don't touch the three values compared. Modes count from 1, hence the - 1:
    // serialization 3 is SHRDYNAMIC.
    const CopyGroup usual = *classThatKeeps(u"", 1, 0, 0, 0).backup;
    if (backup.frequency != usual.frequency || backup.copyMode != usual.copyMode ||
        backup.serialization != usual.serialization)
        lines += formatNarrow("BACKUP %s %u %s %s\n", mgmtClass.name, unsigned{backup.frequency},
                              copyModes[backup.copyMode - 1U], serializations[backup.serialization - 1U]);
    return lines;
}

// Another class is the default from now on.
std::string_view withoutDefault(std::string_view line) {
    const std::string_view text = line.substr(0, line.find_last_not_of(" \t\r\n") + 1);
    const std::size_t last = text.find_last_of(" \t");
    // "CLASS WEEK 7 1 30 60 DEFAULT\n" comes back without the last word and without its line feed;
    // withClass sees that it is shorter and adds one. A line with another last word comes back
    // whole.
    return last != text.npos && Line(text.substr(last)).name == "DEFAULT" ? text.substr(0, last) : line;
}

// The class gets the place of its old lines, in front of what sends it a way of its own. Everything else
// stays as people have written it.
std::string withClass(const std::string& content, const PolicySet& policy, const MgmtClass& mgmtClass) {
    const std::string name = toUtf8(mgmtClass.name);
    const bool isDefault = policy.defaultClassName == mgmtClass.name;
    std::string changed, lines = linesOf(mgmtClass, isDefault);
    for (std::size_t at = 0; at < content.size();) {
        const std::size_t end = std::min(content.find('\n', at), content.size() - 1) + 1;
        const std::string_view line = std::string_view(content).substr(at, end - at);
        const Line words(line);
        // Reading a CLASS line makes the class anew, so one that stood below LANFREE would drop
        // what that line had set.
        const bool sendsIt = words.name == "LANFREE" && words.of == name && mgmtClass.backup->lanFree;
        // The exchange leaves `lines` empty, so the new lines go in once, at the first match;
        // further old lines of the class are just dropped.
        if (words.isAbout(name) || sendsIt) changed += std::exchange(lines, {});
        if (!words.isAbout(name)) {
            const std::string_view kept = isDefault && words.name == "CLASS" ? withoutDefault(line) : line;
            changed += kept;
            if (kept.size() < line.size()) changed += '\n';
        }
        at = end;
    }
    // What is still in `lines` belongs to a class that had no place in the file and goes to its
    // end. Without this line feed it would run on from an unfinished last line.
    if (!changed.empty() && changed.back() != '\n') changed += '\n';
    return changed + lines;
}

}  // namespace

void SettingsInForce::storeOpened() {
    const std::lock_guard lock(mutex_);
    // Enacts what was set while the store was closed. A second call without storeClosed between
    // them does nothing.
    if (!std::exchange(storeIsOpen_, true)) settings_ = enacted(*settings_);
}

void SettingsInForce::storeClosed() {
    const std::lock_guard lock(mutex_);
    storeIsOpen_ = false;
}

std::shared_ptr<const StorageSettings> SettingsInForce::current() const {
    const std::lock_guard lock(mutex_);
    return settings_;
}

void SettingsInForce::set(StorageSettings settings) {
    const std::lock_guard lock(mutex_);
    settings_ = storeIsOpen_ ? enacted(std::move(settings))
                             : std::make_shared<const StorageSettings>(std::move(settings));
}

// The caller holds mutex_, which guards classesWait_ too. A failure is logged, and the settings
// come into force all the same.
std::shared_ptr<const StorageSettings> SettingsInForce::enacted(StorageSettings settings) {
    CataloguePool::Lease catalogue;
    FirstFailure failure;
    failure.note(store_.catalogues.borrow(catalogue));
    const bool isWish = std::exchange(settings.isWritten, false);  // who sets them again has what is in force
    WaitingClasses waiting;
    if (failure.result().ok()) {
        if (isWish && catalogue->sql().canWrite())
            failure.note(holdBackClasses(catalogue->sql(), settings.policy, waiting,
                                         settings.forReading ? WaitBegins::later : WaitBegins::now));
        failure.note(catalogue->enact(settings.policy));
        if (settings.serverName.empty()) failure.note(catalogue->ownName(settings.serverName));
        // An agent's server decides that.
        if (settings.agentOf.empty() && catalogue->sql().canWrite())
            failure.note(enactProxies(*catalogue, settings.proxies));
    }
    if (failure.result().failed())
        (void)errorLogWrite(
            formatNarrow("The storage server could not store its policy, rc = %d.\n", failure.result()));
    // Turns a length into a clock time for endsWaiting: 3600 left at 5000 gives 8600, and 0 means
    // that nothing waits. Settings that don't come from the file leave a running wait as it is.
    if (isWish) classesWait_ = waiting.left == 0 ? 0 : secondsNow() + waiting.left;
    for (const MgmtClass& one : waiting.begun)
        nlPrintf(24502, one.name, forShell(typedPathOf(store_.directory())), forShell(toUtf8(one.name)),
                 shown(one.backup->versionsExists), shown(one.backup->versionsDeleted),
                 shown(one.backup->retainExtra), shown(one.backup->retainOnly));
    return std::make_shared<const StorageSettings>(std::move(settings));
}

// --- The owner's file ---

void SettingsInForce::follow(std::u16string file, std::u16string copy) {
    const std::lock_guard lock(fileMutex_);
    file_ = std::move(file);
    copy_ = std::move(copy);
    (void)read(file_, known_);
    // What is in the file now counts as taken up, so that only later changes are acted on.
    seen_ = proxiesOf_ = known_;
    keepCopy();
}

void SettingsInForce::keepCopy() const {
    if (!copy_.empty() && replaceFile(copy_, known_).failed())
        (void)errorLogWrite(formatNarrow("%s could not be written.\n", typedPathOf(copy_)));
}

void SettingsInForce::lookAtFile() {
    const std::lock_guard lock(fileMutex_);
    std::string content;
    if (file_.empty() || read(file_, content).failed()) return;
    // With A taken up, the first look that finds B only notes it; the second finds B again and
    // takes it up. When the content is the known one, the end of a wait still takes it up once
    // more.
    const bool settled = content == seen_;
    seen_ = std::move(content);
    if (settled && (seen_ != known_ || endsWaiting())) (void)takeUp();
}

bool SettingsInForce::lookAtProxies() {
    constexpr std::chrono::milliseconds betweenSteps(200);  // of an editor that writes the file
    const std::lock_guard lock(fileMutex_);
    std::string content, before;
    if (file_.empty() || read(file_, content).failed() || content == proxiesOf_) return false;
    // Reads until two readings 200 ms apart agree. fileMutex_ is held all the while, but not
    // mutex_, so sessions still get their settings.
    do {
        before = content;
        if (psThreadDelay(betweenSteps).failed() || read(file_, content).failed()) return false;
    } while (content != before);
    // Only this mark moves, not seen_ or known_, so lookAtFile still takes up the rest of the
    // change.
    proxiesOf_ = content;
    // Stays as it is made here if the file has a mistake; then the old rights that still have a
    // line are added. With A B and A C in force and a faulty file naming A B and A D, A B stays, A
    // C ends and A D waits.
    StorageSettings written;
    std::u16string problem;  // is told when the rest is taken up
    auto changed = std::make_shared<StorageSettings>(*current());
    // A mistake in another line, or a file that is gone, gives no new right, and keeps none that has no line.
    if (readStorageSettings(file_, written, problem).failed())
        std::ranges::copy_if(changed->proxies, std::back_inserter(written.proxies),
                             [&](const ProxyRight& right) { return hasLineFor(content, right); });
    if (changed->proxies == written.proxies || !changed->agentOf.empty()) return false;
    changed->proxies = std::move(written.proxies);
    // The catalogue goes first: if it can't take the rights, those in memory stay as well.
    CataloguePool::Lease catalogue;
    if (store_.catalogues.borrow(catalogue).failed() || !catalogue->sql().canWrite() ||
        enactProxies(*catalogue, changed->proxies).failed())
        return false;
    const std::lock_guard settingsLock(mutex_);
    settings_ = std::move(changed);
    return true;
}

bool SettingsInForce::endsWaiting() {
    const std::lock_guard lock(mutex_);
    const bool ends = classesWait_ != 0 && classesWait_ <= secondsNow();
    // Cleared, so that one wait is reported once.
    if (ends) classesWait_ = 0;
    return ends;
}

Rc SettingsInForce::takeUp() {
    // Set before anything can fail, so that a faulty file is tried and logged once and not at
    // every look.
    known_ = seen_;
    // Its disk is away, or was full when somebody changed it: no reason to delete by other rules.
    if (known_.empty()) {
        (void)errorLogWrite(formatNarrow(
            "%s is missing or empty. Rights by PROXY have ended; all else stays as it is until the server "
            "starts anew.\n",
            typedPathOf(file_)));
        return rc::optionInvalid;
    }
    const auto before = current();
    StorageSettings settings;
    // No line of the file sets these four, so they are carried over. The rest starts afresh, so a
    // line that was removed loses its effect.
    settings.functions = before->functions;
    settings.agentOf = before->agentOf;
    settings.agentOfPort = before->agentOfPort;
    settings.containerSize = before->containerSize;
    std::u16string problem;
    if (readStorageSettings(file_, settings, problem).failed()) {
        (void)errorLogWrite(
            formatNarrow("%s was changed, but has a mistake: %s. The settings stay as they are.\n",
                         typedPathOf(file_), problem));
        return rc::optionInvalid;
    }
    // Makes enacted pass the classes through holdBackClasses and reckon the wait anew.
    settings.isWritten = true;
    set(std::move(settings));
    proxiesOf_ = known_;
    keepCopy();
    return {};
}

Rc SettingsInForce::writeClasses(const PolicySet& policy, const std::set<std::u16string>& classes) {
    const std::lock_guard lock(fileMutex_);
    if (file_.empty()) return rc::notFound;
    std::string content;
    if (const Rc rc = read(file_, content); rc.failed()) return rc;
    // What people have changed a moment ago is looked at, too, and comes into force along with it.
    StorageSettings sound;
    std::u16string problem;
    // `sound` is thrown away: this only finds out whether the file can be read, before anything is
    // added. An empty or missing file is fine and gets its first lines here.
    if (!content.empty() && readStorageSettings(file_, sound, problem).failed()) return rc::optionInvalid;
    // Kept for undoWritten, as decided_ is for takeUpWritten.
    before_ = content;
    decided_ = classes;
    for (const MgmtClass& mgmtClass : policy.classes)
        if (classes.contains(mgmtClass.name)) content = withClass(content, policy, mgmtClass);
    return replaceFile(file_, content);
}

Rc SettingsInForce::takeUpWritten() {
    const std::lock_guard lock(fileMutex_);
    // Read straight into seen_: the server wrote this itself, so there is no second look to wait
    // for.
    if (const Rc rc = read(file_, seen_); rc.failed()) return rc;
    // The lease ends with this statement, before takeUp borrows one of its own. decided_ is
    // emptied only if the catalogue could be borrowed.
    if (CataloguePool::Lease catalogue; !decided_.empty() && store_.catalogues.borrow(catalogue).ok())
        for (const std::u16string& mgmtClass : std::exchange(decided_, {}))
            (void)forgetWaiting(catalogue->sql(), mgmtClass);
    return takeUp();
}

Rc SettingsInForce::undoWritten() {
    const std::lock_guard lock(fileMutex_);
    // known_ and seen_ have not followed the writing, so a file that was already taken up looks
    // unchanged again.
    return replaceFile(file_, before_);
}

}  // namespace zar
