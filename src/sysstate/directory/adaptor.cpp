/*
 * Speaks LDAP with the directory of a domain, to list its living and deleted objects and to bring
 * objects back from tombstones or from a saved copy. connect() has to come first: it sets
 * domainDN_, the base of the searches that name no object. mapRC() turns results of the client
 * into an Rc and keeps the directory's words in problem_. Deleted objects are read into
 * tombstones_ on first need, and ReanimateTombstone() keeps that list in step. RestoreObject()
 * joins it all: parents first, then rename, reanimate or add, then attributes, and memberships
 * last.
 */
#include "sysstate/directory/adaptor.h"

#include <algorithm>
#include <array>
#include <ctime>
#include <set>

#include "base/codes.h"
#include "base/files/file_times.h"
#include "base/files/log_file.h"
#include "base/messages/messages.h"
#include "base/text/dates.h"
#include "base/text/format.h"
#include "base/text/strings.h"
#include "base/trace/trace.h"
#include "base/trace/trace_diagnostics.h"
#include "base/trace/trace_flags.h"
#include "platform/security/security_text.h"
#include "platform/text/digits.h"
#include "platform/text/letters.h"
#include "platform/text/text.h"
#include "restore/codes.h"
#include "sysstate/codes.h"
#include "sysstate/directory/names.h"

