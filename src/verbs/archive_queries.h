// Questions for archived objects; cuGetArchQryResp in backup_answers.h reads the answers of
// the first. Each begins a transaction of its own, and the server ends it with the answers.
// After rc::nameTooLong or rc::invalidParameter a name could not travel, and nothing was sent.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "base/codes.h"
#include "base/text/ds_date.h"
#include "object/file_spec.h"
#include "session/conversation/answer_loop.h"
#include "wire/codes.h"
#include "wire/names.h"

namespace zar {

class SessionObject;

// Both ends count.
struct DateRange {
    dsDate from = {}, to = neverDate;
};

struct ArchiveQuery {
    const fileSpec_t& spec;  // "*" and "?" in path and name are wildcards
    ObjType objType = ObjType::filesAndDirs;
    std::u16string_view node = {};         // empty: the session's
    std::u16string_view owner = {};        // empty: everybody
    std::u16string_view description = {};  // a pattern; empty: any
    std::uint8_t ordering = 0;             // 1: in the order in which the server can restore them
    DateRange inserted = {}, expires = {};
    WildcardMode wildcards = DOENCODE;
    std::uint32_t mgmtClass = 0, copyGroup = 0;  // 0: all
};
Rc cuArchQry(SessionObject& session, const ArchiveQuery& query);

// The descriptions under which there are archives.
struct DescriptionQuery {
    std::u16string_view description = {};  // a pattern
    std::u16string_view node = {}, owner = {};
    DateRange inserted = {};
    Unicode unicode = Unicode::yes;
};
Rc cuArchDescQry(SessionObject& session, const DescriptionQuery& query);

struct ArchiveDescription {
    std::u16string description, fsName, owner;
    std::uint32_t fsID = 0;
    dsDate insDate;
    std::uint8_t version = 0;
    bool unicode = false;  // of its file space

    friend bool operator==(const ArchiveDescription&, const ArchiveDescription&) = default;
};
// One for each call. rc::finished at the end, rc::waitForVolume when `answers` refused to go on.
Rc cuGetArchDescQryResp(AnswerLoop& answers, SessionObject& session, ArchiveDescription& description);

// All that match, each once; none is no failure. rc::notOffered for a server without descriptions.
Rc hlQryArchDescr(SessionObject& session, const DescriptionQuery& query,
                  std::vector<ArchiveDescription>& descriptions);

}  // namespace zar
