// What commands name: a file or directory to back up, a source on the server to
// restore, a place to restore to. Each becomes the record that the engine works with.
// Windows paths, absolute or from the current directory; "." and ".." are resolved, and
// never lead above a drive or share.
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/rc.h"
#include "object/file_spec.h"
#include "system/paths/known_file_spaces.h"

namespace zar {

// "C:\data\" names every object of the directory. rc::pathTooLong and rc::nameTooLong for paths and names
// that are too long, rc::patternDrive for a wildcard in the file space; with rc::invalidFileSystem, for a
// file system that can't be backed up, the record is complete.
enum class OperandParsing : bool {
    full,
    lite,  // the file system is not asked
};
Rc parseBackOperand(std::u16string_view operand, fileSpec_t& spec,
                    OperandParsing parsing = OperandParsing::full);
// One of many. `last` is the record of another one, or null: their file system is asked only once.
Rc parseNextOperand(std::u16string_view operand, const fileSpec_t* last, fileSpec_t& spec);

// Also "{file space}\path", SYSTEMSTATE and SYSTEMOBJECT. A file space that the server
// does not have leaves fsID 0.
Rc parseRestOperand(std::u16string_view operand, KnownFileSpaces& server, fileSpec_t& spec);

// `source` is the object that is restored, when there is one. Message 14031 tells of a
// path that is too long.
Rc parseDestOperand(std::u16string_view operand, const fileSpec_t* source, fileSpec_t& spec);

// A name as fmGetFullName writes it.
Rc parseFullQName(std::u16string_view name, fileSpec_t& spec);

// The path of a groupware database.
Rc ParseTqkOperand(std::u16string_view operand, fileSpec_t& spec);

// The components of a path, which begins with its delimiter. Delimiters behind the escape
// character belong to a component.
std::vector<std::u16string> parsePath(std::u16string_view path, char16_t escape = 0);

}  // namespace zar
