// What this home knows of the backups that it uses: whether they are as it has left them, and who else could
// have changed them.
#include <algorithm>
#include <system_error>
#include <utility>

#include "base/codes.h"
#include "base/files/file_replacement.h"
#include "base/files/files.h"
#include "base/messages/messages.h"
#include "base/text/format.h"
#include "base/text/strings.h"
#include "base/text/words.h"
#include "filespace/server_corr_table.h"
#include "filespace/writers.h"
#include "platform/files/home.h"
#include "platform/names/path_map.h"
#include "platform/system_info.h"
#include "platform/text/text.h"
#include "platform/this_computer.h"
#include "platform/volumes/mount_table.h"
#include "platform/volumes/remount.h"
#include "programs/client.h"
#include "programs/known_stores.h"
#include "programs/seen_notes.h"
#include "reduction/digest.h"
#include "reduction/key_ring.h"
#include "reduction/sealing/sealed_note.h"
#include "session/conversation/stores_of_home.h"
#include "session/session.h"
#include "settings/client_options.h"
#include "settings/current_options.h"
#include "settings/option_ids.h"
#include "verbs/file_space_verbs.h"

namespace zar {

// --- Sealed notes ---

SeenNotes Client::seenNotes() const {
    return SeenNotes(typedPathOf(opened_->path()), opened_->linuxName());
}

std::vector<Secret> Client::keptKeys() {
    std::u16string name;
    std::uint64_t next = 0;
    (void)server_->moment(name, next);  // a full disk may not tell it
    return keysOfNotes({optGetCurrentOptions()->nodeName, name});
}

// Without a key nobody can tell.
std::optional<std::vector<FoundNote>> Client::knownNotes() {
    std::vector<FoundNote> found;
    const std::vector<Secret> keys = keptKeys();
    if (keys.empty() || server_->notes(keys, CompareStates::no, found).failed()) return std::nullopt;
    return found;
}

// Who had the disk meanwhile may have kept a copy of it, and can write what he likes but for such notes. What
// he has changed is told by restores; here before something else changes, for then nobody could tell it any
// more. True when it was told, or nobody can know.
bool Client::compareNotes(const std::string& folder, std::vector<FoundNote>& found) {
    const StoresOfHome stores(home_);
    const StoreFacts known = stores.facts();
    const SeenNotes seen = seenNotes();
    std::vector<StoreFact> doubts, outdated;
    const std::vector<Secret> keys = keptKeys();
    const bool isTold = std::ranges::find(known, seen.changed()) != known.end();
    const Rc rc = server_->notes(keys,
                                 onlyReads_ ? CompareStates::no
                                 : isTold   ? CompareStates::all
                                            : CompareStates::few,
                                 found);
    if (rc.ok() && !keys.empty()) {
        doubts = seen.doubts(known, found);
        outdated = seen.outdated(known, found);
        if (isTold && !onlyReads_) outdated.push_back(seen.changed());
    }
    const bool isAnew = seen.isAnew(known), believes = isAnew || !doubts.empty();  // as it is
    if (!doubts.empty() && isAnew)
        nlPrintf(24579);
    else if (!doubts.empty())
        nlPrintf(24575, folder, seen.confirmation());
    if (isAnew) doubts.clear();
    const bool isClosed = !onlyReads_ && std::ranges::any_of(found, &FoundNote::isClosed);
    const bool begins = isAnew && !onlyReads_;  // from now on counts what there is
    if (!borrowedHome_ && (begins || !doubts.empty() || !outdated.empty()))
        (void)stores.change([&](StoreFacts& facts) {
            if (begins) seen.forget(facts);
            for (const StoreFact& fact : outdated) std::erase(facts, fact);
            for (const StoreFact& fact : doubts) facts.put(fact);
        });
    if (!borrowedHome_ && isClosed) noteClosed(home_, seen, found);
    // Who has called root by "sudo" can open them, and is not to take root's changes for a stranger's.
    const std::string around = folder.substr(0, folder.rfind('/'));
    if (isClosed && !callerOwning(around).empty() &&
        psFileExists(windowsPathOf(StoresOfHome(around).file()))) {
        const LeftToOwner left(around);
        noteClosed(around, seen, found);
    }
    if (!onlyReads_)
        (void)server_->beginChanges(keys, believes ? NewStates::believed : NewStates::unknown,
                                    isClosed ? seen.thisHome() : 0);
    return believes;
}

void Client::tellIfEarlier(const std::string& folder) {
    std::vector<FoundNote> found;
    std::u16string name;
    std::uint64_t next = 0;
    if (compareNotes(folder, found) || server_->moment(name, next).failed()) return;
    const StoreFacts known = StoresOfHome(home_).facts();
    const SeenNotes seen = seenNotes();
    const StoreFact now = seen.progress(name, next);
    if (known.isEarlier(now.about, now.number))
        nlPrintf(17504, folder);
    else if (seen.isBehindOther(known, now, found))
        nlPrintf(24537, folder);
}

void Client::noteClosed(const std::string& home, const SeenNotes& seen, const std::vector<FoundNote>& found) {
    (void)StoresOfHome(home).change([&](StoreFacts& facts) {
        for (const FoundNote& one : found)
            for (const StoreFact& fact : seen.closed(facts, {one})) {
                facts.put(fact);
                if (!seen.isOfOtherKey(facts, one)) closed_.emplace_back(home, fact);
            }
    });
}

// Who breaks off at the question has changed nothing either.
void Client::awaitKey() {
    const std::lock_guard lock(storeMutex_);
    awaitsKey_ = true;
    for (const auto& [home, fact] : std::exchange(closed_, {})) {
        const LeftToOwner left(home);
        (void)StoresOfHome(home).change([&](StoreFacts& facts) { std::erase(facts, fact); });
    }
}

void Client::goOnWithKey() {
    const std::lock_guard lock(storeMutex_);
    awaitsKey_ = false;
    std::vector<FoundNote> found;
    if (server_) (void)compareNotes(typedPathOf(optGetCurrentOptions()->storage), found);
}

// A session is just ending, and must not fail for want of a note.
void Client::noteMoment() try {
    const std::string folder = typedPathOf(optGetCurrentOptions()->storage);
    if (KnownStores::look(folder).failed()) return;  // to ask there would make new backups begin
    if (!onlyReads_) (void)server_->endChanges(keptKeys());
    std::u16string name;
    std::uint64_t next = 0;
    const Rc found = server_->moment(name, next);
    const auto notes = knownNotes();
    const SeenNotes seen = seenNotes();
    bool cameLate = false;  // the key, when something had been changed
    (void)StoresOfHome(home_).change([&](StoreFacts& facts) {
        if (found.ok()) facts.put(seen.progress(name, next));
        cameLate = notes && !closed_.empty() && std::ranges::any_of(*notes, [&](const FoundNote& one) {
                       return one.note && seen.wasClosed(facts, one);
                   });
        if (notes)
            seen.remember(facts, *notes, onlyReads_ ? SeenNotes::Left::asFound : SeenNotes::Left::changed);
    });
    closed_.clear();
    if (cameLate) nlPrintf(24538, folder);
} catch (const std::system_error&) {  // it can't be read now
}

// Who has the server's folder can put earlier backups there, too. A server has no key to say later what there
// is, and may go on with a folder that this computer has used.
void Client::lookAtNotes(SessionObject& session) const try {
    const SessionLock lock(session);
    if (session.attr.onFailoverServer) return;  // a replica comes behind
    const KeyOwner owner{session.attr.names.authorizingNode(), session.attr.serverName};
    const std::u16string& node = session.attr.names.node();
    const std::vector<Secret> keys = keysOfNotes(owner);
    const StoresOfHome stores(home_);
    const StoreFacts known = stores.facts();  // first: others may write notes meanwhile
    ServerCorrTable table;
    if (keys.empty() || table.ctGetTable(session).failed()) return;
    std::vector<FoundNote> found;
    for (const ServerCorrEntryPtr& fileSpace : table.ctGetItems()) {
        std::vector<std::uint8_t> info = fileSpace->fsInfo;
        const NotePlace place{node, fileSpace->fsName};
        found.push_back({.fileSpace = fileSpace->fsID,
                         .node = node,
                         .name = fileSpace->fsName,
                         .note = openNote(info, place, amongKeys(keys)),
                         .unknownKey = unknownKeyOf(info, amongKeys(keys))});
        if (!onlyReads_ && hasState(info) && sealState(0, place, amongKeys(keys), info).ok())
            (void)cuFSUpdEnhanced(session, {.fsID = fileSpace->fsID,
                                            .actions = fsUpdate::info,
                                            .unicode = fileSpace->isUnicode(),
                                            .fsInfo = info});
    }
    const SeenNotes seen = SeenNotes::ofServer(owner.server);
    const std::vector<StoreFact> doubts = seen.doubts(known, found), outdated = seen.outdated(known, found);
    if (!doubts.empty()) nlPrintf(26850, optGetCurrentOptions()->tcpServerAddress, seen.confirmation());
    const auto edit = [&](StoreFacts& facts) {
        for (const StoreFact& fact : outdated) std::erase(facts, fact);
        for (const StoreFact& fact : doubts) facts.put(fact);
        for (const FoundNote& one : found)
            if (one.note) seen.rememberPlace(facts, one);
    };
    StoreFacts now = known;
    edit(now);
    if (!borrowedHome_ && now != known) (void)stores.change(edit);
} catch (const std::system_error&) {  // the home can't be read now
}

// Of those in a folder is noted how the last one leaves them. Of two that write at once the slower one may
// put back what the other one has just written: the last note alone says nothing.
void Client::noted(const SessionObject& session, const SealedNote& note) try {
    if (borrowedHome_ || session.options()->commMethod == CommMethod::tsMem) return;
    const SeenNotes seen = SeenNotes::ofServer(session.attr.serverName);
    SealedNote before = note;
    --before.runs;
    (void)StoresOfHome(home_).change([&](StoreFacts& facts) { seen.remember(facts, before); });
} catch (const std::system_error&) {  // the home can't be read now
}

bool Client::isNoteLost(const std::set<std::uint32_t>& fileSpaces) {
    const std::lock_guard lock(storeMutex_);
    bool isLost = false;
    return server_ && server_->findLostNote(fileSpaces, isLost).ok() && isLost;
}

void Client::tellIfChanged(const std::vector<Secret>& keys, const std::set<std::uint32_t>& fileSpaces,
                           std::uint64_t files) {
    constexpr std::uint64_t readWhileOneComes = 25;  // versions: that takes less time
    const auto most = static_cast<CompareStates>(files * readWhileOneComes);
    const std::lock_guard lock(storeMutex_);
    std::vector<FoundNote> found;
    if (!server_ || isCompared_ || keys.empty() ||
        server_->notes(keys, std::max(most, CompareStates::few), found).failed())
        return;
    // Once for all runs of a command.
    isCompared_ = std::ranges::any_of(found, [](const FoundNote& one) { return one.note.has_value(); });
    std::erase_if(
        found, [&](const FoundNote& one) { return !one.isChanged || !fileSpaces.contains(one.fileSpace); });
    if (found.empty()) return;
    const std::string folder = typedPathOf(optGetCurrentOptions()->storage);
    const SeenNotes seen = seenNotes();
    const StoresOfHome stores(home_);
    const StoreFacts known = stores.facts();
    const bool isOwnDoing = std::ranges::all_of(found, [&](auto& one) { return seen.wasClosed(known, one); });
    if (isOwnDoing)
        nlPrintf(24538, folder);
    else if (!awaitsKey_)  // else it is told once the key is there
        nlPrintf(24576, folder);
    if (!borrowedHome_) (void)stores.change([&](StoreFacts& facts) { facts.put(seen.changed()); });
}

// Who writes '>' in place of '>>' loses the line that sends his backups to another disk, and all nights would
// go to this one.
void Client::watchLineOfStore() {
    const Options options = optGetCurrentOptions();
    const bool isOwn = options->commMethod == CommMethod::tsMem;
    const std::uint16_t setBy =
        options->setBy[static_cast<std::size_t>(isOwn ? OptionId::storage : OptionId::tcpServerAddress)];
    const std::string file = typedPathOf(options->optionsFilePath), before = textOf(lineOfStore());
    const std::string now = isOwn ? "STORAGE " + typedPathOf(options->storage)
                                  : "TCPSERVERADDRESS " + toUtf8(options->tcpServerAddress);
    if (now == before || !isBelow(file, home_)) return;  // of other options others tell
    if ((setBy & optionSource::file) && !(setBy & optionSource::application))
        (void)replaceFile(windowsPathOf(lineOfStore()), now);  // a note for people: nothing depends on it
    else if (isOwn && setBy == 0 && !before.empty())
        console_.warn("These backups lie in " + typedPathOf(options->storage) + ": the line '" + before +
                      "' is gone from " + file + ", perhaps with others. This brings it back: echo " +
                      forShell(before) + " >>" + forShell(file) +
                      "\nIf you have taken it out yourself, this ends the message: rm " +
                      forShell(lineOfStore()));
}

// --- Other computers ---

namespace {

// The record of this computer's drive that another home has written to last, else any of its drives.
ServerCorrEntryPtr sharedDrive(const ServerCorrTable& fileSpaces) {
    ServerCorrEntryPtr found;
    for (const ServerCorrEntryPtr& entry : fileSpaces.ctGetSortedItems()) {
        if (!fsIsOwnDrive(entry->fsName)) continue;
        if (const FsWriters writers(*entry); !found || (writers.others > 0 && !writers.isLast)) found = entry;
    }
    return found;
}

// Backups in a home were copied with it, and the nodes of a cluster are meant to share theirs.
bool mayBeShared(const std::string& home) {
    const Options options = optGetCurrentOptions();
    return !options->clusterNode && !options->virtualNodeName &&
           !(options->commMethod == CommMethod::tsMem && isBelow(typedPathOf(options->storage), home));
}

// "ANNA-PC in /mnt/disk/anna"
std::string nodeAt(const std::string& store) {
    return toUtf8(optGetCurrentOptions()->nodeName) + ' ' + store;
}

std::string writerText(const FsWriters& writers) {
    return writers.other.empty() || StriCmp(writers.other, toUtf16(systemName())) == 0
               ? "Another computer, or another user of this one,"
               : "The computer " + toUtf8(writers.other);
}

// A line that gives a node of its own to one of several computers, or users, that all may type it.
std::string ownNodeText(const ComputersOfHome& computers) {
    constexpr std::size_t enough = 20;
    const std::string known = toUtf8(hostNameAmongCopies()) + computers.card() + computers.file();
    const std::string line = "NODENAME " + systemName().substr(0, enough) +
                             formatNarrow("-%04x", static_cast<unsigned>(shortDigestOf(known) & 0xffff));
    return "echo " + forShell(line) + " >>" + forShell(typedPathOf(optGetCurrentOptions()->optionsFilePath));
}

}  // namespace

// A template's copies are computers of their own.
void Client::tellNewName() {
    const auto* const computers = current<ComputersOfHome>();
    if (computers && computers->cameHere() && computers->isUnused())
        console_.say(
            "These settings come from another computer, and have no backups yet. Here they go by the name " +
            toUtf8(computerName()) + ".");
}

// Two that go by one name take each other's files for deleted, and bring them back for their own. Empty when
// this home's backups are its own, or it is a newcomer who may have taken a lost one's place.
std::string Client::whoseText(const FsWriters& writers) {
    auto* const computers = current<ComputersOfHome>();
    if (!computers || !whose_.empty() || !mayBeShared(home_)) return {};
    const std::string place = nodeAt(store()), backups = "backups of " + place;
    if (writers.areBoth() && !computers->hasAnswered(place)) computers->doubt(place);
    if (!computers->isUnsure(place)) return {};
    const std::string answer = "sed -i /unsure/d " + forShell(computers->file());
    const Options options = optGetCurrentOptions();
    // A new start would give it the other one's name once more.
    constexpr std::size_t enough = 8;  // of a long name the end is a checksum
    const bool hasSameName =
        options->setBy[static_cast<std::size_t>(OptionId::nodeName)] != 0 ||
        StriCmp(hostName().substr(0, enough), std::u16string_view(computerName()).substr(0, enough)) == 0;
    return (computers->isCopy() ? "These settings come from another computer, or from this one before it was "
                                  "installed anew, or got another name and network card, and so do the " +
                                      backups
                                : writerText(writers) + " writes " + backups + ", too") +
           ". Whose are they? Until you say so, nothing that is missing here counts as deleted, and restores "
           "may bring the other computer's files.\nIf the other one is gone, and you have its files, or it "
           "has a name of its own by now: " +
           answer + "\nIf both go on, this one gets a name and backups of its own: " +
           (hasSameName ? ownNodeText(*computers) + "; " + answer
                        : "rm " + forShell(home_ + "/machine/computer-name"));
}

void Client::tellWriters(SessionObject& session) {
    const SessionLock lock(session);
    ServerCorrTable fileSpaces;
    if (session.attr.names.proxy || fileSpaces.ctGetTable(session).failed())
        return;  // the run meets that, too
    auto* const computers = current<ComputersOfHome>();
    if (computers) computers->noteUse();
    const ServerCorrEntryPtr drive = sharedDrive(fileSpaces);
    if (!drive) return;
    const FsWriters writers(*drive);
    const std::string text = whoseText(writers);
    for (const ServerCorrEntryPtr& entry : fileSpaces.ctGetItems())
        (void)fsNoteWriter(session, *entry, !text.empty());
    if (computers && text.empty()) computers->forgetAnswer(nodeAt(store()));
    const bool isNewcomer = computers && writers.others > 0 && !writers.isKnown && mayBeShared(home_);
    if (!text.empty()) {
        console_.warn(text);
    } else if (isNewcomer && !writers.isFormer) {
        console_.complain(writerText(writers) + " has written backups of " + nodeAt(store()) +
                          ". What only that one has stays this time, and counts as deleted from the next "
                          "backup on. If both go on, this gives this one a name and backups of its own: " +
                          ownNodeText(*computers));
    }
    if (!text.empty() || isNewcomer) newcomer_.emplace();
}

// What is deleted, or put into a set, may be the other computer's.
Rc Client::refuseWhileUnsure(SessionObject& session) {
    const SessionLock lock(session);
    ServerCorrTable fileSpaces;
    if (fileSpaces.ctGetTable(session).failed()) return {};
    const ServerCorrEntryPtr drive = sharedDrive(fileSpaces);
    const std::string text = drive ? whoseText(FsWriters(*drive)) : "";
    if (text.empty()) return {};
    console_.noteUndone();
    return console_.refuse("Say first whose these backups are. " + text);
}

// Whoever brings back what a lost computer had has written nothing there yet.
void Client::tellOtherWriters(const ServerCorrTable& fileSpaces) {
    const ServerCorrEntryPtr drive = sharedDrive(fileSpaces);
    if (!drive) return;
    const FsWriters writers(*drive);
    if (const std::string text = whoseText(writers); !text.empty()) return console_.warn(text);
    if (writers.isKnown || writers.others < 2) return;
    const std::string text =
        "More than one computer, or one that was installed anew, has written these backups " + store() +
        ", the last one as " + toUtf8(writers.other) +
        ": what comes back is what that one had. -pitdate=DATE brings what was there on an "
        "earlier day.";
    writers.isUnsure ? console_.warn(text) : console_.say(text);
}

// --- Owners ---

// Who may change the folder around a store can put an open one of his in its place, and read what comes.
std::string Client::exchangedStoreText(const std::string& folder, const std::string& opened) const {
    const StoreFacts facts = StoresOfHome(home_).facts();
    const StoreFact* const known = facts.find("at", folder);
    if (!known || known->store == StoresOfHome::toBeAsked || known->store == StoresOfHome::identityOf(opened))
        return {};
    const std::string owner = otherOwning(opened);
    if (owner.empty()) return strangeStoreText(folder, opened);
    return "Backups of " + owner + " lie in " + folder + " now, in the place of yours, and " + owner +
           " could read there what you add. Yours may lie beside them; let -storage name a folder that "
           "nobody else can exchange. If you want to share that one, type: " +
           KnownStores(home_).forgetFolderCommand(folder);
}

// So can a disk that is mounted where theirs was, and what it brings back could be anybody's.
std::string Client::strangeStoreText(const std::string& folder, const std::string& opened) const {
    if (KnownStores::look(opened).failed() ||
        !StoresOfHome(home_).facts().isStrangeAt(folder, StoresOfHome::identityOf(opened)))
        return {};
    return "Other backups lie in " + folder +
           " now, in the place of yours, and have never been used here: their disk may be somebody else's. "
           "If they are to be used, type: " +
           KnownStores(home_).forgetFolderCommand(folder);
}

// Its owner could read what is added, and change it.
bool Client::isSomebodyElses(const std::string& folder, const std::string& opened) {
    const std::string text = exchangedStoreText(folder, opened);
    if (!text.empty()) console_.fail(text);
    if (!text.empty()) return true;
    const bool isNewInHome = folder == home_ + "/storage" && !psFileExists(windowsPathOf(opened));
    const std::string owner = strangerOwning(isNewInHome ? home_ + "/machine" : opened + "/data");
    if (!owner.empty())
        console_.fail("Root's backups don't go to " + folder + ": " + owner +
                      " could read them there. Let -storage name a folder of root's.");
    if (!owner.empty()) return true;
    const std::string exposed = KnownStores::exposedText(folder, opened);
    if (exposed.empty()) return false;
    const bool begins = KnownStores::look(opened) == rc::notFound;
    if (begins)
        console_.fail(exposed + " No backups of root's begin there.");
    else
        console_.say(exposed);
    return begins;
}

// What begins here is this home's own.
void Client::noteOwnBackups(std::u16string_view node, bool isNew) {
    std::vector<StorageServer::NodeHere> nodes;
    const Rc known = server_->nodes(nodes);
    const std::string store = StoresOfHome::identityOf(opened_->linuxName());
    if (known.failed() || store == StoresOfHome::withoutKey) return;
    const bool isNodeNew =
        std::ranges::none_of(nodes, [&](const auto& one) { return StriCmp(one.name, node) == 0; });
    (void)StoresOfHome(home_).change([&](StoreFacts& facts) {
        if (isNew) facts.put(StoresOfHome::own(store));
        if (isNodeNew) facts.put(StoresOfHome::own(store, node));
    });
}

void Client::doubtStore(std::u16string_view node) {
    const std::string opened = opened_->linuxName();
    if (isOfStranger(opened + "/data") || isOfStranger(opened + "/catalogue.db")) return doubt();
    const StoresOfHome stores(home_);
    const StoreFacts known = stores.facts();
    const std::string store = StoresOfHome::identityOf(opened);
    if (store == StoresOfHome::withoutKey) return doubt();
    for (const std::u16string_view each : {node, std::u16string_view(fromNode_)})
        if (!each.empty() && !known.isOwn(store, each))
            doubt("If these backups are yours, this lets the next restore bring all rights: echo " +
                  forShell(StoresOfHome::own(store, each).line()) + " >>" + forShell(stores.file()));
}

void Client::doubt(const std::string& help) {
    if (withoutRights_ || keepsRights_) return;
    withoutRights_.emplace();
    help_ = help;
}

void Client::comesTo(std::u16string_view folder) {
    keepsRights_ =
        bringsMachine_ && (folder.empty() || (withoutRights_ && runsForNobodyElse(typedPathOf(folder))));
    if (keepsRights_) withoutRights_.reset();
    if (withoutRights_ && bringsMachine_)
        help_ = "Below a folder that is closed to others, as /root, all come with their rights.";
}

void Client::tellAtEnd() {
    if (storedReadable_.exchange(false))
        nlPrintf(24585, typedPathOf(optGetCurrentOptions()->optionsFilePath));
    if (!withoutRights_) return;
    if (const auto lost = WithoutSpecialRights::takeLost(); lost.count > 0)
        nlPrintf(17210, lost.first, lost.count,
                 help_.empty() ? "If you know the program, 'chmod' or 'setcap' gives it back." : help_);
}

}  // namespace zar
