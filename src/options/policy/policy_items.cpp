// The items in which a policy set travels:
//
//     2  length of the item with these four bytes, high byte first
//     2  code
//     n  a number, high byte first; a text; or the items of a class or copy group
#include <algorithm>
#include <limits>

#include "base/codes.h"
#include "base/ebcdic.h"
#include "base/trace/trace.h"
#include "options/codes.h"
#include "options/policy/policy_set.h"
#include "platform/text/text.h"

namespace zar {
namespace {

// The length field counts these bytes too, so 4 is the smallest valid length and means an item
// without data.
constexpr std::size_t headerSize = 4;

enum class GroupKind : bool { backup, archive };

// One description for reader and writer: each code with its field.
template <class Set, class Visitor>
void describeSet(Set& set, Visitor&& item) {
    // The reader calls this once per item and fills the field whose code matches, so the order on
    // arrival is free; the writer puts the items out in the order given here. Set is a template
    // parameter so that a const set can be written.
    item(2010, set.domainName);
    item(2020, set.name);
    item(2030, set.activation);
    item(2040, set.defaultClassName);
    item(2050, set.defaultClassNumber);
    item(2060, set.graceClassNumber);
    item(2070, set.graceBackupRetention);
    item(2080, set.graceArchiveRetention);
}
// Not part of describeSet, since it repeats and holds items of its own. Reader and writer handle
// it beside the fields.
constexpr std::uint16_t classItem = 3000;

template <class Class, class Visitor>
void describeClass(Class& one, Visitor&& item) {
    item(3010, one.name);
    item(3030, one.description);
    item(3020, one.number);
    item(3040, one.spaceManagement);
    item(3050, one.autoMigNonUse);
    item(3060, one.migRequiresBackup);
    item(3070, one.migDestination);
    item(3080, one.migFlag);
    // Gives the reader a place to put values that nobody keeps, and makes the writer send a zero
    // byte for each code.
    std::uint8_t unused = 0;
    item(3085, unused);
    item(3090, unused);
}
constexpr std::uint16_t backupGroupItem = 4000;
constexpr std::uint16_t archiveGroupItem = 4001;

template <class Group, class Visitor>
void describeGroup(Group& group, GroupKind kind, Visitor&& item) {
    item(4010, group.name);
    item(4020, group.number);
    item(4030, group.frequency);
    // The two kinds of group have different retention fields. A code of the other kind finds no
    // field here, and readGroup passes over it.
    if (kind == GroupKind::backup) {
        item(4040, group.versionsExists);
        item(4050, group.versionsDeleted);
        item(4060, group.retainExtra);
        item(4070, group.retainOnly);
    } else {
        item(4080, group.retainVersion);
        item(4140, group.retentionInit);
        item(4150, group.retentionMinimum);
    }
    item(4090, group.serialization);
    item(4100, group.copyMode);
    item(4110, group.destination);
    // Written as a bare header of four bytes; what arrives under this code is converted and
    // dropped.
    std::u16string unusedName;
    std::uint8_t unused = 0;
    item(4126, unusedName);
    item(4120, group.lanFree);
    item(4125, group.nas);
    item(4130, unused);
    item(4160, group.deduplicate);
}

// --- Reading ---

struct Item {
    std::uint16_t code = 0;
    // A view into the buffer being read, not a copy: the buffer must outlive the item.
    ByteView data;
};

// Puts the data of an item into the field that has its code.
class FieldReader {
public:
    FieldReader(const Item& item, std::uint8_t charSet) : item_(item), charSet_(charSet) {}

