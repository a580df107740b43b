// The INCLUDE and EXCLUDE statements of the options, compiled. Of several that apply
// to an object the one that was read last decides, so every list is read from its end.
//
// The statements in force (clientOptions::inclExcl) never change: readers keep the
// version they started with. Who reads options changes a copy, see editStatements.
#pragma once

#include <cstdint>
#include <deque>
#include <iterator>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "options/statements/patterns.h"
#include "options/statements/statement_kinds.h"
#include "options/table/option_engine.h"

namespace zar {

struct clientOptions;

struct ieImageOptions;  // image_options.h

enum class IeObjType : std::uint8_t { file = 0, image = 1, systemState = 2, systemObject = 3, asr = 4 };
enum class IeToc : std::uint8_t { no = 0, yes = 1, preferred = 2 };

// What some statements say beside their pattern.
struct ieDetails {
    std::u16string mgmtClass;          // in capitals; empty: the default one
    std::uint32_t lineNumber = 0;      // that names the class
    std::u16string name;               // of a virtual machine, its disk or a service
    std::uint64_t size = 0;            // INCLUDE.SIZE: bytes from which on it applies
    std::optional<IeObjType> objType;  // IEOBJTYPE; without it files are meant
    std::optional<IeToc> toc;          // INCLUDE.FS.NAS
    bool keepSqlLog = false;           // INCLUDE.VMKRVVSS OPTIONS=KEEPSQLLOG
    std::uint32_t vssRetries = 0, nonVssRetries = 0;
    std::shared_ptr<ieImageOptions> imageOptions;
    std::u16string words;  // that stand behind pattern and class, as they were typed: "SIZE=10M"
};

struct ieEntry {
    IeMode mode{};
    IeKind kind{};
    std::uint16_t sourceBits = 0;    // of optionSource
    std::uint32_t sourceId = 0;      // StatementOrigin, from `files` on one for each file
    std::uint32_t systemObject = 0;  // bits of systemObject, for system objects and state
    mxCompiledPattern pattern;
    // Some lines need several patterns: all but one have that one's text here, and are not shown.
    std::u16string partOf;

    const ieDetails& details() const;
    // Of this statement alone: copies that others read keep theirs.
    ieDetails& editDetails();

private:
    std::shared_ptr<ieDetails> details_;  // most have none
};

struct ieDirEntry {
    std::uint32_t sourceId = 0;
    std::uint16_t sourceBits = 0;
    mxCompiledPattern pattern;
    std::u16string partOf = {};  // as in ieEntry
};

// EXCLUDE.FS: the file space as it was typed.
struct ieFsEntry {
    std::uint32_t sourceId = 0;
    std::uint16_t sourceBits = 0;
    std::u16string fs;
};

// Statements in the order in which they decide: the last one read comes first.
template <class Statement>
class StatementList {
public:
    auto begin() const { return read_.rbegin(); }
    auto end() const { return read_.rend(); }
    std::size_t size() const { return read_.size(); }
    bool empty() const { return read_.empty(); }

    void add(Statement&& statement) { read_.push_back(std::move(statement)); }
    // Decides after the statements at the front for which `stays` is true.
    void addBelow(auto stays, Statement&& statement) {
        auto place = read_.end();
        while (place != read_.begin() && stays(*std::prev(place))) --place;
        read_.insert(place, std::move(statement));
    }
    std::size_t removeIf(auto condition) { return std::erase_if(read_, condition); }

private:
    std::deque<Statement> read_;
};

struct ieListAnchor {
    StatementList<ieEntry> fileList;
    StatementList<ieEntry> sizeList;            // INCLUDE.SIZE
    StatementList<ieDirEntry> dirList;          // EXCLUDE.DIR
    StatementList<ieDirEntry> auxDirList;       // a component's own, see mxMatchAuxDirList
    StatementList<ieFsEntry> fsList;            // EXCLUDE.FS
    std::vector<std::u16string> inclExclFiles;  // that were read; sourceId counts them
    bool restoreExcludes = false;               // there is an EXCLUDE.RESTORE
};

// The statements of the options that are being filled, for changing them. They
// are this input's own until its options are published.
ieListAnchor& editStatements(OptionInput& input);
// Never null.
std::shared_ptr<const ieListAnchor> statementsOf(const clientOptions& options);

// --- Adding ---

// Where an entry goes among those that were read before.
enum class EntryPlace : std::uint8_t {
    newest,    // decides before all others
    belowOwn,  // after the client's, the system's and the server's own
};

// Compiles the pattern and adds the entry; its mode, kind and source are filled in. rc::patternUnusable or
// rc::patternOpen for a pattern that can't be compiled, rc::invalidParameter for an unknown system object.
Rc AddIncludeExcludeEntry(OptionInput& input, std::u16string_view pattern, ieEntry&& entry,
                          EntryPlace place = EntryPlace::newest);

// Directories; from the input's source unless another one is given.
enum class DirList : std::uint8_t { exclude, aux };
Rc mxAddDirEntry(OptionInput& input, std::u16string_view pattern, DirList list = DirList::exclude);
Rc mxAddDirEntry(OptionInput& input, std::u16string_view pattern, DirList list, std::uint32_t sourceId,
                 std::uint16_t sourceBits, std::u16string partOf = {});
// On behalf of the application.
inline Rc mxAddDirExclude(OptionInput& input, std::u16string_view pattern, std::uint32_t sourceId) {
    return mxAddDirEntry(input, pattern, DirList::exclude, sourceId, optionSource::application);
}

// Logs which statements of these sources (optionSource) were made before, and counts them.
std::size_t mxTellOfRepetitions(const ieListAnchor& anchor, std::uint16_t sources);

// --- Removing ---

// All directories whose pattern is displayed as this text. Answers the source of the last one.
std::optional<std::uint32_t> mxRemoveDirExclude(ieListAnchor& anchor, std::u16string_view displayed);

void mxRemoveEntriesBySource(ieListAnchor& anchor, std::uint16_t sourceBits);
void mxRemoveEntriesBySource(ieListAnchor& anchor, StatementOrigin origin);

// --- System objects in statements ---

// "REGISTRY"; 0 for a word that statements of this kind and mode do not take.
std::uint32_t mxSysObjCode(IeMode mode, IeKind kind, std::u16string_view keyword);
std::u16string_view mxSysObjName(std::uint32_t code);
// All that they take.
std::vector<std::u16string_view> mxSysObjWords(IeMode mode, IeKind kind);

}  // namespace zar
