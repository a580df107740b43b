/*
 * Gives backup programs the Windows Volume Shadow Copy interface on a Linux machine. A session
 * holds one XML document, made anew or read, in which calls that add, select or mark components
 * look them up. Writers are asked in background threads, and their metadata and statuses land in a
 * shared object that the getters read. For a restore, places and facts are collected by component,
 * joined by writer in PreRestore and ended in PostRestore. Snapshot calls look through the kept
 * sets anew each time. Ids of writers, hardware providers and snapshots are hashes of their names.
 */
#include "platform/snapshots/shadow_copies.h"

#include <fnmatch.h>
#include <openssl/sha.h>

#include <algorithm>
#include <chrono>
#include <condition_variable>
#include <cstring>
#include <filesystem>
#include <functional>
#include <map>
#include <mutex>
#include <set>
#include <thread>

#include "platform/errors.h"
#include "platform/machine.h"
#include "platform/names/path_map.h"
#include "platform/processes/side_by_side.h"
#include "platform/snapshots/component_restore.h"
#include "platform/snapshots/provider.h"
#include "platform/snapshots/snapshot_set.h"
#include "platform/snapshots/writer.h"
#include "platform/text/text.h"
#include "platform/text/xml.h"

namespace zar {
namespace {

// Records hold the bare device name: HarddiskVolumeShadowCopy3 is shown to callers as
// \\?\GLOBALROOT\Device\HarddiskVolumeShadowCopy3.
constexpr std::u16string_view devicePrefix = u"\\\\?\\GLOBALROOT\\Device\\";
constexpr std::size_t askedAtOnce = 8;

// What has a name has an id: the same one each time.
GUID idOf(std::string_view kind, std::string_view name) {
    // The line break keeps kind and name apart, so a writer and its instance get different ids
    // from one name. The id is as much of the hash's beginning as a GUID holds. Saved documents
    // contain such ids: with another text here, writerOf would no longer find their writers.
    const std::string text = std::string(kind) + '\n' + std::string(name);
    unsigned char digest[SHA256_DIGEST_LENGTH];
    SHA256(reinterpret_cast<const unsigned char*>(text.data()), text.size(), digest);
    GUID id;
    std::memcpy(&id, digest, sizeof id);
    return id;
}

// --- Writers ---

VssFiledesc describe(const std::string& file) {
    // A directory stands for everything below it, hence the recursive pattern. What is missing or
    // can't be looked at counts as a single file, because is_directory then answers false instead
    // of throwing.
    const std::u16string path = pathMap().toWindows(file);
    std::error_code error;
    if (std::filesystem::is_directory(file, error)) return {path, u"*", true};
    return VssFiledesc::oneFile(path);
}

// "/srv/db/*.tmp": no name that something has.
VssFiledesc describeWorthless(const std::string& file) {
    const std::size_t last = file.rfind('/') + 1;
    std::error_code error;
    // Just a wildcard in the last part makes a pattern. Where a file really bears such a name,
    // that file is meant, and it is described like any other.
    if (last == 0 || file.find_first_of("*?", last) == file.npos || std::filesystem::exists(file, error))
        return describe(file);
    return {pathMap().toWindows(file.substr(0, std::max<std::size_t>(last - 1, 1))),
            toUtf16(file.substr(last)), false};
}

// One of them lies in the other. `named` may be a pattern.
bool haveInCommon(const std::filesystem::path& file, const std::filesystem::path& named) {
    // Compares part by part until the shorter path ends: /srv/db lies around /srv/db/log, while
    // /srv/db and /srv/web differ in their second name. A pattern meets one name at a time, so its
    // * does not reach across a slash. Empty parts, such as a trailing slash leaves, fit
    // everything.
    for (auto a = file.begin(), b = named.begin(); a != file.end() && b != named.end(); ++a, ++b)
        if (!a->empty() && !b->empty() && *a != *b && fnmatch(b->c_str(), a->c_str(), 0) != 0) return false;
    return true;
}

// "since" names what an incremental backup needs, "differs" what a differential one does; without a word, or
// where that names none of its files, it is all of the component.
std::uint32_t backupTypesOf(const Component& component, const std::string& file) {
    // describe() passes a name as `file` where the component has names, so the words are compared
    // with names as well, not with the places where the data lies.
    const std::vector<std::string>& files = component.names.empty() ? component.files : component.names;
    const auto isNeeded = [&](std::string_view word) {
        const std::vector<std::string> needed = component.text.all(word);
        const auto isNamed = [&](const std::string& one) {
            return std::ranges::any_of(needed, [&](const auto& named) { return haveInCommon(one, named); });
        };
        // The second half is the fallback: if the word names none of the component's files,
        // leaving them all out would give an empty backup, so all are needed.
        return isNamed(file) || std::ranges::none_of(files, isNamed);
    };
    // The lowest bit is set for each file. With files a and b, where "since" names b and "differs"
    // is absent, a gets 1 + 2 = 3 and b gets 1 + 2 + 4 + 8 = 15.
    return 1U | (isNeeded("differs") ? 2U : 0) | (isNeeded("since") ? 4U | 8U : 0);
}

VSS_COMPONENTINFO describe(const Component& component) {
    VSS_COMPONENTINFO info;
    info.type = component.isCopied ? VSS_CT_DATABASE : VSS_CT_FILEGROUP;
    info.componentName = toUtf16(component.name);
    info.logicalPath = toUtf16(component.path);
    std::ranges::replace(info.logicalPath, u'/', u'\\');
    info.caption = toUtf16(component.caption);
    // The type and the list go together: files of a copied component are listed as a database's,
    // others as those of a file group.
    std::vector<VssFiledesc>& files = component.isCopied ? info.databaseFiles : info.files;
    for (std::size_t i = 0; i < component.files.size(); ++i) {
        // `names` runs parallel to `files` but may be shorter. A file without a name of its own
        // goes by its path.
        const std::string &file = component.files[i],
                          &name = i < component.names.size() ? component.names[i] : file;
        files.push_back(describe(name));
        // The description says where a file belongs, the alternate path where its data lies now.
        // For /var/dump/a with the name /srv/db/a, the description is that of /srv/db/a and the
        // alternate that of /var/dump/a.
        if (name != file) files.back().alternate = pathMap().toWindows(file);
        files.back().backupTypes = backupTypesOf(component, name);
    }
    return info;
}

struct Answer {
    // Shared, because GetWriterMetadata hands out the same object, which a caller may hold longer
    // than this session does.
    std::shared_ptr<IVssExamineWriterMetadata> metadata = std::make_shared<IVssExamineWriterMetadata>();
    VssWriterStatus status;
};

// Runs in a thread of askAll, so it touches just its own writer and answer.
Answer ask(Writer& writer, const Wanted& wanted) {
    Answer answer;
    IVssExamineWriterMetadata& metadata = *answer.metadata;
    metadata.writerName = toUtf16(writer.name());
    metadata.writerId = idOf("writer", writer.name());
    metadata.instanceId = idOf("instance", writer.name());
    metadata.usage = static_cast<VSS_USAGE_TYPE>(writer.usage());
    for (const Component& component : writer.components(wanted)) {
        metadata.components.push_back(describe(component));
        // Excluded files are listed for the writer as a whole, although it is the components that
        // name them.
        for (const std::string& file : component.text.all("without"))
            metadata.excludeFiles.push_back(describeWorthless(file));
    }
    // Asked after components(), so that a failure while they were collected shows. The metadata
    // stay as far as they got; gather() goes by the status when it leaves them out.
    const DWORD error = writer.error();
    answer.status = {metadata.instanceId, metadata.writerId, metadata.writerName,
                     error ? VSS_WS_FAILED_AT_IDENTIFY : VSS_WS_STABLE,
                     error == 0                   ? S_OK
                     : error == ERROR_SEM_TIMEOUT ? VSS_E_WRITERERROR_TIMEOUT
                                                  : VSS_E_WRITERERROR_NONRETRYABLE};
    return answer;
}

// Takes one writer out of a fresh list, so the caller owns it and the rest are freed. Null when
// the machine has no writer with this id, as with a document from elsewhere.
std::unique_ptr<Writer> writerOf(std::string_view id) {
    for (std::unique_ptr<Writer>& writer : machineWriters())
        if (textOf(idOf("writer", writer->name())) == id) return std::move(writer);
    return nullptr;
}

// Some take long, or never answer: they don't wait for each other.
std::vector<Answer> askAll(const std::vector<std::unique_ptr<Writer>>& writers, const Wanted& wanted = {}) {
    // Has its full size before the threads start: each writes to its own element, so no lock is
    // needed and the answers keep the order of the writers.
    std::vector<Answer> answers(writers.size());
    forEachIndex(writers.size(), askedAtOnce, [&](std::size_t i) { answers[i] = ask(*writers[i], wanted); });
    return answers;
}

// --- Work that somebody waits for ---

class Async : public IVssAsync {
public:
    // Such work never sees the token, so after Cancel it still runs to its end.
    explicit Async(std::function<HRESULT()> work)
        : Async([work = std::move(work)](const std::stop_token&) { return work(); }) {}
    // It may end its work when somebody cancels it.
    explicit Async(std::function<HRESULT(const std::stop_token&)> work)
        : thread_([this, work = std::move(work)](const std::stop_token& stop) {
              // Runs without the lock, so that QueryStatus and Cancel get through meanwhile.
              const HRESULT result = work(stop);
              const std::lock_guard lock(mutex_);
              // What was cancelled stays cancelled, whatever the work returns. Otherwise a
              // failure, which is negative, is passed on as it is, while S_OK and S_FALSE both
              // become VSS_S_ASYNC_FINISHED.
              if (status_ == VSS_S_ASYNC_PENDING) status_ = result < 0 ? result : VSS_S_ASYNC_FINISHED;
              done_.notify_all();
          }) {}

