#include "verbs/archive_queries.h"

#include <algorithm>

#include "base/codes.h"
#include "base/trace/trace_diagnostics.h"
#include "options/codes.h"
#include "session/session.h"
#include "session/session_functions.h"
#include "verbs/codes.h"
#include "verbs/query_transaction.h"
#include "verbs/server_names.h"
#include "wire/archive_verbs.h"

namespace zar {

Rc cuArchQry(SessionObject& session, const ArchiveQuery& query) {
    const fileSpec_t& spec = query.spec;
    const std::u16string node = upperNode(query.node);
    ServerName name(session, spec.hl, spec.ll, spec.space->dirDelimiter);
    name.upper(session, spec.space->bIsFSCaseSensitive);
    verb::ArchQry verb;
    verb.node = node;
    verb.fsID = spec.fsID;
    verb.objType = query.objType;
    verb.hl = name.hl;
    verb.ll = name.ll;
    verb.hl.wildcards = verb.ll.wildcards = query.wildcards;
    verb.copyGroup = query.copyGroup;
    verb.mgmtClass = query.mgmtClass;
    verb.owner = orAll(query.owner);
    verb.ordering = query.ordering;
    verb.insDateLowerBound = query.inserted.from;
    verb.insDateUpperBound = query.inserted.to;
    verb.expDateLowerBound = query.expires.from;
    verb.expDateUpperBound = query.expires.to;
    verb.descr = query.description;
    return reportSend(sendQuery(session, verb, unicodeOf(spec)), "cuArchQry", verb.code);
}

Rc cuArchDescQry(SessionObject& session, const DescriptionQuery& query) {
    const std::u16string node = upperNode(query.node);
    verb::ArchDescQry verb;
    verb.node = node;
    verb.descr = query.description;
    verb.owner = orAll(query.owner);
    verb.insDateLowerBound = query.inserted.from;
    verb.insDateUpperBound = query.inserted.to;
    return reportSend(sendQuery(session, verb, query.unicode), "cuArchDescQry", verb.code);
}

Rc cuGetArchDescQryResp(AnswerLoop& answers, SessionObject& session, ArchiveDescription& description) {
    verb::ArchDescQryResp answer;
    if (Rc rc = answers.next(answer); rc.failed()) {
        if (rc == rc::outOfSequence)
            (void)trMsgPrintfIf(TR_SESSION, 20726);
        else if (rc.number() > 0 && rc != rc::finished && rc != Rc(abortReason::noMatch))
            (void)trMsgPrintfIf(TR_SESSION, 20725, rc);
        return rc == rc::finished && answers.confirmRefused() ? rc::waitForVolume : rc;
    }
    description.unicode = sessIsUnicodeEnabled(session) && answer.codePage == unicodeCodePage;
    ZAR_TRACE(TR_UNICODE, "cuGetArchDescQryResp: fsCSType = %s\n",
              description.unicode ? "DS_FS_CS_UCS2" : "DS_FS_CS_MB");
    const TextRules rules = session.textRules().with(description.unicode ? Unicode::yes : Unicode::no);
    description.description = answer.descr.text(rules);
    description.fsName = answer.fsName.text(rules);
    description.owner = answer.owner.text(rules);
    description.fsID = answer.fsId;
    description.insDate = answer.insDate;
    description.version = answer.descrVer;
    return {};
}

Rc hlQryArchDescr(SessionObject& session, const DescriptionQuery& query,
                  std::vector<ArchiveDescription>& descriptions) {
    if (!sessTestFuncMap(session, ServerFunction::version3)) return rc::notOffered;
    // Servers keep the descriptions of Unicode file spaces apart from the others, and compare
    // them as they travel.
    DescriptionQuery question = query;
    std::vector<Unicode> forms;
    const bool unicode = sessIsUnicodeEnabled(session);
    if (!unicode || query.description != u"*") forms.push_back(Unicode::no);
    if (unicode) forms.push_back(Unicode::yes);
    for (const Unicode form : forms) {
        question.unicode = form;
        // A description that only Unicode can hold is in no other file space.
        Rc rc = cuArchDescQry(session, question);
        if (rc == rc::invalidParameter && form == Unicode::no) continue;
        if (rc.failed()) return rc;
        AnswerLoop answers(session);
        ArchiveDescription description;
        while ((rc = cuGetArchDescQryResp(answers, session, description)).ok())
            if (std::find(descriptions.begin(), descriptions.end(), description) == descriptions.end())
                descriptions.push_back(description);
        if (rc != rc::finished && rc != Rc(abortReason::noMatch)) return rc;
    }
    return {};
}

}  // namespace zar
