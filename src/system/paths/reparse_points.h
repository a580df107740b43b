// Objects that stand for something else: junctions and symbolic links, and the stubs
// that storage management leaves in place of a file.
#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "base/codes.h"

namespace zar {

struct ReparsePoint {
    std::uint32_t tag = 0;
    bool isLink = false;             // a junction or a symbolic link
    bool isPlaceholder = false;      // its data lies elsewhere
    std::vector<std::uint8_t> data;  // as the system keeps it, tag included; empty for a missing object
};
Rc GetReparsePoint(std::u16string_view name, ReparsePoint& point);

// Where a junction leads. The target of any other object is left as it was.
Rc GetReparsePointTarget(std::u16string_view link, std::u16string& target);

// The same out of a junction's data; rc::readFailed when its target lies outside of it.
Rc junctionTarget(std::span<const std::uint8_t> data, std::u16string& target);

// Tags of products that move files away and leave stubs, HSMREPARSETAG among them. The
// extra tag counts as one more.
bool isHSMReparseTag(std::uint32_t tag, std::uint32_t extraTag = 0);
bool psCheckReparseTag(const ReparsePoint& point, std::uint32_t extraTag = 0);
bool psFileHasHSMReparseTag(std::u16string_view name, std::uint32_t extraTag = 0);
bool psIsSISReparseTag(const ReparsePoint& point);  // one copy for equal files
bool HasFileParvexReparseTag(std::u16string_view name);
bool HasFileWinDedupReparseTag(std::u16string_view name);

// The same for an object whose attributes are known.
bool psAttribHasHSMReparseTag(std::uint32_t fileAttributes, std::uint32_t tag, std::uint32_t extraTag = 0);
bool psAttribHasParvexReparseTag(std::uint32_t fileAttributes, std::uint32_t tag);

}  // namespace zar
