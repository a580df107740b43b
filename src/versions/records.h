// The text files in which local versions are kept. A file holds topics, a topic records, a record
// a key and its values:
//
//     >>> TARGET_SETS_STATE
//     # " each record describes the state of a target volumes set"
//     TARGET_SET: VSSDC_1 - 2 "Data 1" -
//     <<< TARGET_SETS_STATE
//
// "-" is a value that is not there. One with blanks stands in quotes; what neither form can carry is
// written as "%=" and the text, with %XX for the bytes in question. Text is UTF-8.
#pragma once

#include <cstddef>
#include <string>
#include <string_view>
#include <vector>

#include "versions/lsm_result.h"

namespace zar {

struct CIdsRecord {
    std::u16string key;
    std::vector<std::u16string> values;  // empty: not there

    const std::u16string& value(std::size_t index) const;  // the first is 0
};

struct LsmTopic {
    std::u16string name;
    std::u16string comment;  // is not read back
    std::vector<CIdsRecord> records;
};

std::string writeTopics(const std::vector<LsmTopic>& topics);
// What stands outside a topic is passed over, and so is a topic without an end.
std::vector<LsmTopic> readTopics(std::string_view text);
// Every topic has its end: nothing is cut off.
bool isWholeText(std::string_view text);

class CLsmFile {
public:
    explicit CLsmFile(std::u16string path) : path_(std::move(path)) {}

    // notThere only when there is neither the file nor its former content, path.sav: any other
    // failure to open it is one. In place of a damaged one the former content counts, which the log tells.
    LsmResult ReadData(std::vector<LsmTopic>& topics, bool* wentBack = nullptr) const;
    // The former content, where it is whole.
    bool ReadFormer(std::vector<LsmTopic>& topics) const;
    // Whatever happens, the old content or the new can be read, whole.
    LsmResult WriteData(const std::vector<LsmTopic>& topics) const;

    const std::u16string& path() const { return path_; }

private:
    std::u16string path_;
};

}  // namespace zar