    template <class Field>
    void operator()(std::uint16_t code, Field& field) {
        // Runs for each field of the description, but acts on the one whose code is that of the
        // item.
        if (code != item_.code) return;
        found_ = true;
        read(field);
    }
    bool found() const { return found_; }
    bool good() const { return good_; }

private:
    void read(std::u16string& text) {
        // Copied first, because the conversion works in place and the item's data is only a view.
        std::string bytes(item_.data.begin(), item_.data.end());
        cvtEbcdicToAscii(charSet_, {reinterpret_cast<std::uint8_t*>(bytes.data()), bytes.size()});
        text = toUtf16(bytes);
    }
    void read(dsDate& date) {
        dsDate::Bytes bytes{};
        // A date must have exactly the right number of bytes. Otherwise the field is set from zero
        // bytes and the item fails.
        good_ = item_.data.size() == bytes.size();
        if (good_) std::ranges::copy(item_.data, bytes.begin());
        date = dsDate::fromBytes(bytes);
    }
    void read(bool& flag) {
        // Any length will do: one byte other than zero makes it true, and no bytes at all make it
        // false.
        flag = std::ranges::any_of(item_.data, [](std::uint8_t byte) { return byte != 0; });
    }
    template <std::unsigned_integral Number>
    void read(Number& number) {
        // The sender's width need not be that of the field. The bytes 01 2C give 1 << 8 | 0x2C =
        // 300, which fits 16 bits but fails for an 8-bit field, while 00 00 00 05 fits either. No
        // bytes give 0; more than eight fail. bool satisfies the concept as well, but the plain
        // overload above is preferred for it.
        std::uint64_t value = 0;
        for (const std::uint8_t byte : item_.data.first(std::min<std::size_t>(item_.data.size(), 8)))
            value = value << 8 | byte;
        good_ = item_.data.size() <= 8 && value <= std::numeric_limits<Number>::max();
        number = static_cast<Number>(value);
    }

    const Item& item_;
    const std::uint8_t charSet_;
    bool found_ = false;
    bool good_ = true;
};

// Calls `take` for each item; an item that leaves its parent is rc::outOfSequence.
Rc forEachItem(ByteView bytes, auto take) {
    ByteReader reader(bytes);
    while (reader.left() > 0) {
        const std::size_t length = reader.u16();
        Item item;
        item.code = reader.u16();
        // Lengths are unsigned, so with 3 the subtraction below would wrap to a huge size. The
        // reader is failed first, and the ok() test then rejects the item before it is used.
        if (length < headerSize) reader.fail();
        item.data = reader.take(length - headerSize);
        if (!reader.ok()) return rc::outOfSequence;
        // The first failure ends the walk; what earlier items have filled in stays.
        if (const Rc rc = take(item); rc.failed()) return rc;
    }
    return rc::success;
}

Rc readGroup(const Item& parent, GroupKind kind, std::uint8_t charSet, std::optional<CopyGroup>& group) {
    if (group) {
        const bool backup = kind == GroupKind::backup;
        ZAR_TRACE(TR_POLICY, "%s: Got more than one copy group in a management class\n",
                  backup ? "ProcessBCG" : "ProcessACG");
        return backup ? rc::twoBackupGroups : rc::twoArchiveGroups;
    }
    // Done before reading, so that an item without data still makes a copy group, and a second one
    // is noticed.
    group.emplace();
    const Rc rc = forEachItem(parent.data, [&](const Item& item) {
        FieldReader reader(item, charSet);
        describeGroup(*group, kind, reader);
        // found() is not asked: an unknown code in a group, or in a class below, is ignored, while
        // PolicySetReader::add rejects one at the top level.
        return reader.good() ? rc::success : rc::outOfSequence;
    });
    // Set after all items, so it overrides what item 4160 said.
    if (testFlag(TEST_DEDUPLANFREE)) group->deduplicate = true;
    return rc;
}

Rc readClass(const Item& parent, std::uint8_t charSet, MgmtClass& one) {
    return forEachItem(parent.data, [&](const Item& item) {
        // The nested groups are picked out by code first, as describeClass has no fields for them.
        if (item.code == backupGroupItem) return readGroup(item, GroupKind::backup, charSet, one.backup);
        if (item.code == archiveGroupItem) return readGroup(item, GroupKind::archive, charSet, one.archive);
        FieldReader reader(item, charSet);
        describeClass(one, reader);
        return reader.good() ? rc::success : rc::outOfSequence;
    });
}

// --- Writing ---

class ItemWriter {
public:
    explicit ItemWriter(std::vector<std::uint8_t>& out) : out_(out) {}

