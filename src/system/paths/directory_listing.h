// What a directory holds, by pattern and kind.
#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <string_view>
#include <vector>

#include "base/codes.h"
#include "platform/types.h"

namespace zar {

enum class EntryKinds : std::uint32_t { files = 1, directories = 2, all = 3 };
enum class Subdirectories : std::uint8_t { no, yes };

struct FoundEntry {
    std::u16string path;
    bool isFile = false;
};

// "*" stands for many characters, "?" for one. Subdirectories are searched whatever
// their names. Links are listed and not entered, the directory itself
// included. `mayGoOn` is asked before each entry and ends the search with
// rc::abortedByUser.
//
// rc::invalidParameter without a directory, rc::notOpened when it can't be read. When one below it can't, the
// others are listed and its failure is the answer.
Rc psFileEnumEntries(std::vector<FoundEntry>& entries, std::u16string_view directory,
                     std::u16string_view pattern, Subdirectories subdirectories, EntryKinds kinds,
                     const std::function<Rc()>& mayGoOn = {});

bool psFileIsLink(std::u16string_view path);

// Hands over each entry instead, and enters links as well. The callback ends the search
// with rc::abortedByUser; its other answers don't matter.
using EntryCallback =
    std::function<Rc(std::u16string_view path, std::uint64_t size, FILETIME lastWrite, bool isDirectory)>;
Rc psFileEnumEntries(std::u16string_view directory, std::u16string_view pattern,
                     Subdirectories subdirectories, EntryKinds kinds, const EntryCallback& found);

struct DirectorySize {
    std::uint64_t files = 0;
    std::uint64_t bytes = 0;
};
Rc psFileGetDirSize(std::u16string_view directory, Subdirectories subdirectories, DirectorySize& size);

}  // namespace zar
