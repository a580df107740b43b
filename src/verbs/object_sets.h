// Sets of objects that the server keeps apart from a node's inventory, as backup sets: questions
// about them, with their answers. A set lies on volumes of its own, and the server asks for the
// next one while it answers:
//
//     SetVolumes volumes{.name = u"C:\\sets\\may", .next = askPerson};
//     std::vector<ObjectSet> sets;
//     if (Rc rc = hlQryBackupSet(session, {.name = u"MAY"}, volumes, sets); rc.failed()) return rc;
#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <string_view>
#include <vector>

#include "base/codes.h"
#include "base/text/ds_date.h"
#include "object/file_spec.h"
#include "session/conversation/answer_loop.h"
#include "verbs/archive_queries.h"
#include "wire/codes.h"

namespace zar {

class SessionObject;

enum class VolumeOrder : std::uint8_t { first = 1, next = 2, last = 3 };

// Where a set lies.
struct SetVolumes {
    enum class Media : std::uint8_t { file = 1, tape = 2 };

    std::u16string name;
    Media media = Media::file;
    std::uint8_t number = 1;  // that the server asks for
    // Asked for every volume but the first one; may change name and media. With nobody to ask
    // the question ends with rc::systemError.
    std::function<Rc(VolumeOrder order, SetVolumes& volumes)> next = {};

    // Of one that the server keeps, which may have several. Others are named by their volumes alone.
    std::u16string_view setName() const {
        return name.find(u'\\') == name.npos ? std::u16string_view(name) : std::u16string_view();
    }
};
Rc cuAnswerVolumeQuestion(SessionObject& session, const VerbView& question, SetVolumes& volumes);
// For the AnswerLoop of a question about sets.
ConfirmPolicy answeringVolumes(SessionObject& session, SetVolumes& volumes);

Rc cuSendGetVolumeInfoResp(SessionObject& session, const SetVolumes& volume);

// --- Sets ---

inline constexpr std::uint8_t backupSetType = 7;

struct SetQuery {
    std::u16string_view node = {}, owner = {};  // empty: the session's, everybody
    std::u16string_view name = {};              // patterns
    std::u16string_view description = {};
    std::uint8_t type = backupSetType;
    DateRange inserted = {}, expires = {};
    std::uint8_t dataType = 0;
    bool withTocOnly = false;
};
Rc cuObjectSetQuery(SessionObject& session, const SetQuery& query);

struct ObjectSet {
    std::u16string nodeName, platform, domainName, name, description, command, language, serverName;
    std::u16string fsNames, nodeNames;  // lists
    std::uint8_t type = 0, dataType = 0, baseDataType = 0;
    bool hasToc = false;
    std::uint32_t retention = 0;
    dsDate generationDate;
    std::uint64_t objId = 0, baseObjId = 0;
    std::uint8_t protocol = 0;
};
Rc cuObjectSetQryResp(AnswerLoop& answers, SessionObject& session, ObjectSet& set);

// All sets that match; those of newer servers, which nobody here can read, are left out. rc::notOffered for a
// server that has no sets, rc::abortedByUser when it was told to stop.
Rc hlQryBackupSet(SessionObject& session, const SetQuery& query, SetVolumes& volumes,
                  std::vector<ObjectSet>& sets);

// --- Their descriptions ---

Rc cuObjectDescQry(SessionObject& session, const DescriptionQuery& query, std::uint8_t setType);
Rc cuObjectDescQryResp(AnswerLoop& answers, SessionObject& session, ArchiveDescription& description);
Rc hlQryUniqueObjDescr(SessionObject& session, const DescriptionQuery& query, std::uint8_t setType,
                       SetVolumes& volumes, std::vector<ArchiveDescription>& descriptions);

// --- What is in a set ---

// Its file spaces. cuGetFSQryResp reads the answers.
struct SetFileSpaceQuery {
    std::u16string_view node = {}, fsName = {}, setName = {};
    std::uint8_t volumeType = 0;
    bool keepCase = false;  // of the set's name
    Unicode unicode = Unicode::no;
};
Rc cuFSObjSetQry(SessionObject& session, const SetFileSpaceQuery& query);

// The sets that hold a file space. cuObjectSetQryResp reads the answers.
Rc cuObjectSetforFSQuery(SessionObject& session, std::u16string_view node, std::u16string_view fsName,
                         Unicode unicode = Unicode::no);

// Its objects. cuGetObjectSetTocResp (tables_of_contents.h) reads the answers.
struct SetContentsQuery {
    std::u16string_view setNode = {}, setOwner = {}, setName = {};
    std::uint8_t setType = backupSetType;
    std::u16string_view node = {}, owner = {};
    ObjType objType = ObjType::filesAndDirs;
    const fileSpec_t& spec;
};
Rc cuObjectSetContentsQuery(SessionObject& session, const SetContentsQuery& query);

}  // namespace zar
