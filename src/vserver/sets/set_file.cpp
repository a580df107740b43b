#include "vserver/sets/set_file.h"

#include <array>
#include <span>
#include <utility>

#include "base/files.h"
#include "platform/files.h"
#include "session/transaction.h"
#include "wire/all_verbs.h"

namespace zar {

bool isBackupSet(std::u16string_view path) {
    FileHandle file;
    std::array<std::uint8_t, extendedHeader> start;
    std::size_t size = 0;
    return psFileOpen(file, path, GENERIC_READ, FILE_SHARE_READ, OPEN_EXISTING).ok() &&
           psFileReadFull(file, start, size).ok() && size == start.size() &&
           verbHeaderSize(std::span(start).first<shortHeader>()) == extendedHeader &&
           ByteReader(std::span(start).subspan(4)).u32() == verb::ObjectSetInsNorm::code;
}

Rc BackupSetFile::begin(std::u16string_view path) {
    return file_.begin(path, FileReplacement::Readers::owner);
}

Rc BackupSetFile::add(SessionObject& session, ObjectSetRestoreRequest request) {
    request.pitDate = moment_;
    if (const Rc rc = cuObjNoQryRestore(session, request); rc.failed()) return rc;
    ReceivedVerb verb;
    Rc result;
    while (true) {
        if (const Rc rc = session.receiveVerb(verb); rc.failed()) return rc;
        if (verb.is<verb::EndObjectNoQueryRestore>()) return result;
        if (verb::EndTxn end; verb.read(end).ok()) {
            result = voteResult(end.vote, end.abortReasonCode);
            if (const Rc rc = cuEndTxnResp(session, Vote::commit, false); rc.failed()) return rc;
        } else if (const Rc rc = put(verb.view()); rc.failed()) {
            session.breakOff();  // the rest may be long
            return rc;
        }
    }
}

Rc BackupSetFile::commit() {
    if (const Rc rc = file_.write(waiting_); rc.failed()) return rc;
    return file_.commit();
}

Rc BackupSetFile::put(const VerbView& verb) {
    constexpr std::uint8_t noData = 5;
    if (const auto header = readVerb<verb::ObjectSetInsNorm>(verb)) {
        if (!moment_.isZero()) return {};  // it stands at the beginning
        moment_ = header->generationDate;
    } else if (const auto object = readVerb<verb::ObjectInsNorm>(verb)) {
        // Whoever finds the set would find the key beside what it has enciphered.
        staysOut_ = !object->clientEncrKey.bytes.empty();
        leftOut_ += staysOut_;
        files_ += !staysOut_ && object->objType != ObjType::directory &&
                  object->objType != ObjType::filespace && object->isGroupLeader == 0;
    } else if (const auto end = readVerb<verb::EndObjData>(verb)) {
        damaged_ += !staysOut_ && end->abortReasonCode != 0 && end->abortReasonCode != noData;
        if (std::exchange(staysOut_, false)) return {};
    }
    return staysOut_ ? rc::success : write(verb.bytes());
}

Rc BackupSetFile::write(ByteView bytes) {
    constexpr std::size_t together = 1024 * 1024;
    bytes_ += bytes.size();
    waiting_.insert(waiting_.end(), bytes.begin(), bytes.end());
    if (waiting_.size() < together) return {};
    const Rc rc = file_.write(waiting_);
    waiting_.clear();
    return rc;
}

}  // namespace zar
