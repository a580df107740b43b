/*
 * Translates between Windows security descriptors and what Linux keeps of an object: owner, group,
 * mode, access ACL and inherited ACL. Reading builds a descriptor from the inode, unless one
 * stored in an attribute still matches it by fingerprint and by meaning. Writing works out what
 * the given parts mean for the object, applies owner, lists and mode in that order, reads back
 * what was reached, and stores the descriptor only where the inode can't express it. Each thread
 * remembers its last plain descriptor in `lately`, a shortcut that falls back on the full way when
 * it fails. The questions about folders compare the present state with what a descriptor would
 * make of it, and change nothing.
 */
#include "platform/security/posix_security.h"

#include <fcntl.h>
#include <sys/fsuid.h>
#include <sys/stat.h>
#include <sys/sysmacros.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <string>
#include <system_error>
#include <utility>
#include <vector>

#include "platform/errors.h"
#include "platform/files/descriptor.h"
#include "platform/files/extras.h"
#include "platform/files/files.h"
#include "platform/files/names_in.h"
#include "platform/files/open_file.h"
#include "platform/little_endian.h"
#include "platform/names/fences.h"
#include "platform/names/others_around.h"
#include "platform/names/path_map.h"
#include "platform/security/account_names.h"
#include "platform/security/changed_security.h"
#include "platform/security/posix_dacl.h"
#include "platform/security/token.h"
#include "platform/streams/named_streams.h"
#include "platform/volumes/places_of_disks.h"