    // Answers S_OK when the time runs out, too. Whether the work has ended, and how, is for
    // QueryStatus to tell.
    HRESULT Wait(DWORD milliseconds) override {
        std::unique_lock lock(mutex_);
        const auto ended = [this] { return status_ != VSS_S_ASYNC_PENDING; };
        done_.wait_for(lock, std::chrono::milliseconds(milliseconds), ended);
        return S_OK;
    }
    HRESULT QueryStatus(HRESULT& status) override {
        const std::lock_guard lock(mutex_);
        status = status_;
        return S_OK;
    }
    HRESULT Cancel() override {
        // Waiters wake at once with the cancelled status, while the thread may still be busy.
        const std::lock_guard lock(mutex_);
        if (status_ == VSS_S_ASYNC_PENDING) status_ = VSS_S_ASYNC_CANCELLED;
        thread_.request_stop();
        done_.notify_all();
        return S_OK;
    }

private:
    std::mutex mutex_;
    std::condition_variable done_;
    HRESULT status_ = VSS_S_ASYNC_PENDING;
    // Being last it is also destroyed first, and a jthread then requests a stop and joins. So
    // whoever drops the last pointer to an Async waits there until its work has ended.
    std::jthread thread_;  // the last one: it uses the others
};

// For calls that have done their work before they return. The result still passes through a
// thread, so the status may be pending for a moment, and callers wait for it as for any other.
VssAsyncPtr finished(HRESULT result = S_OK) {
    return std::make_shared<Async>([result] { return result; });
}

// --- Sets that are kept ---

struct KeptSnapshot {
    // The whole set and not just the volume, since SnapshotSet::expose takes the set together with
    // the index.
    SetRecord set;
    std::size_t volume = 0;

