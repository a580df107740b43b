/*
 * Turns the records of the three kinds of databases into readable text. textOfControl() prints the
 * control record of a database, and textOfEntry() prints one entry: it reads the header, splits
 * the key into names by the places noted there, and lets the type in the header choose the content
 * to read and the helper that formats it. What lies only in the key, such as the names of an
 * object or the number of a file space, is taken from there and not from the content. A record
 * that can't be read becomes a line that says so, so that a dump can go on behind it.
 */
#include "vserver/repository/record_text.h"

#include "base/text/dates.h"
#include "base/text/format.h"
#include "localdb/record.h"
#include "platform/text/text.h"
#include "vserver/repository/file_space_database.h"
#include "vserver/repository/object_database.h"
#include "vserver/repository/policy_database.h"

namespace zar {
namespace {

constexpr std::u16string_view notSet = u"(not set)";

std::u16string textOf(const dsDate& date) {
    return date.isZero() ? std::u16string(notSet) : toUtf16(dateToString(date));
}
template <std::size_t units>
std::u16string textOf(const WideText<units>& text) {
    return text.text.empty() ? std::u16string(notSet) : text.text;
}
const char16_t* yesOrNo(std::uint32_t flag) {
    return flag ? u"Yes" : u"No";
}
// Its halves, as people know them from other places.
std::u16string halves(std::uint64_t number) {
    // The upper 32 bits come first: 1 gives 0.1, and 0x100000001 gives 1.1.
    return formatText(u"%u.%u", static_cast<std::uint32_t>(number >> 32), static_cast<std::uint32_t>(number));
}

// Keys hold numbers as decimal digits with zeros in front: 000000005 gives 5. An empty text gives
// 0. The caller has to pass digits only, as nothing is checked here.
std::uint64_t numberIn(std::u16string_view digits) {
    std::uint64_t number = 0;
    for (const char16_t digit : digits) number = number * 10 + (digit - u'0');
    return number;
}

// The type chooses which of the shared fields are shown, since each kind of policy entry uses a
// few of them. The default branch is for copy groups: textOfEntry() calls this for the four policy
// kinds and no others.
std::u16string textOfPolicy(LqEntry type, const PolicyValues& values) {
    const std::u16string description = textOf(values.description);
    switch (type) {
        case LqEntry::domain:
            return formatText(u"(backRetDays=%u, desc='%s')\n", values.backRetDays, description);
        case LqEntry::policySet:
            return formatText(u"(active=%s, desc='%s')\n", yesOrNo(values.active), description);
        case LqEntry::mgmtClass:
            return formatText(u"(default=%s, mcNum=%u, desc='%s')\n", yesOrNo(values.isDefault),
                              values.classNumber, description);
        default:
            return formatText(
                u"(cgNum=%u, verDataExists=%u, verDataDeleted=%u, verRetainExtra=%u, "
                u"verRetainOnly=%u, desc='%s')\n",
                values.groupNumber, values.verDataExists, values.verDataDeleted, values.verRetainExtra,
                values.verRetainOnly, description);
    }
}

std::u16string textOfNode(const LqNode& node) {
    return formatText(
        u" (isAdmin=%s, platform=%s, ipAddr=%s, port=%s, last access=%s, domain=%s, desc='%s')\n",
        yesOrNo(node.administrator), textOf(node.platform), textOf(node.address), textOf(node.port),
        textOf(node.lastAccess), textOf(node.domain), textOf(node.description));
}

std::u16string textOfFileSpace(std::u16string_view name, const lqDbFSInfo& info) {
    return formatText(u"   (fsName='%s')\n   fs name       = '%s'\n   fsid          = %04u\n", name, name,
                      info.fsid) +
           formatText(u"   type          = %s\n   code page     = 0x%x\n   dir delimiter = 0x%02x\n",
                      textOf(info.type), info.codePage, info.dirDelimiter) +
           formatText(u"   capacity      = %s\n   occupancy     = %s\n   fsinfo length = %u\n\n",
                      halves(info.capacity), halves(info.occupancy), info.infoLength);
}

// The names come from the key in the order file space, hl, ll. Where the record describes places
// that can't be, lqNames() gives no names; the three then show as empty, and the rest of the
// object is still printed.
std::u16string textOfObject(const std::vector<std::u16string>& names, const LqObject& object) {
    const auto name = [&](std::size_t index) {
        return index < names.size() ? names[index] : std::u16string();
    };
    std::u16string text =
        formatText(u"\n   fs           = '%s'\n   hl           = '%s'\n   ll           = '%s'\n", name(0),
                   name(1), name(2)) +
        formatText(u"   object id    = %s\n   group id     = %s\n   group leader = %u\n", halves(object.id),
                   halves(object.groupId), object.leads) +
        formatText(u"   obj state    = 0x%02x (%s)\n   obj type     = 0x%02x\n   group type   = 0x%02x\n",
                   static_cast<unsigned>(object.state),
                   object.state == ObjState::active ? u"Active" : u"Inactive",
                   static_cast<unsigned>(object.type), object.groupType) +
        formatText(
            u"   owner        = %s\n   domain       = %s\n   mc name      = %s\n   cg name      = %s\n",
            textOf(object.owner), textOf(object.domain), textOf(object.mgmtClass), textOf(object.copyGroup)) +
        formatText(u"   Insert Date  = %s\n   Expire Date  = %s\n   obj info len = %u\n",
                   textOf(object.inserted), textOf(object.expired), object.infoLength);
    // Both lines can appear, since a leader may itself belong to another group. A member shows the
    // id of its leader, a leader shows its own id, which is the one that its members carry as
    // groupId; so the same number ties them together in a dump.
    if (object.groupId != 0) text += formatText(u"Peer Group Member, GroupId: %s\n", halves(object.groupId));
    if (object.leads) text += formatText(u"Peer Group Leader, GroupId: %s\n", halves(object.id));
    return text + u'\n';
}

std::u16string textOfNumbers(std::uint32_t database, const LqCounters& counters) {
    switch (database) {
        case 1:
            return u"\n";
        case 2:
            // A file space database packs two numbers into the one counter: 0x0000000200000003
            // means 2 file spaces, with 3 as the number given out last.
            return formatText(u"  (number of fs=%u, last used fsid=%u)\n",
                              static_cast<std::uint32_t>(counters.last >> 32),
                              static_cast<std::uint32_t>(counters.last));
        default:
            return formatText(u"  (number of objects=%s, last used object id=%s)\n", halves(counters.count),
                              halves(counters.last));
    }
}

// Reads the record once more, now with header and content together, because the content begins
// where the header ends. The text function is called only when this succeeds, so it never sees
// half-filled content.
template <class Content, class Show>
std::u16string show(ByteView bytes, Show text) {
    LqRecord<Content> record;
    return readRecord(bytes, record) ? text(record.content) : std::u16string(u"(damaged)\n");
}

}  // namespace

std::u16string textOfControl(const lqDbControlRecord& control) {
    static constexpr std::u16string_view titles[] = {u"Node Proxy", u"Filespace", u"Objects"};
    std::u16string functions, own;
    // Two hex digits for each byte in stored order, which makes 32 digits for the 16 bytes.
    for (const std::uint8_t byte : control.functions) functions += formatText(u"%02x", byte);
    const LqCounters& counters = control.counters;
    // Cuts 16 bits out of the last number. The policy database keeps two counters in it:
    // 0x00020001 means that class number 1 and group number 2 were given out last.
    const auto half = [&](int at) { return static_cast<std::uint16_t>(counters.last >> at); };
    switch (control.type) {
        case 1:
            own = formatText(u"   last MC number = %u\n   last CG number = %u\n", half(0), half(16));
            break;
        case 2:
            own = formatText(
                u"   node name         = %s\n   number of fs      = %u\n   last used fsid    = %u\n",
                textOf(control.node), static_cast<std::uint32_t>(counters.last >> 32),
                static_cast<std::uint32_t>(counters.last));
            break;
        // Types other than 1 and 2 are printed as an object database; the choice of the title
        // below follows the same rule.
        default:
            own = formatText(u"   target node       = %s\n   agent node        = %s\n", textOf(control.node),
                             textOf(control.agent)) +
                  formatText(u"   number of objects = %s\n   last used objid   = %s\n",
                             halves(counters.count), halves(counters.last));
    }
    // Types 1 and 2 take the titles at 0 and 1, and anything else the one at 2, so a damaged type
    // can't reach beyond the array.
    return formatText(u"\n\nMirrix Manager %s Database Dump\n\n",
                      titles[control.type == 1 || control.type == 2 ? control.type - 1 : 2]) +
           formatText(u"   db name           = %s\n   db platform       = %s\n", textOf(control.name),
                      textOf(control.platform)) +
           formatText(u"   db version        = %u.%u.%u.%u\n   db magic          = 0x%04x\n",
                      control.version[0], control.version[1], control.version[2], control.version[3],
                      control.magic) +
           formatText(u"   db func bitmap    = 0x%s\n", functions) + own +
           formatText(u"   reclaim interval  = %u day(s)\n   last reclaim date = %s\n",
                      control.reclaimInterval, textOf(control.lastReclaim)) +
           formatText(u"   save interval     = %u %s\n   last save date    = %s\n", control.saveInterval,
                      control.saveInterval == 0 ? u"(always save)" : u"day(s)", textOf(control.lastSave)) +
           formatText(u"   last access date  = %s\n\n", textOf(control.lastAccess));
}

// Gives the key, a space and the content as text. The header is read alone first, because its type
// decides which content follows. If even that fails, the key is printed as it stands, since
// without the places it can't be split into names.
std::u16string textOfEntry(std::uint32_t database, std::u16string_view key, ByteView record) {
    lqDbRecordHeader header;
    if (!readRecord(record, header)) return std::u16string(key) + u" (damaged)\n";
    const std::vector<std::u16string> names = lqNames(key, header.places);
    // The first name means something else for each type: the name of a file space, its number in
    // digits, or the id of an object. It stays empty if the key could not be split.
    const std::u16string first = names.empty() ? std::u16string() : names.front();
    std::u16string text;
    switch (header.type) {
        case LqEntry::global:
            text = show<LqCounters>(record, [&](const auto& its) { return textOfNumbers(database, its); });
            break;
        case LqEntry::domain:
        case LqEntry::policySet:
        case LqEntry::mgmtClass:
        case LqEntry::copyGroup:
            text =
                show<PolicyValues>(record, [&](const auto& its) { return textOfPolicy(header.type, its); });
            break;
        case LqEntry::node:
            text = show<LqNode>(record, textOfNode);
            break;
        case LqEntry::fileSpace:
            text = show<lqDbFSInfo>(record, [&](const auto& its) { return textOfFileSpace(first, its); });
            break;
        case LqEntry::fsid:
            text = show<NameOfNumber>(record, [&](const auto& its) {
                // The number of the file space stands in the key and its name in the content; here
                // they are brought together again.
                return formatText(u"   (fsid=%04llu, fs name='%s')\n", numberIn(first), its.name.text);
            });
            break;
        case LqEntry::fileSpaceStart:
            text = u"(Filespace start entry)\n";
            break;
        case LqEntry::versions:
            text = show<lqDbObjVersionInfo>(record, [](const auto& its) {
                return formatText(
                    u"(versions=%u, active objid=%s, active mc=%s, oldest objid=%s, "
                    u"oldest obj ins date=%s)\n",
                    its.versions, halves(its.activeId), textOf(its.activeClass), halves(its.oldestId),
                    textOf(its.oldestInserted));
            });
            break;
        case LqEntry::object:
            text = show<LqObject>(record, [&](const auto& its) { return textOfObject(names, its); });
            break;
        case LqEntry::objectId:
            text = show<NameOfId>(record, [&](const auto& its) {
                // The first name is one character followed by the digits of the id, so that
                // character is skipped. An empty name must start at 0, because substr() throws
                // when the start lies beyond the end; the id then shows as 0.0.
                const std::uint64_t id = numberIn(std::u16string_view(first).substr(first.empty() ? 0 : 1));
                return formatText(u"(objid=%s, fsid=%u, hl='%s', ll='%s')\n", halves(id), its.fsid,
                                  its.hl.text, its.ll.text);
            });
            break;
        // Proxy rules and unknown types end up here: their key is shown and nothing else.
        default:
            text = u"\n";
    }
    return std::u16string(key) + u' ' + text;
}

}  // namespace zar