namespace zar {
namespace {

// Answers 0 or an errno. `stored` says only that the attribute is there; whether its content still
// counts is for storedDescriptor to find out.
int readProtection(const ObjectRef& object, Protection& protection, bool& stored,
                   std::uint64_t* device = nullptr) {
    struct statx facts;
    if (object.status(facts) != 0) return errno;
    if (device) *device = makedev(facts.stx_dev_major, facts.stx_dev_minor);
    countAsOthers(facts, object);
    // Both lists start out empty, so the early return below means "no ACLs" and not "unknown".
    protection = {{facts.stx_uid, facts.stx_gid, facts.stx_mode}, {}, {}};
    stored = false;
    std::string names;
    if (const int failed = readAttributeNames(object, names); failed && failed != ENOTSUP) return failed;
    // The names alone tell whether there is anything to read, which spares most plain files the
    // calls for ACLs.
    if (!summarizeAttributes(names).protection) return 0;
    stored = names.find(securityAttribute) != std::string::npos;
    if (const int failed = readAcl(object, AclUse::access, protection.access)) return failed;
    // Only a directory has a list to hand on to what is made in it.
    return S_ISDIR(facts.stx_mode) ? readAcl(object, AclUse::inherited, protection.inherited) : 0;
}

std::vector<BYTE> descriptorOf(const Protection& protection) {
    // Needs a name of its own: the parts hold a span of these bytes, which have to live until the
    // descriptor is built.
    const std::vector<BYTE> dacl = daclOf(protection);
    return makeSecurityDescriptor(
        {sidOfUser(protection.facts.owner), sidOfGroup(protection.facts.group), dacl, {}, 0});
}

// Tells whether owner, group, mode or ACLs changed since a descriptor was stored.
std::vector<BYTE> fingerprintOf(const Protection& protection) {
    // Owner, group and mode take 4 bytes each and the hash 8, so a fingerprint has 20.
    // storedDescriptor expects just this at the start of a record; with another layout, records
    // already on disk would no longer match and would be passed over.
    std::vector<BYTE> out;
    std::uint64_t hash = 0xCBF29CE484222325;
    for (const PosixAcl* acl : {&protection.access, &protection.inherited}) {
        // The size goes in before the entries, so that the lists can't run into each other: one
        // entry in the first and none in the second hashes 1, entry, 0, the other way round 0, 1,
        // entry.
        hash = (hash ^ acl->size()) * 0x100000001B3;
        for (const PosixAclEntry& entry : *acl)
            for (const std::uint32_t part :
                 {std::uint32_t{entry.kind}, std::uint32_t{entry.allowed}, entry.id})
                hash = (hash ^ part) * 0x100000001B3;
    }
    appendLittleEndian(out, protection.facts.owner, 4);
    appendLittleEndian(out, protection.facts.group, 4);
    appendLittleEndian(out, protection.facts.mode & 07777, 4);
    appendLittleEndian(out, hash, 8);
    return out;
}

// The lists in `parts` are spans and own nothing: the descriptor that was taken apart must outlive
// this.
struct TakenApart {
    SecurityParts parts;
    DWORD present = 0;
    bool everybody = false;  // a list that is present and null: no restriction at all
};

TakenApart takeApart(SecurityBytes descriptor) {
    TakenApart out;
    BOOL dacl = FALSE, sacl = FALSE;
    GetSecurityDescriptorOwner(descriptor, &out.parts.owner);
    GetSecurityDescriptorGroup(descriptor, &out.parts.group);
    GetSecurityDescriptorDacl(descriptor, &dacl, &out.parts.dacl);
    GetSecurityDescriptorSacl(descriptor, &sacl, &out.parts.sacl);
    out.parts.control = GetSecurityDescriptorControl(descriptor);
    out.everybody = dacl && out.parts.dacl.empty();
    // Owner and group count as present when their SIDs are valid. The lists go by their present
    // flags instead, since a null list has no bytes and is there all the same.
    out.present = (out.parts.owner.valid() ? OWNER_SECURITY_INFORMATION : 0) |
                  (out.parts.group.valid() ? GROUP_SECURITY_INFORMATION : 0) |
                  (dacl ? DACL_SECURITY_INFORMATION : 0) | (sacl ? SACL_SECURITY_INFORMATION : 0);
    return out;
}

// Control flags that speak of a list; those that say only "present" are made anew.
constexpr WORD daclFlags = 0x1508;
// The two masks share no bit and hold neither SE_DACL_PRESENT nor SE_SACL_PRESENT, so combine can
// take the flags of each list from its own source without mixing them.
constexpr WORD saclFlags = 0x2A20;

// The descriptor with the chosen parts from one, the others from another.
std::vector<BYTE> combine(DWORD parts, SecurityBytes chosen, SecurityBytes others) {
    const TakenApart one = takeApart(chosen), two = takeApart(others);
    // There is no falling back: a part that the picked side lacks is missing from the result, even
    // if the other side has it.
    const auto pick = [&](DWORD part) -> const SecurityParts& {
        return parts & part ? one.parts : two.parts;
    };
    const SecurityParts& dacl = pick(DACL_SECURITY_INFORMATION);
    const SecurityParts& sacl = pick(SACL_SECURITY_INFORMATION);
    // A null DACL is an empty span, which by itself would pass for no DACL at all. The flag has to
    // be handed on explicitly to keep the two apart.
    const WORD everybody =
        (parts & DACL_SECURITY_INFORMATION ? one : two).everybody ? SE_DACL_PRESENT : WORD{0};
    return makeSecurityDescriptor(
        {pick(OWNER_SECURITY_INFORMATION).owner, pick(GROUP_SECURITY_INFORMATION).group, dacl.dacl, sacl.sacl,
         static_cast<WORD>((dacl.control & daclFlags) | (sacl.control & saclFlags) | everybody)});
}

constexpr std::uint32_t noNumber = 0xFFFFFFFF;  // as a new owner it would leave the old one

// Administrators and the local system both become root, so the way back through sidOfUser can't
// tell which of them was meant. Empty when the SID has no usable number here.
std::optional<std::uint32_t> userFor(const Sid& sid) {
    if (sid == administrators() || sid == localSystem()) return 0;
    return uidOf(sid) == noNumber ? std::nullopt : uidOf(sid);
}

std::optional<std::uint32_t> groupFor(const Sid& sid) {
    if (sid == administrators() || sid == localSystem()) return 0;
    return gidOf(sid) == noNumber ? std::nullopt : gidOf(sid);
}

// What an object becomes that is `now` and gets these parts of a descriptor.
Protection meaningOf(const TakenApart& wish, DWORD parts, const Protection& now) {
    // Starting from `now` keeps whatever is not asked for or not in the descriptor.
    Protection wanted = now;
    const DWORD given = parts & wish.present;
    const auto owner = userFor(wish.parts.owner), group = groupFor(wish.parts.group);
    // Owner and group are settled before the DACL, because the list is then read against the new
    // ones. One without a number here leaves the present one in place.
    if (given & OWNER_SECURITY_INFORMATION) wanted.facts.owner = owner.value_or(now.facts.owner);
    if (given & GROUP_SECURITY_INFORMATION) wanted.facts.group = group.value_or(now.facts.group);
    // A DACL that is present and null changes neither mode nor lists.
    if (given & DACL_SECURITY_INFORMATION && !wish.parts.dacl.empty()) {
        // A list that can't be read counts as one without entries.
        const std::vector<AccessEntry> list =
            readAccessList(wish.parts.dacl).value_or(std::vector<AccessEntry>());
        // The nearest meaning is only for lists that owner, mode and ACLs can't express exactly.
        const auto exact = exactMeaning(list, wanted);
        wanted = exact ? *exact : nearestMeaning(list, wish.parts.owner, wish.parts.group, wanted);
    }
    // Nobody runs as somebody whom the descriptor can't name.
    if (parts & OWNER_SECURITY_INFORMATION && !owner) wanted.facts.mode &= ~std::uint32_t{S_ISUID};
    // Both tests ask `parts` and not `given`: what counts is that the owner or group was to be set
    // and no number was found for it, while value_or above has quietly kept the old one.
    if (parts & GROUP_SECURITY_INFORMATION && !group) wanted.facts.mode &= ~std::uint32_t{S_ISGID};
    return wanted;
}

// Whoever may write to a file can store a descriptor with it. The inode tells whose the file is, and who may
// do what: a descriptor counts that says the same.
bool saysTheSame(SecurityBytes descriptor, const Protection& protection) {
    // Compares by effect: setting the descriptor on the object as it is now would have to change
    // nothing.
    return meaningOf(takeApart(descriptor), everyPart, protection) == protection;
}

// The stored descriptor while it still counts; empty otherwise.
std::vector<BYTE> storedDescriptor(const ObjectRef& object, const Protection& protection) {
    // Linux allows an attribute no more than 65536 bytes, so whatever is stored fits.
    std::vector<BYTE> record(65536);
    const ssize_t size = object.attribute(securityAttribute, record.data(), record.size());
    const std::vector<BYTE> fingerprint = fingerprintOf(protection);
    // Compared as signed numbers, so that a failed read, which is negative, ends here together
    // with records too short for a fingerprint.
    if (size < static_cast<ssize_t>(fingerprint.size())) return {};
    record.resize(static_cast<std::size_t>(size));
    if (!std::equal(fingerprint.begin(), fingerprint.end(), record.begin())) return {};
    record.erase(record.begin(), record.begin() + static_cast<std::ptrdiff_t>(fingerprint.size()));
    if (!IsValidSecurityDescriptor(record) || !saysTheSame(record, protection)) return {};
    // Bytes behind the descriptor's own end are cut off, as writeSecurity does with what it is
    // given.
    record.resize(GetSecurityDescriptorLength(record));
    // Whom it leaves out, or nobody knows here, would be whoever restores the file: the inode tells who it
    // is.
    constexpr DWORD needed =
        OWNER_SECURITY_INFORMATION | GROUP_SECURITY_INFORMATION | DACL_SECURITY_INFORMATION;
    const TakenApart said = takeApart(record);
    if ((said.present & needed) != needed) return {};
    // When both SIDs have numbers here, the bytes go back just as they were stored.
    if (userFor(said.parts.owner) && groupFor(said.parts.group)) return record;
    // Entries in the lists that name the unknown owner or group have to follow them to the inode's
    // SIDs, or they would go on naming a stranger. Where owner and group are the same SID, the
    // owner's replacement wins.
    const std::vector<BYTE> lists = withOtherSids(record, [&](const Sid& sid) {
        return sid == said.parts.owner   ? sidOfUser(protection.facts.owner)
               : sid == said.parts.group ? sidOfGroup(protection.facts.group)
                                         : sid;
    });
    // Owner and group both come from the inode here, even if only one of them was unknown; the
    // lists come from the rewritten record.
    std::vector<BYTE> known =
        combine(OWNER_SECURITY_INFORMATION | GROUP_SECURITY_INFORMATION, descriptorOf(protection), lists);
    // Asked once more, since other SIDs may have given the lists another meaning.
    return saysTheSame(known, protection) ? known : std::vector<BYTE>();
}

// The kernel takes a program's capabilities away when its owner changes.
int changeOwner(const ObjectRef& object, const PosixFacts& wanted) {
    constexpr char name[] = "security.capability";
    char value[64];
    // Has to be read before setOwner, after which it is gone. Most files have none, and then a
    // size of 0 or less means that there is nothing to put back.
    const ssize_t size = object.attribute(name, value, sizeof value);
    // A container has only some users and groups, and knows no other numbers.
    if (object.setOwner(wanted.owner, wanted.group) != 0) return errno == EINVAL ? EPERM : errno;
    return size <= 0 || object.setAttribute(name, value, static_cast<std::size_t>(size)) == 0 ? 0 : errno;
}

// Brings the object from `now` to `wanted`. Answers 0 or a Win32 code.
DWORD apply(const ObjectRef& object, const Protection& now, Protection wanted) {
    // Turns an errno into the Win32 code to answer. EPERM and ENOSYS become
    // ERROR_PRIVILEGE_NOT_HELD.
    const auto failed = [](int number) {
        const bool isRefused = number == EPERM || number == ENOSYS;  // some file systems have no protection
        return isRefused ? ERROR_PRIVILEGE_NOT_HELD : errorFromErrno(number);
    };
    const bool moved = now.facts.owner != wanted.facts.owner || now.facts.group != wanted.facts.group;
    // Holds a refusal that does not stop the work: the rest is still applied, and the code is
    // answered at the end.
    DWORD result = 0;
    if (moved)
        if (const int error = changeOwner(object, wanted.facts)) {
            // Only EPERM lets the work go on. changeOwner also answers EPERM for numbers that the
            // container doesn't know.
            if (error != EPERM) return failed(error);
            // Who may not give it away keeps it. Permissions hold, but nobody runs as him.
            result = failed(error);
            wanted.facts.mode &= ~static_cast<unsigned>(S_ISUID | S_ISGID);
        }
    // A symbolic link has no ACLs on Linux and no mode to set, so owner and group were all there
    // was to do.
    if (S_ISLNK(now.facts.mode)) return result;

    if (now.access != wanted.access) {
        const int error = writeAcl(object, AclUse::access, wanted.access);
        const bool isOfOthers = error == EINVAL;  // whom this container does not have
        // With a list, the group bits of the mode are the mask, not the rights of the owning
        // group. If the list can't be written, they are cut to the group's own entry: mode 0770
        // with a group entry of 5 becomes 0750. ENOTSUP alone is still answered as success, a user
        // or group unknown here as a refusal.
        if (error == ENOTSUP || isOfOthers) {
            // Without its mask the group must not get what only named users may do.
            for (const PosixAclEntry& entry : wanted.access)
                if (entry.kind == PosixAclEntry::group)
                    wanted.facts.mode &= ~070u | static_cast<unsigned>(entry.allowed << 3);
            if (isOfOthers)
                result = failed(EPERM);
            else
                noticeNoAttributes();
        } else if (error) {
            return failed(error);
        }
    }
    if (now.inherited != wanted.inherited) {
        // Where the file system has no ACLs, the inherited list is dropped without a word: it
        // gives nobody rights to the folder itself.
        const int error = writeAcl(object, AclUse::inherited, wanted.inherited);
        if (error == EINVAL)
            result = failed(EPERM);
        else if (error && error != ENOTSUP)
            return failed(error);
    }
    // A change of owner or ACL may have taken bits away.
    const bool same = !moved && now.access == wanted.access && now.facts.mode == wanted.facts.mode;
    // The mode comes last because the steps before may have altered it; earlier, its set-id bits
    // could be lost again. Only the permission bits go to setMode, never the type of file.
    return same || object.setMode(wanted.facts.mode & 07777) == 0 ? result : failed(errno);
}

// What a descriptor says that tells owner, group and mode and no more. Most files have one, and neighbours
// have the same: it is read once for all of them.
struct PlainSecurity {
    std::vector<BYTE> descriptor;
    PosixFacts facts;
    std::uint64_t device = 0;  // where a file has kept them: others there do as well
    bool isGiven = false;      // to somebody else than who makes it
};
// Filled by writeSecurity after a plain descriptor was set in full, and used by applyPlain and
// applyToNew. Being one per thread it needs no lock.
thread_local PlainSecurity lately;

// The SACL may be asked for or not: 7 and 15 both count, as 7 | 8 is 15.
bool isOfAll(DWORD parts) {
    return (parts | SACL_SECURITY_INFORMATION) == everyPart;
}

constexpr std::uint32_t special = 07000;  // may be taken away from one file, and not from another

// The same for a new file, without asking what it has got from its folder: a list that says no more than the
// mode takes the place of the folder's.
bool applyToNew(DiskFile& file, const PlainSecurity& wanted) {
    // False may come after owner or list were already changed. The caller must then go the full
    // way through writeSecurity, which reads the object afresh.
    const auto [owner, group, mode] = wanted.facts;
    const ObjectRef object = file.object();
    // The owner is set only if that was needed the last time. If a new file belongs to somebody
    // else after all, the comparison below notices.
    if (!S_ISREG(mode) || mode & special || (wanted.isGiven && object.setOwner(owner, group) != 0))
        return false;
    struct statx reached;
    if (writeAcl(object, AclUse::access, aclOfMode(mode)) != 0 || object.status(reached) != 0 ||
        PosixFacts{reached.stx_uid, reached.stx_gid, reached.stx_mode} != wanted.facts)
        return false;
    // These facts were read after the last change, so the change time is the one that the file has
    // now.
    file.openedAs({reached.stx_ino,
                   {reached.stx_ctime.tv_sec, reached.stx_ctime.tv_nsec},
                   wanted.facts,
                   makedev(reached.stx_dev_major, reached.stx_dev_minor)});
    return true;
}

// True when that was all: the object has them now.
bool applyPlain(const ObjectRef& object, PlainSecurity& wanted) {
    const PosixFacts& facts = wanted.facts;
    Protection now;
    bool stored = false;
    std::uint64_t device = 0;
    // A stored record needs the full way, which removes or replaces it. The type must agree
    // because it is part of the facts. Even a partial refusal by apply counts as failure here.
    if (readProtection(object, now, stored, &device) != 0 || stored ||
        (now.facts.mode & S_IFMT) != (facts.mode & S_IFMT) || apply(object, now, {facts, {}, {}}) != 0)
        return false;
    // Remembered for applyToNew, which has no former owner to compare with.
    wanted.isGiven = now.facts.owner != facts.owner || now.facts.group != facts.group;
    // Once a device has been seen to keep these facts, reading them back is spared. Special bits
    // are checked each time.
    if (device == wanted.device && !(facts.mode & special)) return true;
    struct statx reached;
    if (object.status(reached) != 0 ||
        PosixFacts{reached.stx_uid, reached.stx_gid, reached.stx_mode} != facts)
        return false;
    // Set only after the facts were found unchanged on this device.
    wanted.device = device;
    return true;
}

// What somebody may do whom lists name, or would: others' rights where they don't.
std::uint16_t allowedTo(const PosixAclEntry& who, const Protection& protection) {
    // The mask is applied after the loop, so the order of entries doesn't matter: an entry of 7
    // under a mask of 5 gives 5. Without a list the mask stays 7 and the mode's last digit is the
    // answer.
    std::uint16_t allowed = protection.facts.mode & 7, mask = 7;
    for (const PosixAclEntry& entry : protection.access) {
        if (entry.kind == who.kind && entry.id == who.id) allowed = entry.allowed;
        if (entry.kind == PosixAclEntry::mask) mask = entry.allowed;
    }
    return allowed & mask;
}

std::uint16_t allowedToGroup(std::uint32_t group, const Protection& protection) {
    if (protection.facts.group != group) return allowedTo({PosixAclEntry::namedGroup, 0, group}, protection);
    // With a list the group bits of the mode are the mask, so the group's own entry has to be
    // asked. Without one they are its rights: 0640 gives 4.
    return protection.access.empty() ? protection.facts.mode >> 3 & 7
                                     : allowedTo({PosixAclEntry::group, 0, 0}, protection);
}

// The rights that both states grant, in the shape of `now`: owner, group, type and inherited list
// stay its own. Without lists and with the same group, 0775 and 0750 give 0750.
Protection rightsOfBoth(const Protection& now, const Protection& then) {
    Protection both = now;
    both.access.clear();
    const std::uint32_t common = now.facts.mode & then.facts.mode;
    // Starts as the owning group's common right and grows below by what named entries need, so
    // that the mask cuts none of them. `group` keeps the first value, which the mode can no longer
    // show.
    std::uint16_t mask = allowedToGroup(now.facts.group, now) & allowedToGroup(now.facts.group, then);
    const std::uint16_t group = mask;
    for (const Protection* one : {&now, &then})
        for (PosixAclEntry entry : one->access) {
            const bool isNamed = entry.kind == PosixAclEntry::user || entry.kind == PosixAclEntry::namedGroup;
            // Somebody whom only one list names gets others' rights from the other: 7 here and a
            // mode ending in 5 there leave 5. As the result depends only on who it is, a name in
            // both lists yields equal entries, and the search below lets the second one go.
            entry.allowed = allowedTo(entry, now) & allowedTo(entry, then);
            if (!isNamed || std::ranges::find(both.access, entry) != both.access.end()) continue;
            both.access.push_back(entry);
            mask |= entry.allowed;
        }
    // Set-id bits come from `now` alone; the sticky bit, which restricts, from either.
    const std::uint32_t special = (now.facts.mode & 07000) | (then.facts.mode & S_ISVTX);
    both.facts.mode = (now.facts.mode & S_IFMT) | special | (common & 0707) | std::uint32_t{mask} << 3;
    if (!both.access.empty()) complete(both.access, both.facts.mode, group);
    return both;
}

}  // namespace

// Empty when the folder is not open or can't be read, which callers must not take for a
// descriptor.
std::vector<BYTE> withRightsOfBoth(HANDLE folder, SecurityBytes descriptor) {
    Protection now;
    bool stored = false;
    const OpenFile* const file = openFile(folder);
    if (!file || readProtection(file->object(), now, stored) != 0) return {};
    return descriptorOf(rightsOfBoth(now, meaningOf(takeApart(descriptor), everyPart, now)));
}

std::vector<BYTE> withoutLists(HANDLE object, SecurityBytes descriptor) {
    Protection now;
    bool stored = false;
    const OpenFile* const file = openFile(object);
    if (!file || readProtection(file->object(), now, stored) != 0) return {};
    // Worked out against the object as it is, so that parts the descriptor lacks come from there.
    Protection plain = meaningOf(takeApart(descriptor), everyPart, now);
    for (const PosixAclEntry& entry : plain.access)  // the mode has what all of them may do
        if (entry.kind == PosixAclEntry::group)
            plain.facts.mode &= ~070u | static_cast<unsigned>(entry.allowed << 3);
    return descriptorOf({plain.facts, {}, {}});
}

constexpr std::uint16_t toReadAndEnter = 5, toChange = 7;

// Adds up what the user and each group of the account may do: 4 from one and 1 from another make
// 5, enough to read and enter. Without a known account only the user's own rights count. The
// owner's bits in the mode are not looked at.
static bool mayUse(uid_t user, const Protection& folder, std::uint16_t how = toReadAndEnter) {
    std::uint16_t allowed = allowedTo({PosixAclEntry::user, 0, user}, folder);
    if (const auto account = Token::ofUser(nameOfUser(user)))
        for (const gid_t group : account->groups) allowed |= allowedToGroup(group, folder);
    return isTrusted(user) || (allowed & how) == how;
}

static bool othersMayHavePut(const OpenFile& folder, uid_t owner, uid_t other) {
    // Reached through the open folder and not by a path, so it is the parent of this very folder
    // even if names change meanwhile.
    const Descriptor above(openat(folder.descriptor(), "..", O_PATH | O_DIRECTORY | O_CLOEXEC));
    return othersAround(above.number()).mayExchange(owner, other);
}

// True when the folder changes its owner, the old one could no longer read and enter it, and
// somebody else may have put it there. `eitherWay` also asks whether the new owner is kept out
// now. A folder that can't be read answers false.
bool shutsOutOwner(HANDLE folder, SecurityBytes descriptor, bool isNamed, bool eitherWay) {
    Protection now;
    bool stored = false;
    const OpenFile* const file = openFile(folder);
    if (!file || readProtection(file->object(), now, stored) != 0) return false;
    const Protection then = meaningOf(takeApart(descriptor), everyPart, now);
    return now.facts.owner != then.facts.owner &&
           (!mayUse(now.facts.owner, then) || (eitherWay && !mayUse(then.facts.owner, now))) &&
           othersMayHavePut(*file, isNamed ? now.facts.owner : 0, 0);
}

bool letsInMore(SecurityBytes now, SecurityBytes then) {
    // Both descriptors are applied to the same blank state, so that only what they say themselves
    // is compared.
    const Protection its = meaningOf(takeApart(now), everyPart, {}),
                     before = meaningOf(takeApart(then), everyPart, {}), both = rightsOfBoth(its, before);
    // Whatever `its` has beyond the common rights is more: 0755 against 0750 for the same group
    // leaves 05. The owner's digit is left out of this, and the owner is asked about by mayUse
    // instead.
    return (its.facts.mode & ~both.facts.mode & (S_IRWXG | S_IRWXO)) != 0 || its.access != both.access ||
           !mayUse(its.facts.owner, before);
}

bool opensOther(HANDLE folder, SecurityBytes descriptor) {
    Protection now;
    bool stored = false;
    const OpenFile* const file = openFile(folder);
    if (!file || readProtection(file->object(), now, stored) != 0) return false;
    const Protection then = meaningOf(takeApart(descriptor), everyPart, now), both = rightsOfBoth(now, then);
    // The look at the parent comes last and is taken only if the descriptor would really grant
    // more.
    return ((then.facts.mode & ~both.facts.mode & (S_IRWXG | S_IRWXO)) != 0 || then.access != both.access) &&
           othersMayHavePut(*file, now.facts.owner, then.facts.owner);
}

static bool hasThingsOfOthers(const OpenFile& folder, uid_t owner) {
    // Opened anew so that names and facts are both read through one descriptor of the same folder.
    const Descriptor opened(openat(folder.descriptor(), ".", O_PATH | O_DIRECTORY | O_CLOEXEC));
    std::error_code unreadable;
    const std::vector<std::string> names = namesIn(opened.path(), unreadable);
    // A folder that can't be listed counts as holding things of others. An entry that can't be
    // examined, perhaps gone since, doesn't count. Links are judged by their own owner, and
    // subfolders are not entered.
    return unreadable || std::ranges::any_of(names, [&](const std::string& name) {
               struct stat facts {};
               return fstatat(opened.number(), name.c_str(), &facts, AT_SYMLINK_NOFOLLOW) == 0 &&
                      facts.st_uid != owner;
           });
}

bool givesAway(HANDLE folder, SecurityBytes descriptor) {
    Protection now;
    bool stored = false;
    const OpenFile* const file = openFile(folder);
    if (!file || readProtection(file->object(), now, stored) != 0) return false;
    const uid_t owner = meaningOf(takeApart(descriptor), everyPart, now).facts.owner;
    // Listing the folder is the dearest question, so it is asked only when all the others say yes.
    return now.facts.owner != owner && !mayUse(owner, now, toChange) &&
           othersMayHavePut(*file, now.facts.owner, 0) && hasThingsOfOthers(*file, owner);
}

DWORD readSecurity(const ObjectRef& object, DWORD parts, std::vector<BYTE>& descriptor) {
    Protection protection;
    bool stored = false;
    if (const int failed = readProtection(object, protection, stored)) return errorFromErrno(failed);
    DWORD present = OWNER_SECURITY_INFORMATION | GROUP_SECURITY_INFORMATION | DACL_SECURITY_INFORMATION;
    descriptor.clear();
    // An empty answer means that the record no longer counts, and the inode speaks instead.
    if (stored) descriptor = storedDescriptor(object, protection);
    if (descriptor.empty())
        descriptor = descriptorOf(protection);
    else
        present = takeApart(descriptor).present;
    // Combining with an empty descriptor strips what was not asked for. If nothing has to go, the
    // bytes stay untouched: 7 present and 7 asked skips this, while asking for 1 leaves 6 to
    // remove.
    if (present & ~parts) descriptor = combine(parts, descriptor, makeSecurityDescriptor({}));
    return 0;
}

DWORD writeSecurity(const ObjectRef& object, DWORD parts, SecurityBytes given) {
    // The shortcut comes before the check for validity, as these same bytes were set successfully
    // before.
    if (isOfAll(parts) && std::ranges::equal(given, lately.descriptor) && applyPlain(object, lately))
        return 0;
    if (!IsValidSecurityDescriptor(given)) return ERROR_INVALID_SECURITY_DESCR;
    given = given.first(GetSecurityDescriptorLength(given));
    Protection now;
    bool stored = false;
    if (const int failed = readProtection(object, now, stored)) return errorFromErrno(failed);
    // Must be taken before apply: once owner, mode or lists change, the stored fingerprint no
    // longer matches and the old descriptor would be lost for combine.
    std::vector<BYTE> before = stored ? storedDescriptor(object, now) : std::vector<BYTE>();
    if (before.empty()) before = descriptorOf(now);

    const TakenApart wish = takeApart(given);
    if (const DWORD failed = apply(object, now, meaningOf(wish, parts, now))) return failed;
    // For example, 15 asked and only owner and group present leaves 11: the old DACL is kept, the
    // old SACL goes.
    parts &= wish.present | SACL_SECURITY_INFORMATION;  // only a SACL is taken away by leaving it out

    // What Linux could not take in whole is kept as it came.
    Protection reached;
    // Read back rather than taken from the wish, since the fingerprint has to match what the file
    // system really kept.
    if (const int failed = readProtection(object, reached, stored)) return errorFromErrno(failed);
    // Whole means that nothing in the old descriptor needs to be carried over.
    const bool whole = !(takeApart(before).present & ~parts);
    const std::vector<BYTE> result =
        whole ? std::vector<BYTE>(given.begin(), given.end()) : combine(parts, given, before);
    const bool isExact = result == descriptorOf(reached);
    // No record is needed when the inode alone yields the same bytes, and none would count when
    // its meaning differs from the inode's. An older record must go in both cases.
    if (isExact || !saysTheSame(result, reached)) {
        if (stored) object.removeAttribute(securityAttribute);
        const bool isPlain = isExact && reached.access.empty() && reached.inherited.empty();
        // Only bytes set as given, with no ACLs behind them, may serve other files. Device 0 makes
        // applyPlain check the first of them.
        if (isPlain && isOfAll(parts) && std::ranges::equal(result, given))
            lately = {result, reached.facts, 0};
        return 0;
    }
    std::vector<BYTE> record = fingerprintOf(reached);
    record.insert(record.end(), result.begin(), result.end());
    if (object.setAttribute(securityAttribute, record.data(), record.size()) == 0) return 0;
    // The protection itself is already in force; only the exact wording is lost, and that is no
    // reason to fail. Any other errno is answered.
    const bool lost = errno == ENOTSUP || errno == ENOSPC || errno == E2BIG || S_ISLNK(now.facts.mode);
    if (!lost) return errorFromErrno(errno);
    if (!S_ISLNK(now.facts.mode)) noticeNoAttributes();
    return 0;
}

DWORD protectNew(const ObjectRef& object, SecurityBytes descriptor) {
    struct statx made;
    if (object.status(made) != 0) return errorFromErrno(errno);
    const auto maker = static_cast<uid_t>(setfsuid(static_cast<uid_t>(-1)));  // asks, and sets nothing
    // Rights for group or others on an object just made for its owner alone, or a different owner,
    // show that the file system doesn't keep them. Then success is answered with nothing done.
    const bool rightsAreKept = made.stx_uid == maker && (made.stx_mode & 077) == 0;
    return rightsAreKept ? writeSecurity(object, everyPart, descriptor) : 0;
}

std::vector<BYTE> securityOf(const PosixFacts& facts) {
    return descriptorOf({facts, {}, {}});
}

std::vector<BYTE> ownerOnlySecurity() {
    return securityOf({geteuid(), getegid(), S_IFREG | S_IRUSR | S_IWUSR});
}

std::vector<BYTE> ownerOnlyDirectorySecurity() {
    return securityOf({geteuid(), getegid(), S_IFDIR | S_IRWXU});
}

}  // namespace zar