    // Derived from the set's id and the volume's name, so each process gets the same id without
    // having it in the record.
    GUID id() const { return snapshotIdOf(set.id, set.volumes[volume].volume); }
    VSS_SNAPSHOT_PROP properties() const {
        const VolumeRecord& one = set.volumes[volume];
        // A volume can consist of several pieces, but a snapshot has one provider: the first piece
        // with a maker decides.
        const auto made =
            std::ranges::find_if(one.pieces, [](const SnapshotPiece& p) { return !p.maker.empty(); });
        return {id(),
                idFrom(set.id),
                providerIdOf(made == one.pieces.end() ? "" : made->maker),
                std::u16string(devicePrefix) + toUtf16(one.device),
                toUtf16(one.volume) + u'\\',
                one.exposed.empty() ? std::u16string() : pathMap().toWindows(one.exposed)};
    }
};

// Gives one entry for each volume: a set of two volumes and a set of one make three snapshots.
std::vector<KeptSnapshot> keptSnapshots() {
    std::vector<KeptSnapshot> found;
    for (const SetRecord& set : SnapshotSet::kept())
        for (std::size_t i = 0; i < set.volumes.size(); ++i) found.push_back({set, i});
    return found;
}

std::vector<ProviderMaker> hardwareProviders() {
    std::vector<ProviderMaker> found;
    for (const std::string& text : textsOf("provider"))
        if (ProviderMaker provider(text); provider.isHardware()) found.push_back(std::move(provider));
    return found;
}

// Errors without a counterpart of their own are reported as the provider's.
HRESULT resultOf(DWORD error) {
    if (error == 0) return S_OK;
    if (error == ERROR_ACCESS_DENIED || error == ERROR_PRIVILEGE_NOT_HELD) return E_ACCESSDENIED;
    if (error == ERROR_NOT_SUPPORTED) return VSS_E_NOT_SUPPORTED;
    return VSS_E_UNEXPECTED_PROVIDER_ERROR;
}

// --- The object ---

class BackupComponents : public IVssBackupComponents {
public:
    // With a document the session goes on from what SaveAsXML gave, without one it begins empty.
    // Until an Initialize call has succeeded, document_ has no name, and by that calls such as
    // AddComponent and SaveAsXML tell that they come too early.
    HRESULT InitializeForBackup(const std::u16string* document) override {
        return document ? read(*document) : begin("backup");
    }
    HRESULT InitializeForRestore(const std::u16string& document) override { return read(document); }
    HRESULT SetBackupState(bool selectComponents, bool bootableState, VSS_BACKUP_TYPE type,
                           bool partialFiles) override {
        if (document_.name.empty()) return VSS_E_BAD_STATE;
        document_.set("selectComponents", selectComponents ? "yes" : "no");
        document_.set("bootableSystemStateBackup", bootableState ? "yes" : "no");
        document_.set("backupType", std::to_string(type));
        document_.set("partialFileSupport", partialFiles ? "yes" : "no");
        return S_OK;
    }
    HRESULT SetContext(std::int32_t) override { return document_.name.empty() ? VSS_E_BAD_STATE : S_OK; }

    HRESULT GatherWriterMetadata(VssAsyncPtr& async) override { return gather(async); }
    HRESULT GetWriterMetadataCount(std::uint32_t& count) override {
        if (!answers_) return VSS_E_BAD_STATE;
        // The mutex guards what is in the answers, which the thread of gather() fills, not the
        // pointer answers_ itself. The count is final when the async of the gathering has ended;
        // before that it tells what has arrived so far.
        const std::lock_guard lock(answers_->mutex);
        count = static_cast<std::uint32_t>(answers_->good.size());
        return S_OK;
    }
    HRESULT GetWriterMetadata(std::uint32_t index, WriterMetadataPtr& writer) override {
        if (!answers_) return VSS_E_BAD_STATE;
        const std::lock_guard lock(answers_->mutex);
        if (index >= answers_->good.size()) return VSS_E_OBJECT_NOT_FOUND;
        writer = answers_->good[index];
        return S_OK;
    }
    HRESULT FreeWriterMetadata() override {
        // The statuses go along, so the next GatherWriterStatus asks the writers again. A
        // gathering that still runs has its own pointer and finishes into the old object.
        answers_ = nullptr;
        return S_OK;
    }
    HRESULT GatherWriterStatus(VssAsyncPtr& async) override {
        // Statuses came with the metadata, and BackupComplete notes its failures in them.
        // Gathering again would replace them and lose those notes.
        if (!answers_) return gather(async);
        async = finished();
        return S_OK;
    }
    HRESULT GetWriterStatusCount(std::uint32_t& count) override {
        if (!answers_) return VSS_E_BAD_STATE;
        const std::lock_guard lock(answers_->mutex);
        count = static_cast<std::uint32_t>(answers_->status.size());
        return S_OK;
    }
    HRESULT GetWriterStatus(std::uint32_t index, VssWriterStatus& status) override {
        if (!answers_) return VSS_E_BAD_STATE;
        const std::lock_guard lock(answers_->mutex);
        if (index >= answers_->status.size()) return VSS_E_OBJECT_NOT_FOUND;
        status = answers_->status[index];
        return S_OK;
    }
    // The statuses share an object with the metadata, and FreeWriterMetadata lets go of both.
    HRESULT FreeWriterStatus() override { return S_OK; }

