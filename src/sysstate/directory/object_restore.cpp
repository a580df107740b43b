#include "sysstate/directory/object_restore.h"

#include "base/codes.h"
#include "base/files/files.h"
#include "base/trace/trace.h"
#include "platform/text/text.h"
#include "restore/codes.h"
#include "sysstate/codes.h"
#include "sysstate/directory/mounted_directory.h"
#include "sysstate/directory/names.h"
#include "system/paths/directory_listing.h"

namespace zar {

Rc connectToDomain(ADAdaptor& domain) {
    if (!testFlag(TEST_ADLDAPSERVER)) return domain.connect();
    return domain.connect(toUtf16(testFlagText(TEST_ADLDAPSERVER)),
                          testFlag(TEST_ADLDAPLOGIN) ? toUtf16(testFlagText(TEST_ADLDAPLOGIN)) : u"",
                          testFlagSecret(TEST_ADLDAPPASSWORD));
}

Rc readExported(const std::u16string& folder, SavedDirectory& copy) {
    const std::u16string text = folder + u'\\' + std::u16string(savedDirectoryName);
    if (!psFileExists(text)) {
        std::vector<FoundEntry> databases;
        Rc rc;
        const std::u16string older = folder + u"\\database",
                             all = folder.substr(0, folder.find(u"\\velk.sys\\"));
        if (psFileExists(older))
            rc = psFileEnumEntries(databases, older, u"*", Subdirectories::yes, EntryKinds::files);
        else  // it lies in its own place
            rc = psFileEnumEntries(databases, all, u"*.dit", Subdirectories::yes, EntryKinds::files);
        if (rc.ok() && databases.empty()) rc = rc::notFound;
        if (rc.failed()) return rc;
        MountedDirectory mounted;
        rc = mounted.mount(testFlag(TEST_ADLDAPNTDSPATH) ? toUtf16(testFlagText(TEST_ADLDAPNTDSPATH))
                                                         : databases.front().path);
        if (rc.ok()) rc = mounted.directory().save(text);
        if (rc.failed()) return rc;
    }
    return copy.read(text);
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
        if (rc == rc::directoryObjectExists) {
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

Rc adEnumerateObjects(std::u16string_view search, const std::optional<std::u16string>& exported,
                      std::vector<ADSObject>& found) {
    if (exported && !testFlag(TEST_ADLDAPSERVER)) {
        SavedDirectory copy;
        std::vector<const LdapEntry*> entries;
        Rc rc = readExported(*exported, copy);
        if (rc.ok()) rc = copy.EnumerateAD(search, entries);
        for (const LdapEntry* const entry : entries) {
            const std::u16string dn = toUtf16(entry->dn);
            found.push_back({dn, dn, whenChanged(*entry), attributesOf(*entry)});
        }
        return rc;
    }
    ADAdaptor domain;
    Rc rc = connectToDomain(domain);
    if (rc.ok())
        rc = exported ? domain.EnumerateAD(search, found) : domain.EnumerateDeletedObjects(search, found);
    for (ADSObject& object : found)
        if (rc.ok()) rc = domain.GetObjectAttributes(object.distinguishedName, object.attributes);
    return rc;
}

Rc psADRestore(ADAdaptor& domain, const SavedDirectory& copy, std::u16string_view search,
               const DirectoryNews& news) {
    std::vector<const LdapEntry*> wanted;
    if (const Rc rc = copy.EnumerateAD(search, wanted); rc.failed()) return rc;
    FirstFailure failure;
    for (const LdapEntry* const entry : wanted) {
        const std::u16string name = toUtf16(entry->dn);
        std::u16string now;
        Rc rc = domain.nameNow(name, copy, now);
        if (rc.ok() && !now.empty()) {
            const Rc answer = news.exists(now);
            if (answer == rc::abortedByUser) return answer;
            if (answer.failed()) continue;
        }
        std::vector<std::u16string> refused;
        if (rc.ok()) rc = domain.RestoreObject(name, copy, refused);
        if (rc.failed()) news.failed(name, rc, domain.problem());
        if (rc.ok() || rc == rc::attributesMissing)
            news.restored(domain.nameNow(name, copy, now).ok() && !now.empty() ? now : name);
        else
            failure.note(rc);
    }
    return failure.result();
}

}  // namespace zar
