// The server's answer to a request for some objects of the restore list.
//
//     BatchAnswer answer(restObj, batch);
//     rc = answer.receive();                             after cuObjRtrv for the same objects
//     for (const ObjectFailure& failure : answer.failures()) ...
//
// Entries with which nothing more is to be done are marked `ignore`, and `restored` when the object
// stands. One that the server did not send is neither marked nor among the failures.
#pragma once

#include <algorithm>
#include <cstddef>
#include <span>
#include <vector>

#include "base/codes.h"
#include "restore/failure_actions.h"
#include "restore/receiving/receiving.h"

namespace zar {

struct ObjectFailure {
    restListEntry* entry;
    ObjectResult result;
    Verdict verdict;
};

class BatchAnswer final : public ExpectedObjects {
public:
    // With the bases that the objects need.
    BatchAnswer(restoreObj& restObj, std::span<restListEntry* const> batch)
        : restObj_(restObj),
          isAlone_(std::ranges::count(batch, false, &restListEntry::isBase) == 1),
          batch_(batch) {}

    // 0 when the server committed, else the first failure that ended the answer. Afterwards the
    // server's transaction has been read to its end, while the session lives. But after
    // rc::abortedByUser nobody waits for the rest of a large object: the session is closed
    // (breakOff), and the next checkSession opens it again.
    Rc receive();

    // In the order in which the objects came. One with Verdict::stop is the last.
    const std::vector<ObjectFailure>& failures() const { return failures_; }

    Rc begin(const VerbView& verb, NextObject& next) override;
    Rc end(restListEntry& entry, const ObjectResult& result) override;

private:
    MetAt asked() const { return isAlone_ ? MetAt::alone : MetAt::batch; }
    std::uint64_t nextId() const;
    Rc objectBegins(std::uint64_t id, ByteView keyField, NextObject& next);
    Verdict judge(const ObjectResult& result) const;

    restoreObj& restObj_;
    const bool isAlone_;
    const std::span<restListEntry* const> batch_;
    std::size_t next_ = 0;  // the server keeps the order of the request
    bool over_ = false;
    std::vector<ObjectFailure> failures_;
};

}  // namespace zar
