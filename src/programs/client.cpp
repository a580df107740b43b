#include "programs/client.h"

#include <algorithm>
#include <filesystem>
#include <functional>
#include <sstream>
#include <system_error>

#include "base/codes.h"
#include "base/files/config_lines.h"
#include "base/files/file_replacement.h"
#include "base/files/files.h"
#include "base/machine_guid.h"
#include "base/text/format.h"
#include "base/text/strings.h"
#include "base/text/words.h"
#include "filespace/server_corr_table.h"
#include "localdb/codes.h"
#include "options/files/chosen_store.h"
#include "options/files/option_lines.h"
#include "options/node_name.h"
#include "options/policy/unneeded_classes.h"
#include "options/table/option_names.h"
#include "platform/files/files.h"
#include "platform/files/home.h"
#include "platform/machine.h"
#include "platform/names/path_map.h"
#include "platform/security/accounts.h"
#include "platform/system_info.h"
#include "platform/text/parts.h"
#include "platform/text/text.h"
#include "platform/volumes/mount_table.h"
#include "platform/volumes/mounts.h"
#include "platform/volumes/places_of_disks.h"
#include "programs/commands/commands.h"
#include "programs/commands/server_command.h"
#include "programs/console.h"
#include "programs/known_stores.h"
#include "programs/lost_machine.h"
#include "programs/rebuilt_place.h"
#include "programs/shown_names.h"
#include "reduction/cipher.h"
#include "reduction/crypto_library.h"
#include "reduction/digest.h"
#include "reduction/key_ring.h"
#include "session/conversation/stores_of_home.h"
#include "session/session.h"
#include "session/session_check.h"
#include "session/sign_on/connecting.h"
#include "session/sign_on/password_file.h"
#include "session/sign_on/password_utilities.h"
#include "session/sign_on/sign_on.h"
#include "session/sign_on/user_id.h"
#include "session/transport/tcp_connect.h"
#include "settings/client_options.h"
#include "settings/current_options.h"
#include "settings/option_ids.h"
#include "storage/containers/strange_parts.h"
#include "sysstate/recovery_client.h"
#include "system/machine/directory_overrides.h"
#include "verbs/codes.h"
#include "vm/machine/machine_entry.h"

