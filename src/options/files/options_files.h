// The files that options are read from: the user's options file "zar.opt", the
// system's "zar.sys" with a stanza for each server, and include-exclude files.
//
// A line is an option name and its value; one that begins with "*" is a comment.
// All readers answer the code of the first line that fails and leave that line
// in input.error. A file that is not there is rc::optionsFileMissing.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "base/files/lock_file.h"
#include "options/codes.h"
#include "options/table/option_engine.h"

namespace zar {

// Excludes other processes, and other readers in this one, from an options file
// while it is read or replaced. The lock lies beside the file and is never removed.
class OptionsFileLock {
public:
    // Waits about 15 seconds at most. True when the lock is held; a file that does
    // not exist, or one in a directory that nobody may write to, has no lock.
    bool take(clientOptions& options, std::u16string_view path);
    void release() { lock_.close(); }

private:
    psLockFile lock_;
};

// The path of the user's options file: the name, else what the environment says,
// else "zar.opt" in the configuration or current directory.
std::u16string optUserFilePath(const clientOptions& options, std::u16string_view name = {});
std::u16string optSystemFilePath(const clientOptions& options);

// Whether the options that the prescan reads are left out: it has read them.
enum class PrescanOptions : std::uint8_t { read, skip };

// Puts the options back to their defaults first, those of the prescan excepted.
Rc optReadUserFile(OptionInput& input, std::u16string_view name, PrescanOptions prescan);
// A file that another program names; a missing default file is no error.
Rc optReadAlternateFile(OptionInput& input, std::u16string_view name, PrescanOptions prescan);
// The stanza of SERVERNAME, and the options that stand before all stanzas.
Rc optReadSystemFile(OptionInput& input, std::u16string_view name, PrescanOptions prescan);
// Lines alone, from the source that the input names.
Rc optReadPlainFile(OptionInput& input, std::u16string_view name);
// Of the user's options file its statements alone, and those of the files that it names with INCLEXCL.
Rc optReadStatements(OptionInput& input, std::u16string_view name);

// Lines that a program holds as a list. Each reading goes on behind the line at which the last one stopped.
struct OptionLines {
    const std::vector<std::u16string>& texts;
    std::size_t next = 0;      // in `texts`
    std::uint32_t number = 0;  // of the line that was read last, for errors
};
enum class Stanzas : bool { none, chosen };  // as in the system options file
enum class KeepSource : bool { no, yes };    // input.from stays as it is; else the user's file counts
Rc optReadOptionLines(OptionInput& input, OptionLines& lines, KeepSource keepSource = KeepSource::no,
                      Stanzas stanzas = Stanzas::none);

// The language of messages that the user's options file names, "enu", else that of the locale. False when
// there is no such file, or no such language.
bool optReadLanguage(std::string& language, std::u16string_view name = {});

// --- Before everything else ---

// Reads the options that start-up needs at once: traces, logs, language, formats.
// What the caller has given stays. Lines that fail are kept in input.savedErrors.
Rc optPrescanUserOptFile(OptionInput& input, std::u16string_view name);
// The same, and opens the trace when there is one.
Rc optPrescanOptions(OptionInput& input, std::u16string_view name);

}  // namespace zar