    HRESULT AddComponent(const GUID& instanceId, const GUID& writerId, VSS_COMPONENT_TYPE type,
                         std::u16string_view logicalPath, std::u16string_view componentName) override {
        if (document_.name.empty()) return VSS_E_BAD_STATE;
        // Writer, path and name are the key. Instance and type are stored, but two components
        // can't differ in them alone.
        if (find(writerId, logicalPath, componentName)) return VSS_E_OBJECT_ALREADY_EXISTS;
        document_.add("COMPONENT")
            .set("writerId", textOf(writerId))
            .set("instanceId", textOf(instanceId))
            .set("componentType", std::to_string(type))
            .set("logicalPath", logicalPath)
            .set("componentName", componentName);
        return S_OK;
    }
    HRESULT SetBackupSucceeded(const GUID&, const GUID& writerId, VSS_COMPONENT_TYPE,
                               std::u16string_view logicalPath, std::u16string_view componentName,
                               bool succeeded) override {
        XmlElement* const component = find(writerId, logicalPath, componentName);
        if (!component) return VSS_E_OBJECT_NOT_FOUND;
        // Removed first, so that a later answer replaces the earlier one and the attribute is
        // there once.
        std::erase_if(component->attributes, [](const auto& one) { return one.first == "backupSucceeded"; });
        component->set("backupSucceeded", succeeded ? "yes" : "no");
        return S_OK;
    }
    HRESULT SaveAsXML(std::u16string& document) override {
        if (document_.name.empty()) return VSS_E_BAD_STATE;
        document = toUtf16(document_.text());
        return S_OK;
    }
    HRESULT BackupComplete(VssAsyncPtr& async) override {
        if (document_.name.empty()) return VSS_E_BAD_STATE;
        std::map<std::string, std::vector<std::string>> saved;  // by their writers
        for (const XmlElement& one : document_.elements) {
            // A component for which nobody reported success counts as not saved, and its writer
            // isn't told of it.
            if (one.get("backupSucceeded") != "yes") continue;
            // Turns the document's form back into the writer's own, the reverse of what describe()
            // did: the path db\main with the name users becomes db/main/users.
            std::string name = toUtf8(one.getWide("logicalPath"));
            std::ranges::replace(name, '\\', '/');
            if (!name.empty()) name += '/';
            saved[std::string(one.get("writerId"))].push_back(name + toUtf8(one.getWide("componentName")));
        }
        // The work has its own copy of the list and a share in the answers, and doesn't use this
        // object, which may change or go meanwhile. The answers are null if nothing was gathered.
        async = std::make_shared<Async>([saved = std::move(saved), answers = answers_] {
            HRESULT result = S_OK;
            for (const auto& [id, components] : saved) {
                const std::unique_ptr<Writer> writer = writerOf(id);
                // A writer that the machine doesn't have is passed over. One that fails doesn't
                // keep the others from being told; the failure shows in the result and in its
                // status.
                if (!writer || writer->saved(components) == 0) continue;
                result = VSS_E_WRITERERROR_NONRETRYABLE;
                if (answers) answers->failed(id, VSS_WS_FAILED_AT_BACKUP_COMPLETE, result);
            }
            return result;
        });
        return S_OK;
    }
    HRESULT AbortBackup() override { return document_.name.empty() ? VSS_E_BAD_STATE : S_OK; }

