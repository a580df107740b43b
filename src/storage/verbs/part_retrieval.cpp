// Parts of objects on their way to a client.
#include <algorithm>

#include "base/codes.h"
#include "session/codes.h"
#include "session/session.h"
#include "storage/containers/part_reader.h"
#include "storage/verbs/client_session.h"
#include "storage/verbs/verb_families.h"
#include "wire/all_verbs.h"
#include "wire/group_use.h"

namespace zar {
namespace {

// What lies behind the end of the object is not there: its part is shorter.
template <class Verb>
Rc sendPart(ClientSession& session, const ObjectPart& part, std::size_t longest, Rc& readResult) {
    PartReader& reader = session.parts();
    // The subtraction can't fall below zero, because the offset is first held at the size. With a
    // size of 1000, offset 900 and length 300 end at 1000. Offset 1500 leaves a length of 0, and
    // the loop sends nothing.
    const std::uint64_t end =
        part.offset + std::min(part.length, reader.size() - std::min(part.offset, reader.size()));
    const std::size_t header = verbHeaderSize(Verb::code);
    for (std::uint64_t at = part.offset; at < end;) {
        BufferLease buffer = session.line.getBuffer();
        if (!buffer) return rc::commEnded;
        // The header counts towards the longest verb, so the data gets only what is left beside
        // it.
        const std::size_t size =
            static_cast<std::size_t>(std::min<std::uint64_t>(end - at, longest - header));
        // The data is read straight to its place behind the header. A failed read ends the part
        // but not the connection: it goes out through readResult, while the return value speaks
        // only of the line.
        readResult = reader.read(at, buffer.room().subspan(header, size));
        if (readResult.failed()) return {};
        if (!putVerbHeader(buffer.room(), Verb::code, header + size)) return rc::systemError;
        if (const Rc rc = session.line.sendVerb(std::move(buffer)); rc.failed()) return rc;
        at += size;
    }
    return {};
}

Rc retrieveParts(ClientSession& session, const verb::ObjectRtrvPartial& question) {
    if (question.repository != Repository::backup) return session.endQuestion(abortReason::noMatch);
    // Damage found on opening is not answered yet, since each part tells its own result below. An
    // object that may not be read is answered like one that is not there.
    if (const Rc rc = session.parts().open(question.versId); rc.failed() && rc != rc::crcMismatch)
        return session.endQuestion(abortReason::ofSearch(rc == rc::accessDenied ? rc::notFound : rc));
    // Opening may have ended with a mismatch, so the reader is asked whether it stands at this
    // object before its group is used.
    if (session.parts().isAt(question.versId) && session.parts().leadsGroup()) {
        // A list of two parts, the second with the length groupUse::reader, carries a number in
        // that part's offset. In all other cases the number is 0.
        const bool hasNumber = question.parts.size() == 2 && question.parts[1].length == groupUse::reader;
        session.useGroup(question.versId, hasNumber ? question.parts[1].offset : 0);
        if (question.parts.size() == 1 && question.parts[0].offset != 0)
            session.holdGroup(question.versId, question.parts[0].offset,
                              question.parts[0].length != groupUse::letGo);
    }
    for (std::size_t i = 0; i < question.parts.size(); ++i) {
        // A part that is damaged leaves the others alone.
        Rc read = session.parts().isAt(question.versId) ? rc::success : session.parts().open(question.versId);
        if (read.ok()) {
            const Rc rc =
                session.line.largeVerbs
                    ? sendPart<verb::PartialObjDataEnh>(session, question.parts[i], longestVerb, read)
                    : sendPart<verb::PartialObjData>(session, question.parts[i], longestSmallVerb, read);
            if (rc.failed()) return rc;
        }
        // Every part gets its own end, also one that sent no data, so the client can match ends to
        // parts by their order.
        verb::EndObjData end;
        end.versId = question.versId;
        end.abortReasonCode = static_cast<std::uint8_t>(abortReason::of(read));
        if (const Rc rc = send(session.line, end); rc.failed()) return rc;
    }
    return session.endQuestion(0);
}

constexpr AnswerRow answers[] = {
    answerBy<retrieveParts>(When::inTransaction),
};

}  // namespace

extern const VerbFamily partVerbs{answers};

}  // namespace zar
