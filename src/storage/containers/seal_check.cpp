/*
 * Checks whether a stored version is sealed as its attributes and names say, and whether readable
 * data should have been sealed. check() sets wasEnciphered_ and mark_, then has readData() hand
 * over the bodies of the data verbs; begin() judges the first one and finds the key, and the
 * unsealer takes the rest. Readable data goes to noteReadable(), which asks the note of its file
 * space. findLostNote() works without any key: it needs only the headers of recent versions.
 */
#include "storage/containers/seal_check.h"

#include <algorithm>

#include "base/codes.h"
#include "object/attributes.h"
#include "platform/text/text.h"
#include "reduction/codes.h"
#include "reduction/sealing/sealed_names.h"
#include "storage/catalogue/packed_bytes.h"
#include "storage/containers/stored_verbs.h"
#include "system/paths/unc_names.h"
#include "verbs/network_attributes.h"
#include "wire/data_verbs.h"
#include "wire/header.h"
#include "wire/object_info.h"

namespace zar {

// Disks of machines are read in parts: what is sealed there has the header of readable data in front.
static ByteView inReadable(ByteView data) {
    // Yields an empty view when there is nothing behind the 11 bytes or the fourth byte isn't 0:
    // 12 bytes give one, 11 give none.
    constexpr std::size_t header = 11;
    return data.size() > header && data[3] == 0 ? data.subspan(header) : ByteView();
}

Rc SealCheck::check(std::uint64_t id) {
    SqlRows rows = catalogue_.sql().query("SELECT * FROM objects WHERE id = ?", id);
    if (!rows.next()) return rows.result();  // deleted meanwhile
    const StoredVersion version = readVersion(rows);
    if (version.stream.length == 0) return {};
    attrib_t attrib;
    wasEnciphered_ = NetToAttrib(version.info, attrib).ok() && attrib.encrAlg != EncrAlg::none;
    // Without a text no key can be found, so an enciphered version is merely counted as unopened.
    if (texts_.empty()) {
        unopened_ += wasEnciphered_;
        return {};
    }
    mark_ = sealedMarkOf(attrib);
    // Pieces and sealing exclude each other, so a version that claims both is reported as broken.
    if (version.flags & StoredVersion::hasPieces)
        return wasEnciphered_ ? rc::sealBroken : noteReadable(version);
    // Stays false until begin() has found a key, and tells the callback whether it sees the first
    // data. If it is still false after that, rc::finished stops the reading, which readData()
    // turns into success. Once it is true, the header is cut off and later data goes straight to
    // the unsealer; finish() is due only after everything was read without failure.
    bool isSealed = false;
    const Rc rc = readData(version, [&](ByteView data) -> Rc {
        if (!isSealed) {
            if (wasEnciphered_ && SealHeader::read(inReadable(data))) data = inReadable(data);
            if (const Rc begun = begin(data, version, isSealed); begun.failed()) return begun;
            if (!isSealed) return rc::finished;
            data = data.subspan(SealHeader::size);
        }
        return unsealer_.put(data, [](ByteView) { return Rc(); });
    });
    return rc.ok() && isSealed ? unsealer_.finish() : rc;
}

Rc SealCheck::findLostNote(const std::set<std::uint32_t>& fileSpaces) {
    // Who never enciphers waits for this with each restore, too: what lies in pieces is not sealed, and has
    // no attributes unpacked.
    constexpr int mostLookedAt = 5'000, mostRead = 20;
    // The limit stands in the inner query, before the conditions: at most 5'000 versions are
    // looked at, even if none of them fits. With the conditions inside, the search could go
    // through the whole table.
    SqlRows newest = catalogue_.sql().query(
        "SELECT id, unpacked(info) FROM (SELECT id, info, flags, length FROM versions ORDER BY id DESC "
        "LIMIT ?) WHERE length <> 0 AND flags & ? = 0",
        mostLookedAt, StoredVersion::hasPieces);
    for (int read = 0; !isNoteLost_ && read < mostRead && newest.next();) {
        ObjectInfo info;
        if (info.read(newest.bytes(1)).failed() || !(info.flags & ObjectInfo::encrypted)) continue;
        SqlRows rows =
            catalogue_.sql().query("SELECT * FROM objects WHERE id = ?", newest.number<std::uint64_t>(0));
        if (!rows.next()) continue;
        const StoredVersion version = readVersion(rows);
        if (!fileSpaces.contains(version.name.fileSpace) || version.stream.length == 0) continue;
        // Counts only versions whose data is about to be read; those passed over above cost none
        // of the 20.
        ++read;
        std::optional<SealHeader> header;
        // The first data holds the header, so rc::finished ends the reading there.
        const auto takeFirst = [&](ByteView data) {
            header = SealHeader::read(data);
            return rc::finished;
        };
        StoredFileSpace fileSpace;
        // A damaged one says nothing, and the next may.
        if (readData(version, takeFirst).ok() && header && hadNote(header->names) &&
            catalogue_.findFileSpace(version.name.fileSpace, fileSpace).ok())
            isNoteLost_ = !hasNote(fileSpace.info);
    }
    return newest.result();
}

// Calls take with the body of each data verb until it returns a failure or rc::finished. Data that
// can't be opened, read or unpacked at the start gives success without a single call, so callers
// must judge by what take has set, not by the result alone.
Rc SealCheck::readData(const StoredVersion& version, const std::function<Rc(ByteView)>& take) {
    if (reader_.open(containers_, version.stream, ContainerStore::Reader::windowSize).failed())
        return {};  // moved
    verbs_.clear();
    if (version.flags & StoredVersion::isPacked) {
        std::vector<std::uint8_t> packed(static_cast<std::size_t>(version.stream.length));
        if (reader_.read(packed).failed() || !unpackBytes(packed, verbs_)) return {};
    }
    ByteView unpacked = verbs_;
    // Packed verbs are unpacked whole and handed out from memory, others come from the reader as
    // needed; an empty verbs_ tells the two apart. Each request must fit into what is left of
    // `unpacked`, which is why StoredVerbs gets the matching total.
    StoredVerbs verbs(verbs_.empty() ? version.stream.sent() : verbs_.size(),
                      [&](std::span<std::uint8_t> room) {
                          if (verbs_.empty()) return reader_.read(room);
                          std::ranges::copy(unpacked.first(room.size()), room.begin());
                          unpacked = unpacked.subspan(room.size());
                          return Rc();
                      });
    room_.resize(verbBufferSize);
    while (!verbs.atEnd()) {
        std::size_t size = 0;
        if (const Rc rc = verbs.next(room_, size); rc.failed()) return rc;
        const auto verb = VerbView::of(ByteView(room_).first(size));
        if (!verb || !(verb->is<verb::Data>() || verb->is<verb::ExtData>())) continue;
        if (const Rc rc = take(verb->body()); rc.failed()) return rc == rc::finished ? rc::success : rc;
    }
    return {};
}

Rc SealCheck::begin(ByteView data, const StoredVersion& version, bool& isSealed) {
    // For a version not marked as enciphered, a fourth byte of 0 or a first byte below 0x80 means
    // readable. With 0x81 in front and 5 as fourth byte, a seal header is tried although the
    // attributes don't mention one.
    const bool isReadable = data.size() > 3 && data[3] == 0, hasHeader = !data.empty() && data[0] & 0x80;
    if (isReadable && wasEnciphered_) return rc::sealBroken;  // somebody without the key has put it there
    if (!wasEnciphered_ && (isReadable || !hasHeader)) return noteReadable(version);
    const auto header = SealHeader::read(data);
    SealingKey key;
    if (!header || !findKey(*header, key)) {
        // Counted if there is a header without a fitting key, or if the attributes promised
        // sealing. isSealed stays false, which makes check() stop reading.
        unopened_ += header || wasEnciphered_;
        return {};
    }
    SealedKey ofObject;
    if (const Rc rc = key.ofObject(data.first(SealHeader::size), ofObject); rc.failed()) return rc;
    unsealer_.begin(ofObject);
    // Set before the names are compared, and taken back below if the file space can't be found, so
    // that check() doesn't go on to unseal.
    isSealed = true;

    StoredFileSpace fileSpace;
    if (const Rc rc = catalogue_.findFileSpace(version.name.fileSpace, fileSpace); rc.failed()) {
        isSealed = false;
        return rc == rc::notFound ? rc::success : rc;  // deleted, and its versions go with the next clean-up
    }
    const std::u16string fs = nameText(fileSpace.name), hl = nameText(version.name.hl),
                         ll = nameText(version.name.ll);
    StoredNode node;
    // A node that isn't found is no failure; the comparison then runs with the name of an empty
    // StoredNode.
    if (const Rc rc = catalogue_.findNode(fileSpace.node, node); rc.failed() && rc != rc::notFound) return rc;
    const std::u16string nodeName = toUtf16(node.name);
    const SealedNames& names = header->names;
    isNoteLost_ |= hadNote(names) && !hasNote(fileSpace.info);
    // A mark of 0 in the header fits any object. Otherwise it must equal the one from the
    // attributes: 7 against 9 gives sealedElsewhere even if the names agree.
    return isSealedAs(names, {fs, hl, ll, nodeName}) && (names.mark == 0 || names.mark == mark_)
               ? rc::success
               : rc::sealedElsewhere;
}

// Its client's note tells whether that was meant: who can't write one can't take the file out of it.
Rc SealCheck::noteReadable(const StoredVersion& version) {
    const bool holdsData = version.name.type == ObjType::file || version.name.type == ObjType::image;
    if (!version.active() || !holdsData) return {};
    StoredFileSpace fileSpace;
    if (const Rc rc = catalogue_.findFileSpace(version.name.fileSpace, fileSpace); rc.failed())
        return rc == rc::notFound ? rc::success : rc;
    // Notes are opened once for each file space. One that is absent or can't be opened is
    // remembered as an empty list, so the keys aren't tried again for the next file.
    auto known = notes_.find(fileSpace.id);
    if (known == notes_.end()) {
        StoredNode node;
        if (const Rc rc = catalogue_.findNode(fileSpace.node, node); rc.failed() && rc != rc::notFound)
            return rc;
        const std::u16string nodeName = toUtf16(node.name), fs = nameText(fileSpace.name);
        const std::optional<SealedNote> note = openNote(fileSpace.info, {nodeName, fs}, amongKeys(texts_));
        known = notes_.emplace(fileSpace.id, EncipheredNames(note ? note->lines : std::u16string())).first;
    }
    // The note is asked for a full name. `\docs` and `\a.txt` get the file space `\\pc\c$` in
    // front; a group member's `\\pc\c$|\docs\a.txt` has that already and only loses the bar. Where
    // a local path can be made of the result, that is used.
    std::u16string name = nameText(version.name.hl) + nameText(version.name.ll);
    if (!name.starts_with(u"\\\\"))
        name.insert(0, nameText(fileSpace.name));
    else if (const std::size_t bar = name.find(u'|'); bar != name.npos)
        name.erase(bar, 1);  // members of groups begin with the file space that they come from
    if (LocalName local; psGetNonUncName(name, local).ok()) name = std::move(local.path);
    if (!known->second.has(name, version.name.type == ObjType::image)) return {};
    // Files of databases are older versions as soon as the outermost of their groups are.
    Rc rc;
    // Climbs from the version through its leaders, leaving out delta links; UNION drops ids
    // already seen, so a ring can't keep it going. What counts is a leader without a further one:
    // if 5 belongs to 8 and 8 to 9, the version is exposed as long as 9 hasn't ended.
    isExposed_ = catalogue_.sql()
                     .value(rc,
                            "WITH RECURSIVE above(id) AS (VALUES(?1) UNION SELECT m.leader FROM members m "
                            "JOIN above a ON m.member = a.id WHERE m.type <> ?2) "
                            "SELECT 1 FROM above a JOIN versions v ON v.id = a.id WHERE v.ended IS NULL AND "
                            "NOT EXISTS (SELECT 1 FROM members m WHERE m.member = a.id AND m.type <> ?2)",
                            version.id, groupType::delta)
                     .has_value();
    return rc;
}

// Salts for which no text fitted go into strange_, which is asked first, so that later objects
// with the same salt needn't try every text again. any_of stops at the first match, so key then
// holds the one whose check value equals the header's.
bool SealCheck::findKey(const SealHeader& header, SealingKey& key) {
    if (!strange_.isWorthATry(header.salt)) return false;
    const bool found = std::ranges::any_of(texts_, [&](const Secret& text) {
        return keys_.find(text, header.salt, key).ok() && key.check() == header.keyCheck;
    });
    if (!found) strange_.add(header.salt);
    return found;
}

}  // namespace zar
