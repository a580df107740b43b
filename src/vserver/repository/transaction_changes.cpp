/*
 * Turns a verb that changes the repository into closures that a commit can run later against a
 * node. collectChange sets up a short-lived Collecting, which reads the verb, checks what can
 * already be checked from the verb and the policy, and appends the work to txn.changes; what fails
 * at this stage is noted in txn.failure instead. File space numbers are resolved inside the
 * closures, so an earlier change of the same transaction is already in effect. The closures have
 * to run in the order of the list, because those of a new group pass the leader's id on through
 * the transaction.
 */
#include "vserver/repository/transaction_changes.h"

#include <algorithm>

#include "base/codes.h"
#include "base/files/log_file.h"
#include "base/messages/messages.h"
#include "base/text/dates.h"
#include "options/codes.h"
#include "session/session.h"
#include "session/session_functions.h"
#include "wire/all_verbs.h"
#include "wire/names.h"

namespace zar {
namespace {

// A field of 65 units takes 64 at most, which leaves room for a terminator. Text with a null
// inside is refused too, since a reader that stops at the first null would see less than was
// stored. On false the field keeps what it had.
template <std::size_t units>
bool assign(WideText<units>& field, std::u16string text) {
    if (text.size() >= units || text.find(u'\0') != std::u16string::npos) return false;
    field.text = std::move(text);
    return true;
}

// Lives for one verb and holds references, so whatever must last from verb to verb belongs in
// txn_. A closure must not capture this: it takes copies, or a reference to the transaction
// itself, which outlives this object.
class Collecting {
public:
    Collecting(vsLqContext& context, const QzcVirtualServerSession& session, LqTransaction& txn)
        : context_(context), session_(session), txn_(txn) {}

    // Tries one verb type after another and stops at the first that matches. True means that the
    // verb was a change, not that it succeeded: one that can't be read also gives true.
    bool collect(const ReceivedVerb& verb) {
        const auto as = [&]<class Verb>(Verb fields, auto change) {
            if (!verb.is<Verb>()) return false;
            const Rc rc = verb.read(fields);
            // A verb that can't be read never reaches its handler; its read error is noted in
            // place of the handler's result.
            txn_.failure.note(rc.ok() ? change(fields) : rc);
            return true;
        };
        const auto any = [this](const auto& fields) { return change(fields); };
        const auto fileSpace = [this](const auto& fields) { return updateFileSpace(fields); };
        return as(verb::FSAdd(), any) || as(verb::FSUpd(), fileSpace) || as(verb::FSUpdEx(), fileSpace) ||
               as(verb::BackInsNormEnhanced(), any) || as(verb::BackUpd(), any) ||
               as(verb::BackRebind(), any) || as(verb::BackRenameEnhanced(), any) ||
               as(verb::BackDel(), any) || as(verb::ObjectDel(), any) || as(verb::GroupHandler(), any) ||
               as(verb::FSDel(), any);
    }

private:
    TextRules rules() const { return session_.textRules().with(Unicode::byMarker); }

    // --- File spaces ---

    Rc change(const verb::FSAdd& verb) {
        lqDbFSInfo info;
        std::u16string name = verb.fsName.text(rules());
        const bool fits = assign(info.type, verb.fsType.text(rules())) && info.setInfo(verb.fsInfo);
        // Checked now, so that the closure below never starts with a name or type that the record
        // can't hold.
        if (!fits || name.empty() || name.size() > lqDbFilespaceDatabase::longestName) return rc::nameTooLong;
        info.dirDelimiter = static_cast<unsigned char>(verb.dirDelimiter);
        info.codePage = verb.codePage;
        info.occupancy = verb.occupancy;
        info.capacity = verb.capacity;
        // The number that add gives to the file space is not kept in the transaction.
        txn_.changes.push_back([name, info](vsLqContext::Node& node) {
            std::uint32_t fsid = 0;
            return node.fileSpaces.add(name, info, fsid);
        });
        return {};
    }

    // The objects go first, found by the name of the file space. If that fails, the file space
    // stays, so its number still leads to what is left.
    Rc change(const verb::FSDel& verb) {
        txn_.changes.push_back([fsid = verb.fsID](vsLqContext::Node& node) -> Rc {
            std::u16string name;
            if (const Rc rc = node.fileSpaces.nameOf(fsid, name); rc.failed()) return rc;
            const Rc rc = node.objects.removeAllOf(name);
            return rc.ok() ? node.fileSpaces.remove(name) : rc;
        });
        return {};
    }

