// The image plug-in that comes with the engine: reads and writes block devices and files that hold what
// a device would. Of file systems that it knows it takes the used blocks alone.
#include <algorithm>
#include <atomic>
#include <cstring>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

#include "base/text/dates.h"
#include "image/image_records.h"
#include "image/plugin/volume_stream.h"
#include "image/plugin_services.h"
#include "platform/errors.h"
#include "platform/security/people.h"
#include "platform/volumes/file_mount.h"
#include "system/plugins/plugin_description.h"
#include "system/plugins/plugins.h"
#include "wire/codes.h"

// The entries keep their plain C names and stay visible even if the library is built with hidden
// symbols.
#define ZAR_ENTRY extern "C" __attribute__((visibility("default")))

namespace zar {
namespace {

constexpr std::int16_t good = 0, badHandle = 109, noMemory = 102, aborted = 101;
constexpr std::uint32_t noProvider = 13;
constexpr std::int16_t volumeMissing = 266, unsupported = 4050, inUse = 4153, tooSmall = 4184, locked = 4190;

// What is known of an image at the server. There is no room for more.
struct VolumeFacts {
    std::uint64_t size, used;
    // Holds five letters and a zero; a longer type is cut.
    char fileSystem[6];
    char folderDrive;          // the letter that the folder had; older ones had the end of a long type there
    std::uint8_t driveFolder;  // how much of the folder's name it stood for
    std::int64_t taken;        // the moment that it shows, by the server's clock; 0 in older ones
    char folder[196];          // where it was mounted, and behind its zero the parts that are seen there
    std::uint32_t computer;  // whose users its files have; older ones had the end of a very long folder there
    std::uint64_t firstLater;  // the number that the next version got after that moment; 0 in older ones
};
// The struct is stored and read back as raw bytes, so no field may move. The sizes 8 + 8 + 6 + 1 +
// 1 + 8 + 196 + 4 + 8 make 240 without padding.
static_assert(sizeof(VolumeFacts) == 240);

// Their folder ran on through the field computer: 196 + 4 bytes, less one for the zero.
constexpr std::size_t longestFolder = 199;  // in older ones

// Names and facts are copied out of the object, and the answers are later filled from these
// copies. From the object itself come the id, the state and the date.
struct Answer {
    PluginObject object;
    std::u16string fsName, hl, ll;
    VolumeFacts facts{};
};
// One query's answers, all gathered when it begins and then handed out one by one.
struct Conversation {
    std::vector<Answer> answers;
    std::size_t next = 0;
};

struct Plugin {
    std::atomic<const ClientUtil*> services = nullptr;  // the same for all who begin
    std::mutex mutex;  // guards the table; a conversation belongs to one thread
    std::map<std::uint32_t, std::unique_ptr<Conversation>> open;
    std::uint32_t lastHandle = 0;

