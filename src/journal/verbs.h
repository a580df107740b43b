// What the journal service and its clients say to each other. Each verb is described once, and written
// and read by the same description. All numbers are little-endian, texts are UTF-16.
//
//     0  u32  length of the verb, this header included
//     4  u8   verb id
//     5       three bytes without meaning
//
// Names lie together behind the fixed part, with one null behind the last; the fixed part says where
// each begins and how long it is, in characters.
#pragma once

#include <algorithm>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/text/bytes.h"
#include "platform/little_endian.h"

namespace zar {

enum class JnlVerbId : std::uint8_t {
    fileSpaceID = 1,
    fileSpaceIDResp = 2,
    queryObj = 3,
    queryObjResp = 4,
    notify = 5,
    queryIncNeeded = 6,
    queryIncNeededResp = 7,
    pipeClose = 8,
    ping = 9,
    pingResp = 10,
    lockJournal = 11,
    unlockJournal = 12,
    lockJournalResp = 13,
    signon = 14,
    signonResp = 15,
    closeSession = 16,
    shutdown = 255,
};

// What clients speak of.
enum class JnlEventCode : std::uint32_t {
    journalValid = 0,
    journalInvalidActive = 1,
    journalInActive = 2,
    FSNotJournaled = 3,
    isNotEntireFilespace = 4,
    isEntireFilespaceIncr = 5,
    successfulFilespaceIncr = 6,
    addJournalEntry = 7,
    deleteJournalEntry = 8,
    deleteRestoreEntry = 9,
    resetJournal = 10,
    addExpireDirEntry = 11,
    deleteExpireDirEntry = 12,
    deleteAllExpireDir = 13,
    expireDirEntryList = 14,
    expireDirEntryCount = 15,
    renameDirOldName = 16,
    renameDirNewName = 17,
    expireObject = 18,
    backupFileorDir = 19,
    attribChange = 20,
    noMoreEntries = 21,
    journalReadError = 22,
    journalQueryInProgress = 23,
    journalQueryResults = 24,
    journalQueryHeartbeat = 25,
    journalQueryFailure = 26,
    startingInitialBackup = 27,
    ignoreEvent = 28,
};

// What travels.
enum class JnlVerbEventType : std::uint32_t {
    none = 0,
    renameDirOld = 1,
    renameDirNew = 2,
    del = 3,
    add = 4,
    attrib = 5,
    fileChange = 6,
    fullIncr = 7,
    killDB = 8,
    addEntry = 9,
    delEntry = 10,
    delRestoreEntry = 11,
    addIncNeeded = 12,
    delIncNeeded = 13,
    restartIncDB = 14,
    subDirsYes = 15,
    subDirsNo = 16,
    subDirsNoNoEof = 17,
    queryInProgress = 18,
    queryResults = 19,
    queryHeartbeat = 20,
    queryFailed = 21,
    startingBackup = 22,
    resetJournal = 23,
};

std::string_view jnlVerbName(std::uint8_t id);
std::string_view jnlEventName(JnlEventCode code);
bool isValidEventType(std::uint32_t type);

inline constexpr std::size_t jnlHeader = 8, jnlPipeName = 256;
inline constexpr std::size_t jnlLongestResponse = 14'646, jnlLongestName = 6'255;

// Whose backups a journal is for: what one server has says nothing of another's.
struct JnlOwner {
    std::u16string server, node;
    friend auto operator<=>(const JnlOwner&, const JnlOwner&) = default;
};

class JnlVerbWriter {
public:
    explicit JnlVerbWriter(JnlVerbId id) : bytes_(jnlHeader) { bytes_[4] = static_cast<std::uint8_t>(id); }

