// What the server answers to a query for objects, backed up or archived: one for each call.
//
//     if (Rc rc = cuBackQryEnh(session, {.spec = spec, .objType = ObjType::file}); rc.failed()) return rc;
//     return forEachAnswer(BackupAnswers(session), [&](const BackupObject& object) { use(object); });
//
// Whoever takes them by itself and stops earlier leaves nothing behind: the rest is read away.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "base/codes.h"
#include "base/text/bytes.h"
#include "base/text/ds_date.h"
#include "object/attributes.h"
#include "options/policy/policy_object.h"
#include "session/conversation/answer_loop.h"
#include "verbs/version_record.h"
#include "wire/codes.h"
#include "wire/fields.h"

namespace zar {

class SessionObject;

// One for all answers to a query: its texts keep their memory.
struct BackupObject {
    std::uint32_t fsID = 0;              // 0 in answers to cuBackActiveQry
    std::u16string hl, ll;               // `ll` begins with the delimiter, `hl` does not end with it
    attrib_t attrib;                     // bound to its management class
    std::optional<attrib_t> baseAttrib;  // of the base of a delta
    qryRespObj_t record;
    std::uint8_t mediaClass = 0;
    bool isGroupLeader = false;
    bool isDefunct = false;      // only the name is left
    std::u16string description;  // of an archived object
    std::uint8_t action = 0;     // that a reconciliation asks for
    ByteView objInfo;            // the attributes as they came; good until the next answer
};

class BackupAnswers {
public:
    // `members`: the groups of each object are wanted as well.
    enum class Members : bool { no, yes };
    explicit BackupAnswers(SessionObject& session, Members members = Members::no);

    // Objects whose attributes or names nobody could read. They are missing in what the
    // caller got, and a restore has to say so.
    std::size_t skipped() const { return skipped_; }

private:
    friend Rc cuGetBackQryResp(BackupAnswers& answers, BackupObject& object);
    friend Rc cuGetArchQryResp(BackupAnswers& answers, BackupObject& object);
    friend Rc cuGetPitReconQryResp(BackupAnswers& answers, BackupObject& object);

    struct Notes;  // the messages of one kind of query
    template <class Newest, class... Older>
    Rc next(BackupObject& object, const Notes& notes);
    template <class Verb>
    bool takeIf(BackupObject& object, Rc& result);
    Rc take(const auto& verb, BackupObject& object);
    Rc takeRecon(const auto& verb, BackupObject& object);
    Rc takeNames(const Text<VF_HL>& hl, const Text<VF_LL>& ll, BackupObject& object);
    void bind(std::uint32_t mgmtClass, std::uint32_t copyGroup, attrib_t& attrib);
    void trace(const BackupObject& object, std::u16string_view owner) const;

    AnswerLoop answers_;
    const TextRules rules_;
    const PolicySetPtr policy_;
    std::shared_ptr<const MgmtClass> lastClass_;
    std::uint32_t lastClassNumber_ = 0;
    const std::uint32_t appType_;
    const bool members_;
    std::size_t skipped_ = 0;
};

// rc::finished after the last object; abortReason::noMatch (2) when there is none, or the reason of the
// server's abort; rc::outOfSequence for a verb that doesn't belong here, which ends the conversation.
Rc cuGetBackQryResp(BackupAnswers& answers, BackupObject& object);
Rc cuGetArchQryResp(BackupAnswers& answers, BackupObject& object);

// All that are left, one after another. To have none is no failure.
Rc forEachAnswer(BackupAnswers answers, auto use) {
    BackupObject object;
    Rc rc;
    while ((rc = cuGetBackQryResp(answers, object)).ok()) use(object);
    return rc == rc::finished || rc == Rc(abortReason::noMatch) ? rc::success : rc;
}

// Answers to cuPitReconQry. With the action reconNameOnly an object may have no attributes.
Rc cuGetPitReconQryResp(BackupAnswers& answers, BackupObject& object);
inline constexpr std::uint8_t reconNameOnly = 1;

}  // namespace zar