namespace zar {
namespace {

constexpr std::string_view deletedObjectsId = "18e2ea80684f11d2b9aa00c04f79f805";
// An ldapi URL means a socket on this machine. The path of the socket stands where a host name
// would, so its slashes have to be written as %2F.
constexpr const char* ownServer = "ldapi://%2Fvar%2Flib%2Fsamba%2Fprivate%2Fldap_priv%2Fldapi";

// What the directory decides by itself, and groups, whose members are told one by one.
constexpr std::string_view notSettable[] = {"cn",
                                            "ou",
                                            "distinguishedName",
                                            "instanceType",
                                            "whenCreated",
                                            "whenChanged",
                                            "uSNCreated",
                                            "uSNChanged",
                                            "name",
                                            "objectGUID",
                                            "badPwdCount",
                                            "badPasswordTime",
                                            "lastLogoff",
                                            "lastLogon",
                                            "pwdLastSet",
                                            "objectSid",
                                            "logonCount",
                                            "sAMAccountType",
                                            "ADsPath",
                                            "objectCategory",
                                            "memberOf",
                                            "isCriticalSystemObject",
                                            "dSCorePropagationData",
                                            "member",
                                            "objectClass",
                                            "lastLogonTimestamp"};
// Decides both what writeAttributes() may change or remove and what RestoreObject() puts into a
// new object. "member" and "memberOf" are left to restoreMemberships(), and "objectClass" is given
// only when an object is added.
bool isSettableAttribute(const LdapAttribute& attribute) {
    return std::ranges::find(notSettable, attribute.name) == std::end(notSettable);
}

// A missing attribute counts as one without values, so that callers can compare old and new lists
// without a special case.
std::vector<std::string> valuesOf(const LdapEntry& entry, std::string_view name) {
    const LdapAttribute* const attribute = entry.find(name);
    return attribute ? attribute->values : std::vector<std::string>();
}

// The order of values means nothing in LDAP: {a, b} and {b, a} are the same, and no write is
// needed. An attribute that the object lacks (null) differs from any wanted one.
bool sameValues(const LdapAttribute* one, const LdapAttribute& other) {
    return one && std::ranges::is_permutation(one->values, other.values);
}

// Every search that may return many entries passes through here, so that paging and limits can be
// tried out with small numbers.
void applyTestFlags(LdapQuestion& question) {
    if (testFlag(TEST_ADSEARCHPAGESIZE)) question.pageSize = testFlagNumber(TEST_ADSEARCHPAGESIZE);
    question.oneByOne = testFlag(TEST_ADSEARCHASYNC);
    if (testFlag(TEST_ADSEARCHSIZELIMIT)) question.most = testFlagNumber(TEST_ADSEARCHSIZELIMIT);
}

// Counted in tenths of a microsecond since 1601.
constexpr std::string_view moments[] = {"accountExpires", "badPasswordTime",    "creationTime", "lastLogoff",
                                        "lastLogon",      "lastLogonTimestamp", "lockoutTime",  "pwdLastSet"};
std::string shownMoment(const std::string& value) {
    const auto time = leadingNumber<std::uint64_t>(value);
    constexpr std::uint64_t never = INT64_MAX;
    // Zero, the highest signed number, and values whose low half is all ones are no real dates.
    // They are shown as they are: "0" becomes "0x0".
    if (time == 0 || time == never || (time & 0xFFFFFFFF) == 0xFFFFFFFF) return formatNarrow("0x%llx", time);
    // FILETIME holds the number in two halves of 32 bits, the low one first.
    const FILETIME moment{static_cast<DWORD>(time), static_cast<DWORD>(time >> 32)};
    return dateToString(fileTimeToDate(moment).value_or(dsDate()));
}

// "20261223223029.0Z", which is told in Greenwich.
bool isMoment(std::string_view text) {
    // The digits fill places 0 to 13, the dot is at 14 and the Z comes last. This is tested by
    // form alone, so month 99 passes here and fails only in dateOf().
    constexpr std::size_t digits = 14;
    return text.size() > digits + 1 && text[digits] == '.' && text.ends_with('Z') &&
           std::ranges::all_of(text.substr(0, digits), isAsciiDigit<char>);
}
// Takes the first 14 characters and drops the fraction: "20261223223029.0Z" gives 2026-12-23
// 22:30:29. A text that cannot be read, also an empty one, gives an empty date.
dsDate dateOf(std::string_view text) {
    std::tm time{};
    const std::string digits(text.substr(0, 14));
    if (!strptime(digits.c_str(), "%Y%m%d%H%M%S", &time)) return {};
    // timegm() takes the fields as UTC. mktime() would take them as local time and shift each date
    // by the offset of the machine.
    return dateFromTime(timegm(&time));
}

// Used twice: to ask for the attribute by name in GetObjectAttributes(), and to recognise its
// binary value in shownValue().
constexpr const char* securityDescriptor = "nTSecurityDescriptor";

// As people read it: numbers of objects and accounts in their own form, what is no text in hexadecimal
// digits.
std::string shownValue(std::string_view name, const std::string& value) {
    // The raw form of a GUID has 16 bytes. A value of another length under such a name goes on to
    // the tests below, and ends as text or as hexadecimal digits.
    constexpr std::size_t numberSize = 16;
    if (name.ends_with("GUID") && value.size() == numberSize) return GUIDToString(value);
    if (name == "objectSid" || name == "sIDHistory") return SIDToString(value);
    // Goes by name, because such a value is a plain number and would otherwise pass as text
    // further down.
    if (std::ranges::find(moments, name) != std::end(moments)) return shownMoment(value);
    if (isMoment(value)) return dateToString(dateOf(value));
    if (name == securityDescriptor)
        return accessListText({reinterpret_cast<const BYTE*>(value.data()), value.size()});
    const bool isText = std::ranges::all_of(value,
                                            [](char c) {
                                                // Without the cast, bytes from 0x80 up would be
                                                // negative where char is signed, and every letter
                                                // beyond ASCII would make the value binary.
                                                return static_cast<unsigned char>(c) >= ' ' || c == '\t' ||
                                                       c == '\n' || c == '\r';
                                            }) &&
                        toUtf8(toUtf16(value)) == value;
    // Text has no control characters but tab and line ends, and survives the way to UTF-16 and
    // back, which broken UTF-8 does not. An empty value is text, too.
    if (isText) return value;
    std::string digits;
    // Two digits for each byte: the bytes 01 and ff give "01ff". The cast keeps ff from being
    // widened to ffffffff.
    for (const char c : value) digits += formatNarrow("%02x", static_cast<unsigned char>(c));
    return digits;
}

}  // namespace

// EnumerateDeletedObjects() sorts by this date where several deleted objects had one name.
dsDate whenChanged(const LdapEntry& entry) {
    return dateOf(entry.value("whenChanged"));
}

// --- Connection ---

Rc ADAdaptor::mapRC(int result, std::string_view call) {
    using namespace ldapResult;
    // Callers act on some of these codes: ObjectExists() and nameNow() turn
    // rc::directoryObjectMissing into success, and MakeTombstonePath() passes over
    // rc::directoryObjectExists. A changed row changes what they do.
    constexpr struct {
        int result;
        Rc rc;
    } table[] = {
        {noSuchAttribute, rc::directoryValueMissing},    {exists, rc::directoryObjectExists},
        {noSuchObject, rc::directoryObjectMissing},      {invalidDnSyntax, rc::directoryNameInvalid},
        {filterError, rc::directoryNameInvalid},         {invalidCredentials, rc::directoryUnreachable},
        {serverDown, rc::directoryUnreachable},          {connectError, rc::directoryUnreachable},
        {noLibrary, rc::directoryUnreachable},           {insufficientAccess, rc::accessDenied},
        {unwillingToPerform, rc::directoryUnwilling},    {objectClassViolation, rc::classViolation},
        {notAllowedOnNonLeaf, rc::directoryNotAllowed},  {notAllowedOnRdn, rc::directoryNotAllowed},
        {entryAlreadyExists, rc::directoryObjectExists}, {noMemory, rc::noMemory}};
    // Success leaves problem_ alone, so it may still hold the words of an earlier failure.
    if (result == 0) return {};
    problem_ = toUtf16(client_.problem(result));
    ZAR_TRACE(TR_ACTIVEDIR, "ldapMapRC(): %s returned %d: '%s'\n", call, result, problem_);
    // Looks for the row by its first field. For a result that is not in the table this is the end,
    // which must not be read: both results tested next have a row.
    const auto* const row =
        std::ranges::find(table, result, &std::remove_reference_t<decltype(table[0])>::result);
    // Message 5250 names the call: what the directory forbids is seldom the fault of who asks.
    if (result == notAllowedOnNonLeaf || result == notAllowedOnRdn)
        return failedStep(TR_ACTIVEDIR, "ldapMapRC",
                          formatText(u"%s(): returned LDAP RC %d (%#8.8x). Error description: %s", call,
                                     result, result, problem_),
                          row->rc);
    if (row != std::end(table)) return row->rc;
    (void)errorLogWrite(nlMsgTextW(5835, result, problem_));
    // A result without a row has been written to the error log with its number, since this code
    // alone no longer tells which it was.
    return rc::directoryFailed;
}

Rc ADAdaptor::connect(const std::u16string& server, const std::u16string& login, const Secret& password) {
    std::string url = toUtf8(server);
    if (url.empty()) url = ownServer;
    if (url.find("://") == url.npos) url = "ldap://" + url;
    if (const Rc rc = mapRC(client_.connect(url, toUtf8(login), password.reveal()), "ldap_bind_s");
        rc.failed())
        return rc;
    // The entry with the empty name is the root DSE, in which a server describes itself. Its
    // defaultNamingContext is the domain. A server that names none is of no use here and counts as
    // unreachable, although the bind went well.
    LdapEntry root;
    if (const Rc rc = mapRC(client_.read("", root), "rootDSE"); rc.failed()) return rc;
    domainDN_ = toUtf16(root.value("defaultNamingContext"));
    ZAR_TRACE(TR_ACTIVEDIR, "CheckConnection(): domainDN: %s\n", domainDN_);
    return domainDN_.empty() ? rc::directoryUnreachable : rc::success;
}

// --- Lists ---

Rc ADAdaptor::EnumerateAD(std::u16string_view search, std::vector<ADSObject>& found, LdapScope scope) {
    // The root alone is answered from domainDN_, without a question to the directory and without a
    // date.
    if (search.empty()) {
        found.push_back({domainDN_, domainDN_, {}});
        return {};
    }
    DirectorySearch meant;
    if (const Rc rc = readSearch(search, meant); rc.failed()) return rc;
    LdapQuestion question{.base = toUtf8(meant.dn.empty() ? domainDN_ : meant.dn),
                          .attributes = {"distinguishedName", "whenChanged"}};
    // A filter is put to the whole domain, and `scope` is then ignored. It counts only where the
    // search names an object.
    if (meant.dn.empty())
        question.filter = meant.filter;
    else
        question.scope = scope;
    applyTestFlags(question);
    // `found` may already hold objects of the caller. Only those behind this mark are sorted, and
    // only they decide whether anything was found.
    const std::size_t before = found.size();
    const Rc rc = mapRC(client_.search(question,
                                       [&](LdapEntry& entry) {
                                           const std::u16string dn = toUtf16(entry.dn);
                                           if (!isExcluded(dn, domainDN_))
                                               found.push_back({dn, dn, whenChanged(entry)});
                                           return true;
                                       }),
                        "ExecuteSearch");
    std::stable_sort(
        found.begin() + static_cast<std::ptrdiff_t>(before), found.end(),
        [](const ADSObject& a, const ADSObject& b) { return isBeforeDN(a.objectName, b.objectName); });
    // A failed search keeps its own code, and what came before the failure stays in `found`.
    // Success without a new object, also when all were excluded, becomes
    // rc::directoryObjectMissing, so callers may use the first new object after success.
    return rc.ok() && found.size() == before ? rc::directoryObjectMissing : rc;
}

// readTombstones() must have succeeded before. The pointer leads into tombstones_ and is no longer
// valid once ReanimateTombstone() has taken an entry out.
const ADAdaptor::Tombstone* ADAdaptor::tombstone(std::u16string_view dn) const {
    const auto found =
        std::ranges::find_if(*tombstones_, [dn](const Tombstone& one) { return isSameDN(one.dn, dn); });
    return found == tombstones_->end() ? nullptr : &*found;
}

LdapQuestion ADAdaptor::ofDeleted() const {
    // The WKGUID form finds a well-known container by its number below the domain, whatever the
    // container is called.
    LdapQuestion question{.base = "<WKGUID=" + std::string(deletedObjectsId) + "," + toUtf8(domainDN_) + ">",
                          .filter = "(!(dc=*))",
                          .scope = LdapScope::children,
                          .attributes = {"lastKnownParent", "whenChanged", "objectGUID"},
                          .deletedToo = true};
    applyTestFlags(question);
    return question;
}

Rc ADAdaptor::readTombstones() {
    // The list is kept only after a search that succeeded, so a failed one is tried again at the
    // next call.
    if (tombstones_) return {};
    std::vector<Tombstone> all;
    const LdapQuestion question = ofDeleted();
    // Without the test flag there is no limit, as size_t(-1) is the highest number. A limit below
    // 1 is raised to 1.
    const std::size_t most =
        testFlag(TEST_ADTOMBSTONELIMIT)
            ? static_cast<std::size_t>(std::max(testFlagNumber(TEST_ADTOMBSTONELIMIT), 1))
            : std::size_t(-1);
    const Rc rc = mapRC(client_.search(question,
                                       [&](LdapEntry& entry) {
                                           all.push_back({toUtf16(entry.dn),
                                                          toUtf16(entry.value("lastKnownParent")),
                                                          {},
                                                          whenChanged(entry),
                                                          std::string(entry.value("objectGUID"))});
                                           // With a limit of 3 the third entry answers false.
                                           return all.size() < most;
                                       }),
                        "ExecuteSearch");
    if (rc.failed()) return rc;
    tombstones_ = std::move(all);

    // The name that each will have rests on those of its deleted parents. A ring of them has none.
    std::map<std::u16string, Tombstone*> byName;
    // Names are compared without regard to case, hence the keys in upper case. The text is taken
    // by value, so the stored name keeps its spelling.
    const auto key = [](std::u16string text) { return StrUpr(text), text; };
    // The pointers stay good because tombstones_ neither grows nor shrinks until the names are
    // made.
    for (Tombstone& one : *tombstones_) byName[key(one.dn)] = &one;
    for (Tombstone& one : *tombstones_) {
        std::u16string name;
        std::set<const Tombstone*> met;
        // Climbs from the object through its deleted parents. `met` ends the climb when one comes
        // up a second time, and newDN then stays empty.
        for (const Tombstone* at = &one; at && met.insert(at).second;) {
            const std::size_t tag = at->dn.find(deletionTag);
            if (tag == npos || at->parent.empty()) break;
            // Collects the former names on the way up. Anna was deleted below Sales, and Sales
            // below DC=example,DC=org: "CN=Anna," grows to "CN=Anna,OU=Sales," and the living
            // parent completes it to "CN=Anna,OU=Sales,DC=example,DC=org".
            name += at->dn.substr(0, tag) + u",";
            const auto parent = byName.find(key(at->parent));
            if (parent == byName.end()) {
                // A parent that is not in the list is a living one if its name has no deletion
                // tag. With the tag it is deleted but unknown here, and no full name can be made.
                if (at->parent.find(deletionTag) == npos) one.newDN = name + at->parent;
                break;
            }
            at = parent->second;
        }
    }
    return {};
}

Rc ADAdaptor::EnumerateDeletedObjects(std::u16string_view search, std::vector<ADSObject>& found) {
    if (const Rc rc = readTombstones(); rc.failed()) return rc;
    std::string guid;
    // The number is turned into its raw bytes, the form in which objectGUID was stored in the
    // list.
    if (search.starts_with(u'{'))
        if (const Rc rc = StringToGUID(search, guid); rc.failed()) return rc;
    // A comma that is not escaped makes the search a full name. One with "=" but no such comma,
    // like "cn=anna", is an assertion, and the rest is a pattern for display names.
    const bool isName = guid.empty() && FindUnescapedChar(search, u',') != npos;
    // "cn=anna": any attribute whose value has the deletion tag behind that. The directory knows them.
    const bool isAssertion = !isName && search.find(u'=') != npos;
    std::vector<std::u16string> fitting;
    if (isAssertion) {
        LdapQuestion question = ofDeleted();
        // In a filter \0A stands for a line feed, which together with "DEL:" follows the old name
        // of a deleted object. "cn=anna" becomes (&(!(dc=*))(cn=anna\0ADEL:*)).
        question.filter = "(&(!(dc=*))(" + toUtf8(search) + "\\0ADEL:*))";
        question.attributes = {"distinguishedName"};
        const auto take = [&](LdapEntry& entry) { return fitting.push_back(toUtf16(entry.dn)), true; };
        if (const Rc rc = mapRC(client_.search(question, take), "ExecuteSearch"); rc.failed()) return rc;
    }
    std::vector<ADSObject> all;
    for (const Tombstone& one : *tombstones_) {
        // The kinds are tested in this order and the first that applies decides. A name is
        // compared with the former name, newDN, since the present one lies among the deleted
        // objects.
        const bool fits = !guid.empty()    ? one.guid == guid
                          : isName         ? isSameDN(one.newDN, search) || isBelowDN(one.newDN, search)
                          : isAssertion    ? std::ranges::find(fitting, one.dn) != fitting.end()
                          : search.empty() ? true
                                           : StrWildMatch(GetDisplayName(one.dn), search, u'*', u'?', true);
        // An object without newDN could not be brought back, as no place for it is known, so it is
        // not offered.
        if (fits && !isExcluded(one.newDN, domainDN_) && !one.newDN.empty())
            all.push_back({one.newDN, one.dn, one.whenChanged});
    }
    // Parents come before what they hold, so that a caller who restores in this order finds each
    // parent in place.
    std::ranges::sort(all, [](const ADSObject& a, const ADSObject& b) {
        return isSameDN(a.objectName, b.objectName) ? a.whenChanged > b.whenChanged
                                                    : isBeforeDN(a.objectName, b.objectName);
    });
    found.insert(found.end(), all.begin(), all.end());
    return all.empty() ? rc::directoryObjectMissing : rc::success;
}

Rc ADAdaptor::GetObjectAttributes(std::u16string_view dn, std::vector<ADSAttribute>& attributes) {
    LdapEntry entry;
    const LdapQuestion question{.base = toUtf8(dn),
                                .scope = LdapScope::object,
                                .attributes = {"*", securityDescriptor},  // which "all" leaves out
                                .deletedToo = dn.find(deletionTag) != npos};
    const auto take = [&](LdapEntry& found) { return entry = std::move(found), true; };
    if (const Rc rc = mapRC(client_.search(question, take), "GetObjectAttributes"); rc.failed()) return rc;
    // A search may succeed and still deliver nothing. The entry then has no name, and that is told
    // as a missing object.
    if (entry.dn.empty()) return rc::directoryObjectMissing;
    attributes = attributesOf(entry);
    return {};
}

std::vector<ADSAttribute> attributesOf(const LdapEntry& entry) {
    std::vector<ADSAttribute> attributes;
    for (const LdapAttribute& one : entry.attributes) {
        ADSAttribute& shown = attributes.emplace_back(one.name);
        for (const std::string& value : one.values) shown.values.push_back(shownValue(one.name, value));
    }
    return attributes;
}

// That an object is missing is an answer here and no failure. After any other error `exists` is
// false, too, so look at the Rc first.
Rc ADAdaptor::ObjectExists(std::u16string_view dn, bool& exists) {
    LdapEntry entry;
    const Rc rc = mapRC(client_.read(toUtf8(dn), entry), "ObjectExists");
    exists = rc.ok();
    return rc == rc::directoryObjectMissing ? rc::success : rc;
}

// Tries the old name first. Only when nobody has it does the objectGUID from the copy find an
// object that was renamed or moved, since that number stays the same. Success with an empty `now`
// means that it is gone, or that the copy has no number for it.
Rc ADAdaptor::nameNow(std::u16string_view dn, const SavedDirectory& source, std::u16string& now) {
    now.clear();
    bool exists = false;
    if (const Rc rc = ObjectExists(dn, exists); rc.failed()) return rc;
    if (exists) return now = dn, rc::success;
    const LdapEntry* const saved = source.find(dn);
    const std::string number(saved ? saved->value("objectGUID") : "");
    if (number.empty()) return {};
    std::vector<ADSObject> found;
    const Rc rc = EnumerateAD(toUtf16(GUIDToString(number)), found);
    if (rc.ok()) now = found.front().distinguishedName;
    return rc == rc::directoryObjectMissing ? rc::success : rc;
}

// --- Deleted objects return ---

Rc ADAdaptor::ReanimateTombstone(std::u16string_view tombstone, std::u16string_view newDN) {
    if (tombstone.empty() || newDN.empty()) return rc::invalidParameter;
    using Kind = LdapChange::Kind;
    // The directory takes the return of a deleted object only as one request, in which isDeleted
    // goes and the new name comes. Split up, the changes would be refused.
    const Rc rc = mapRC(client_.modify(toUtf8(tombstone),
                                       {{Kind::remove, "isDeleted"},
                                        {Kind::replace, "distinguishedName", {toUtf8(newDN)}},
                                        {Kind::remove, "lastKnownParent"}},
                                       true),
                        "ldap_modify_ext_s");
    if (rc.failed() || !tombstones_) return rc;
    std::erase_if(*tombstones_, [&](const Tombstone& one) { return isSameDN(one.dn, tombstone); });
    // What was deleted below this object now has a living parent, under the name that it was
    // given.
    for (Tombstone& one : *tombstones_)
        if (isSameDN(one.parent, tombstone)) one.parent = newDN;
    return rc;
}

// Brings back the deleted parents of an object, not the object itself. `name` is its present name,
// with the deletion tag. For a name that is not in the list nothing is done.
Rc ADAdaptor::MakeTombstonePath(std::u16string_view name, const Told& told) {
    if (const Rc rc = readTombstones(); rc.failed()) return rc;
    std::vector<Tombstone> above;
    // Copies the parents, since each return takes an entry out of tombstones_. The bound ends the
    // climb in a ring, whose members have no newDN, so that ReanimateTombstone() then answers
    // rc::invalidParameter.
    for (const Tombstone* at = tombstone(name); at && above.size() <= tombstones_->size();) {
        at = tombstone(at->parent);
        if (at) above.push_back(*at);
    }
    // The climb went from the lowest to the highest, and an object can only return below a parent
    // that is there, so this goes backwards.
    for (auto one = above.rbegin(); one != above.rend(); ++one) {
        const Rc rc = ReanimateTombstone(one->dn, one->newDN);
        // Where an object already has the name, the path is complete at that step. It goes on, but
        // the caller is not told of this one.
        if (rc.failed() && rc != rc::directoryObjectExists) return rc;
        if (rc.ok()) told(one->newDN);
    }
    return {};
}

// The present holder of the name is only moved aside at first, and is deleted once the other is
// back. Until then each failure can be undone by giving it its name again.
Rc ADAdaptor::ReplaceByTombstone(std::u16string_view tombstone, std::u16string_view newDN) {
    const SplitName split = SplitDN(newDN);
    const std::string name = toUtf8(split.first), parent = toUtf8(split.rest);
    // The seconds since 1970 keep the name apart from others: "CN=Anna" becomes something like
    // "CN=Anna (replaced 1700000000)".
    const std::string aside = name + " (replaced " + std::to_string(std::time(nullptr)) + ")";
    if (const Rc rc = mapRC(client_.rename(toUtf8(newDN), aside, parent), "ldap_rename_s"); rc.failed())
        return rc;
    Rc rc = ReanimateTombstone(tombstone, newDN);
    if (rc.ok()) {
        rc = mapRC(client_.remove(aside + "," + parent), "DeleteDSObject");
        if (rc.ok()) return rc;
        (void)client_.remove(toUtf8(newDN));  // it is a deleted one again
        // ReanimateTombstone() had taken the object out of the list, and now it is deleted again.
        // The next reader has to ask the directory anew.
        tombstones_.reset();
    }
    // The way back may fail as well and overwrite problem_. The caller is to get the words of the
    // first failure; the second one goes to the log, with the name that the object is left with.
    const std::u16string why = problem_;
    if (mapRC(client_.rename(aside + "," + parent, name, parent), "ldap_rename_s").failed())
        (void)errorLogWrite(formatText(u"%s is called %s now: %s", newDN, aside, problem_));
    problem_ = why;
    return rc;
}

// --- Objects return from a copy ---

Rc ADAdaptor::writeAttributes(std::u16string_view dn, const LdapEntry& wanted,
                              std::vector<std::u16string>& refused) {
    // Each attribute goes in a request of its own, so that one refused value does not hold up the
    // others. Names are added to `refused` and success is told only when it is empty, so it must
    // come in empty.
    LdapEntry now;
    const std::string name = toUtf8(dn);
    if (const Rc rc = mapRC(client_.read(name, now), "AttrInfoList"); rc.failed()) return rc;
    using Kind = LdapChange::Kind;
    // What it had comes first, and only then goes what it had not.
    for (const LdapAttribute& attribute : wanted.attributes)
        if (isSettableAttribute(attribute) && !sameValues(now.find(attribute.name), attribute) &&
            mapRC(client_.modify(name, {{Kind::replace, attribute.name, attribute.values}}),
                  "SetObjectAttributes")
                .failed())
            refused.push_back(toUtf16(attribute.name));
    for (const LdapAttribute& attribute : now.attributes)
        if (isSettableAttribute(attribute) && !wanted.find(attribute.name))
            static_cast<void>(
                mapRC(client_.modify(name, {{Kind::remove, attribute.name}}), "SetObjectAttributes"));
    return refused.empty() ? rc::success : rc::attributesMissing;
}

// Groups and members that are no longer there keep nobody from the others.
void ADAdaptor::restoreMemberships(std::u16string_view dn, const LdapEntry& wanted) {
    // The directory derives memberOf from the "member" values of the groups. A membership of this
    // object is therefore changed at the group, and only its own members at itself.
    const std::string self = toUtf8(dn);
    LdapEntry now;
    if (mapRC(client_.read(self, now), "AttrInfoList").failed()) return;
    const auto change = [&](LdapChange::Kind kind, const std::string& group, const std::string& member) {
        static_cast<void>(mapRC(client_.modify(group, {{kind, "member", {member}}}), "pGroup->Add"));
    };
    // Changes only the difference. If the copy has the groups A and B and the object is now in B
    // and C, it is added to A, taken out of C, and B is not touched.
    const auto makeSame = [&](std::string_view attribute, const auto& tell) {
        const std::vector<std::string> then = valuesOf(wanted, attribute), today = valuesOf(now, attribute);
        for (const std::string& one : then)
            if (std::ranges::find(today, one) == today.end()) tell(LdapChange::Kind::add, one);
        for (const std::string& one : today)
            if (std::ranges::find(then, one) == then.end()) tell(LdapChange::Kind::remove, one);
    };
    makeSame("memberOf", [&](LdapChange::Kind kind, const std::string& group) { change(kind, group, self); });
    makeSame("member", [&](LdapChange::Kind kind, const std::string& member) { change(kind, self, member); });
}

// Calls itself for a missing parent, up to the first one that is there. An ancestor that is
// neither in the directory nor in the copy ends it with rc::directoryObjectMissing.
Rc ADAdaptor::RestoreObject(std::u16string_view dn, const SavedDirectory& source,
                            std::vector<std::u16string>& refused) {
    const LdapEntry* const wanted = source.find(dn);
    if (!wanted) return rc::directoryObjectMissing;
    const SplitName name = SplitDN(dn);
    std::u16string parent, now;
    if (const Rc rc = nameNow(name.rest, source, parent); rc.failed()) return rc;
    if (parent.empty()) {
        // Attributes that a parent lost do not stop the object. They are logged by the inner call
        // and kept out of the caller's list.
        std::vector<std::u16string> ofParent;
        Rc rc = RestoreObject(name.rest, source, ofParent);
        if (rc.ok() || rc == rc::attributesMissing) rc = nameNow(name.rest, source, parent);
        if (rc.failed()) return rc;
    }
    // The old first part below the present name of the parent: if OU=Sales is called OU=Trade now,
    // CN=Anna,OU=Sales,DC=example,DC=org returns as CN=Anna,OU=Trade,DC=example,DC=org.
    const std::u16string here = std::u16string(name.first) + u',' + parent;
    if (const Rc rc = nameNow(dn, source, now); rc.failed()) return rc;
    bool isThere = !now.empty();
    if (isThere && !isSameDN(now, here)) {
        const Rc rc = mapRC(client_.rename(toUtf8(now), toUtf8(name.first), toUtf8(parent)), "ldap_rename_s");
        if (rc.failed()) return rc;
    }
    if (!isThere) {
        if (const Rc rc = readTombstones(); rc.failed()) return rc;
        // Both must fit: the number shows that it is the same object, and the name that it would
        // return to the right place.
        const auto former = std::ranges::find_if(*tombstones_, [&](const Tombstone& one) {
            return one.guid == wanted->value("objectGUID") && isSameDN(one.newDN, here);
        });
        if (former != tombstones_->end()) {
            // A copy, because ReanimateTombstone() erases the entry that `former` points to. If it
            // fails, the object is made anew below.
            const std::u16string tombstone = former->dn;
            isThere = ReanimateTombstone(tombstone, here).ok();
        }
    }
    if (!isThere) {
        // objectClass is put in by hand, as isSettableAttribute() turns it down and no object can
        // be added without it. Number and SID are left out, so the directory gives new ones.
        LdapEntry created{toUtf8(here), {{"objectClass", valuesOf(*wanted, "objectClass")}}};
        const LdapEntry bare = created;
        for (const LdapAttribute& attribute : wanted->attributes)
            if (isSettableAttribute(attribute)) created.attributes.push_back(attribute);
        Rc rc = mapRC(client_.add(created), "CreateDSObject");
        // A single value that the directory does not accept makes the whole request fail. The
        // second try has only the class, and writeAttributes() then adds the rest one by one.
        if (rc.failed()) rc = mapRC(client_.add(bare), "CreateDSObject");
        if (rc.failed()) return rc;
    }
    // The code is kept and not acted on at once: refused attributes are logged and the memberships
    // are restored all the same.
    const Rc rc = writeAttributes(here, *wanted, refused);
    for (const std::u16string& attribute : refused) (void)errorLogWrite(nlMsgTextW(5837, here, attribute));
    restoreMemberships(here, *wanted);
    return rc;
}

}  // namespace zar