    template <class T>
    void number(const T& value) {
        appendLittleEndian(bytes_, static_cast<std::uint64_t>(value), sizeof(T));
    }
    void gap(std::size_t size) { bytes_.resize(bytes_.size() + size); }
    void pipe(const std::u16string& name);
    void serverLength(const JnlOwner& owner) {
        ok_ &= owner.server.size() <= 0xFF;
        number(static_cast<std::uint8_t>(owner.server.size()));
    }
    void place(const std::u16string& name) { range(0, name.size()); }
    void place(const std::u16string& name, const JnlOwner& owner) {
        place(name);
        range(name.size(), owner.server.size() + owner.node.size());
    }
    void text(const std::u16string& name, const JnlOwner& owner) { put(name + owner.server + owner.node); }
    void text(const std::u16string& name) { put(name); }
    void lastName(const std::u16string& name) { put(name); }

    // Empty when a name is too long to travel: it is never cut.
    std::vector<std::uint8_t> finish();

private:
    void units(std::u16string_view text);
    void range(std::size_t offset, std::size_t length);
    void put(const std::u16string& text);

    std::vector<std::uint8_t> bytes_;
    bool ok_ = true;
};

class JnlVerbReader {
public:
    explicit JnlVerbReader(ByteView verb) : bytes_(verb, ByteOrder::little) { bytes_.skip(jnlHeader); }

    template <class T>
    void number(T& value) {
        if constexpr (sizeof(T) == 1) value = static_cast<T>(bytes_.u8());
        if constexpr (sizeof(T) == 2) value = static_cast<T>(bytes_.u16());
        if constexpr (sizeof(T) == 4) value = static_cast<T>(bytes_.u32());
        if constexpr (sizeof(T) == 8) value = static_cast<T>(bytes_.u64());
    }
    void gap(std::size_t size) { bytes_.skip(std::min(size, bytes_.left())); }
    void pipe(std::u16string& name);
    void serverLength(const JnlOwner&) { serverLength_ = bytes_.u8(); }
    void place(const std::u16string&) { name_ = range(); }
    void place(const std::u16string& name, const JnlOwner&) {
        place(name);
        owner_ = range();
    }
    void text(std::u16string& name, JnlOwner& owner);
    void text(std::u16string& name) { name = part(bytes_.position(), name_); }
    void lastName(std::u16string& name);  // up to its null

    bool ok() const { return bytes_.ok(); }

private:
    struct Range {
        std::size_t offset = 0, length = 0;
    };
    Range range();
    std::u16string part(std::size_t start, Range range);

    ByteReader bytes_;
    std::size_t serverLength_ = 0;
    Range name_, owner_;
};

// --- Requests ---

struct JnlFileSpaceID {  // and QueryObj
    JnlVerbId id = JnlVerbId::fileSpaceID;
    std::u16string responsePipe;
    std::uint32_t code = 0;  // JnlEventCode 4 or 5; of QueryObj JnlVerbEventType 15 to 17
    std::u16string name;
    JnlOwner owner;

    void fields(auto& field) {
        field.pipe(responsePipe);
        field.serverLength(owner);
        field.gap(3);
        field.number(code);
        field.place(name, owner);
        field.text(name, owner);
    }
};

struct JnlQueryIncNeeded {
    static constexpr JnlVerbId id = JnlVerbId::queryIncNeeded;
    std::u16string responsePipe;
    std::u16string name;
    JnlOwner owner;
    std::uint32_t action = 2;  // 2 lists, 1 counts

    void fields(auto& field) {
        field.pipe(responsePipe);
        field.serverLength(owner);
        field.gap(1);
        field.place(name, owner);
        field.gap(2);
        field.number(action);
        field.text(name, owner);
    }
};

struct JnlNotifyVerb {
    static constexpr JnlVerbId id = JnlVerbId::notify;
    JnlVerbEventType event{};
    std::uint32_t objectType = 0;  // 1 file, 2 directory, 0 anything else
    std::int64_t insertTime = 0, objectTime = 0;
    std::u16string name;
    JnlOwner owner;

