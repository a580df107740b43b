// The verbs that change something, carried out one by one inside the SQL
// transaction of their commit.
#pragma once

#include <cstdint>
#include <map>
#include <vector>

#include "base/bytes.h"
#include "storage/object_changes.h"
#include "storage/pending_changes.h"
#include "wire/all_verbs.h"

namespace zar {

// The verbs that this server carries out.
using ChangeVerbList =
    VerbList<verb::BackInsNormEnhanced, verb::BackInsEnhanced, verb::BackInsNorm, verb::BackIns,
             verb::BackDel, verb::BackUpd, verb::BackRebind, verb::BackRename, verb::BackRenameEnhanced,
             verb::ObjectDel, verb::GroupHandler, verb::FSAdd, verb::FSDel, verb::FSUpd, verb::FSUpdEx,
             verb::FSUpdEnhanced, verb::OpenReg, verb::VerUpd>;
// Whether data may follow the verb.
bool isInsert(std::uint32_t code);

class ChangeVerbs {
public:
    ChangeVerbs(ObjectCatalogue& catalogue, const ChangeContext& context);

    // 0, or the reason why the transaction can't be committed.
    std::uint16_t carryOut(const VerbView& verb, const StoredStream& stream);
    std::uint16_t finish();
    std::uint64_t leader() const { return leader_; }

private:
    template <class Verb>
    std::uint16_t read(const VerbView& view, const StoredStream& stream);

    // Inserts
    std::uint16_t apply(const verb::BackIns& verb);
    std::uint16_t apply(const verb::BackInsEnhanced& verb);
    std::uint16_t apply(const verb::BackInsNorm& verb);
    std::uint16_t apply(const verb::BackInsNormEnhanced& verb);
    template <class Verb>
    std::uint16_t insertByNumber(const Verb& verb, NewVersion& version);
    template <class Verb>
    std::uint16_t insertByName(const Verb& verb, NewVersion& version);
    std::uint16_t insert(NewVersion& version);

    // Other changes to objects
    std::uint16_t apply(const verb::BackDel& verb);
    std::uint16_t apply(const verb::BackUpd& verb);
    std::uint16_t apply(const verb::BackRebind& verb);
    std::uint16_t apply(const verb::BackRename& verb);
    std::uint16_t apply(const verb::BackRenameEnhanced& verb);
    std::uint16_t apply(const verb::ObjectDel& verb);
    std::uint16_t apply(const verb::GroupHandler& verb);

    // File spaces
    std::uint16_t apply(const verb::FSAdd& verb);
    std::uint16_t apply(const verb::FSDel& verb);
    std::uint16_t apply(const verb::FSUpd& verb);
    std::uint16_t apply(const verb::FSUpdEx& verb);
    std::uint16_t apply(const verb::FSUpdEnhanced& verb);
    template <class Verb>
    std::uint16_t update(const Verb& verb);

    // Passwords
    std::uint16_t apply(const verb::OpenReg& verb);
    std::uint16_t apply(const verb::VerUpd& verb);

    // The file space, when it belongs to the session's node.
    std::uint16_t own(std::uint32_t fileSpace, StoredFileSpace*& record);
    std::uint16_t ownByName(ByteView name, StoredFileSpace*& record);

    ObjectCatalogue& catalogue_;
    const ChangeContext& context_;
    const Seconds now_;
    ObjectChanges objects_;
    StoredStream stream_;
    std::map<std::uint32_t, StoredFileSpace> fileSpaces_;

    // The group that inserted objects join.
    struct {
        GroupAction action{};
        std::uint8_t type = 0;
        std::uint64_t leader = 0;
        std::vector<std::uint64_t> waiting;  // members of a leader that is still to come
    } group_;
    std::uint64_t leader_ = 0;
};

}  // namespace zar
