// What a restore asks the server for next: as many objects of its list as one request may name.
// An object that needs a decision of the user comes alone.
//
//     NextBatch next(restObj);
//     while (next.take()) ask(next.batch());
#pragma once

#include <cstddef>
#include <cstdint>
#include <deque>
#include <vector>

#include "restore/restore_object.h"
#include "restore/writing/object_questions.h"

namespace zar {

class NextBatch {
public:
    explicit NextBatch(restoreObj& restObj) : restObj_(restObj), list_(restObj.list) {}

    // False at the end of the list. The entries of the batch before go.
    bool take();
    const std::vector<restListEntry*>& batch() const { return batch_; }
    // Met on the way, and nothing that the server could be asked for.
    struct Refused {
        const restListEntry* entry;
        Rc why;
    };
    const std::vector<Refused>& refused() const { return refused_; }

    // Of the whole list: something was wanted, if only to find it excluded.
    bool triedAny() const { return triedAny_; }
    // Places in the list of the directories that get their dates now. There is no batch afterwards.
    const std::vector<std::size_t>& directories();

private:
    bool refuseTaken();
    static Rc check(const restListEntry& entry);
    bool isInTheWay(const restListEntry& entry);
    void noteDirectories();

    restoreObj& restObj_;
    const RestoreList& list_;
    std::size_t at_ = 0;
    struct Taken {
        restListEntry entry;
        std::size_t place;
    };
    std::deque<Taken> taken_;  // what the batch points to
    std::vector<restListEntry*> batch_;
    std::vector<Refused> refused_;
    std::vector<std::size_t> directories_;
    bool begins_ = true, triedAny_ = false;
    TakenPlaces places_;
};

}  // namespace zar
