/*
 * Builds and takes apart the verbs of the journal pipes and judges whether a response may be
 * accepted. The writer appends field after field and notes a name that does not fit in ok_, which
 * no later call sets back, so finish() gives a complete verb or nothing. The reader takes the same
 * fields in the same order and keeps the places and the server length until text() needs them.
 * validateResponseVerb() looks at the length before it relies on fixed offsets, and logs why it
 * refuses.
 */
#include "journal/verbs.h"

#include <algorithm>
#include <iterator>

#include "base/files/log_file.h"
#include "base/text/format.h"
#include "base/text/utf16_bytes.h"
#include "platform/little_endian.h"

namespace zar {
namespace {

constexpr std::size_t longestText = 0xFFFF;  // offsets and lengths have 16 bits

std::u16string textOf(ByteView bytes) {
    ByteReader reader(bytes);
    return takeUtf16(reader, bytes.size() / 2);
}

// Up to its null; nothing without one.
std::optional<std::u16string> endedText(ByteView bytes) {
    std::u16string text = textOf(bytes);
    const std::size_t end = text.find(u'\0');
    if (end == text.npos) return std::nullopt;
    text.resize(end);
    return text;
}

// Gives false, so that a check can log and fail in one expression: `fits || refuse(...)`.
template <class... Values>
bool refuse(const char* format, const Values&... values) {
    (void)errorLogWrite(formatNarrow(format, values...));
    return false;
}

}  // namespace

std::string_view jnlVerbName(std::uint8_t id) {
    // The id is the index, so the order has to follow JnlVerbId. 255 lies outside the table and is
    // answered apart; 17 to 254 get the name of 0.
    static constexpr std::string_view names[] = {
        "unknown",        "FileSpaceID",        "FileSpaceIDResp", "QueryObj",  "QueryObjResp", "Notify",
        "QueryIncNeeded", "QueryIncNeededResp", "PipeClose",       "Ping",      "PingResp",     "LockJournal",
        "UnlockJournal",  "LockJournalResp",    "Signon",          "SigonResp", "CloseSession"};
    if (id == static_cast<std::uint8_t>(JnlVerbId::shutdown)) return "Shutdown";
    return id < std::size(names) ? names[id] : names[0];
}

std::string_view jnlEventName(JnlEventCode code) {
    static constexpr std::string_view names[] = {"journalValid",
                                                 "journalInvalidActive",
                                                 "journalInActive",
                                                 "FSNotJournaled",
                                                 "isNotEntireFilespace",
                                                 "isEntireFilespaceIncr",
                                                 "successfulFilespaceIncr",
                                                 "addJournalEntry",
                                                 "deleteJournalEntry",
                                                 "deleteRestoreEntry",
                                                 "resetJournal",
                                                 "addExpireDirEntry",
                                                 "deleteExpireDirEntry",
                                                 "deleteAllExpireDir",
                                                 "expireDirEntryList",
                                                 "expireDirEntryCount",
                                                 "renameDirOldName",
                                                 "renameDirNewName",
                                                 "expireObject",
                                                 "backupFileorDir",
                                                 "attribChange",
                                                 "noMoreEntries",
                                                 "journalReadError",
                                                 "journalQueryInProgress",
                                                 "journalQueryResults",
                                                 "journalQueryHeartbeat",
                                                 "journalQueryFailure",
                                                 "startingInitialBackup",
                                                 "ignoreEvent"};
    const auto number = static_cast<std::size_t>(code);
    return number < std::size(names) ? names[number] : "unknown";
}

bool isValidEventType(std::uint32_t type) {
    // The type is unsigned, so one comparison with the highest value, 23, is enough. A type added
    // behind resetJournal has to take its place here.
    return type <= static_cast<std::uint32_t>(JnlVerbEventType::resetJournal);
}

// --- Writing ---

void JnlVerbWriter::pipe(const std::u16string& name) {
    // The end is fixed before anything is written: the field takes 512 bytes whatever the name,
    // and resize() fills the rest with zeros. 255 units are the most, as the reader needs a null
    // behind them.
    const std::size_t end = bytes_.size() + 2 * jnlPipeName;
    ok_ &= name.size() < jnlPipeName;
    if (ok_) units(name);
    bytes_.resize(end);
}

void JnlVerbWriter::units(std::u16string_view text) {
    for (const char16_t unit : text) number(unit);
}

void JnlVerbWriter::range(std::size_t offset, std::size_t length) {
    // Checked before the casts, which would turn 0x10000 into 0. For a name of 4 units and an
    // owner of 7, place() comes here with 0, 4 and then with 4, 7.
    ok_ &= offset <= longestText && length <= longestText;
    number(static_cast<std::uint16_t>(offset));
    number(static_cast<std::uint16_t>(length));
}

void JnlVerbWriter::put(const std::u16string& text) {
    // Name, server and node count together here. For lastName(), which goes without place(), this
    // is the only check of the length.
    ok_ &= text.size() <= longestText;
    units(text);
    gap(2);
}

std::vector<std::uint8_t> JnlVerbWriter::finish() {
    if (!ok_) return {};
    // The length includes the header and is known only now; the constructor left room for it in
    // front. The bytes are moved out, so a writer is good for one verb.
    setLittleEndian(bytes_.data(), static_cast<std::uint32_t>(bytes_.size()));
    return std::move(bytes_);
}

// --- Reading ---

void JnlVerbReader::pipe(std::u16string& name) {
    std::optional<std::u16string> text = endedText(bytes_.take(2 * jnlPipeName));
    if (!text) bytes_.fail();
    name = text.value_or(std::u16string());
}

JnlVerbReader::Range JnlVerbReader::range() {
    const std::size_t offset = bytes_.u16();
    return {offset, bytes_.u16()};
}

std::u16string JnlVerbReader::part(std::size_t start, Range range) {
    // Offsets and lengths count units of two bytes from where the names begin: {4, 7} means the 14
    // bytes from start + 8.
    return textOf(bytes_.part(start + 2 * range.offset, 2 * range.length));
}

void JnlVerbReader::text(std::u16string& name, JnlOwner& owner) {
    text(name);
    // Counted from the same position as the name, so reading the name must not have moved it.
    // Server and node come as one run: "SRVNODE" with a server length of 3 gives "SRV" and "NODE".
    const std::u16string both = part(bytes_.position(), owner_);
    // substr() throws when it starts behind the end, so a server length that is too great has to
    // fail the verb first. The owner then keeps its old value.
    if (serverLength_ > both.size()) bytes_.fail();
    if (!bytes_.ok()) return;
    owner = {both.substr(0, serverLength_), both.substr(serverLength_)};
}

void JnlVerbReader::lastName(std::u16string& name) {
    // No length is given for this name, so all whole units left are taken and cut at the first
    // null. The last gap of QueryObjResp is taken along, and gap() then finds nothing to skip.
    // Without a null the name is empty, but the verb does not fail.
    std::optional<std::u16string> text = endedText(bytes_.take(bytes_.left() / 2 * 2));
    name = text.value_or(std::u16string());
}

// --- Responses ---

bool isValidVerb(std::uint8_t id) {
    using enum JnlVerbId;
    // validateResponseVerb() has a case for each of these; the two have to stay in step.
    constexpr JnlVerbId responses[] = {fileSpaceIDResp, queryObjResp,    queryIncNeededResp,
                                       pingResp,        lockJournalResp, signonResp};
    return std::ranges::find(responses, JnlVerbId{id}) != std::end(responses);
}

bool validateResponseVerb(ByteView verb) {
    ByteReader bytes(verb, ByteOrder::little);
    const std::size_t length = verb.size();
    const auto hasLength = [&](std::size_t expected, const char* name) {
        return length == expected ||
               refuse("validateResponseVerb(): Invalid verb length %d in %s, expected %d .\n", length, name,
                      expected);
    };
    // A name as long as the verb leaves room for, `empty` being the length without one.
    const auto hasName = [&](std::size_t start, std::size_t empty, const char* name) {
        // The callers see to it that length is not below `empty`, or the subtraction would wrap. A
        // QueryObjResp of 54 bytes leaves (54 - 46) / 2 = 4 units, sought with their null in the
        // 10 bytes from 40.
        const std::size_t expected = (length - empty) / 2;
        if (expected > jnlLongestName)
            return refuse("validateResponseVerb(): Invalid varchar data size %d in %s Verb, expected %d .\n",
                          expected, name, jnlLongestName);
        const auto text = endedText(verb.subspan(start, 2 * (expected + 1)));
        if (!text) return refuse("validateResponseVerb(): Invalid varchar data detected in %s Verb.\n", name);
        return text->size() == expected ||
               refuse("validateResponseVerb(): Invalid varchar data size %d in %s Verb, expected %d .\n",
                      text->size(), name, expected);
    };
    switch (jnlIdOf(verb)) {
        case JnlVerbId::fileSpaceIDResp: {
            if (!hasLength(12, "FileSpaceIDRespVerb")) return false;
            bytes.moveTo(8);
            const std::uint32_t state = bytes.u32();
            return state <= 3 ||
                   refuse("validateResponseVerb(): Invalid journal state %d in FileSpaceIDRespVerb .\n",
                          state);
        }
        case JnlVerbId::queryObjResp: {
            // Action and type lie in bytes 8 to 15, so shorter verbs have to go before these are
            // read. hasLength() can only fail here and logs the reason.
            if (length < 46) return hasLength(46, "QueryObjResp verb");
            bytes.moveTo(8);
            const std::uint32_t action = bytes.u32(), type = bytes.u32();
            if (type > 2)
                return refuse("validateResponseVerb(): Invalid entry type %d in QueryObjRespVerb .\n", type);
            // 46 bytes are the header and numbers (40), the null of an empty name (2) and the gap
            // behind it (4).
            if (type == 0 && !hasLength(46, "QueryObjResp verb")) return false;
            if (type != 0 && length <= 46)
                return refuse(
                    "validateResponseVerb(): Invalid verb size %d in QueryObjResp Verb, must be at least %d "
                    ".\n",
                    length, 46);
            if (type != 0 && !hasName(40, 46, "QueryObjResp")) return false;
            return isValidEventType(action) ||
                   refuse("validateResponseVerb(): Invalid action %d in QueryObjResp Verb.\n", action);
        }
        case JnlVerbId::queryIncNeededResp:
            // The name begins behind header and count, at 12, and 14 is the length with its null
            // alone. Anything shorter goes to hasLength(), which refuses it.
            return length > 14 ? hasName(12, 14, "QueryIncNeededResp")
                               : hasLength(14, "QueryIncNeededResp verb");
        case JnlVerbId::pingResp:
            return hasLength(8, "PingResp Verb");
        case JnlVerbId::lockJournalResp:
            return hasLength(12, "LockJournalResp Verb");
        case JnlVerbId::signonResp: {
            if (!hasLength(524, "SignonResp Verb")) return false;
            JnlSignonResp response;
            // A signon with a result other than 0 may lack a readable pipe name. This works
            // because fields() reads the result before the pipe, so it is filled even when the
            // pipe makes jnlRead() fail.
            return jnlRead(verb, response) || response.result != 0 ||
                   refuse("validateResponseVerb(): Invalid pipename field in SignonResp Verb.\n");
        }
        default:
            // Requests end up here, and so do verbs shorter than the header, for which jnlIdOf()
            // gives 0.
            return refuse("validateResponseVerb(): Invalid verb 0x%02x .\n",
                          static_cast<unsigned>(jnlIdOf(verb)));
    }
}

}  // namespace zar
