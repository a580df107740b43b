// What the server sends for a restore: data verbs, object by object, which go to their places.
// Which objects those are, and when there are no more, knows whoever asked for them.
#pragma once

#include <cstdint>

#include "base/rc.h"
#include "base/secret.h"
#include "restore/choosing/restore_list.h"
#include "restore/restore_object.h"
#include "wire/header.h"

namespace zar {

// What a verb means that is neither data nor the end of an object.
struct NextObject {
    enum class Step : std::uint8_t { none, begins, partEnds, answerEnds };
    Step step = Step::none;

    // --- Of an object that begins ---
    restListEntry* entry = nullptr;  // stays until its end was told; null: its data is passed over
    Secret ownKey;                   // that came with it
    ReplaceAnswer replace = ReplaceAnswer::ask;
    bool mayWait = false;             // a small file may be written together with others
    bool comesOnce = false;           // nobody can be asked for it again
    std::uint64_t most = UINT64_MAX;  // bytes that may be passed over
};

// What became of an object.
struct ObjectResult {
    Rc rc;
    std::uint64_t bytes = 0;  // that came for it
    bool stands = false;      // it is at its place; `rc` is then about something beside its data
    bool atPlace = false;     // the failure was met there, not in what the server sent
    bool known = false;       // to the user, who was asked
};

class ExpectedObjects {
public:
    virtual ~ExpectedObjects() = default;

    // With answerEnds the result is the server's. Any other failure, here and of end, is a reason
    // to read no further.
    virtual Rc begin(const VerbView& verb, NextObject& next) = 0;
    virtual Rc end(restListEntry& entry, const ObjectResult& result) = 0;
    // After partEnds: all objects before it have ended, and those that could be restored stand.
    virtual Rc partStands() { return {}; }
    // Of the object that began last: the server tells it with its end.
    virtual void takeId(std::uint64_t) {}
};

// 0 when the answer came to a good end, else what ended it. No object is open any more then, none
// is left half written, and the end of each that stands was told.
Rc ReceiveAndProcessVerbs(restoreObj& restObj, ExpectedObjects& expected);

}  // namespace zar
