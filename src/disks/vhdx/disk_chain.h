// A virtual disk as its machine sees it: a VHDX file, and behind it its parents down to the file that
// needs none.
//
// A parent counts when its data has the identity that the child names, wherever it lies.
#pragma once

#include <cstdint>
#include <memory>
#include <mutex>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "disks/vhdx/vhdx_file.h"

namespace zar {

class DiskChain {
public:
    // rc::parentDiskMissing also for a parent that has changed since. What could be opened is in files().
    Rc open(std::u16string_view path, VhdxFile::Use use = VhdxFile::Use::read);

    std::uint64_t size() const { return files_.front()->facts().virtualSize; }
    const std::vector<std::unique_ptr<VhdxFile>>& files() const { return files_; }  // the last child first

    Rc read(std::uint64_t offset, std::span<std::uint8_t> room);  // several threads may do so at once
    Rc write(std::uint64_t offset,
             std::span<const std::uint8_t> bytes);  // whole sectors, into the last child
    Rc close();

private:
    Rc readFrom(std::size_t level, std::uint64_t offset, std::span<std::uint8_t> room);

    // Files remember where their blocks are. It lies apart, so that a chain can be moved.
    std::unique_ptr<std::mutex> places_ = std::make_unique<std::mutex>();
    std::vector<std::unique_ptr<VhdxFile>> files_;
};

// The file that the parent of a disk is; rc::parentDiskMissing when there is none with the right data.
Rc openParent(const VhdxFile& child, VhdxFile& parent);

// What a new child has to know of its parent.
std::vector<std::pair<std::u16string, std::u16string>> parentKeys(std::u16string_view child,
                                                                  const VhdxFile& parent);

// --- Paths ---
// Those in virtual disks and machines' configurations come from systems that don't tell "a" from "A", and
// from computers whose folders are elsewhere.

// The path that a text means in the directory of another file, without "." and "..".
std::u16string pathBeside(std::u16string_view file, std::u16string_view text);

// The path as it is spelled here: the exact name, or the first that differs in case only. Empty when
// there is none.
std::u16string spelledHere(std::u16string_view path);

}  // namespace zar
