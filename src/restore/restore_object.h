// restoreObj is what every step of a restore works with: the session, the list of objects,
// the party that hears of them and answers questions, and the buffers of the data. Each
// consumer thread has one; it belongs to one thread.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>

#include "base/codes.h"
#include "base/threads/crew.h"
#include "filespace/server_corr_table.h"
#include "reduction/key_ring.h"
#include "reduction/lzw.h"
#include "restore/choosing/restore_list.h"
#include "restore/global_data.h"
#include "restore/receiving/deltas.h"
#include "restore/restore_spec.h"
#include "restore/writing/database_logs.h"
#include "restore/writing/known_sources.h"
#include "settings/current_options.h"
#include "status/restore_event.h"
#include "wire/codes.h"

namespace zar {

class SessionObject;

class QzcRestoreController;

enum class RestoreMode : std::uint8_t { restore = 0, retrieve = 1 };

// What the consumers of a run have in common.
struct SharedByRun {
    std::shared_ptr<QzcRestoreGlobalData> globalData = std::make_shared<QzcRestoreGlobalData>();
    std::shared_ptr<DatabaseLogs> databaseLogs = std::make_shared<DatabaseLogs>();
    std::shared_ptr<KnownSources> sources = std::make_shared<KnownSources>();
    std::shared_ptr<keyRingObj> keyRing;  // null: encrypted objects can't be read
    QzcRestoreController* controller = nullptr;
};

// What became of the system objects of a run; a failure stays.
enum class SysStateResult : std::uint32_t { none = 0, restored = 956, failed = 957 };

class restoreObj {
public:
    restoreObj(std::shared_ptr<SessionObject> session, RestoreMode mode, restNotifyFunc notify,
               SharedByRun shared = {});

    std::shared_ptr<SessionObject> sessP;
    RestoreMode rpType;
    const SharedByRun shared;
    const Options options;

    // The query of the current request
    ObjState objState = ObjState::active;
    ObjType objType = ObjType::filesAndDirs;

    std::shared_ptr<ServerCorrTable> fileSpaces;  // of the node, once they were asked for

    RestoreList list;
    DeltaBases bases;

    // The current object
    restNotifyInfo notifyInfo;
    std::optional<std::shared_ptr<RestoredObjectListener>> listener;  // none yet: nobody has asked for it
    ReplaceAnswer replaceAnswer = ReplaceAnswer::ask;

    // Tells, or asks; the answer is 0 to go on, or one of answer.
    Rc notify(RestoreNews news, Rc value = {}, std::uint64_t count = 0, double elapsed = 0,
              std::uint32_t kind = 0);
    // Tells: 0 to go on, else the reason to stop.
    Rc report(RestoreNews news, Rc value = {}, std::uint64_t count = 0, double elapsed = 0,
              std::uint32_t kind = 0);
    // A line for people; a failure counts as one of an object.
    void tellText(std::u16string_view text, Rc failure = {});
    bool listens() const { return static_cast<bool>(notifyFunc); }
    restNotifyFunc notifyFunc;

    // Data of the current object
    cmExpandObj expander;
    const std::unique_ptr<std::uint8_t[]> dataMemory;  // few objects fill it: it begins with anything
    const std::span<std::uint8_t> dataBuffer;          // for expanded data

    Crew writers{u"Restore Writer", 4};  // of small objects, see write_behind.h

    Rc promptCode;  // what happens when the server must have a volume mounted: an answer about volumes

    void setSysStateResult(SysStateResult result);
    SysStateResult getSysStateResult() const { return sysStateResult_; }

private:
    SysStateResult sysStateResult_ = SysStateResult::none;
};

// Once for each object, before it begins: the answer for this one is open again, unless
// there is one for all.
void rcResetReplaceAnswer(restoreObj& restObj);

// The object that the following news are about.
void rpSetEntryNotifyInfo(restoreObj& restObj, const restListEntry& entry);

}  // namespace zar