    // The verb's values are copied now but merged at commit into the record as it stands then.
    // Fields whose bit is not set in the action vector therefore keep what an earlier change of
    // the same transaction wrote.
    Rc updateFileSpace(const auto& verb) {
        lqDbFSInfo changed;
        const std::uint16_t what = verb.actionVector;
        const std::u16string name = verb.fsName.text(rules());
        if (!assign(changed.type, verb.fsType.text(rules())) || !changed.setInfo(verb.fsInfo))
            return rc::nameTooLong;
        changed.dirDelimiter = static_cast<unsigned char>(verb.dirDelimiter);
        changed.occupancy = verb.occupancy;
        changed.capacity = verb.capacity;
        // This is the time at which the verb was collected, not that of the commit.
        changed.backupStart = changed.backupComplete = dateGetCurrent();
        // Compiled just for a verb type that has a time stamp. A zero stamp leaves the current
        // time in place.
        if constexpr (requires { verb.dateTimeStamp; }) {
            if (!verb.dateTimeStamp.isZero())
                changed.backupStart = changed.backupComplete = verb.dateTimeStamp;
            changed.maxPathLength = verb.maxPathLength;
            changed.objectCount = verb.objectCount;
        }
        txn_.changes.push_back([fsid = verb.fsID, what, name, changed](vsLqContext::Node& node) -> Rc {
            std::u16string now;
            lqDbFSInfo info;
            if (const Rc rc = node.fileSpaces.nameOf(fsid, now); rc.failed()) return rc;
            // The rename comes first because find and save below go by name: when "A" becomes "B",
            // both must work on "B". An empty or unchanged name is passed over, even with the bit
            // set.
            if (what & fsUpdate::name && !name.empty() && name != now) {
                if (const Rc rc = node.objects.renameFileSpace(now, name); rc.failed()) return rc;
                now = name;
            }
            if (const Rc rc = node.fileSpaces.find(now, info); rc.failed()) return rc;
            // An empty type, or information of length 0, doesn't erase what is stored. The numbers
            // and dates further down are taken as they are, zero included.
            if (what & fsUpdate::type && !changed.type.text.empty()) info.type = changed.type;
            if (what & fsUpdate::info && changed.infoLength != 0) {
                info.info = changed.info;
                info.infoLength = changed.infoLength;
            }
            if (what & fsUpdate::backupStarts) info.backupStart = changed.backupStart;
            if (what & fsUpdate::backupCompleted) info.backupComplete = changed.backupComplete;
            if (what & fsUpdate::occupancy) info.occupancy = changed.occupancy;
            if (what & fsUpdate::capacity) info.capacity = changed.capacity;
            if (what & fsUpdate::delimiter) info.dirDelimiter = changed.dirDelimiter;
            if (what & fsUpdate::maxPathLength) info.maxPathLength = changed.maxPathLength;
            if (what & fsUpdate::objectCount) info.objectCount = changed.objectCount;
            return node.fileSpaces.save(now, info);
        });
        return {};
    }

    // --- Objects ---

