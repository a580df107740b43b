// INCLUDE and EXCLUDE statements for people: the include-exclude query, names for
// kinds and sources, and the search for a statement's line in an options file.
#pragma once

#include <cstdint>
#include <cstdio>
#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/trace/trace.h"
#include "options/statements/include_exclude.h"

namespace zar {

std::u16string_view mxModeName(IeMode mode);  // "Include"
std::u16string_view mxFuncName(IeKind kind);  // "File.Backup"

// The options file, an include-exclude file in quotes, or what else a statement came
// from. Empty for a file that the options don't know.
std::u16string mxGetSourceName(const clientOptions& options, std::uint32_t sourceId,
                               std::uint16_t sourceBits = 0);

// The text of a statement's pattern: the compiled one with what it stands for.
std::u16string mxEntryText(const ieEntry& entry);

// What the statements say of backups of files, as lines of an options file.
std::vector<std::u16string> mxStatementLines(const clientOptions& options);

// Those that an option of this mode and kind has made, as people type what is behind its name. What the
// engine leaves out by itself is not among them.
std::vector<std::string> mxTypedStatements(const clientOptions& options, IeMode mode, IeKind kind);

// The same as people type it: "/.../cache" for "*\...\cache".
std::string mxTypedPattern(std::u16string_view pattern);

// --- The query ---

enum class InclExclQuery : std::uint8_t { statements = 1, writerExcludes = 2, both = 3 };
enum class EntryDetails : bool { no, yes };
void mxShowInclExcl(const clientOptions& options, InclExclQuery what, EntryDetails details,
                    std::FILE* output);
// How one pattern is understood; what is wrong with it becomes a message.
void mxShowPattern(std::u16string_view pattern, std::FILE* output);
void mxShowEntryOptions(const ieEntry& entry, std::FILE* output);

// Files that the writers of shadow copies leave out: whoever has asked them puts the list in place. Without
// it the query says nothing of them.
class WriterExcludes {
public:
    virtual ~WriterExcludes() = default;
    struct File {
        std::u16string_view name;
        bool isProtected;  // by the system's file protection
    };
    virtual void forEach(const std::function<void(const File&)>& visit) = 0;
};
void mxShowProtectedFiles(std::FILE* output);

void TraceIEOptValue(TraceClass traceClass, const ieEntry& entry);

// The message for a statement whose pattern does not compile; false for other codes.
bool mxTellOfPattern(Rc rc);

// --- Lines of an options file ---

enum class OptFileLine : std::int32_t {
    statement = 966,  // the line is the statement
    near = 967,       // INCLEXCL, or the same kind with another pattern
    stanza = 968,     // SERVERNAME
    other = 969,
};
enum class LineMatch : bool { whole, kindOnly };
// `name` is an option in capitals, `pattern` without quotes.
OptFileLine mxCheckOptFileLine(std::u16string_view line, std::u16string_view name,
                               std::u16string_view pattern, LineMatch match);

}  // namespace zar