    // The lock covers the search alone. The pointer stays good while other conversations come and
    // go, because the map holds them by pointer, but closing this one or terminating the plug-in
    // destroys it.
    Conversation* find(std::uint32_t handle) {
        const std::lock_guard lock(mutex);
        const auto found = open.find(handle);
        return found == open.end() ? nullptr : found->second.get();
    }
};
Plugin& plugin() {
    static Plugin instance;
    return instance;
}
// Null until piImgInit has run, so the entries that use it must come later.
const ClientUtil* services() {
    return plugin().services;
}

template <std::size_t size>
void put(char16_t (&field)[size], std::u16string_view text) {
    // At most size - 1 characters are copied, so the zero has room and longer text is cut.
    field[text.copy(field, size - 1)] = 0;
}

std::int16_t codeOf(DWORD error, std::int16_t whenInUse) {
    if (error == 0) return good;
    if (error == ERROR_FILE_NOT_FOUND || error == ERROR_PATH_NOT_FOUND) return volumeMissing;
    if (error == ERROR_NOT_SUPPORTED || error == ERROR_DIRECTORY) return unsupported;
    // The caller names the code for a volume that is in use: 4153 when reading it, 4190 when
    // restoring onto it. What is not known here is left to the services.
    return error == ERROR_SHARING_VIOLATION ? whenInUse : services()->codeOf(error);
}

std::int16_t restoreCode(DWORD error) {
    return codeOf(error, locked);
}

std::int16_t linuxPathOf(const std::u16string& name, std::string& path) {
    path.resize(4096);
    const std::int16_t rc = services()->pathOf(name.c_str(), path.data(), path.size());
    // Cuts the room of 4096 down to the text that was put into it.
    path.resize(std::strlen(path.c_str()));
    return rc;
}

// Progress, and whether to go on.
class News {
public:
    // The message is kept between calls, so each one also carries the sizes that were set before.
    News(piImgCallback* callback, std::uint64_t imageObject) : callback_(callback) {
        message_.imageObject = imageObject;
    }
    // Of a restore: so many bytes of the destination stay unused.
    bool leaves(std::uint64_t bytes) {
        message_.direction = 1;
        message_.processed = bytes;
        return tell(1);
    }
    bool tell(std::uint32_t type) {
        constexpr std::uint32_t abort = 1;
        piImgCallbackResp answer{};
        message_.type = type;
        // Without a callback the answer stays 0, which means to go on.
        if (callback_) callback_(&message_, &answer);
        return answer.action != abort;
    }
    bool starts(std::uint64_t size) {
        message_.objectSize = size;
        return tell(8);
    }
    bool progress(std::size_t bytes) {
        // Counts bytes of the stream, not of the volume: a full window of data adds 1048576 + 16,
        // one of zeros just 16. The sum may therefore end below or above objectSize.
        message_.processed += bytes;
        return tell(0);
    }
    std::uint64_t processed() const { return message_.processed; }
    void beginAgain() { message_.processed = 0; }

private:
    piImgCallback* const callback_;
    piImgCallbackMsg message_{};
};

// The context of the callbacks that the services call while they store an image.
struct Sending {
    DeviceReader reader;
    News news;
};

std::int16_t open(const piImgSendIn& in, RawVolume& volume) {
    const bool isSnapshot = in.hasSnapshotVolume != 0;
    // A snapshot is read in place of the volume that the names stand for.
    const std::u16string name = isSnapshot ? textIn(in.snapshotVolume) : textIn(in.fsName) + textIn(in.hl);
    std::string path;
    if (const std::int16_t rc = linuxPathOf(name, path)) return rc;
    using enum RawVolume::Access;
    // Static images and those with a snapshot provider are opened with readAlone.
    const bool asItIs = in.isStatic == 0 && in.provider == noProvider;
    return codeOf(volume.open(path, asItIs ? read : readAlone), inUse);
}

// The commands of people who have to stop something while the volume is read.
std::int16_t whileQuiet(const piImgSendIn& in, auto work) {
    // A blocked command counts as none.
    const std::u16string before = in.preCmdBlocked ? u"" : textIn(in.preCmd),
                         after = in.postCmdBlocked ? u"" : textIn(in.postCmd);
    // Services before version 3 are not asked for this, and the work is done without the commands.
    if (services()->version < 3 || (before.empty() && after.empty())) return work();
    // The services take a plain function and a context, so the work goes in by address and is
    // called through a lambda without captures. It lives in this frame until the call returns.
    return services()->whileQuiet(before.c_str(), after.c_str(), &work, [](void* context) -> std::int16_t {
        return (*static_cast<decltype(work)*>(context))();
    });
}

// Somebody else's file would show him the volume: a new one takes its place.
std::int16_t open(const piImgGetIn& in, std::uint64_t size, std::optional<RawVolume>& volume) {
    std::string path;
    if (const std::int16_t rc = linuxPathOf(in.file ? std::u16string(in.file) : textIn(in.destination), path))
        return rc;
    // Each attempt gets a new object; emplace destroys the one before, and with it what that had
    // opened.
    DWORD error = volume.emplace().open(path, RawVolume::Access::writeAlone);
    const bool isOthers = !error && volume->isFileOfOthers();
    // A file that was asked for and is not there is created. A destination that is not there stays
    // an error, 266.
    if (isOthers || (in.file && error == ERROR_FILE_NOT_FOUND)) error = volume.emplace().create(path, size);
    if (error) return restoreCode(error);
    // More room than the image needs is accepted.
    return volume->size() < size ? tooSmall : good;
}

// Running out of memory must not leave the C entries as an exception, so it becomes a code.
std::int16_t guarded(auto work) {
    try {
        return work();
    } catch (const std::bad_alloc&) {
        return noMemory;
    }
}

}  // namespace

ZAR_ENTRY void piQueryApp(const PiQueryAppIn*, PiQueryAppOut* out) {
    put(out->name, u"ZARIMAGE");
    put(out->libraryName, u"zarimage.so");
    put(out->description, u"Images of block devices and of files that hold one");
    out->version = 7;
    out->release = 1;
    out->level = 4;
    out->subLevel = 0;
    out->functionMap = 0;
    out->type = static_cast<std::uint8_t>(PluginType::image);
}

ZAR_ENTRY std::int16_t piImgInit(const piImgInitBlock* in, piImgInitAnswer*) {
    // The pointer is kept, not the table behind it, which must therefore outlive all use of the
    // plug-in.
    plugin().services = static_cast<const ClientUtil*>(in->services);
    return services() && services()->version >= 1 ? good : badHandle;
}

ZAR_ENTRY std::int16_t piTerminate() {
    // Conversations that nobody closed end here too. None may still be in use, since the lock does
    // not cover work on them.
    const std::lock_guard lock(plugin().mutex);
    plugin().open.clear();
    return good;
}

ZAR_ENTRY std::int16_t piImgOpen(const piImgOpenIn*, piImgOpenOut* out) {
    return guarded([&] {
        const std::lock_guard lock(plugin().mutex);
        // Handles count up from 1 and are not used again after a close.
        out->handle = ++plugin().lastHandle;
        // The right side is made first, so if memory runs out there, the table gets no empty
        // entry.
        plugin().open[out->handle] = std::make_unique<Conversation>();
        return good;
    });
}

ZAR_ENTRY std::int16_t piImgClose(const piImgHandleIn* in, piImgShortAnswer*) {
    const std::lock_guard lock(plugin().mutex);
    // An unknown handle erases nothing, so closing twice answers badHandle the second time.
    return plugin().open.erase(in->handle) ? good : badHandle;
}

// --- Questions ---

ZAR_ENTRY std::int16_t piImgBeginQuery(const piImgQueryIn* in, piImgShortAnswer*) {
    Conversation* const conversation = plugin().find(in->handle);
    if (!conversation) return badHandle;
    return guarded([&] {
        // A conversation can ask again; what is left of the last query goes.
        conversation->answers.clear();
        conversation->next = 0;
        return services()->list(in->state, conversation, [](void* context, const PluginObject* object) {
            Answer answer{*object, object->fsName, object->hl, object->ll};
            // Shorter facts leave the rest at 0, which the fields take as not known, and longer
            // ones are cut.
            if (object->objectInfo)
                std::memcpy(&answer.facts, object->objectInfo,
                            std::min<std::size_t>(object->objectInfoLength, sizeof answer.facts));
            static_cast<Conversation*>(context)->answers.push_back(std::move(answer));
        });
    });
}

ZAR_ENTRY std::int16_t piImgGetQueryResp(const piImgNextIn* in, piImgQueryResp* out) {
    Conversation* const conversation = plugin().find(in->handle);
    if (!conversation) return badHandle;
    if (conversation->next == conversation->answers.size()) return imageEntry::noMore;
    const Answer& answer = conversation->answers[conversation->next++];
    put(out->fsName, answer.fsName);
    put(out->hl, answer.hl);
    put(out->ll, answer.ll);
    out->objectId.set(answer.object.id);
    out->objState = static_cast<std::uint8_t>(answer.object.isActive ? ObjState::active : ObjState::inactive);
    std::copy(std::begin(answer.object.date), std::end(answer.object.date), out->date);
    out->objectInfoLength = sizeof answer.facts;
    std::memcpy(out->objectInfo, &answer.facts, sizeof answer.facts);
    out->firstSize.set(answer.facts.used);
    out->secondSize.set(answer.facts.size);
    out->firstLater.set(answer.facts.firstLater);
    // A folder that fits ends in a zero at the latest in its last byte. If that byte is set, the
    // text runs on into computer, which then holds letters and no number.
    const bool isLongFolder = answer.facts.folder[sizeof answer.facts.folder - 1] != 0;
    if (!isLongFolder) out->computer = answer.facts.computer;
    // Other values are the rest of a long type in older images and say nothing of a drive.
    if (answer.facts.folderDrive >= 'A' && answer.facts.folderDrive <= 'Z') {
        out->folderDrive = answer.facts.folderDrive;
        out->driveFolder = answer.facts.driveFolder;
    }
    if (answer.facts.taken) putDate(out->taken, dateFromTime(answer.facts.taken));
    // Starts from the whole struct because a long folder is read beyond its own field: of 198
    // bytes, the last two lie in computer. Otherwise the full 196 bytes are copied, so that the
    // parts behind the zero come along.
    const char* const folder = reinterpret_cast<const char*>(&answer.facts) + offsetof(VolumeFacts, folder);
    std::copy_n(folder, isLongFolder ? strnlen(folder, longestFolder) : sizeof answer.facts.folder,
                out->folder);
    constexpr std::uint32_t raw = 47;
    out->fsType = raw;
    return imageEntry::hasResponse;
}

ZAR_ENTRY std::int16_t piImgEndQuery(const piImgHandleIn* in, piImgShortAnswer*) {
    Conversation* const conversation = plugin().find(in->handle);
    if (!conversation) return badHandle;
    conversation->answers.clear();
    return good;
}

// --- Images ---

ZAR_ENTRY std::int16_t piImgSend(const piImgSendIn* in, piImgSendOut* out, piImgCallback* callback) {
    return guarded([&] {
        // Opening the volume and finding its used space also belong to the quiet time.
        return whileQuiet(*in, [&]() -> std::int16_t {
            RawVolume volume;
            if (const std::int16_t rc = open(*in, volume)) return rc;
            VolumeFacts facts{};
            facts.size = volume.size();
            facts.taken = static_cast<std::int64_t>(in->snapshotValue.value());
            facts.firstLater = in->firstLater.value();
            // Without all of them nobody could tell where files that are newer belong.
            if (std::string folder = toUtf8(textIn(in->secondName)); !folder.empty()) {
                folder += '\0' + textOf(partsSeenIn(folder));
                // Folder and parts are stored whole or not at all. Together they may have 195
                // bytes, so the last byte stays 0 and the query does not take them for a long
                // folder.
                if (folder.size() < sizeof facts.folder) folder.copy(facts.folder, folder.size());
            }
            facts.folderDrive = in->folderDrive;
            facts.driveFolder = in->driveFolder;
            const std::string type = volume.fileSystem();
            type.copy(facts.fileSystem, sizeof facts.fileSystem - 1);
            // Without a known file system there are no files whose users could matter.
            if (!type.empty()) facts.computer = People().computer();
            std::vector<ByteRange> used;
            // The factor turns KiB into bytes. Widening comes first, as 4194304 KiB would already
            // wrap to 0 in 32 bits.
            volume.usedSpace(std::uint64_t{in->gapSize} * 1024, used);
            // Built in place and not moved afterwards, since the reader points into itself. It
            // also refers to the volume, which is declared earlier and so outlives it.
            Sending sending{DeviceReader(volume, std::move(used)), News(callback, in->imageObject)};
            facts.used = sending.reader.usedBytes();
            // Whoever declines here stops the image before anything is stored.
            if (!sending.news.starts(facts.used)) return aborted;

            const PluginSource source{
                .size = facts.used,
                .objectInfo = reinterpret_cast<const std::uint8_t*>(&facts),
                .objectInfoLength = sizeof facts,
                .context = &sending,
                .begin = [](void* context) -> std::int16_t {
                    // Stream and count start over together, so that a repeated begin does not
                    // count the same bytes twice.
                    static_cast<Sending*>(context)->reader.begin();
                    static_cast<Sending*>(context)->news.beginAgain();
                    return good;
                },
                .read =
                    [](void* context, std::uint8_t* room, std::size_t size, std::size_t* count) {
                        Sending& sending = *static_cast<Sending*>(context);
                        const DWORD error = sending.reader.read({room, size}, *count);
                        if (error) return codeOf(error, inUse);
                        // An abort by the callback goes back to the services as the result of the
                        // read, though the bytes are already in the room.
                        return sending.news.progress(*count) ? good : aborted;
                    }};
            const std::int16_t rc = services()->store(&source);
            // Set after a failure too; it then tells how far the reading came.
            out->count.set(sending.news.processed());
            return rc;
        });
    });
}

ZAR_ENTRY std::int16_t piImgGet(const piImgGetIn* in, piImgGetOut*, piImgCallback* callback) {
    return guarded([&]() -> std::int16_t {
        VolumeFacts facts{};
        // Facts that are shorter than the struct leave zeros behind them.
        std::memcpy(&facts, in->objectInfo, std::min<std::size_t>(in->objectInfoLength, sizeof facts));
        std::optional<RawVolume> volume;
        if (const std::int16_t rc = open(*in, facts.size, volume)) return rc;
        // Asked before the writer zeroes anything, so a refusal leaves the destination as it was.
        // An image of 100 GiB on a volume of 120 reports 20 GiB that stay unused. Files are not
        // asked about.
        if (!in->file && volume->size() > facts.size &&
            !News(callback, in->imageObject).leaves(volume->size() - facts.size))
            return aborted;
        VolumeWriter writer(*volume);
        // The services drive the writer through these calls. The target and the writer live in
        // this frame, so both are good just until fetch returns.
        const PluginTarget target{
            .context = &writer,
            .begin = [](void* context) { return restoreCode(static_cast<VolumeWriter*>(context)->begin()); },
            .write =
                [](void* context, const std::uint8_t* bytes, std::size_t size) {
                    return restoreCode(static_cast<VolumeWriter*>(context)->write({bytes, size}));
                },
            .end = [](void* context) { return restoreCode(static_cast<VolumeWriter*>(context)->end()); }};
        const std::int16_t rc = services()->fetch(in->objectId.value(), &target);
        // The services hear of the volume after a complete restore alone, and from version 4 on.
        if (rc == good && services()->version >= 4) services()->wroteTo(volume->reference().release());
        return rc;
    });
}

}  // namespace zar
