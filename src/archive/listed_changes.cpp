#include "archive/listed_changes.h"

#include <algorithm>
#include <unordered_set>
#include <utility>
#include <vector>

#include "base/trace/trace.h"
#include "filespace/codes.h"
#include "session/conversation/transaction.h"
#include "session/session.h"
#include "session/transport/comm_object.h"

namespace zar {
namespace {

class ChangePass {
public:
    ChangePass(restoreObj& restObj, const ListedChange& change)
        : restObj_(restObj), change_(change), most_(limitOf(restObj, change)) {}

    Rc run() {
        const RestoreList::Use use(restObj_.list);
        std::vector<restListEntry> batch;
        std::unordered_set<std::uint64_t> seen;  // two requests may have named an object
        for (std::size_t i = 0; i < restObj_.list.count(); ++i) {
            restListEntry entry = restObj_.list.entry(i);
            if (!entry.ignore && seen.insert(entry.versId).second) {
                if (const Rc answer = tellBefore(entry); answer.failed()) {
                    const Rc rc = send(batch);
                    return rc.failed() ? rc : answer;
                }
                batch.push_back(std::move(entry));
            }
            if (batch.size() < most_) continue;
            if (const Rc rc = send(batch); rc.failed()) return rc;
            batch.clear();
        }
        if (const Rc rc = send(batch); rc.failed()) return rc;
        return refused_.result();
    }

private:
    static std::size_t limitOf(const restoreObj& restObj, const ListedChange& change) {
        const std::size_t allowed = std::max<std::size_t>(restObj.sessP->attr.txnGroupLimit, 1);
        return change.most != 0 ? std::min(allowed, change.most) : allowed;
    }

    // On a full disk a smaller one may have room, and makes some. When not even one object goes, none does.
    Rc sendInParts(std::span<const restListEntry> objects) {
        most_ = std::min(most_, objects.size() / 2);
        while (!objects.empty()) {
            const std::size_t some = std::min(most_, objects.size());
            if (const Rc rc = send(objects.first(some)); rc.failed()) return rc;
            objects = objects.subspan(some);
        }
        return {};
    }

    // A whole transaction, then what is left of it one by one.
    Rc send(std::span<const restListEntry> objects) {
        if (objects.empty()) return {};
        Rc rc = commit(objects);
        ZAR_TRACE(TR_RESTORE, "changeListed(): %u objects, rc = %d\n", objects.size(), rc);
        if (rc.ok()) return tellAll(objects);
        if (rc == rc::noServerSpace) {
            if (objects.size() > 1) return sendInParts(objects);
            const Rc told = tell(objects.front(), rc);  // it stands for all that are left
            return told.failed() ? told : rc;
        }
        for (const restListEntry& object : objects) {
            if (isCommFailure(rc)) return rc;
            if (objects.size() > 1) rc = commit({&object, 1});
            if (isCommFailure(rc)) return rc;
            if (const Rc told = tell(object, rc); told.failed()) return told;
        }
        return {};
    }

    Rc commit(std::span<const restListEntry> objects) {
        Transaction transaction(*restObj_.sessP);
        if (const Rc rc = transaction.begin(); rc.failed()) return rc;
        if (const Rc rc = change_.tellServer(objects); rc.failed()) return rc;
        return transaction.end();
    }

    Rc tellAll(std::span<const restListEntry> objects) {
        for (const restListEntry& object : objects)
            if (const Rc told = tell(object, {}); told.failed()) return told;
        return {};
    }
    Rc tellBefore(const restListEntry& object) {
        if (!change_.toldBefore) return {};
        rpSetEntryNotifyInfo(restObj_, object);
        return restObj_.notify(change_.done);
    }
    Rc tell(const restListEntry& object, Rc result) {
        refused_.note(result);
        if (result.ok() && change_.toldBefore) return {};
        rpSetEntryNotifyInfo(restObj_, object);
        return restObj_.report(result.ok() ? change_.done : RestoreNews::failed, result);
    }

    restoreObj& restObj_;
    const ListedChange& change_;
    std::size_t most_;
    FirstFailure refused_;
};

}  // namespace

Rc changeListed(restoreObj& restObj, const ListedChange& change) {
    return ChangePass(restObj, change).run();
}

}  // namespace zar