using namespace zar;

namespace {

BOOL answer(const ObjectRef& object, DWORD parts, std::span<BYTE> buffer, DWORD* needed) {
    std::vector<BYTE> descriptor;
    if (const DWORD error = readSecurity(object, parts, descriptor)) return failWith(error);
    // Set before the size is compared, so a caller with an empty buffer learns the length. A
    // buffer too small is left untouched.
    if (needed) *needed = static_cast<DWORD>(descriptor.size());
    if (buffer.size() < descriptor.size()) return failWith(ERROR_INSUFFICIENT_BUFFER);
    std::copy(descriptor.begin(), descriptor.end(), buffer.begin());
    return TRUE;
}

// With no flags given, an empty DACL is absent and not null. Asking to set it then leaves the
// rights as they are.
std::vector<BYTE> build(const Sid& owner, const Sid& group, SecurityBytes dacl, SecurityBytes sacl) {
    return makeSecurityDescriptor({owner, group, dacl, sacl, 0});
}

}  // namespace

BOOL GetKernelObjectSecurity(HANDLE handle, SECURITY_INFORMATION parts, std::span<BYTE> buffer,
                             DWORD* needed) {
    OpenFile* file = openFile(handle);
    return file && answer(file->object(), parts, buffer, needed);
}

BOOL SetKernelObjectSecurity(HANDLE handle, SECURITY_INFORMATION parts, SecurityBytes descriptor) {
    OpenFile* file = openFile(handle);
    if (!file) return FALSE;
    // Only a new file on disk can take the shorter way. If that fails, writeSecurity does the
    // whole work.
    auto* const disk = dynamic_cast<DiskFile*>(file);
    if (disk && disk->isNew() && isOfAll(parts) && std::ranges::equal(descriptor, lately.descriptor) &&
        applyToNew(*disk, lately))
        return TRUE;
    const DWORD error = writeSecurity(file->object(), parts, descriptor);
    return error == 0 || failWith(error);
}