    HRESULT SetSelectedForRestoreEx(const GUID& writerId, VSS_COMPONENT_TYPE, std::u16string_view logicalPath,
                                    std::u16string_view componentName, bool selected, const GUID&) override {
        const XmlElement* const component = find(writerId, logicalPath, componentName);
        if (!component) return VSS_E_OBJECT_NOT_FOUND;
        // Selecting again starts afresh: targets, options and status from before are dropped with
        // the old entry.
        std::erase_if(restored_, [&](const Restored& one) { return one.component == component; });
        if (selected)
            restored_.push_back({component, std::string(component->get("writerId")), {}, {}, false});
        return S_OK;
    }
    HRESULT AddNewTarget(const GUID& writerId, VSS_COMPONENT_TYPE, std::u16string_view logicalPath,
                         std::u16string_view componentName, const VssFiledesc& file,
                         std::u16string_view path) override {
        Restored* const restored = findRestored(writerId, logicalPath, componentName);
        if (!restored) return VSS_E_OBJECT_NOT_FOUND;
        // Callers give Windows paths, while the restore works with Linux ones. If either can't be
        // translated, nothing is added.
        const LinuxPath from(file.fullName()), to(path);
        if (from.error() || to.error()) return E_INVALIDARG;
        restored->places.push_back({std::string(from.view()), std::string(to.view()), file.isFolder()});
        return S_OK;
    }
    HRESULT SetRestoreOptions(const GUID& writerId, VSS_COMPONENT_TYPE, std::u16string_view logicalPath,
                              std::u16string_view componentName, std::u16string_view options) override {
        return tell(writerId, logicalPath, componentName, "options", toUtf8(options));
    }
    HRESULT SetAdditionalRestores(const GUID& writerId, VSS_COMPONENT_TYPE, std::u16string_view logicalPath,
                                  std::u16string_view componentName, bool more) override {
        return tell(writerId, logicalPath, componentName, "more", more ? "yes" : "no");
    }
    HRESULT AddRestoreSubcomponent(const GUID& writerId, VSS_COMPONENT_TYPE, std::u16string_view logicalPath,
                                   std::u16string_view componentName, std::u16string_view partPath,
                                   std::u16string_view partName) override {
        std::string part = toUtf8(partPath) + (partPath.empty() ? "" : "/") + toUtf8(partName);
        std::ranges::replace(part, '\\', '/');
        return tell(writerId, logicalPath, componentName, "part", part);
    }
    HRESULT SetAuthoritativeRestore(const GUID& writerId, VSS_COMPONENT_TYPE, std::u16string_view logicalPath,
                                    std::u16string_view componentName, bool authoritative) override {
        return tell(writerId, logicalPath, componentName, "authoritative", authoritative ? "yes" : "no");
    }
    HRESULT SetFileRestoreStatus(const GUID& writerId, VSS_COMPONENT_TYPE, std::u16string_view logicalPath,
                                 std::u16string_view componentName, VSS_FILE_RESTORE_STATUS status) override {
        Restored* const restored = findRestored(writerId, logicalPath, componentName);
        if (!restored) return VSS_E_OBJECT_NOT_FOUND;
        // Anything short of a complete restore is a failure. As the entry starts with false, a
        // component of which nobody reports counts as failed in PostRestore.
        restored->succeeded = status == VSS_RS_ALL;
        return S_OK;
    }
    HRESULT AddRestoresOf(IVssBackupComponents& other) override {
        auto* const joined = dynamic_cast<BackupComponents*>(&other);
        // Joined with itself, it would cut its components off from their own document. Another
        // implementation of the interface has no restored_ to take over.
        if (!joined || joined == this) return E_INVALIDARG;
        for (Restored& one : std::exchange(joined->restored_, {})) {
            // The pointer leads into the other object's document, which may go first. Writer,
            // places and facts are the entry's own and are enough for PreRestore. Afterwards
            // neither object finds the entry by name, so targets and options have to be set before
            // joining.
            one.component = nullptr;
            restored_.push_back(std::move(one));
        }
        return S_OK;
    }
    HRESULT PreRestore(VssAsyncPtr& async) override {
        // Those of one writer belong together: all come back, or none.
        std::map<std::string, std::vector<ComponentRestore::Place>> places;
        std::map<std::string, TextPart> facts;
        // The places are moved out, but the entries stay for SetFileRestoreStatus and PostRestore.
        // Targets and options must therefore be given before this call. places[one.writer] makes
        // an entry for a writer without targets, too, so that it gets its restore below.
        for (Restored& one : restored_) {
            std::ranges::move(one.places, std::back_inserter(places[one.writer]));
            for (const NamedText& fact : one.facts.values()) facts[one.writer].set(fact.word, fact.value);
        }
        for (auto& [writer, all] : places)
            works_[writer] =
                std::make_shared<ComponentRestore>(writerOf(writer), std::move(all), facts[writer]);
        // The map is copied, but the restores in it are shared with works_: PostRestore ends the
        // same ones that begin here.
        async = std::make_shared<Async>([works = works_](const std::stop_token& stop) {
            // Stops at the first that can't begin. Those that have begun stay so until PostRestore
            // ends them, so it has to be called after a failure, too.
            for (const auto& [writer, work] : works)
                if (const DWORD error = work->begin(stop))
                    return error == ERROR_BUSY             ? VSS_E_WRITERERROR_RETRYABLE
                           : error == ERROR_LOCK_VIOLATION ? VSS_E_REVERT_IN_PROGRESS
                                                           : VSS_E_WRITERERROR_NONRETRYABLE;
            return S_OK;
        });
        return S_OK;
    }
    HRESULT PostRestore(VssAsyncPtr& async) override {
        std::set<std::string> failed;  // writers
        // One failed component fails its writer: if a came back and b did not, the restore of both
        // is ended as failed. Joined entries have no component and no say; they follow the others
        // of their writer.
        for (const Restored& one : std::exchange(restored_, {}))
            if (one.component && !one.succeeded) failed.insert(one.writer);
        // Taking the restores out leaves works_ empty, so a second PostRestore has nothing to end
        // twice.
        async = std::make_shared<Async>([works = std::exchange(works_, {}), failed] {
            using enum ComponentRestore::Files;
            HRESULT worst = S_OK;
            // VSS_E_BAD_STATE stands for files of both states in one writer and is not
            // overwritten. Among other failures the last one is reported.
            const auto note = [&](HRESULT result) {
                if (worst != VSS_E_BAD_STATE) worst = result;
            };
            for (const auto& [writer, work] : works) {
                const bool succeeded = !failed.contains(writer);
                // Each restore is ended, even if an earlier one failed or its begin() was never
                // reached. One that should have succeeded but left the files as before is a
                // failure, even without an error code. After a failed restore, files as before are
                // what is wanted, and just the error code counts.
                const DWORD error = work->end(succeeded);
                if (work->files() == ofBoth)
                    note(VSS_E_BAD_STATE);
                else if (succeeded && work->files() == asBefore)
                    note(VSS_E_UNEXPECTED_PROVIDER_ERROR);
                else if (error)
                    note(VSS_E_WRITERERROR_NONRETRYABLE);
            }
            return worst;
        });
        return S_OK;
    }

