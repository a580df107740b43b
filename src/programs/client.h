// The engine as a client program runs it: started on the user's own folder, with a
// session to the server of the options or, without one, to the storage server
// inside the process. Commands that only read also find what another machine has
// backed up, and leave every disk as it is.
#pragma once

#include <atomic>
#include <cstddef>
#include <functional>
#include <future>
#include <memory>
#include <mutex>
#include <optional>
#include <set>
#include <string>
#include <utility>
#include <vector>

#include "admin/crash_report.h"
#include "backup/sealed_notes.h"
#include "backup/walk/awaited_objects.h"
#include "base/codes.h"
#include "base/current.h"
#include "engine/engine.h"
#include "platform/files/home.h"
#include "platform/files/object_ref.h"
#include "programs/command_line.h"
#include "programs/sign_on_prompts.h"
#include "restore/receiving/readable_files.h"
#include "session/conversation/stores_of_home.h"
#include "storage/disk_failures.h"
#include "storage/storage_server.h"
#include "storage/store_folder.h"
#include "verbs/object_sets.h"
#include "vss/writer_exclusions.h"

namespace zar {

struct FsWriters;
class SeenNotes;
class ServerCorrTable;
class SessionObject;

// Such a set has a name, and no path.
inline bool isKeptByServer(const SetVolumes& set) {
    return set.name.find(u'\\') == std::u16string::npos;
}

class Client : BackupsAtHand, NoteKeeper {
public:
    explicit Client(Console& console) : console_(console), prompts_(console) {}
    ~Client();
    Client(const Client&) = delete;
    Client& operator=(const Client&) = delete;

    // A failure has been explained.
    Rc start(const CommandLine& line, std::vector<std::string> arguments);
    // Signed on, when it succeeds. The last one that ends leaves the storage folder to others. From
    // any thread. `questions` go along with its own: what is surely asked next.
    Rc openSession(std::shared_ptr<SessionObject>& session,
                   const std::function<void(SessionObject&)>& questions = {});
    // For what needs no server.
    std::shared_ptr<SessionObject> newSession();
    // A backup set in place of a server or a storage folder.
    Rc openBackupSet(const SetVolumes& set, std::shared_ptr<SessionObject>& session);
    // Where the objects go, before the first one comes; empty for their old places. All of a machine keeps
    // the rights that its programs had, unless they would be somebody's else's here.
    void comesTo(std::u16string_view folder);
    // At the end of a command: which programs came back with fewer rights, and whether files went readable
    // among enciphered ones.
    void tellAtEnd();
    // Where the backups are: "in /home/anna/.zar/storage", "on backup.example.org, of ANNA-PC".
    std::string store() const;
    // The folder that is open as long as there is a session; null where a server has them.
    const StoreFolder* openedStore() const { return opened_ ? &*opened_ : nullptr; }
    // The other machine that they are of; empty for this one.
    const std::u16string& whose() const { return whose_; }
    // Machines that have backups in the same place, beside the one whose these are. After openSession().
    const std::vector<std::u16string>& others() const { return others_; }
    // Nodes whose backups lie in the same folder. Its owner signs on as each of them from now on. After
    // openSession(); none where a server keeps them.
    std::vector<std::u16string> nodesBeside();
    // From here on the backups of one of them are meant. No other session is open.
    Rc openSessionOf(const std::u16string& machine, std::shared_ptr<SessionObject>& session);
    // Around the question for the key of what is there, when nothing has been changed yet. With it can be
    // told whether somebody else has.
    void awaitKey();
    void goOnWithKey();

private:
    class Watcher final : public DiskWatcher {
    public:
        explicit Watcher(Console& console) : console_(console) {}
        void failed(const std::string& text) override {
            if (console_.isStoreLost(rc::ioFailure)) return;  // which says more than a file's name
            const std::lock_guard lock(mutex_);
            if (told_.insert(text).second) console_.say(text);
        }
        void catalogueDamaged() override;

    private:
        Console& console_;
        std::mutex mutex_;
        std::set<std::string> told_;
    };

