// Symbolic links, and whiteouts, as reparse blocks: what FSCTL_GET_REPARSE_POINT answers
// and FSCTL_SET_REPARSE_POINT takes. A link's text comes back byte for byte: "/" is "\"
// there and the names are mapped like those of files, whatever drive they lie on.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "platform/files/open_file.h"

namespace zar {

std::vector<BYTE> reparseBlockOf(std::string_view linkText);

// Answers 0 or a Win32 code: ERROR_NOT_SUPPORTED for a tag that is no link's,
// ERROR_INVALID_REPARSE_DATA for a damaged block.
DWORD linkTextOf(std::span<const BYTE> block, std::string& text);

bool isWhiteoutBlock(std::span<const BYTE> block);

// On an open object. All answer 0 or a Win32 code; ERROR_NOT_A_REPARSE_POINT when it is no link.
DWORD readReparseBlock(const OpenFile& file, std::vector<BYTE>& block);
DWORD makeLink(DiskFile& file, std::span<const BYTE> block);  // in place of an empty file or directory
DWORD unmakeLink(DiskFile& file);                             // an empty file takes its place

}  // namespace zar