    Rc change(const verb::BackInsNormEnhanced& verb) {
        // All of a transaction is one node's.
        const std::u16string named = verb.nodeName.text(rules());
        const std::u16string node = named.empty() ? session_.node() : upperNode(named);
        // The first insert settles the node, and one without a name counts as the session's own.
        // If the session is A and the first insert names nobody, a second one that names B is
        // refused, and the transaction stays with A.
        if (!txn_.node.empty() && txn_.node != node) return rc::accessDenied;
        txn_.node = node;
        const LqObjectName name{verb.fsName.text(rules()), verb.hl.text(rules()), verb.ll.text(rules())};
        std::u16string mgmtClass = verb.mgmtClassName.text(rules()), domain = verb.domainName.text(rules());
        LqObject object;
        object.type = verb.objType;
        const bool fits = name.fits() && assign(object.owner, verb.owner.text(rules())) &&
                          assign(object.copyGroup, verb.copyGroupName.text(rules())) &&
                          object.setInfo(verb.objInfo);
        // The others are stored without it. A group would be nothing without its leader.
        const bool leadsNew = txn_.groupAction == GroupAction::begin && txn_.leader == 0;
        // Returning success keeps this object from counting as a failure of the transaction; it is
        // logged, printed and never queued. A leader that doesn't fit returns an error instead,
        // which is noted.
        if (!fits && !leadsNew) {
            (void)errorLogWrite(nlMsgText(26455, name.fs + name.hl + name.ll));
            nlPrintf(26455, name.fs + name.hl + name.ll);
            return {};
        }
        if (!fits) return rc::nameTooLong;
        if (domain.empty()) domain = u"STANDARD";
        // The default belongs to a domain, so the domain has to be filled in first. With both
        // names empty, the object gets the default class of STANDARD. The real name is stored, not
        // the word DEFAULT.
        if (mgmtClass.empty() || mgmtClass == u"DEFAULT") {
            vsLqContext::Policy policy;
            if (const Rc rc = context_.policy(policy); rc.failed()) return rc;
            mgmtClass = defaultClassOf(*policy, domain);
            if (mgmtClass.empty()) return rc::notFound;
        }
        if (!assign(object.mgmtClass, mgmtClass) || !assign(object.domain, domain)) return rc::nameTooLong;

        // The first object of a new group leads it; others join whatever group is open.
        const bool leads = leadsNew;
        // The true id is unknown until the insert has run. Any value but 0 would do here: it makes
        // the next insert join the group instead of leading it, and the leader's closure replaces
        // it at commit.
        constexpr std::uint64_t notStoredYet = 1;
        if (leads) txn_.leader = notStoredYet;
        object.leads = leads;
        object.groupType = txn_.groupAction == GroupAction::begin ? txn_.groupType : verb.groupType;
        // Without an open group the verb's own group id counts. After a begin or an add it is the
        // one from the group verb, which a member of a new group replaces at commit.
        object.groupId = txn_.groupAction == GroupAction{} ? verb.groupObjId : txn_.groupId;
        const bool joinsNew = txn_.groupAction == GroupAction::begin && !leads;
        // The transaction is captured by reference because the leader's id is passed from closure
        // to closure through it. If the leader is stored as 57, the members queued after it get
        // groupId 57. Each fills in its own copy of the object, hence mutable.
        txn_.changes.push_back([&txn = txn_, name, object, joinsNew](vsLqContext::Node& node) mutable -> Rc {
            std::uint64_t id = 0;
            if (joinsNew) object.groupId = txn.leader;
            if (const Rc rc = node.objects.insert(name, object, id); rc.failed()) return rc;
            // A second new group in the same transaction works too: its leader overwrites the id
            // after the members of the first group have run.
            if (object.leads != 0) txn.leader = id;
            txn.stored.insert(id);
            return {};
        });
        return {};
    }

    // An object that a verb names by the number of its file space, with what its numbers stand for.
    Rc named(std::uint32_t fsID, std::u16string hl, std::u16string ll, std::uint32_t copyGroup,
             const std::function<Rc(vsLqContext::Node&, const LqObjectName&, const std::u16string&)>& work) {
        std::u16string group;
        // Number 0 needs no policy and leaves the group name empty for the work to interpret. Any
        // other number must be in the policy now; what the closure keeps is the name.
        if (copyGroup != 0) {
            vsLqContext::Policy policy;
            if (const Rc rc = context_.policy(policy); rc.failed()) return rc;
            const auto found = std::ranges::find_if(*policy, [&](const PolicyEntry& entry) {
                return entry.kind == LqEntry::copyGroup && entry.values.groupNumber == copyGroup;
            });
            if (found == policy->end()) return rc::notFound;
            group = found->names.copyGroup;
        }
        // The callers pass a temporary function, so work must be copied into the closure, as it is
        // by the default capture. The file space part of the name is empty until commit, when its
        // number is looked up.
        txn_.changes.push_back(
            [=, name = LqObjectName{{}, std::move(hl), std::move(ll)}](vsLqContext::Node& node) {
                LqObjectName whole = name;
                const Rc rc = node.fileSpaces.nameOf(fsID, whole.fs);
                return rc.ok() ? work(node, whole, group) : rc;
            });
        return {};
    }

    // An update that would change neither owner nor attributes is refused here, before anything is
    // queued.
    Rc change(const verb::BackUpd& verb) {
        LqObject changed;
        const std::uint16_t what = verb.actionVector;
        if ((what & (backupUpdate::owner | backupUpdate::attributes)) == 0) return rc::invalidParameter;
        if (!assign(changed.owner, verb.owner.text(rules())) || !changed.setInfo(verb.objInfo))
            return rc::nameTooLong;
        // Without this, an attribute update that carries no information would blank out what the
        // object has.
        if (what & backupUpdate::attributes && changed.infoLength == 0) return rc::invalidParameter;
        return named(verb.fsID, verb.hl.text(rules()), verb.ll.text(rules()), verb.copyGroup,
                     [what, changed, type = verb.objType](vsLqContext::Node& node, const LqObjectName& name,
                                                          const std::u16string& group) {
                         return node.objects.update(name, type, group, [&](LqObject& object) {
                             if (what & backupUpdate::owner) object.owner = changed.owner;
                             if ((what & backupUpdate::attributes) == 0) return;
                             object.info = changed.info;
                             object.infoLength = changed.infoLength;
                         });
                     });
    }

