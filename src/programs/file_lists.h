// Lists of files in place of operands: -filelist=FILE, "-" for what comes on standard input.
#pragma once

#include <memory>

#include "programs/command_line.h"
#include "programs/console.h"
#include "system/paths/file_list.h"

namespace zar {

// Null when the line names none. A failure has been told.
Rc openFileList(Console& console, const CommandLine& line, std::shared_ptr<FileList>& list);
// At its end: rc::notFound for one in which every line is a comment, which is told.
Rc checkListed(Console& console, const std::shared_ptr<FileList>& list);

}  // namespace zar
