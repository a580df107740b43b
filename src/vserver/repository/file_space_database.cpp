/*
 * Keeps two records for a file space: one under its name with its data, one under its number with
 * the name. adopt, rename and remove change both, and the order of their writes decides what a
 * stop leaves behind. recount settles that at the next opening: it counts the numbers and erases
 * names that their number no longer leads to.
 */
#include "vserver/repository/file_space_database.h"

#include "base/codes.h"
#include "base/text/format.h"
#include "localdb/codes.h"

namespace zar {
namespace {

constexpr std::u16string_view namePrefix = u"::FILESPACE::", numberPrefix = u"::FSID::";

// Zeros in front keep the keys in the order of the numbers up to 99,999,999: 42 gives
// "::FSID::00000042".
LqKey numberKey(std::uint32_t fsid) {
    return lqKey(numberPrefix, {formatText(u"%08u", fsid)});
}

}  // namespace

lqDbFilespaceDatabase::lqDbFilespaceDatabase(std::u16string path, std::u16string node)
    : LqDatabase({dbid::fileSpaces, 2, u"MirrixManager Virtual Server (FileSpaces)"}, std::move(path),
                 std::move(node)) {}

// The count starts from 0, but last starts from the stored value and can only rise: the number of
// a file space that is gone must not be given again.
Rc lqDbFilespaceDatabase::recount() {
    counters_.count = 0;
    const Rc rc = walk(numberPrefix,
                       [&](std::u16string_view, const lqDbRecordHeader&, const Names& names, ByteView) -> Rc {
                           std::uint64_t number = 0;
                           for (const char16_t digit : names.empty() ? std::u16string() : names.front())
                               number = number * 10 + (digit - u'0');
                           counters_.last = std::max(counters_.last, number);
                           ++counters_.count;
                           return {};
                       });
    std::vector<LqFileSpace> all;
    if (rc.failed()) return rc;
    if (const Rc listed = list(all); listed.failed()) return listed;
    for (const LqFileSpace& one : all) {  // a rename that was stopped leaves two names
        std::u16string name;
        // A name goes only when its number leads to another one. Where the number leads nowhere,
        // the name stays.
        if (nameOf(one.info.fsid, name).failed() || name == one.name) continue;
        if (const Rc erased = erase(lqKey(namePrefix, {one.name}).text); erased.failed()) return erased;
    }
    return {};
}

Rc lqDbFilespaceDatabase::add(std::u16string_view name, lqDbFSInfo info, std::uint32_t& fsid) {
    if (name.empty() || name.size() > longestName) return rc::nameTooLong;
    lqDbFSInfo known;
    Rc rc = find(name, known);
    fsid = known.fsid;
    // Only a certain rc::notFound goes on. After a failed read, a known file space could get a
    // second number.
    if (rc != rc::notFound) return rc;
    fsid = static_cast<std::uint32_t>(counters_.last + 1);
    return adopt(name, fsid, std::move(info));
}

// The number is written first: after a stop in between, recount still counts it, so it isn't given
// to another file space.
Rc lqDbFilespaceDatabase::adopt(std::u16string_view name, std::uint32_t fsid, lqDbFSInfo info) {
    info.fsid = fsid;
    Rc rc = put(numberKey(fsid), LqEntry::fsid, NameOfNumber{{std::u16string(name)}});
    if (rc.ok()) rc = save(name, info);
    if (rc.failed()) return rc;
    // An old number may lie below the last one: adopting 4 when last is 9 leaves 9.
    counters_.last = std::max<std::uint64_t>(counters_.last, fsid);
    ++counters_.count;
    return {};
}

Rc lqDbFilespaceDatabase::save(std::u16string_view name, const lqDbFSInfo& info) {
    return put(lqKey(namePrefix, {name}), LqEntry::fileSpace, info);
}

// Writes the new name, then the number, then erases the old name. Until the second write the
// number leads to the old name, afterwards to the new one, so recount can tell which of the two to
// erase.
Rc lqDbFilespaceDatabase::rename(std::u16string_view from, std::u16string_view to) {
    if (to.empty() || to.size() > longestName) return rc::nameTooLong;
    lqDbFSInfo info, other;
    if (const Rc rc = find(from, info); rc.failed()) return rc;
    if (const Rc rc = find(to, other); rc != rc::notFound) return rc.ok() ? rc::alreadyExists : rc;
    Rc rc = save(to, info);
    if (rc.ok()) rc = put(numberKey(info.fsid), LqEntry::fsid, NameOfNumber{{std::u16string(to)}});
    return rc.ok() ? erase(lqKey(namePrefix, {from}).text) : rc;
}

Rc lqDbFilespaceDatabase::remove(std::u16string_view name) {
    lqDbFSInfo info;
    Rc rc = find(name, info);
    if (rc.ok()) rc = erase(lqKey(namePrefix, {name}).text);
    if (rc.ok()) rc = erase(numberKey(info.fsid).text);
    if (rc.ok()) --counters_.count;
    return rc;
}

Rc lqDbFilespaceDatabase::find(std::u16string_view name, lqDbFSInfo& info) {
    return get(lqKey(namePrefix, {name}).text, info);
}

Rc lqDbFilespaceDatabase::nameOf(std::uint32_t fsid, std::u16string& name) {
    NameOfNumber record;
    const Rc rc = get(numberKey(fsid).text, record);
    if (rc.ok()) name = std::move(record.name.text);
    return rc;
}

Rc lqDbFilespaceDatabase::list(std::vector<LqFileSpace>& fileSpaces) {
    fileSpaces.clear();
    return walk(namePrefix,
                [&](std::u16string_view, const lqDbRecordHeader&, const Names& names, ByteView bytes) -> Rc {
                    LqRecord<lqDbFSInfo> record;
                    if (names.empty() || !readRecord(bytes, record)) return rc::dbCorrupt;
                    fileSpaces.push_back({names.front(), std::move(record.content)});
                    return {};
                });
}

}  // namespace zar