    template <class Field>
    void operator()(std::uint16_t code, const Field& field) {
        const std::size_t begin = open(code);
        write(field);
        close(begin);
    }
    // Writes the header with length 0 and returns its position for close(). This is an index and
    // not a pointer, because the vector may move as it grows. Nested items must be closed from the
    // inside out, so that each length covers what it holds.
    std::size_t open(std::uint16_t code) {
        const std::size_t begin = out_.size();
        // The type matters: a plain 0 would go to write(bool) and put out one byte instead of two.
        write(std::uint16_t{0});
        write(code);
        return begin;
    }
    void close(std::size_t begin) {
        // Includes the header, and must fit the two bytes: at most 65535. A length of 300 is
        // stored as 01 2C.
        const std::size_t length = out_.size() - begin;
        out_[begin] = static_cast<std::uint8_t>(length >> 8);
        out_[begin + 1] = static_cast<std::uint8_t>(length);
    }

private:
    void write(const std::u16string& text) {
        const std::string bytes = toUtf8(text);
        out_.insert(out_.end(), bytes.begin(), bytes.end());
    }
    void write(const dsDate& date) {
        const dsDate::Bytes bytes = date.bytes();
        out_.insert(out_.end(), bytes.begin(), bytes.end());
    }
    void write(bool flag) { out_.push_back(flag); }
    template <std::unsigned_integral Number>
    void write(Number number) {
        // Sends the full width of the field type, high byte first. Testing before decrementing
        // lets the unsigned counter reach 0 without wrapping.
        for (std::size_t byte = sizeof(Number); byte-- > 0;)
            out_.push_back(static_cast<std::uint8_t>(static_cast<std::uint64_t>(number) >> (8 * byte)));
    }

    std::vector<std::uint8_t>& out_;
};

}  // namespace

PolicySetReader::PolicySetReader(std::uint8_t charSet) : charSet_(charSet) {}
// Starts from an earlier set: fields that are not sent again keep their values, and classes that
// arrive are added to those already there.
PolicySetReader::PolicySetReader(std::uint8_t charSet, const PolicySet& before)
    : charSet_(charSet), set_(before) {}

// May be called repeatedly, as the data comes in pieces, but no item may be split between two
// calls: one that runs past the end fails.
Rc PolicySetReader::add(ByteView psData) {
    return forEachItem(psData, [&](const Item& item) {
        if (item.code == classItem) return readClass(item, charSet_, set_.classes.emplace_back());
        FieldReader reader(item, charSet_);
        describeSet(set_, reader);
        if (reader.found() && reader.good()) return rc::success;
        ZAR_TRACE(TR_POLICY, "psqSendQuery: Unknown item in PSQryResp verb\n");
        return rc::outOfSequence;
    });
}

PolicySetPtr PolicySetReader::soFar() const {
    // Works on a copy, so reading can go on afterwards and set_ never holds the derived classes
    // made here.
    auto set = std::make_shared<PolicySet>(set_);
    set->unknownClass = {};
    set->unknownClass.name = u"<Unknown>";
    set->graceClass = {};
    set->graceClass.name = u"<Grace Period>";
    set->graceClass.number = set->graceClassNumber;
    // A set taken over from before may bring a default class along; it must not survive if the
    // name is no longer found.
    set->defaultClass.reset();
    const auto found = std::ranges::find(set->classes, set->defaultClassName, &MgmtClass::name);
    if (found != set->classes.end()) {
        // A copy under another name and number. The original stays in classes, so it is still
        // found by its own name.
        set->defaultClass = *found;
        set->defaultClass->name = u"DEFAULT";
        set->defaultClass->number = set->defaultClassNumber;
    }
    return set;
}

// On failure the caller's pointer is emptied, so a set without a default class does not get out
// this way; soFar() does give one.
Rc PolicySetReader::finish(PolicySetPtr& set) {
    set = soFar();
    if (set->defaultClass) return rc::success;
    set.reset();
    return rc::noDefaultClass;
}

std::vector<std::uint8_t> psqWritePolicyData(const PolicySet& set) {
    std::vector<std::uint8_t> out;
    ItemWriter item(out);
    // The default, grace and unknown classes are not written; a reader makes them again in soFar()
    // from the names and numbers sent here.
    describeSet(set, item);
    for (const MgmtClass& one : set.classes) {
        const std::size_t begin = item.open(classItem);
        describeClass(one, item);
        if (one.backup) {
            const std::size_t group = item.open(backupGroupItem);
            describeGroup(*one.backup, GroupKind::backup, item);
            item.close(group);
        }
        if (one.archive) {
            const std::size_t group = item.open(archiveGroupItem);
            describeGroup(*one.archive, GroupKind::archive, item);
            item.close(group);
        }
        item.close(begin);
    }
    return out;
}

}  // namespace zar