    void fields(auto& field) {
        field.number(event);
        field.number(objectType);
        field.number(insertTime);
        field.number(objectTime);
        field.gap(8);
        field.serverLength(owner);
        field.gap(1);
        field.place(name, owner);
        field.text(name, owner);
        field.gap(2);
    }
};

struct JnlPipeVerb {  // Signon, Ping, PipeClose
    JnlVerbId id = JnlVerbId::signon;
    std::u16string pipe;

    void fields(auto& field) { field.pipe(pipe); }
};

struct JnlLockVerb {  // and UnlockJournal
    JnlVerbId id = JnlVerbId::lockJournal;
    std::u16string responsePipe;
    std::int64_t timestamp = 0;
    std::uint16_t duration = 0;  // seconds
    std::u16string name;

    void fields(auto& field) {
        const bool locks = id == JnlVerbId::lockJournal;
        field.pipe(responsePipe);
        field.number(timestamp);
        if (locks) field.number(duration);
        field.place(name);
        field.text(name);
        if (!locks) field.gap(2);
    }
};

struct JnlCloseSession {
    static constexpr JnlVerbId id = JnlVerbId::closeSession;
    void fields(auto& field) { field.gap(4); }
};

// --- Responses ---

struct JnlFileSpaceIDResp {
    static constexpr JnlVerbId id = JnlVerbId::fileSpaceIDResp;
    std::uint32_t state = 0;  // JnlEventCode 0 to 3
    void fields(auto& field) { field.number(state); }
};

struct JnlQueryObjResp {
    static constexpr JnlVerbId id = JnlVerbId::queryObjResp;
    JnlVerbEventType action{};
    std::uint32_t entryType = 0;  // 0 none, 1 file, 2 directory
    std::int64_t insertTime = 0, objectTime = 0;
    std::uint32_t hitCount = 0;
    std::u16string name;

    void fields(auto& field) {
        field.number(action);
        field.number(entryType);
        field.number(insertTime);
        field.number(objectTime);
        field.number(hitCount);
        field.gap(4);
        field.lastName(name);
        field.gap(4);
    }
};

struct JnlQueryIncNeededResp {
    static constexpr JnlVerbId id = JnlVerbId::queryIncNeededResp;
    std::uint32_t count = 0;
    std::u16string name;
    void fields(auto& field) {
        field.number(count);
        field.lastName(name);
    }
};

struct JnlPingResp {
    static constexpr JnlVerbId id = JnlVerbId::pingResp;
    template <class Fields>
    void fields(Fields&) {}
};

struct JnlLockJournalResp {
    static constexpr JnlVerbId id = JnlVerbId::lockJournalResp;
    std::uint16_t result = 0;
    void fields(auto& field) {
        field.number(result);
        field.gap(2);
    }
};

struct JnlSignonResp {
    static constexpr JnlVerbId id = JnlVerbId::signonResp;
    std::int32_t result = 0;
    std::u16string sessionPipe;
    void fields(auto& field) {
        field.number(result);
        field.pipe(sessionPipe);
    }
};

// --- Both ways ---

// Empty for a name that is too long.
std::vector<std::uint8_t> jnlBytes(auto verb) {
    JnlVerbWriter writer(verb.id);
    verb.fields(writer);
    return writer.finish();
}

inline JnlVerbId jnlIdOf(ByteView verb) {
    return verb.size() < jnlHeader ? JnlVerbId() : JnlVerbId{verb[4]};
}

// False for another verb and for one that does not hold what it says. The id of `verb` says which of
// those with one layout is meant.
bool jnlRead(ByteView bytes, auto& verb) {
    if (jnlIdOf(bytes) != verb.id) return false;
    JnlVerbReader reader(bytes);
    verb.fields(reader);
    return reader.ok();
}

// What a client accepts: a response with the length that belongs to it. The reason stands in the log.
bool isValidVerb(std::uint8_t id);
bool validateResponseVerb(ByteView verb);

}  // namespace zar