namespace zar {
namespace {

constexpr std::string_view firstOptions =
    "# Options of zarc, one a line: NAME value\n"
    "# Backups are kept in \"storage\" beside this file, in another folder, or on a server:\n"
    "# STORAGE           /mnt/disk/backups\n"
    "# TCPSERVERADDRESS  backup.example.org\n"
    "\n"
    "# What stays out of the backups, folders and files:\n"
    "# EXCLUDE.DIR  /.../node_modules\n"
    "# EXCLUDE      /.../*.tmp\n";

std::string linesOfServer(const clientOptions& options) {
    return formatNarrow("TCPSERVERADDRESS %s\nTCPPORT %u\n", options.tcpServerAddress, options.tcpPort);
}

// The options would be looked for there.
std::string missingFolderText() {
    const std::u16string folder = environmentVariable(u"ZAR_DIR").value_or(u"");
    return folder.empty() || psFileExists(folder)
               ? std::string()
               : "ZAR_DIR names " + typedPathOf(folder) + ", and there is no such folder.";
}

// What makes a folder the user's own. Some disks keep no owners: all on them is whose the mount says.
std::string makesOwnText(const std::string& folder) {
    const std::vector<MountedFileSystem> mounts = mountsOf(folder);
    if (mounts.empty() || !keepsNoOwners(mounts.front().type)) return "sudo chown $USER " + forShell(folder);
    const std::string disk = forShell(mounts.front().directory);
    return "sudo umount " + disk + " && sudo mount -o uid=$(id -u) " + forShell(mounts.front().source) + " " +
           disk;
}

// Backups that are there may be root's; an empty folder only waits for its owner.
std::string unchangeableText(const std::string& folder) {
    std::error_code why;
    std::filesystem::path seen = folder;
    while (!std::filesystem::exists(seen, why) && why == std::errc::permission_denied)
        seen = seen.parent_path();
    if (seen != folder)
        return "You may not enter " + seen.string() +
               ", where the backups are. This lets you: sudo chmod a+x " + forShell(seen);
    const std::string place = "Nothing can be changed in " + folder + ", where the backups are: ";
    if (isOwn(folder)) {
        const std::string locked = ownButLocked(folder);
        return place + (locked.empty() ? "the disk can only be read. Let -storage name another one."
                                       : "its owner has no right to. This gives it back: chmod u+rwx " +
                                             forShell(locked));
    }
    const std::string text = place + "that belongs to " + ownerOf(folder) + ", or the disk can only be read.";
    const bool isEmpty = std::filesystem::is_empty(folder, why) && !why;
    // Somebody may have taken the folder, and her backups in it are still hers.
    if (isEmpty || isOwn(folder + "/data")) return text + " This makes it yours: " + makesOwnText(folder);
    return text + (ownerOf(folder) == "root"
                       ? " Let -storage name a folder of your own, or begin the line with sudo."
                       : ' ' + ownFolderText(folder));
}

// Somebody has deleted data, and the catalogue stays: what is found damaged is sent again.
void tellLostData(Console& console, StorageServer& server, const std::string& folder) {
    if (!server.isDataMissing()) return;
    std::error_code unreadable;
    const bool isAll = std::filesystem::is_empty(folder + "/data", unreadable);
    StoreCheck check;
    check.quick = true;
    if (server.check(check).ok() && check.hasNews)
        console.failMissing("The files with the data of " + std::string(isAll ? "all" : "some") +
                            " backups in " + folder +
                            " are gone. The next backup of each folder sends again what still exists." +
                            (isAll ? "" : " 'zarc check' names what is lost."));
}

// This home's own, as stores note it; empty when there is none.
std::string idOfHome() {
    MachineGuid id;
    std::string text;
    if (utGuidEnsure(id).ok())
        for (const std::uint8_t byte : id) text += formatNarrow("%02x", byte);
    return text;
}

// Earlier versions have noted in the store alone what this home had written there. That counts once, before
// this version writes there.
void askEarlierStore(const std::string& home, const std::string& folder, const std::string& opened) {
    const StoresOfHome stores(home);
    const StoreFacts known = stores.facts();
    const StoreFact* const place = known.find("at", folder);
    const std::string store = StoresOfHome::identityOf(opened), id = idOfHome();
    if (!place || place->store != StoresOfHome::toBeAsked || store == StoresOfHome::withoutKey) return;
    std::string machines;
    (void)readWholeFile(opened + "/machines", machines);  // without it nobody is known there
    (void)stores.change([&](StoreFacts& facts) {
        std::istringstream lines(facts.knows(store) ? "" : machines);
        for (std::string name, its; lines >> name >> its;) {
            if (its != id) continue;
            facts.put(StoresOfHome::own(store));
            facts.put(StoresOfHome::own(store, toUtf16(name)));
        }
        facts.put({store, "at", folder});
    });
}

// The whole machine, as it was: without its programs' rights it would be another one.
bool bringsMachine(const CommandLine& line) {
    const std::string_view words = line.command->words;
    if (words == "restore systemstate") return true;
    const bool isSet = words == "restore backupset";
    if ((words != "restore" && !isSet) || std::ranges::find(line.operands, "/") == line.operands.end())
        return false;
    // A folder beside this machine may only be for a look.
    return line.operands.size() == (isSet ? 2U : 1U) || optGetCurrentOptions()->replace == Replace::all;
}

// Questions and restores look for what must be there.
bool storesAtServer(const Command& command) {
    const auto is = [&](std::string_view words) { return command.words.starts_with(words); };
    return is("incremental") || is("selective") || is("archive") || is("backup ");
}

// What it deletes is gone, and what it puts into a set stays there.
bool takesBackups(const Command& command) {
    const std::string_view what = command.words;
    return (what.starts_with("delete ") && what != "delete password" && what != "delete local") ||
           what == "expire" || what == "make backupset";
}

bool hasNoDirectory(clientOptions options) {
    return psUseDirectoryOverrides(options).failed();
}

// Who sets an option that does nothing here hears that once, and not each night by cron. FILE keeps what was
// told, as long as it is set.
void tellIdleOptions(Console& console, const std::string& file) {
    const Options options = optGetCurrentOptions();
    const std::string before = textOf(file);
    std::string told;
    for (const OptionRow& name : optionTable()) {
        std::string_view why = name.use.isIdle ? name.use.why : std::string_view();
        if (name.id == OptionId::useDirectory && options->useDirectory && hasNoDirectory(*options))
            why = "No directory tells this computer where its server is.";
        if ((name.id == OptionId::tcpClientAddress || name.id == OptionId::tcpClientPort) &&
            !options->enableLanFree)
            why = "Only a storage agent hears of it (ENABLELANFREE).";
        const std::uint16_t setBy = options->setBy[static_cast<std::size_t>(name.id)];
        if (why.empty() || !(setBy & (optionSource::file | optionSource::application))) continue;
        const std::string line = toUtf8(name.name);
        if (!hasLine(before, line)) console.say(line + " has no effect here. " + std::string(why));
        told += line + '\n';
    }
    if (told != before) (void)replaceFile(windowsPathOf(file), told);
}

// Somebody may have a line for each of two disks, or one for a disk and one for a server. All go to one
// place.
void tellOtherStores(Console& console) {
    const Options options = optGetCurrentOptions();
    const std::uint16_t setBy = options->setBy[static_cast<std::size_t>(OptionId::storage)];
    ConfigFile file;
    if (!(setBy & optionSource::file) || (setBy & optionSource::application) ||
        file.open(options->optionsFilePath).failed())
        return;
    std::vector<std::string> places;
    while (const std::optional<std::u16string_view> text = file.nextLine()) {
        const auto [name, value] = optSplitLine(*text);
        const OptionRow* const option = optGetOptionName(name);
        if (option && option->id == OptionId::storage) places.push_back(toUtf8(value));
    }
    if (places.empty()) return;
    const std::string last = places.back();
    if (options->commMethod != CommMethod::tsMem) {
        constexpr auto server = static_cast<std::size_t>(OptionId::tcpServerAddress);
        if (!(options->setBy[server] & optionSource::application))
            console.warn(
                "The line 'STORAGE " + last + "' in " + typedPathOf(options->optionsFilePath) +
                " has no effect beside the one that names a server. Nothing goes to that folder but with "
                "a command of its own: zarc incremental FOLDER " +
                forShell("-storage=" + last));
        return;
    }
    std::erase(places, last);
    if (!places.empty())
        console.warn("Of several lines with STORAGE in " + typedPathOf(options->optionsFilePath) +
                     " only the last one counts. Nothing goes to " + places.front() +
                     " but with a command of its own: zarc incremental FOLDER " +
                     forShell("-storage=" + places.front()));
}

}  // namespace

Client::~Client() {
    promptsPresent_.reset();
    engine_.dsTerminate();
}

Rc Client::start(const CommandLine& line, std::vector<std::string> arguments) {
    // Who rescues his files on a friend's computer leaves no key there. A rebuilt disk's notes serve the next
    // command.
    const bool isGuest = !machineOfScript().empty() && line.command->onlyReads;
    if (isGuest && line.command->words != "restore systemstate")
        if (const std::string& home = lentHome_.emplace(homeDirectory()).directory(); !home.empty())
            SetEnvironmentVariableW(u"ZAR_HOME", toUtf16(home).c_str());
    // Whoever signs on needs them, and they take as long to get ready as the engine.
    try {
        algorithms_ = std::async(std::launch::async, [] {
            (void)cryptoLibrary().cipher(cipher::aes128);
            (void)cryptoLibrary().digest(DigestType::sha1);
        });
    } catch (const std::system_error&) {
        // Without a thread they get ready when they are needed.
    }
    onlyReads_ = line.command->onlyReads;
    stores_ = storesAtServer(*line.command);
    takes_ = takesBackups(*line.command);
    restores_ = line.command->words.starts_with("restore") || line.command->words.starts_with("retrieve");
    machine_ = line.machine;
    userId_ = line.userId;
    fromNode_ = toUtf16(line.options.value(u"FROMNODE"));
    using enum SignOnPrompts::Registers;
    prompts_.registers = line.registers ? always : stores_ ? whenConfirmed : never;
    home_ = homeDirectory();
    if (const std::string why = strangersHomeText(home_, arguments); !why.empty())
        return console_.refuse(rc::accessDenied, why);
    if (const std::string why = missingFolderText(); !why.empty()) return console_.refuse(rc::notFound, why);
    leftHome_.emplace(home_);
    EngineSettings settings;
    if (!canKeepFiles(home_)) {
        if (!onlyReads_)
            return console_.refuse(rc::accessDenied,
                                   "zarc can't keep its files in " + home_ + ": that belongs to " +
                                       ownerOf(home_) +
                                       ", or the disk takes none. ZAR_HOME names another folder.");
        settings.home = borrowedHome_.emplace(home_).directory();
    }
    settings.arguments = std::move(arguments);
    settings.firstOptions = firstOptions;
    settings.parseArguments = [this, &line](OptionInput& input) { return readOptions(line, input); };
    settings.outputs.fill([this](std::u16string_view text) { console_.say(text); });
    for (const Severity wrong : {Severity::K, Severity::W, Severity::E, Severity::S})
        settings.outputs[static_cast<std::size_t>(wrong)] = [this](std::u16string_view text) {
            console_.complain(toUtf8(text));
        };
    std::optional<Present<SystemExclusions>> excluded;  // whoever only looks need not ask the writers
    if (stores_) excluded.emplace(exclusions_);
    const Rc rc = engine_.dsInitProgram(std::move(settings));
    if (rc.ok()) {
        // The engine leaves such files as they are. Here they are named, too.
        if (asksNobody_)
            (void)optCurrentSet()->change([](clientOptions& options) {
                options.replace = Replace::prompt;
                return Rc();
            });
        // A class that this server does not have keeps nobody from a restore.
        if (!stores_ && line.command->run != queryOptions && line.command->run != queryInclExcl)
            (void)optCurrentSet()->change([](clientOptions& options) {
                optForgetClasses(options);
                return Rc();
            });
        bringsMachine_ = bringsMachine(line);
        promptsPresent_.emplace(prompts_);
        crashReports_.emplace(windowsPathOf(home_));
        if (!borrowedHome_) tellSharedNode();
        if (!borrowedHome_) tellIdleOptions(console_, home_ + "/machine/idle-options");
        if (!borrowedHome_) keepHomeReserve(home_);
        if (stores_) tellOtherStores(console_);
        tellNewName();
    } else if (!engine_.report().messageGiven) {
        if (const std::string why = fullHomeText(home_); !why.empty()) console_.fail(why);
        console_.conclude(rc);
    } else if (rc == rc::clusterNotRunning) {
        console_.complain(adviceFor(rc));
    }
    return rc;
}

Rc Client::readOptions(const CommandLine& line, OptionInput& input) {
    if (const Rc rc = applySettings(line.settings, input); rc.failed()) return rc;
    clientOptions& options = input.options;
    asksNobody_ = options.runAsService && options.replace == Replace::prompt;
    if (lentHome_) options.encryptKey = EncryptKey::prompt;  // in memory alone: a kill leaves the home there
    // Another computer only shows machines' backups; one that comes back does so here, and the name is whose
    // it is.
    if (line.command->run == restoreMachine && line.operands.size() == 1 && line.options.has(u"NODENAME") &&
        options.vmRestoreType < VmRestoreType::mount)
        if (const Rc rc = applySettings({{"nodename", line.options.value(u"NODENAME")}}, input); rc.failed())
            return rc;
    const auto setBy = [&](OptionId id) { return options.setBy[static_cast<std::size_t>(id)]; };
    // A server's password is asked for once and then kept, encrypted.
    if (setBy(OptionId::passwordAccess) == 0 && !options.virtualNodeName)
        options.passwordAccess = PasswordAccess::generate;
    // A run that is stuck can be asked what it does.
    if (setBy(OptionId::zarTraceListen) == 0) options.zarTraceListen = true;
    if (borrowedHome_ && options.storage.empty()) options.storage = windowsPathOf(home_ + "/storage");
    optChooseStore(options);
    // Slower once, and afterwards neither way nor room for what has moved or changed in part.
    if (setBy(OptionId::deduplication) == 0 && !options.subfileBackup && !options.enableLanFree)
        options.deduplication = true;
    if (options.tcpServerAddress.empty()) {
        // The digest of a large file keeps one processor busy: four sessions go at once. Each has objects and
        // threads of its own in memory.
        if (setBy(OptionId::resourceUtilization) == 0) options.resourceUtilization = 5;
        // On a busy machine each verb waits for its turn; larger ones only take memory.
        if (options.diskBuffSize == 0) options.diskBuffSize = 256;
        return {};
    }
    const bool isGiven = options.nodeNameGiven;
    if (!isGiven && !options.clusterNode && !RunningAsAdministrator() &&
        (PasswordFile::hasPassword(optOwnNodeName()) || !PasswordFile::hasPassword(optComputerName()))) {
        options.nodeName = optOwnNodeName();
        options.nodeNameGiven = true;
    }
    if (isGiven || machine_.empty() || machine_ == optComputerName() || machine_ == options.nodeName)
        return {};
    options.nodeNameGiven = false;
    return optSetOptionAnySource(input, u"VIRTUALNODENAME", machine_, optionSource::application);
}

// Earlier versions let all users of a computer be one node.
void Client::tellSharedNode() const {
    const Options options = optGetCurrentOptions();
    const std::string file = home_ + "/machine/shared-node";
    const bool isShared = options->commMethod != CommMethod::tsMem && !options->nodeNameGiven &&
                          !options->clusterNode && !RunningAsAdministrator();
    if (!isShared || !textOf(file).empty() || replaceFile(windowsPathOf(file), "told\n") != 0) return;
    const std::string own = toUtf8(optOwnNodeName());
    console_.say(
        "Whoever knows the password of " + toUtf8(options->nodeName) +
        " can read and delete what any user of this computer has backed up under that name. With the "
        "line 'NODENAME " +
        own + "' in " + typedPathOf(options->optionsFilePath) +
        " your backups begin anew, and are yours alone.");
}

void Client::Watcher::catalogueDamaged() {
    failed(adviceFor(rc::dbCorrupt));
}

std::string Client::store() const {
    const Options options = optGetCurrentOptions();
    const std::lock_guard lock(signOnMutex_);
    const std::string place = !set_.empty() ? "in " + set_
                              : options->commMethod == CommMethod::tsMem
                                  ? "in " + typedPathOf(options->storage)
                                  : "on " + (host_.empty() ? toUtf8(options->tcpServerAddress) : host_);
    return whose_.empty() ? place : place + ", of " + toUtf8(whose_);
}

// "/mnt/disk EXCLUDE *.tmp", or with a remark behind it; not "/media/disk #1/backups" where that disk is.
static bool hasMoreThanFolder(const std::string& value) {
    constexpr std::string_view blanks = " \t";
    std::size_t end = value.find_first_of(blanks);
    while (end < value.size()) {
        const std::size_t start = end + 1;
        end = std::min(value.find_first_of(blanks, start), value.size());
        const std::string word = value.substr(start, end - start);
        const OptionRow* const option = optGetOptionName(toUtf16(word));
        if (word.starts_with('#') || (option && toUtf8(option->name) == word))
            return !psFileExists(windowsPathOf(value.substr(0, value.find('/', start))));
    }
    return false;
}

// Whether backups can lie there, or be read.
Rc Client::checkStore(const std::u16string& storage) {
    const std::string folder = typedPathOf(storage);
    if (!folder.starts_with('/'))
        return console_.refuse(
            rc::invalidParameter,
            "STORAGE names a whole path, which begins with / or ~/, and not '" + folder + "'.");
    if (hasMoreThanFolder(folder))
        return console_.refuse(rc::invalidParameter,
                               "STORAGE takes all of its line as the folder, and there is no '" + folder +
                                   "'. A remark or another option has a line of its own.");
    if (const Rc rc = console_.judge(
            KnownStores(home_).stateOf(folder, onlyReads_ ? StoreUse::look : StoreUse::change));
        rc.failed() || onlyReads_)
        return rc;
    if (!canKeepFiles(folder)) {
        const bool isThere = GetFileAttributesW(storage.c_str()) != INVALID_FILE_ATTRIBUTES ||
                             GetLastError() == ERROR_ACCESS_DENIED;
        if (isThere) return console_.refuse(rc::accessDenied, unchangeableText(folder));
        return console_.refuse(
            rc::notFound, "There is no folder " + folder +
                              ", and you can't make it. Connect its disk, or make it once: sudo mkdir -p " +
                              forShell(folder) + " && sudo chown $USER " + forShell(folder));
    }
    return {};
}

// From now on all is asked of the folder that is open, and goes there: others may exchange its name.
Rc Client::openStore(const std::u16string& storage) {
    StoreFolder& store = opened_.emplace(storage);
    const std::string folder = typedPathOf(storage);
    const bool isMissing = !psFileExists(storage);
    if (isMissing && isSomebodyElses(folder, folder)) return rc::accessDenied;  // what it would lie in
    if (isMissing && isStoreGone(folder)) return rc::notFound;
    if (const Rc rc = store.open(); rc.failed()) return console_.refuse(rc, storage);
    const std::string strange = restores_ ? strangeStoreText(folder, store.linuxName()) : "";
    if (!strange.empty()) return console_.refuse(rc::accessDenied, strange);
    if (onlyReads_) return {};
    if (!(isMissing && store.isNew()) && isSomebodyElses(folder, store.linuxName())) return rc::accessDenied;
    const std::string held = heldPartText(store.nameOf({}));
    return held.empty() ? rc::success : console_.refuse(rc::accessDenied, held);
}

// The storage server inside the process. Who can read the folder can read it all: nobody has to
// sign on for that.
Rc Client::startOwnServer(SessionObject& session) try {
    const std::lock_guard lock(storeMutex_);
    if (server_) return {};
    const Options options = optGetCurrentOptions();
    if (const Rc rc = checkStore(options->storage); rc.failed()) return rc;
    const std::string folder = typedPathOf(options->storage);
    const Rc found = KnownStores::look(folder);
    if (onlyReads_ && found.failed())
        return console_.refuse(rc::notFound, KnownStores(home_).whyNoneText(folder, found));
    if (!leftStore_) leftStore_.emplace(folder);
    if (const Rc rc = openStore(options->storage); rc.failed()) return rc;
    const std::string opened = opened_->linuxName();
    StorageSettings settings;
    settings.txnGroupLimit = 1024;  // both ends keep the objects of several transactions in this one's memory
    std::string problem;
    if (const Rc rc = readSettingsOfStore(settingsFileOf(opened_->nameOf({})), settings, problem);
        rc.failed())
        return console_.refuse(rc, problem);
    if (!borrowedHome_) askEarlierStore(home_, folder, opened);
    settings.authentication = !onlyReads_;
    settings.forReading = onlyReads_;
    const bool begins = !onlyReads_ && KnownStores::look(opened).failed();
    if (begins) {
        if (isStoreGone(folder)) return rc::notFound;
        tellOfServerBefore();
        for (const std::string& text : {KnownStores::sharedText(folder), KnownStores::readableText(folder)})
            if (!text.empty()) console_.say(text);
    }
    const bool isNew =
        begins && !psFileExists(opened_->nameOf(u"catalogue.db")) && !psFileExists(opened_->nameOf(u"key"));
    server_.emplace(*opened_, std::move(settings));
    console_.noteStore(folder);
    if (onlyReads_) return findBackups(session);
    Secret password;
    if (Rc rc = localServerPassword(password); rc.failed())
        return console_.refuse(rc, windowsPathOf(home_ + "/krvlocal.key"));
    if (Rc rc = server_->listenInProcess(); rc.failed()) return console_.refuse(rc, options->storage);
    if (const std::string owner = otherOwning(opened + "/data");
        !owner.empty() && !KnownStores(home_).has(folder))
        console_.say("The backups in " + folder + " belong to " + owner +
                     ", who can read what you add to them.");
    tellLostData(console_, *server_, folder);
    tellIfEarlier(folder);
    current<Machine>()->mounts().rememberMountOf(folder);
    // What is typed is meant so, or told once; a line in a file may wait for its disk for years.
    const std::uint16_t setBy = options->setBy[static_cast<std::size_t>(OptionId::storage)];
    const bool isOfLine = prompts_.registers != SignOnPrompts::Registers::never &&
                          (setBy & optionSource::file) && !(setBy & optionSource::application);
    if (const std::string own = begins || isOfLine ? KnownStores::ownDiskText(folder) : ""; !own.empty())
        isOfLine ? console_.warn(own) : console_.say(own);
    else if (begins && folder == home_ + "/storage" && options->verbose &&
             diskOf(home_) == diskOf(homeOfUser()))
        console_.say(
            "These backups lie in " + folder +
            ", on the same disk as your home, and are lost with it. 'zarc help incremental' tells how "
            "another one is chosen.");
    KnownStores(home_).remember(folder, opened);
    noteOwnBackups(options->nodeName, isNew);
    doubtStore(options->nodeName);
    const Rc rc = server_->registerNode(options->nodeName, password);
    if (rc != rc::alreadyExists) return rc;
    believeAll();  // the node keeps the password that it has at a zarserver with this folder
    return {};
} catch (const std::system_error&) {  // its disk may go between two looks at it
    if (!console_.isStoreLost(rc::ioFailure)) throw;
    return rc::ioFailure;
}

void Client::believeAll() {
    StorageSettings believing = server_->settings();
    believing.authentication = false;
    server_->setSettings(std::move(believing));
}

std::vector<std::u16string> Client::nodesBeside() {
    std::vector<std::u16string> names;
    std::vector<StorageServer::NodeHere> nodes;
    if (!server_ || server_->nodes(nodes).failed()) return names;
    believeAll();
    const Options options = optGetCurrentOptions();
    for (StorageServer::NodeHere& node : nodes)
        if (StriCmp(node.name, options->nodeName) != 0) names.push_back(std::move(node.name));
    return names;
}

// New backups in its place would look as if nothing had happened.
bool Client::isStoreGone(const std::string& folder) {
    const KnownStores known(home_);
    if (!known.has(folder)) return false;
    console_.fail(KnownStores::goneText(folder) + " Put them back, or let -storage name where they are now." +
                  known.beginAnewText(folder) + KnownStores::movedDiskText(folder));
    return true;
}

// Somebody who has typed the address only once would look for these backups there.
void Client::tellOfServerBefore() {
    const std::string lines = textOf(lastServer());
    if (lines.empty() || !textOf(lineOfStore()).empty()) return;  // else each run tells it
    const Options options = optGetCurrentOptions();
    console_.say("New backups begin in " + typedPathOf(options->storage) +
                 ". Before, a server had them; in " + typedPathOf(options->optionsFilePath) +
                 " these lines lead there:\n" + lines);
}

Rc Client::findBackups(SessionObject& session) {
    const Options options = optGetCurrentOptions();
    const std::string folder = typedPathOf(options->storage);
    std::u16string node;
    if (const Rc rc = chooseNode(*server_, console_, machine_, options->nodeName, node, others_);
        rc.failed()) {
        if (rc == rc::accessDenied) console_.fail(unreadableText(folder));
        return rc;
    }
    setNodeNameOption(session, node);
    doubtStore(node);
    tellIfEarlier(folder);
    return server_->listenInProcess();
}

Rc Client::signOn(SessionObject& session) {
    const bool own = optGetCurrentOptions()->commMethod == CommMethod::tsMem;
    if (own)
        if (const Rc rc = startOwnServer(session); rc.failed()) return rc;
    fillStartUpFromOptions(session);
    const Options options = optGetCurrentOptions();
    // Nightly lines say -quiet; a script that doesn't hears at once that nobody answers, unless somebody has
    // written how long to wait.
    const auto isSet = [&](OptionId id) { return options->setBy[static_cast<std::size_t>(id)] != 0; };
    const bool isForNight =
        !options->verbose || isSet(OptionId::commRestartDuration) || isSet(OptionId::commRestartInterval);
    const bool waits = !own && !onlyReads_ && prompts_.registers != SignOnPrompts::Registers::never &&
                       options->commRestartDuration != 0 && isForNight && !console_.isAttended();
    const auto begun = std::chrono::steady_clock::now();
    Rc rc = checkSession(session, CheckFor::options);
    // A line that breaks is opened again, as it is later on. Where nobody answers that takes its time.
    if (isCommFailure(rc) && !own && !waits && std::chrono::steady_clock::now() - begun < connectLimit)
        rc = checkSession(session, CheckFor::options);
    // The server may be starting anew, or being updated, in the minute in which all begin.
    if (isCommFailure(rc) && waits) {
        if (options->verbose)
            console_.say("The server does not answer; trying again, as long as COMMRESTARTDURATION says.");
        if (const Rc later = CheckSession2(session); later != rc::noRestart) rc = later;
        if (rc.ok()) rc = checkSession(session, CheckFor::options);
    }
    if (rc.ok() && !own) lookAtNotes(session);
    const auto isFirst = [&] {
        const std::lock_guard lock(storeMutex_);
        return sessions_ <= 1;
    };
    if (rc.ok() && stores_ && isFirst()) {
        watchLineOfStore();
        tellWriters(session);
    }
    if (rc.ok() && takes_ && isFirst()) rc = refuseWhileUnsure(session);
    if (rc.ok() && !own && !onlyReads_)  // a note for people: nothing depends on it
        (void)replaceFile(windowsPathOf(lastServer()), linesOfServer(*optGetCurrentOptions()));
    return rc;
}

std::shared_ptr<SessionObject> Client::newSession() {
    std::shared_ptr<SessionObject> session = new_SessionObject();
    if (!session) return nullptr;
    session->attr.expressLifted = true;
    fillStartUpFromOptions(*session);
    return session;
}

// It says good-bye when nobody needs it any more.
std::shared_ptr<SessionObject> Client::kept(std::shared_ptr<SessionObject> session) {
    {
        const std::lock_guard lock(storeMutex_);
        ++sessions_;
    }
    SessionObject* const object = session.get();
    return {object, [this, keeper = std::move(session)](SessionObject* ended) mutable {
                CloseSess(*ended);
                keeper.reset();
                leaveStore();
            }};
}

void Client::leaveStore() {
    const std::lock_guard lock(storeMutex_);
    if (--sessions_ > 0) return;
    newcomer_.reset();
    if (!server_) return;
    if (!onlyReads_) (void)server_->cleanUp(std::chrono::seconds(30));
    // Nobody changes another one's programs: their owner's next command renews them. On a stick an owner
    // proves nothing, but that this home has backups there.
    const std::string opened = opened_->linuxName();
    const StoreFacts known = StoresOfHome(home_).facts();
    const StoreFact* const here = known.find("at", typedPathOf(opened_->path()));
    const bool isKnown = here && here->store == StoresOfHome::identityOf(opened);
    const bool isOfOthers =
        !otherOwning(opened + "/catalogue.db").empty() || ((restores_ || onlyReads_) && !isKnown);
    if (!borrowedHome_ && !isOfOthers && server_->takeOlderPrograms())
        for (const std::string& programs : renewRecoveryClients(opened_->nameOf({})))
            console_.warn(
                "The programs in " + programs +
                " are older than this one, and can't read these backups any more. The next backup of "
                "that machine by a newer version renews them.");
    noteMoment();
    server_->stop();
    server_.reset();
    opened_.reset();
}

Rc Client::openSession(std::shared_ptr<SessionObject>& session,
                       const std::function<void(SessionObject&)>& questions) {
    std::shared_ptr<SessionObject> opened = new_SessionObject();
    if (!opened) return rc::noMemory;
    opened->routines.asksFirst = questions;
    opened->attr.expressLifted = true;
    {
        // The node gets a new password with that, which later sessions know.
        const std::lock_guard lock(signOnMutex_);
        opened->attr.userId = std::exchange(userId_, {});
    }
    opened->attr.signOnWithUserId = !opened->attr.userId.empty();
    opened = kept(std::move(opened));
    const Options options = optGetCurrentOptions();
    prompts_.mayBeOther = onlyReads_ && !machine_.empty() && machine_ != options->nodeName &&
                          options->commMethod != CommMethod::tsMem && !options->virtualNodeName;
    const Rc rc = signOn(*opened);
    const bool isUnknown = prompts_.mayBeOther && prompts_.isUnknown;
    if (rc.failed() && !isUnknown) return rc;
    if (prompts_.mayBeOther && (isUnknown || isOtherNode(*opened, machine_))) {
        (void)opened->optionSet->change([&](clientOptions& changed) {
            optBeOtherNode(changed, machine_);
            return rc::success;
        });
        return openSession(session, questions);
    }
    {
        const std::lock_guard lock(signOnMutex_);
        host_ = placeOfServer(*opened).host;
    }
    session = std::move(opened);
    if (!onlyReads_) return {};
    ServerCorrTable fileSpaces;
    const Rc found = goByMachine(fileSpaces, *session, console_, machine_, whose_, others_);
    // Whoever is root there is not so here. Stores were asked when they were opened.
    if (isNodeOfGuest(whose_) || (!server_ && !fromNode_.empty())) doubt();
    if (found.ok() && restores_) tellOtherWriters(fileSpaces);
    return found;
}

Rc Client::openSessionOf(const std::u16string& machine, std::shared_ptr<SessionObject>& session) {
    machine_ = machine;
    return openSession(session);
}

// One that the server keeps, for a node that has signed on.
Rc Client::findKeptSet(const SetVolumes& set, std::shared_ptr<SessionObject>& session) {
    if (const Rc rc = openSession(session); rc.failed()) return rc;
    const SessionLock lock(*session);
    std::vector<ObjectSet> found;
    SetVolumes none;
    if (const Rc rc = hlQryBackupSet(*session, {.name = set.name}, none, found); rc.failed()) return rc;
    if (!found.empty()) return {};
    return console_.refuseMissing("There is no backup set " + toUtf8(set.name) +
                                  ", neither as a file here nor " + store() +
                                  ". 'zarc query backupset' lists those that are kept there.");
}

Rc Client::openBackupSet(const SetVolumes& set, std::shared_ptr<SessionObject>& session) {
    if (isKeptByServer(set)) return findKeptSet(set, session);
    const std::shared_ptr<SessionObject> beside = newSession();
    if (!beside) return rc::noMemory;
    std::shared_ptr<SessionObject> opened = scNewObjectSetSession(*beside);
    if (!opened) return rc::noMemory;
    opened = kept(std::move(opened));
    if (const Rc rc = checkSession(*opened); rc.failed()) return rc;
    session = std::move(opened);
    set_ = typedPathOf(set.name);
    console_.noteSet(set_);
    doubt();
    ServerCorrTable fileSpaces;
    fileSpaces.ctSetVolumes(set);
    const Rc rc = goByMachine(fileSpaces, *session, console_, machine_, whose_, others_);
    if (rc == rc::notInSet) console_.noteTold(rc);  // with whose sets there are
    return rc;
}

}  // namespace zar