    HRESULT IsVolumeSupported(const GUID& provider, std::u16string_view volume, bool& supported) override {
        supported = false;
        const LinuxPath path(volume);
        if (path.error()) return VSS_E_OBJECT_NOT_FOUND;
        const std::string directory(path.view() == "/" ? "" : path.view());
        if (provider == systemProvider || provider == GUID{}) {
            std::error_code hidden;
            supported = std::filesystem::is_directory(path.c_str(), hidden);  // what can't be kept is copied
            return S_OK;
        }
        for (ProviderMaker& one : hardwareProviders()) {
            // An unknown id ends in VSS_E_PROVIDER_NOT_REGISTERED, whereas a known provider that
            // can't take the volume answers S_OK with `supported` false.
            if (idOf("provider", one.name()) != provider) continue;
            const std::vector<MountedFileSystem> mounts = mountsOf(directory);
            // The test for emptiness must come first, since front() needs an element. The provider
            // supports the volume if it has a plan for the first mount found there.
            supported = !mounts.empty() && !one.plan(mounts.front(), {"", 0, directory, {}}).empty();
            return S_OK;
        }
        return VSS_E_PROVIDER_NOT_REGISTERED;
    }
    HRESULT QueryProviders(std::vector<VSS_PROVIDER_PROP>& found) override {
        found = {{systemProvider, u"Snapshots of this machine", u"1.0.0.1", VSS_PROV_SYSTEM}};
        for (const ProviderMaker& one : hardwareProviders())
            found.push_back({idOf("provider", one.name()), toUtf16(one.name()), toUtf16(one.version()),
                             VSS_PROV_HARDWARE});
        return S_OK;
    }
    HRESULT QuerySnapshots(std::vector<VSS_SNAPSHOT_PROP>& found) override {
        found.clear();
        for (const KeptSnapshot& one : keptSnapshots()) found.push_back(one.properties());
        // S_FALSE is no failure: it tells that the query worked and there are no snapshots.
        return found.empty() ? S_FALSE : S_OK;
    }
    HRESULT GetSnapshotProperties(const GUID& snapshotId, VSS_SNAPSHOT_PROP& properties) override {
        return with(snapshotId, [&](const KeptSnapshot& one) {
            properties = one.properties();
            return S_OK;
        });
    }
    HRESULT DeleteSnapshots(const GUID& id, std::uint32_t& deleted) override {
        deleted = 0;
        for (const SetRecord& set : SnapshotSet::kept()) {
            // The id may be that of a set or of one snapshot in it. Either way the whole set is
            // removed and all its volumes count: one snapshot's id from a set of three gives
            // `deleted` = 3.
            const auto isIt = [&](std::size_t i) { return KeptSnapshot{set, i}.id() == id; };
            bool wanted = idFrom(set.id) == id;
            for (std::size_t i = 0; i < set.volumes.size(); ++i) wanted = wanted || isIt(i);
            if (!wanted) continue;
            // Ends at the first failure; `deleted` then tells how many went before it.
            if (const DWORD error = SnapshotSet::remove(set)) return resultOf(error);
            deleted += static_cast<std::uint32_t>(set.volumes.size());
        }
        return deleted ? S_OK : VSS_E_OBJECT_NOT_FOUND;
    }
    HRESULT ExposeSnapshot(const GUID& snapshotId, std::u16string_view at, std::u16string& exposed) override {
        return with(snapshotId, [&](const KeptSnapshot& one) {
            // Two characters such as "X:" ask for a drive letter, anything else is taken as a
            // path.
            const bool letter = at.size() == 2 && at[1] == u':';
            Machine* const machine = current<Machine>();
            // A letter needs a machine that keeps the mapping, and one that is in use is not taken
            // over.
            if (letter && (!machine || pathMap().drive(at[0]))) return VSS_E_UNEXPECTED_PROVIDER_ERROR;
            std::string directory = letter ? machine->file("exposed/") + toUtf8(at.substr(0, 1))
                                           : std::string(LinuxPath(at).view());
            std::error_code error;
            if (letter) std::filesystem::create_directories(directory, error);
            if (const DWORD failed = SnapshotSet::expose(one.set, one.volume, directory))
                return resultOf(failed);
            // Mapped after the exposing has succeeded, so a failure leaves no drive that leads to
            // nothing.
            if (letter) {
                machine->paths().mapDrive(at[0], directory);
                machine->saveDrives();
            }
            exposed = at;
            return S_OK;
        });
    }
    HRESULT UnexposeSnapshot(const GUID& snapshotId) override {
        return with(snapshotId, [&](const KeptSnapshot& one) {
            const std::string at = one.set.volumes[one.volume].exposed;
            if (at.empty()) return VSS_E_OBJECT_NOT_FOUND;
            if (const DWORD failed = SnapshotSet::expose(one.set, one.volume, {})) return resultOf(failed);
            Machine* const machine = current<Machine>();
            // Undoes the mapping of ExposeSnapshot. The letter isn't in the record, so it is found
            // by the directory; where no drive has that directory, the map stays as it is.
            for (const Volume* const drive : pathMap().drives())
                if (machine && drive->directory == at) {
                    machine->paths().mapDrive(drive->name[0], {});
                    machine->saveDrives();
                }
            return S_OK;
        });
    }
    HRESULT BreakSnapshotSetEx(const GUID& setId, std::uint32_t, VssAsyncPtr& async) override {
        // The call itself answers S_OK in any case. That there is no such set, or that forgetting
        // it failed, comes through the async.
        HRESULT result = VSS_E_OBJECT_NOT_FOUND;
        for (const SetRecord& set : SnapshotSet::kept())
            if (idFrom(set.id) == setId) result = resultOf(SnapshotSet::forget(set));
        async = finished(result);
        return S_OK;
    }
    HRESULT ImportSnapshots(VssAsyncPtr& async) override {
        std::size_t found = 0;
        const DWORD error = SnapshotSet::discover(found);
        // An error goes first. Finding nothing is reported as such just when the search itself
        // worked.
        async = finished(!error && found == 0 ? VSS_E_NO_SNAPSHOTS_IMPORTED : resultOf(error));
        return S_OK;
    }

private:
    struct Answers {
        // Shared by the session and the threads of gather() and BackupComplete, so both lists are
        // used under the mutex.
        std::mutex mutex;
        std::vector<WriterMetadataPtr> good;
        std::vector<VssWriterStatus> status;

