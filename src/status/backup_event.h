// What the workers of a backup report to their tasklet status.
#pragma once

#include <array>
#include <atomic>
#include <cstdint>
#include <string>
#include <string_view>

#include "base/rc.h"
#include "base/secret.h"
#include "object/file_spec.h"
#include "status/add_codes.h"
#include "status/tasklet_messages.h"

namespace zar {

enum class BackupNews : std::uint16_t {
    started = 64,
    committed = 65,
    failed = 66,
    inspected = 68,
    sent = 69,
    waiting = 70,  // a question, or with a result only shown
    reopenBegins = 72,
    reopenTells = 73,
    reopenWaits = 80,
    reopenSucceeded = 81,
    reopenFailed = 82,
    keyWanted = 84,  // a question
    recoveryMedia = 85,
    fsRename = 86,  // a question
    journaled = 89,
    assigned = 96,
    cacheAdded = 97,
    cacheHandled = 98,
    cacheLoaded = 99,
    cachePassDone = 100,
    withdrawn = 101,  // an inspected object does not count after all
    inspectedGroup = 102,
    inspectedSnapDiff = 103,
    vmTaskProgress = 104,
    vmTaskState = 105,
};

// One record for all news; each fills what it has to say.
struct BackupEvent {
    AddCode action = AddCode::none;  // of the object in its transaction
    const fileSpec_t* spec = nullptr;
    std::uint64_t size = 0;
    std::uint16_t objectType = 0;  // attrib_t::type
    Rc result;

    bool ofJournal = false;
    bool ofDifferences = false;  // between two snapshots: such requests count their objects apart
    bool ofVolume = false;       // whose files nobody has inspected
    bool encrypted = false;
    bool skipped = false;     // by choice, so it is no failure
    bool uncounted = false;   // a member that its group counts
    bool inFileList = false;  // counts as inspected when it fails
    bool systemObject = false;
    bool changedWhileRead = false;  // and was committed all the same

    std::uint32_t count = 0, secondCount = 0;  // objects of the transaction or group
    std::uint64_t bytesPreCompress = 0, bytesPostCompress = 0;
    LanFreeCounters lanFree{};
    std::array<std::uint64_t, 4> dedup{};
    std::uint64_t dedupExtents = 0;
    std::uint32_t groupAssigned = 0;

    bool subfile = false;  // sent as a difference of deltaSize to an earlier version
    std::uint64_t deltaSize = 0, fullSize = 0;

    Rc localDelete;                // how removing the local file after the commit went, for actions that do
    std::uint64_t value = 0;       // key id, progress or state
    Secret* enteredKey = nullptr;  // with keyWanted: takes the answer
    std::uint32_t detail = 0;      // with fileSpaceWaits the minutes
    std::u16string_view reason;    // with reopenTells
    std::atomic<std::uint32_t>* requestFailures = nullptr;  // counted up when the object failed
};

// Data on its way; reported often.
struct Transfer {
    enum class Kind : std::uint8_t {
        network = 16,      // bytes that went to the server, and the time it took
        fileRead = 18,     // bytes read from the object
        wholeObject = 34,  // an object that somebody else moved, with its percentage
        time = 40,         // time without bytes
    };
    Kind kind = Kind::network;
    bool ofObject = false;  // network bytes that belong to the current object
    std::uint64_t bytes = 0;
    std::uint64_t known = 0;  // bytes of the object since the last time that the server had already
    double microseconds = 0;
    std::uint8_t percentage = 0;
};

// A change of what the worker does.
struct StatusChange {
    // Plug-ins may send other numbers.
    enum class To : std::uint32_t {
        same = 0,  // with a text
        systemObjectBegins = 6,
        systemObject = 7,
        requestEnded = 8,
        snapDiffQuery = 9,
        operationPrepares = 10,  // one of the server
        text = 11,
        operationMoves = 12,
        operationFinishes = 13,
        journalBackup = 14,
        requestAborted = 32,
        writersWait = 33,
        systemCommand = 36,
        volume = 38,  // `selector`: it is copied, read, written, checked
        cacheBegins = 39,
        serverWaits = 40,
        snapDiffEnded = 48,
    };
    To to = To::same;
    std::uint32_t argument = 0, secondArgument = 0;
    std::u16string_view text, secondText;
    std::uint32_t selector = 0;
    const fileSpec_t* spec = nullptr;
    std::int32_t value = 0, secondValue = 0;
    std::u16string_view extraText;
    std::uint32_t number = 0;
    std::uint64_t largeNumber = 0;
};

}  // namespace zar
