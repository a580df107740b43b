// Records as XML, by the fields that each lists: a list of them in a file that several processes change.
//
//     RecordFile<InstantRestoreDataSet> list(path, "InstantRestoreData");
//     if (Rc rc = list.read(); rc.failed()) return rc;  // rc::systemError for one that is damaged
//     rc = list.change([&](auto& records) { records.push_back(record); });   // under its lock
#pragma once

#include <algorithm>
#include <concepts>
#include <string>
#include <utility>
#include <vector>

#include "base/codes.h"
#include "base/files/file_replacement.h"
#include "base/files/lock_file.h"
#include "platform/text/digits.h"
#include "platform/text/xml.h"
#include "vm/tables/whole_files.h"

namespace zar {

// Tells nested records from plain values in the overloads below: a type fits if its fields() takes
// a visitor that accepts anything.
template <class Record>
concept HasFields = requires(Record& record) {
    record.fields([](auto&&...) {});
};

// A record's fields() calls this with the name and value of a field, and the type of the value
// picks the overload. The same fields() serves the reader, which fills the values in, so records
// are passed as non-const here too.
struct DataSetWriter {
    XmlElement& element;

    void operator()(const char* name, const std::string& value) const { element.add(name).content = value; }
    void operator()(const char* name, std::unsigned_integral auto value) const {
        element.add(name).content = std::to_string(value);
    }
    void operator()(const char* name, HasFields auto& record) const {
        record.fields(DataSetWriter{element.add(name)});
    }
    template <class Record>
    void operator()(const char* name, const char* one, std::vector<Record>& records) const {
        // A list of two records with the names Volumes and Volume becomes one element Volumes with
        // two elements Volume in it.
        XmlElement& list = element.add(name);
        for (Record& record : records) record.fields(DataSetWriter{list.add(one)});
    }
};

// In any order; what is missing stays empty.
struct DataSetReader {
    const XmlElement& element;

    // Gives the first element of that name, or else a shared empty one. That one is static, so the
    // reference stays valid and nested records and lists can be read from a missing element too.
    const XmlElement& operator[](std::string_view name) const {
        static const XmlElement none;
        const auto found = std::ranges::find(element.elements, name, &XmlElement::name);
        return found == element.elements.end() ? none : *found;
    }
    void operator()(const char* name, std::string& value) const { value = (*this)[name].content; }
    template <std::unsigned_integral Number>
    void operator()(const char* name, Number& value) const {
        value = leadingNumber<Number>((*this)[name].content);
    }
    void operator()(const char* name, HasFields auto& record) const {
        record.fields(DataSetReader{(*this)[name]});
    }
    template <class Record>
    void operator()(const char* name, const char* one, std::vector<Record>& records) const {
        // Appends without clearing, so the record has to be a new one, as in read().
        for (const XmlElement& found : (*this)[name].elements)
            if (found.name == one) records.emplace_back().fields(DataSetReader{found});
    }
};

template <class Record>
class RecordFile {
public:
    RecordFile(std::u16string path, std::string root) : path_(std::move(path)), root_(std::move(root)) {}

    const std::u16string& path() const { return path_; }
    const std::vector<Record>& records() const { return records_; }

    // None is an empty list.
    Rc read() {
        // Cleared first, so that after a failure records() is empty and holds nothing of an
        // earlier read.
        records_.clear();
        if (!psFileExists(path_)) return {};
        constexpr std::size_t largest = std::size_t{64} << 20;
        std::vector<std::uint8_t> bytes;
        if (const Rc rc = readWholeFile(path_, largest, bytes); rc.failed()) return rc::systemError;
        const std::optional<XmlElement> root =
            readXml({reinterpret_cast<const char*>(bytes.data()), bytes.size()});
        if (!root || root->name != root_) return rc::systemError;
        for (const XmlElement& element : root->elements)
            if (element.name == "DataSet") records_.emplace_back().fields(DataSetReader{element});
        return {};
    }

    // Reads again under the lock, so that work sees what others have written since and the new
    // file keeps it. A file that can't be read is left as it is. If replaceFile() fails, records()
    // has the change but the file does not, until the next read().
    Rc change(const auto& work) {
        psLockFile turn;
        if (const Rc rc = turn.lockToChange(path_); rc.failed()) return rc;
        if (const Rc rc = read(); rc.failed()) return rc;
        work(records_);
        XmlElement root{root_};
        for (Record& record : records_) record.fields(DataSetWriter{root.add("DataSet")});
        return replaceFile(path_, root.text());
    }

private:
    const std::u16string path_;
    const std::string root_;
    std::vector<Record> records_;
};

}  // namespace zar