    Rc readOptions(const CommandLine& line, OptionInput& input);
    void tellSharedNode() const;
    Rc findKeptSet(const SetVolumes& set, std::shared_ptr<SessionObject>& session);
    Rc checkStore(const std::u16string& storage);
    Rc openStore(const std::u16string& storage);
    Rc startOwnServer(SessionObject& session);
    void believeAll();
    bool compareNotes(const std::string& folder, std::vector<FoundNote>& found);
    void tellIfEarlier(const std::string& folder);
    void noteClosed(const std::string& home, const SeenNotes& seen, const std::vector<FoundNote>& found);
    void noteMoment();
    std::vector<Secret> keptKeys();
    SeenNotes seenNotes() const;
    void lookAtNotes(SessionObject& session) const;
    void noted(const SessionObject& session, const SealedNote& note) override;
    void storedReadable() override { storedReadable_ = true; }
    std::optional<std::vector<FoundNote>> knownNotes();
    bool isNoteLost(const std::set<std::uint32_t>& fileSpaces) override;
    void tellIfChanged(const std::vector<Secret>& keys, const std::set<std::uint32_t>& fileSpaces,
                       std::uint64_t files) override;
    Rc findBackups(SessionObject& session);
    std::shared_ptr<SessionObject> kept(std::shared_ptr<SessionObject> session);
    void leaveStore();
    void tellOfServerBefore();
    std::string lastServer() const { return home_ + "/machine/last-server"; }
    std::string lineOfStore() const { return home_ + "/machine/line-of-store"; }
    void watchLineOfStore();
    void tellNewName();
    void tellWriters(SessionObject& session);
    void tellOtherWriters(const ServerCorrTable& fileSpaces);
    std::string whoseText(const FsWriters& writers);
    Rc refuseWhileUnsure(SessionObject& session);
    void noteOwnBackups(std::u16string_view node, bool isNew);
    // Whoever has written these backups could have put a program there that runs as root when it comes back.
    // Unless this home is proven to have done so, none gets such rights from now on.
    void doubtStore(std::u16string_view node);
    void doubt(const std::string& help = {});
    bool isSomebodyElses(const std::string& folder, const std::string& opened);
    std::string exchangedStoreText(const std::string& folder, const std::string& opened) const;
    std::string strangeStoreText(const std::string& folder, const std::string& opened) const;
    bool isStoreGone(const std::string& folder);
    Rc signOn(SessionObject& session);

    Console& console_;
    std::string home_;
    std::optional<BorrowedHome> lentHome_;  // on a computer where nothing is to stay behind
    std::optional<BorrowedHome> borrowedHome_;
    std::optional<LeftToOwner> leftHome_, leftStore_;  // given at the end, when nothing is written any more
    std::optional<WithoutSpecialRights> withoutRights_;
    std::string help_;  // for who wants them
    bool onlyReads_ = false, stores_ = false, restores_ = false, bringsMachine_ = false;
    bool keepsRights_ = false;
    bool takes_ = false;                 // backups for its own, and deletes them, say
    bool asksNobody_ = false;            // as a service, where it would ask before it replaces something
    std::u16string machine_, fromNode_;  // were typed
    std::u16string whose_;
    std::vector<std::u16string> others_;
    std::string set_;
    mutable std::mutex signOnMutex_;  // guards the next two
    std::u16string userId_;           // was typed; until it has signed on
    std::string host_;                // that answered: a fail-over server, too
    WriterExclusions exclusions_;
    Engine engine_;
    std::optional<CrashReports> crashReports_;
    SignOnPrompts prompts_;
    std::optional<Present<SessionPrompts>> promptsPresent_;
    Watcher watcher_{console_};
    const Present<DiskWatcher> watcherPresent_{watcher_};
    const Present<BackupsAtHand> atHand_{*this};
    const Present<NoteKeeper> keeper_{*this};
    std::atomic<bool> storedReadable_{false};
    std::mutex storeMutex_;  // guards the next seven
    std::optional<StoreFolder> opened_;
    std::optional<StorageServer> server_;
    bool isCompared_ = false;  // with its sealed notes
    bool awaitsKey_ = false;
    std::vector<std::pair<std::string, StoreFact>> closed_;  // noted by this command, and in which home
    std::optional<NewcomersBackup> newcomer_;
    std::size_t sessions_ = 0;
    std::future<void> algorithms_;  // of the cryptographic library, getting ready
};

}  // namespace zar