static DWORD writeSecurity(const WCHAR* name, SECURITY_INFORMATION parts, SecurityBytes descriptor) {
    const LinuxPath path(name, Folder::Links::refuse);
    if (path.error()) return path.error();
    // Opened once and used by descriptor from here on, so every step meets the same object even if
    // the name is given to another. O_PATH asks for no right to read it.
    const Descriptor object(path.open(O_PATH));
    return object.open() ? writeSecurity(ObjectRef(object.number(), true), parts, descriptor)
                         : errorFromErrno(errno);
}

BOOL GetFileSecurityW(const WCHAR* name, SECURITY_INFORMATION parts, std::span<BYTE> buffer, DWORD* needed) {
    const LinuxPath path(name);
    return path.error() ? failWith(path.error()) : answer(ObjectRef(path.c_str()), parts, buffer, needed);
}

BOOL SetFileSecurityW(const WCHAR* name, SECURITY_INFORMATION parts, SecurityBytes descriptor) {
    const DWORD error = writeSecurity(name, parts, descriptor);
    return error == 0 || failWith(error);
}

// The type of object is ignored: any handle that openFile knows is treated as a file.
DWORD SetSecurityInfo(HANDLE handle, SE_OBJECT_TYPE, SECURITY_INFORMATION parts, const Sid& owner,
                      const Sid& group, SecurityBytes dacl, SecurityBytes sacl) {
    OpenFile* file = openFile(handle);
    return file ? writeSecurity(file->object(), parts, build(owner, group, dacl, sacl)) : GetLastError();
}

DWORD SetNamedSecurityInfoW(const WCHAR* name, SE_OBJECT_TYPE, SECURITY_INFORMATION parts, const Sid& owner,
                            const Sid& group, SecurityBytes dacl, SecurityBytes sacl) {
    return writeSecurity(name, parts, build(owner, group, dacl, sacl));
}
