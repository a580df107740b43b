/*
 * Sends the verb that starts the archiving of one object. cuArchIns chooses between two forms by
 * the server's abilities and by whether the file space has a name: sendNames names the file space,
 * class and copy group and can carry an encryption key, while sendNumbers gives their numbers.
 * Both share fill for the common fields and send the verb themselves; cuArchIns reports the
 * result.
 */
#include "verbs/archive_inserts.h"

#include "base/text/strings.h"
#include "base/trace/trace.h"
#include "options/policy/policy_object.h"
#include "session/session.h"
#include "session/session_functions.h"
#include "verbs/object_keys.h"
#include "verbs/server_names.h"
#include "wire/archive_verbs.h"

namespace zar {
namespace {

// Takes either verb, so a field added here must exist in both.
void fill(auto& verb, const ArchiveInsert& insert, const ServerName& name) {
    verb.objType = insert.objType;
    verb.hl = name.hl;
    verb.ll = name.ll;
    verb.owner = insert.owner;
    verb.descr = insert.description;
    verb.objInfo = insert.objInfo;
    verb.sizeEstimate = insert.sizeEstimate;
    verb.mountWait = insert.mountWait;
}

// A server that protects retentions looks at the class's own name.
std::u16string_view nameOf(SessionObject& session, const PolicySet& policy, const MgmtClass& mgmtClass) {
    const bool isDefault = StriCmp(mgmtClass.name, u"DEFAULT") == 0;
    return isDefault && sessTestFuncMap(session, ServerFunction::archiveRetention)
               ? std::u16string_view(policy.defaultClassName)
               : std::u16string_view(mgmtClass.name);
}

// The form that names file space, class and copy group.
Rc sendNames(SessionObject& session, const ArchiveInsert& insert, const ServerName& name, bool withKey) {
    // Held until after the send, since the class found below belongs to this set.
    const PolicySetPtr policy = session.policy->psqGetPolicySet(psqHandle::Which::active);
    Secret key;
    // The extras are dereferenced even without a key, so they must be present. With an empty
    // password no key is made, and a failure returns before anything is sent.
    if (const Secret& password = insert.spec.extras->encrKeyPassword; withKey && !password.empty())
        if (Rc rc = cuPutObjectKey(session, password, key); rc.failed()) return rc;

    verb::ArchInsNorm verb;
    verb.version = withKey ? 2 : 0;
    fill(verb, insert, name);
    verb.nodeName = session.attr.names.node();
    verb.platform = session.attr.platform;
    verb.fsName = serverFsName(insert.spec);
    // Without a policy set the domain stays unset, and without the class or its archive copy group
    // so do their names.
    if (policy) verb.domainName = policy->domainName;
    if (const MgmtClass* mgmtClass = psqGetMCByNumber(policy.get(), insert.mgmtClass)) {
        verb.mgmtClassName = nameOf(session, *policy, *mgmtClass);
        if (mgmtClass->archive) verb.copyGroupName = mgmtClass->archive->name;
    }
    verb.clientEncrKey = key;
    return send(session, verb, unicodeOf(insert.spec));
}

Rc sendNumbers(SessionObject& session, const ArchiveInsert& insert, const ServerName& name) {
    verb::ArchIns verb;
    fill(verb, insert, name);
    verb.fsID = insert.spec.fsID;
    verb.copyGroup = insert.copyGroup;
    verb.mgmtClass = insert.mgmtClass;
    return send(session, verb, unicodeOf(insert.spec));
}

}  // namespace

Rc cuArchIns(SessionObject& session, const ArchiveInsert& insert) {
    const fileSpec_t& spec = insert.spec;
    // Needs spec.space, as the delimiter comes from there.
    const ServerName name(session, spec.hl, spec.ll, spec.space->dirDelimiter);
    const bool hasFsName = !serverFsName(spec).empty();
    // With a file space name, version5_3 gives sendNames with verb version 2, and version5_2 alone
    // gives it with version 0. An older server or a missing name leads to sendNumbers.
    // TEST_NONORMVERB switches off only the form without a key.
    const bool withKey = hasFsName && sessTestFuncMap(session, ServerFunction::version5_3);
    const bool withNames =
        hasFsName && !testFlag(TEST_NONORMVERB) && sessTestFuncMap(session, ServerFunction::version5_2);
    const Rc rc =
        withKey || withNames ? sendNames(session, insert, name, withKey) : sendNumbers(session, insert, name);
    return reportSend(rc, "cuArchIns", verb::ArchIns::code);
}

}  // namespace zar
