#include "vm/mount/mount_list.h"

#include <algorithm>
#include <charconv>
#include <concepts>

#include "base/codes.h"
#include "base/files/file_replacement.h"
#include "base/trace/trace.h"
#include "platform/files/home.h"
#include "platform/names/path_map.h"
#include "platform/text/xml.h"
#include "vm/tables/whole_files.h"

namespace zar {
namespace {

constexpr std::size_t largestList = std::size_t{64} << 20;

template <class Record>
concept HasFields = requires(Record& record) {
    record.fields([](auto&&...) {});
};

struct Writer {
    XmlElement& element;

    void operator()(const char* name, const std::string& value) const { element.add(name).content = value; }
    void operator()(const char* name, std::unsigned_integral auto value) const {
        element.add(name).content = std::to_string(value);
    }
    void operator()(const char* name, HasFields auto& record) const {
        record.fields(Writer{element.add(name)});
    }
    template <class Record>
    void operator()(const char* name, const char* one, std::vector<Record>& records) const {
        XmlElement& list = element.add(name);
        for (Record& record : records) record.fields(Writer{list.add(one)});
    }
};

// In any order; what is missing stays empty.
struct Reader {
    const XmlElement& element;

    const XmlElement& operator[](std::string_view name) const {
        static const XmlElement none;
        const auto found = std::ranges::find(element.elements, name, &XmlElement::name);
        return found == element.elements.end() ? none : *found;
    }
    void operator()(const char* name, std::string& value) const { value = (*this)[name].content; }
    void operator()(const char* name, std::unsigned_integral auto& value) const {
        const std::string& text = (*this)[name].content;
        value = 0;
        std::from_chars(text.data(), text.data() + text.size(), value);
    }
    void operator()(const char* name, HasFields auto& record) const { record.fields(Reader{(*this)[name]}); }
    template <class Record>
    void operator()(const char* name, const char* one, std::vector<Record>& records) const {
        for (const XmlElement& found : (*this)[name].elements)
            if (found.name == one) records.emplace_back().fields(Reader{found});
    }
};

}  // namespace

vmFileLevelRestoreLocalData::vmFileLevelRestoreLocalData(std::u16string path) : path_(std::move(path)) {
    if (path_.empty()) path_ = windowsPathOf(homeDirectory() + "/vmFileLevelRestoreDataSet.xml");
}

const vmFileLevelRestoreDataSet* vmFileLevelRestoreLocalData::FindDataSetByMountID(std::uint32_t id) const {
    const auto found = std::ranges::find(dataSets_, id, &vmFileLevelRestoreDataSet::MountID);
    return found == dataSets_.end() ? nullptr : &*found;
}

Rc vmFileLevelRestoreLocalData::ReadData() {
    dataSets_.clear();
    if (!psFileExists(path_)) return {};
    std::vector<std::uint8_t> bytes;
    if (const Rc rc = readWholeFile(path_, largestList, bytes); rc.failed()) return rc::systemError;
    const std::optional<XmlElement> root =
        readXml({reinterpret_cast<const char*>(bytes.data()), bytes.size()});
    if (!root || root->name != "vmFileLevelRestoreData") {
        ZAR_TRACE(TR_VMRESTFILE, "%s can't be read\n", path_);
        return rc::systemError;
    }
    for (const XmlElement& element : root->elements)
        if (element.name == "DataSet") dataSets_.emplace_back().fields(Reader{element});
    return {};
}

Rc vmFileLevelRestoreLocalData::change(const std::function<void()>& work) {
    psLockFile turn;
    if (const Rc rc = turn.lockToChange(path_); rc.failed()) return rc;
    if (const Rc rc = ReadData(); rc.failed()) return rc;
    work();
    XmlElement root{"vmFileLevelRestoreData"};
    for (vmFileLevelRestoreDataSet& dataSet : dataSets_) dataSet.fields(Writer{root.add("DataSet")});
    return replaceFile(path_, root.text());
}

Rc vmFileLevelRestoreLocalData::SaveData(vmFileLevelRestoreDataSet& dataSet) {
    return change([&] {
        const auto old = std::ranges::find(dataSets_, dataSet.MountID, &vmFileLevelRestoreDataSet::MountID);
        if (dataSet.MountID != 0 && old != dataSets_.end()) {
            *old = dataSet;
            return;
        }
        std::uint32_t last = 0;
        for (const vmFileLevelRestoreDataSet& other : dataSets_) last = std::max(last, other.MountID);
        dataSet.MountID = last + 1;
        dataSets_.push_back(dataSet);
    });
}

Rc vmFileLevelRestoreLocalData::RemoveDataSetByMountID(std::uint32_t id) {
    return change(
        [&] { std::erase_if(dataSets_, [&](const auto& dataSet) { return dataSet.MountID == id; }); });
}

}  // namespace zar
