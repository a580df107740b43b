#include "sysstate/directory/object_restore.h"

#include "base/trace.h"
#include "platform/text.h"
#include "sysstate/directory/names.h"

namespace zar {

Rc connectToDomain(ADAdaptor& domain) {
    if (!testFlag(TEST_ADLDAPSERVER)) return domain.connect();
    return domain.connect(toUtf16(testFlagText(TEST_ADLDAPSERVER)),
                          testFlag(TEST_ADLDAPLOGIN) ? toUtf16(testFlagText(TEST_ADLDAPLOGIN)) : u"",
                          testFlagSecret(TEST_ADLDAPPASSWORD));
}

Rc psTombstoneRestore(ADAdaptor& domain, std::u16string_view search, const DirectoryNews& news) {
    std::vector<ADSObject> deleted;
    if (const Rc rc = domain.EnumerateDeletedObjects(search, deleted); rc.failed()) return rc;
    FirstFailure failure;
    std::u16string_view former;
    for (const ADSObject& object : deleted) {
        if (isSameDN(object.objectName, former)) continue;  // an older one of the same name
        former = object.objectName;
        Rc rc = domain.MakeTombstonePath(object.distinguishedName, news.restored);
        if (rc.ok()) rc = domain.ReanimateTombstone(object.distinguishedName, object.objectName);
        if (rc == adRc::exists) {
            const Rc answer = news.exists(object.objectName);
            if (answer == rc::abortedByUser) return answer;
            if (answer.failed()) continue;
            rc = domain.ReplaceByTombstone(object.distinguishedName, object.objectName);
        }
        rc.ok() ? news.restored(object.objectName) : news.failed(object.objectName, rc, domain.problem());
        failure.note(rc);
    }
    return failure.result();
}

Rc psADRestore(ADAdaptor& domain, const SavedDirectory& copy, std::u16string_view dn,
               const DirectoryNews& news) {
    const std::vector<const LdapEntry*> wanted = copy.subtree(dn);
    if (wanted.empty()) return adRc::notFound;
    FirstFailure failure;
    for (const LdapEntry* const entry : wanted) {
        const std::u16string name = toUtf16(entry->dn);
        bool exists = false;
        Rc rc = domain.ObjectExists(name, exists);
        if (rc.ok() && exists) {
            const Rc answer = news.exists(name);
            if (answer == rc::abortedByUser) return answer;
            if (answer.failed()) continue;
        }
        std::vector<std::u16string> refused;
        if (rc.ok()) rc = domain.RestoreObject(name, copy, refused);
        if (rc.failed()) news.failed(name, rc, domain.problem());
        if (rc.ok() || rc == adRc::attributesMissing)
            news.restored(name);
        else
            failure.note(rc);
    }
    return failure.result();
}

}  // namespace zar