        void failed(std::string_view writer, VSS_WRITER_STATE state, HRESULT why) {
            const std::lock_guard lock(mutex);
            for (VssWriterStatus& one : status)
                if (textOf(one.writerId) == writer) one.state = state, one.failure = why;
        }
    };

    struct Restored {
        // Points into document_.elements and is compared by address, so it holds as long as that
        // document does: read the document first, then select.
        const XmlElement* component;  // null: it goes with the others
        std::string writer;
        std::vector<ComponentRestore::Place> places;
        TextPart facts;  // for its writer's commands
        bool succeeded = false;
    };
    HRESULT tell(const GUID& writerId, std::u16string_view path, std::u16string_view name,
                 std::string_view word, std::string_view value) {
        // Facts hang on a selected component, so SetSelectedForRestoreEx has to come before the
        // options.
        Restored* const restored = findRestored(writerId, path, name);
        if (!restored) return VSS_E_OBJECT_NOT_FOUND;
        restored->facts.set(word, value);
        return S_OK;
    }
    Restored* findRestored(const GUID& writerId, std::u16string_view path, std::u16string_view name) {
        const XmlElement* const component = find(writerId, path, name);
        const auto one = std::ranges::find(restored_, component, &Restored::component);
        // find() gives null for an unknown name, and joined entries have null as component.
        // Without the first test, an unknown name would match one of them.
        return !component || one == restored_.end() ? nullptr : &*one;  // those of others have none
    }

    HRESULT begin(std::string_view kind) {
        document_ = XmlElement{"BACKUP_COMPONENTS"};
        document_.set("kind", kind);
        return S_OK;
    }
    HRESULT read(const std::u16string& document) {
        // A caller may count terminating zeros into the length, and they are no XML. document_ is
        // replaced after the text has proved readable, so a bad one leaves the former document in
        // place.
        std::string text = toUtf8(document);
        while (text.ends_with('\0')) text.pop_back();
        std::optional<XmlElement> element = readXml(text);
        if (!element || element->name != "BACKUP_COMPONENTS") return VSS_E_INVALID_XML_DOCUMENT;
        document_ = std::move(*element);
        return S_OK;
    }

    HRESULT gather(VssAsyncPtr& async) {
        if (document_.name.empty()) return VSS_E_BAD_STATE;
        // A new object for each gathering: an earlier one that still runs fills its own and
        // doesn't mix its answers with these.
        answers_ = std::make_shared<Answers>();
        async = std::make_shared<Async>([answers = answers_] {
            for (Answer& one : askAll(machineWriters())) {
                // Taken when the writers have answered, so the getters aren't held up while a slow
                // one is asked.
                const std::lock_guard lock(answers->mutex);
                // `good` lacks the writers that failed, so the two lists have different indexes.
                // If the second of three fails, index 1 means the third writer for
                // GetWriterMetadata but the second for GetWriterStatus. Callers match them by id.
                if (one.status.failure == S_OK) answers->good.push_back(std::move(one.metadata));
                answers->status.push_back(std::move(one.status));
            }
            return S_OK;
        });
        return S_OK;
    }

    XmlElement* find(const GUID& writerId, std::u16string_view path, std::u16string_view name) {
        // Ids are compared as text, in the form that textOf gives them.
        const auto isIt = [&](const XmlElement& one) {
            return one.get("writerId") == textOf(writerId) && one.getWide("logicalPath") == path &&
                   one.getWide("componentName") == name;
        };
        const auto found = std::ranges::find_if(document_.elements, isIt);
        return found == document_.elements.end() ? nullptr : &*found;
    }

    // `work` gets a reference into a temporary list and must not keep it beyond the call.
    HRESULT with(const GUID& snapshotId, auto work) {
        for (const KeptSnapshot& one : keptSnapshots())
            if (one.id() == snapshotId) return work(one);
        return VSS_E_OBJECT_NOT_FOUND;
    }

