// Lists of files in place of operands: -filelist=FILE, "-" for what comes on standard input.
#pragma once

#include <functional>
#include <memory>
#include <string>

#include "programs/command_line.h"
#include "programs/console.h"
#include "system/paths/file_list.h"

namespace zar {

// What its names are for: only files that are read go through links of others.
enum class ListedFor : bool { reading, changing };
// Null when the line names none. A failure has been told.
Rc openFileList(Console& console, const CommandLine& line, std::shared_ptr<FileList>& list,
                ListedFor use = ListedFor::changing);
// At its end: rc::notFound for one in which every line is a comment, which is told.
Rc checkListed(Console& console, const std::shared_ptr<FileList>& list,
               const std::function<bool(const std::u16string& path)>& isStored = {});

}  // namespace zar