    // The class number is turned into a name while collecting, and a number that the policy
    // doesn't have is refused at once.
    Rc change(const verb::BackRebind& verb) {
        vsLqContext::Policy policy;
        if (const Rc rc = context_.policy(policy); rc.failed()) return rc;
        const auto found = std::ranges::find_if(*policy, [&](const PolicyEntry& entry) {
            return entry.kind == LqEntry::mgmtClass && entry.values.classNumber == verb.newMgmtClass;
        });
        if (found == policy->end()) return rc::invalidParameter;
        return named(verb.fsID, verb.hl.text(rules()), verb.ll.text(rules()), verb.copyGroup,
                     [mgmtClass = found->names.mgmtClass, type = verb.objType](
                         vsLqContext::Node& node, const LqObjectName& name, const std::u16string& group) {
                         const Rc rc = node.objects.rebind(name, type, group, mgmtClass);
                         // An unknown file space number still fails, since named returns that
                         // error before this runs.
                         return rc == rc::notFound ? rc::success : rc;  // there is nothing to bind
                     });
    }

    Rc change(const verb::BackDel& verb) {
        return named(verb.fsID, verb.hl.text(rules()), verb.ll.text(rules()), verb.copyGroup,
                     [type = verb.objType](vsLqContext::Node& node, const LqObjectName& name,
                                           const std::u16string& group) {
                         return node.objects.expire(name, type, group);
                     });
    }

    // An object stays in its file space: the new name takes over the part that was looked up at
    // commit.
    Rc change(const verb::BackRenameEnhanced& verb) {
        return named(verb.fsID, verb.hl.text(rules()), verb.ll.text(rules()), 0,
                     [&txn = txn_, hl = verb.newhl.text(rules()), ll = verb.newll.text(rules())](
                         vsLqContext::Node& node, const LqObjectName& name, const std::u16string&) -> Rc {
                         const LqObjectName to{name.fs, hl, ll};
                         std::vector<LqVersion> versions;
                         Rc rc = node.objects.rename(name, to);
                         if (rc.ok()) rc = node.objects.versionsOf(to, versions);
                         // The last version in the list counts as stored by this transaction,
                         // although no insert made it. An empty list is no failure.
                         if (rc.ok() && !versions.empty()) txn.stored.insert(versions.back().object.id);
                         return rc;
                     });
    }

    Rc change(const verb::ObjectDel& verb) {
        txn_.changes.push_back(
            [id = verb.versId](vsLqContext::Node& node) { return node.objects.remove(id); });
        return {};
    }

    // Begin and add queue nothing; they set how later inserts are collected, until the next begin
    // or add. Clearing the leader makes the first fitting insert after a begin the new one. Of all
    // the actions, assignTo alone queues a change.
    Rc change(const verb::GroupHandler& verb) {
        if (verb.action == GroupAction::begin || verb.action == GroupAction::add) {
            txn_.groupAction = verb.action;
            txn_.groupId = verb.leaderId;
            txn_.groupType = verb.groupType;
            txn_.leader = 0;
        }
        if (verb.action != GroupAction::assignTo) return {};
        std::vector<std::uint64_t> members;
        for (std::size_t i = 0; i < verb.objList.size(); ++i) members.push_back(verb.objList[i]);
        txn_.changes.push_back([members, leader = verb.leaderId](vsLqContext::Node& node) -> Rc {
            // Stops at the first member that can't be assigned and returns its error, which leaves
            // the rest of the list untried.
            for (const std::uint64_t member : members)
                if (const Rc rc = node.objects.assignToGroup(leader, member); rc.failed()) return rc;
            return {};
        });
        return {};
    }

    vsLqContext& context_;
    const QzcVirtualServerSession& session_;
    LqTransaction& txn_;
};

}  // namespace

// Whether the change was acceptable is to be read from txn.failure, not from the result.
bool collectChange(vsLqContext& context, const QzcVirtualServerSession& session, const ReceivedVerb& verb,
                   LqTransaction& txn) {
    return Collecting(context, session, txn).collect(verb);
}

}  // namespace zar