    XmlElement document_;
    std::shared_ptr<Answers> answers_;
    std::vector<Restored> restored_;
    std::map<std::string, std::shared_ptr<ComponentRestore>> works_;  // by the writers' ids
};

// --- A writer's document ---

void add(XmlElement& component, std::string_view kind, const std::vector<VssFiledesc>& files) {
    for (const VssFiledesc& one : files) {
        XmlElement& element = component.add(kind)
                                  .set("path", one.path)
                                  .set("filespec", one.filespec)
                                  .set("recursive", one.recursive ? "yes" : "no");
        // take() reads a missing attribute as 15, so that value can be left out. The two must
        // agree.
        if (one.backupTypes != 15) element.set("backupTypes", std::to_string(one.backupTypes));
        if (!one.alternate.empty()) element.set("alternatePath", one.alternate);
    }
}

template <class Number>
Number numberOf(std::string_view text) {
    // A string_view needs no zero at its end, but strtoul does, hence the copy. Text without a
    // number gives 0.
    return static_cast<Number>(std::strtoul(std::string(text).c_str(), nullptr, 10));
}

// Ignores elements of other kinds, so a caller can offer each child to one list after the other.
void take(const XmlElement& element, std::string_view kind, std::vector<VssFiledesc>& files) {
    if (element.name == kind)
        files.push_back(
            {element.getWide("path"), element.getWide("filespec"), element.get("recursive") == "yes",
             element.get("backupTypes").empty() ? 15 : numberOf<std::uint32_t>(element.get("backupTypes")),
             element.getWide("alternatePath")});
}

}  // namespace

// The id text of a set has a fixed length, so set and volume can't run into each other without a
// separator.
GUID snapshotIdOf(std::string_view set, std::string_view volume) {
    return idOf("snapshot", std::string(set).append(volume));
}

// Snapshots of btrfs, and those without a maker, are the system provider's. For others the hash is
// the one that QueryProviders uses, so the ids meet where the maker is the provider's name.
GUID providerIdOf(std::string_view maker) {
    return maker.empty() || maker == "btrfs" ? systemProvider : idOf("provider", maker);
}

}  // namespace zar

using namespace zar;

// LoadFromXML reads this back: element and attribute names have to be the same in both. Flags are
// written as yes or no, types as decimal numbers.
std::u16string IVssExamineWriterMetadata::SaveAsXML() const {
    XmlElement document{"WRITER_METADATA"};
    document.set("writerId", textOf(writerId))
        .set("instanceId", textOf(instanceId))
        .set("friendlyName", writerName)
        .set("usage", std::to_string(usage));
    add(document, "EXCLUDE_FILES", excludeFiles);
    for (const VSS_COMPONENTINFO& info : components) {
        XmlElement& component = document.add("COMPONENT");
        component.set("componentType", std::to_string(info.type))
            .set("logicalPath", info.logicalPath)
            .set("componentName", info.componentName)
            .set("caption", info.caption)
            .set("selectable", info.selectable ? "yes" : "no")
            .set("selectableForRestore", info.selectableForRestore ? "yes" : "no")
            .set("componentFlags", std::to_string(info.componentFlags));
        add(component, "FILE_LIST", info.files);
        add(component, "DATABASE_FILES", info.databaseFiles);
        add(component, "DATABASE_LOGFILES", info.logFiles);
    }
    return toUtf16(document.text());
}

HRESULT IVssExamineWriterMetadata::LoadFromXML(std::u16string_view text) {
    while (text.ends_with(u'\0')) text.remove_suffix(1);
    const std::optional<XmlElement> document = readXml(toUtf8(text));
    // Checked before the reset below, so a bad document leaves the object as it was. After it,
    // nothing of the former content remains, and the lists don't grow with each loading.
    if (!document || document->name != "WRITER_METADATA") return VSS_E_INVALID_XML_DOCUMENT;
    *this = {};
    writerId = idFrom(document->get("writerId"));
    instanceId = idFrom(document->get("instanceId"));
    writerName = document->getWide("friendlyName");
    usage = numberOf<VSS_USAGE_TYPE>(document->get("usage"));
    for (const XmlElement& element : document->elements) {
        // Excluded files are children of the document, while the three file lists are children of
        // their component.
        take(element, "EXCLUDE_FILES", excludeFiles);
        if (element.name != "COMPONENT") continue;
        VSS_COMPONENTINFO& info = components.emplace_back();
        info.type = numberOf<VSS_COMPONENT_TYPE>(element.get("componentType"));
        info.logicalPath = element.getWide("logicalPath");
        info.componentName = element.getWide("componentName");
        info.caption = element.getWide("caption");
        // Anything but yes, a missing attribute included, means no.
        info.selectable = element.get("selectable") == "yes";
        info.selectableForRestore = element.get("selectableForRestore") == "yes";
        info.componentFlags = numberOf<std::uint32_t>(element.get("componentFlags"));
        for (const XmlElement& file : element.elements) {
            take(file, "FILE_LIST", info.files);
            take(file, "DATABASE_FILES", info.databaseFiles);
            take(file, "DATABASE_LOGFILES", info.logFiles);
        }
    }
    return S_OK;
}

std::vector<VssFiledesc> worthlessFiles(std::vector<std::string> folders) {
    Wanted wanted;
    wanted.folders = std::move(folders);
    // Writers that can't have such files are dropped before the asking, since asking may take
    // long. What the others exclude is collected by the same way as for their metadata, but
    // limited to the wanted folders by what is passed to components().
    std::vector<std::unique_ptr<Writer>> writers = machineWriters(true);
    std::erase_if(writers, [](const auto& writer) { return !writer->mayHaveWorthless(); });
    std::vector<VssFiledesc> files;
    for (const Answer& answer : askAll(writers, wanted))
        files.insert(files.end(), answer.metadata->excludeFiles.begin(), answer.metadata->excludeFiles.end());
    return files;
}

HRESULT CreateVssBackupComponents(std::shared_ptr<IVssBackupComponents>* components) {
    *components = std::make_shared<BackupComponents>();
    return S_OK;
}

HRESULT CreateVssExamineWriterMetadata(std::u16string_view document,
                                       std::shared_ptr<IVssExamineWriterMetadata>* writer) {
    *writer = std::make_shared<IVssExamineWriterMetadata>();
    // The object exists before the document is read: with an unreadable one the caller gets the
    // error and an empty object.
    return (*writer)->LoadFromXML(document);
}
