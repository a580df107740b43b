#include "backup/transactions/gone_objects.h"

#include <algorithm>
#include <cstring>
#include <functional>
#include <new>
#include <string_view>
#include <utility>

#include "backup/transactions/moved_files.h"
#include "backup/transactions/transaction_item.h"
#include "base/current.h"
#include "base/text/name_tests.h"
#include "base/win32_rc.h"
#include "filedata/attributes/attribute_reading.h"
#include "localdb/attrib_record.h"
#include "platform/errors.h"
#include "platform/files/files.h"
#include "platform/files/unnamed_file.h"
#include "platform/machine.h"
#include "system/paths/path_parsing.h"

namespace zar {
namespace {

constexpr std::size_t blockSize = 1024 * 1024;

struct Head {
    std::uint32_t form = 0;
    std::uint16_t path = 0, name = 0;  // bytes of both, which lie behind the attributes
    PlaceNow place{};
};
constexpr std::size_t fixedSize = sizeof(Head) + AttribRecord::size;

bool isStoredElsewhere(const fileSpec_t& object) {
    const MovedFiles* const moved = current<const MovedFiles>();
    DirectoryEntry now;
    return moved && !moved->numbers.empty() && fioReadEntry(object, now) == 0 &&
           !(now.attributes & FILE_ATTRIBUTE_DIRECTORY) && now.links < 2 &&
           moved->numbers.contains(MovedFiles::numberOf(now.volume, now.fileIndex));
}

std::u16string_view textOf(ByteView bytes, std::u16string& room) {
    room.resize(bytes.size() / sizeof(char16_t));
    if (!bytes.empty()) std::memcpy(room.data(), bytes.data(), bytes.size());
    return room;
}

}  // namespace

Rc GoneObjects::add(const fileSpec_t& object, const attrib_t& attrib, PlaceNow place) {
    const std::size_t before = coming_.size();
    Rc rc;
    try {
        append(object, attrib, place);
        if (added_.size() < mostKnown) added_.insert(keyOf(object, objectType::isDirectory(attrib.type)));
        if (coming_.size() > blockSize) rc = write();
    } catch (const std::bad_alloc&) {
        rc = rc::noMemory;
    }
    if (rc.ok())
        ++count_;
    else
        coming_.resize(before);
    return rc;
}

// A file that has taken the place of a folder does not bring that back, nor the other way round.
std::size_t GoneObjects::keyOf(const fileSpec_t& object, bool isFolder) {
    const std::u16string name = object.hl.str().append(object.ll).append(isFolder ? u"\\" : u"");
    return std::hash<std::u16string>()(name) ^ object.fsID;
}

void GoneObjects::goesOnce(const fileSpec_t& object, bool isFolder) {
    const std::size_t key = keyOf(object, isFolder);
    back_.erase(key);
    once_.try_emplace(key, false);
}

void GoneObjects::append(const fileSpec_t& object, const attrib_t& attrib, PlaceNow place) {
    auto form = std::ranges::find(forms_, object.fsID, &fileSpec_t::fsID);
    if (form == forms_.end()) {
        form = forms_.insert(form, object);
        fmSetSpecUseVolAlias(*form, false);  // its snapshot won't be there any more
    }
    // What a snapshot lacks, no other request of the run finds in it, whatever lies here by now.
    if (object.volAliasInUse) place = PlaceNow::itself;
    const std::u16string_view path = object.hl, name = object.ll;
    const Head head{static_cast<std::uint32_t>(form - forms_.begin()),
                    static_cast<std::uint16_t>(path.size() * sizeof(char16_t)),
                    static_cast<std::uint16_t>(name.size() * sizeof(char16_t)), place};
    std::size_t at = coming_.size();
    coming_.resize(at + fixedSize + head.path + head.name);
    std::memcpy(&coming_[at], &head, sizeof head);
    at += sizeof head;
    (void)writeRecord(AttribRecord{attrib}, std::span(coming_).subspan(at, AttribRecord::size));
    at += AttribRecord::size;
    if (head.path) std::memcpy(&coming_[at], path.data(), head.path);
    if (head.name) std::memcpy(&coming_[at + head.path], name.data(), head.name);
}

Rc GoneObjects::write() {
    const Machine* const machine = current<Machine>();
    if (!file_.open() && machine) file_ = scratchFileIn(machine->directory());
    if (!file_.open()) return rc::systemError;
    DWORD count = 0;
    if (!file_.write(coming_, count, &written_)) return TransWin32Err(GetLastError());
    blocks_.push_back(coming_.size());
    written_ += coming_.size();
    coming_.clear();
    return {};
}

Rc GoneObjects::read() {
    at_ = 0;
    if (blocks_.empty()) {
        going_ = std::exchange(coming_, {});
        return {};
    }
    going_.resize(blocks_.front());
    DWORD count = 0;
    if (!file_.read(going_, count, &read_) || count != going_.size()) return rc::ioFailure;
    read_ += count;
    blocks_.pop_front();
    return {};
}

// A folder comes behind what is in it, and stays with it: nobody looks for files in a folder that is gone.
bool GoneObjects::isKept(const fileSpec_t& folder) const {
    const std::u16string path = folder.hl.str().append(folder.ll);
    return folder.fsID == kept_.fsID && !path.empty() && isWithin(kept_.hl, path);
}

bool GoneObjects::isOfExchanged(const fileSpec_t& object) const {
    return std::ranges::any_of(exchanged_, [&](const fileSpec_t& folder) {
        return folder.fsID == object.fsID && isWithin(object.hl, folder.hl);
    });
}

bool GoneObjects::isOfChanged(const fileSpec_t& object) const {
    if (changed_.empty()) return false;
    fileSpec_t folder = object;
    for (std::u16string path = object.hl.str(); !path.empty();) {
        const std::size_t last = std::min(path.rfind(u'\\'), path.size());
        folder.ll = path.substr(last);
        path.resize(last);
        folder.hl = path;
        if (changed_.contains(keyOf(folder, true))) return true;
    }
    return false;
}

Rc GoneObjects::take(std::size_t most, std::vector<TxnItem>& gone, std::vector<fileSpec_t>& back) {
    while (count_ > 0 && gone.size() < most) {
        if (at_ == going_.size())
            if (const Rc rc = read(); rc.failed()) return rc;
        Head head;
        AttribRecord record;
        ByteReader in(ByteView(going_).subspan(at_));
        const ByteView start = in.take(sizeof head);
        if (!in.ok()) return rc::ioFailure;
        std::memcpy(&head, start.data(), sizeof head);
        const ByteView attributes = in.take(AttribRecord::size);
        const ByteView path = in.take(head.path), name = in.take(head.name);
        if (!in.ok() || !readRecord(attributes, record) || head.form >= forms_.size()) return rc::ioFailure;
        at_ += in.position();
        --count_;

        TxnItem item;
        item.kind = AddCode::expire;
        item.fileSpec = forms_[head.form];
        if (item.fileSpec.hl != textOf(path, text_)) item.fileSpec.hl = forms_[head.form].hl = text_;
        item.fileSpec.ll = textOf(name, text_);
        item.attrib = std::move(record.attrib);
        item.mountWait = 2;
        const std::size_t key = keyOf(item.fileSpec, objectType::isDirectory(item.attrib.type));
        if (const auto once = once_.find(key); once != once_.end() && std::exchange(once->second, true))
            continue;
        if (isKept(item.fileSpec) || back_.contains(key) ||
            (!isOfChanged(item.fileSpec) && (isOfExchanged(item.fileSpec) ||
                                             (head.place == PlaceNow::nothing &&
                                              places_.look(item.fileSpec, item.attrib) != PlaceNow::nothing &&
                                              !isStoredElsewhere(item.fileSpec))))) {
            kept_ = item.fileSpec;
            back.push_back(std::move(item.fileSpec));
        } else {
            gone.push_back(std::move(item));
        }
    }
    return {};
}

}  // namespace zar
