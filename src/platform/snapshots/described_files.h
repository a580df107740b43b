// Files as somebody describes them who knows which belong together: the writer of a database, or an object of
// the system's state.
#pragma once

#include <string>
#include <string_view>

struct VssFiledesc {
    std::u16string path;  // a directory
    // Of its files; "*" with `recursive`: the directory with all that it holds.
    std::u16string filespec = u"*";
    bool recursive = true;
    // For which backups they are read, by the bits of VSS_FILE_SPEC_BACKUP_TYPE: 1 full, 2 differential, 4
    // incremental, 8 of logs. In others they stay as the one before has them.
    std::uint32_t backupTypes = 15;
    std::u16string alternate = {};  // where they lie, when a link leads there from the place that is named

    static VssFiledesc oneFile(std::u16string_view file) {
        const std::size_t name = file.rfind(u'\\');
        return {std::u16string(file.substr(0, name)), std::u16string(file.substr(name + 1)), false};
    }

    bool isFolder() const { return recursive || filespec == u"*"; }
    bool hasWildcards() const { return filespec.find_first_of(u"*?") != filespec.npos; }
    bool isOneFile() const { return !recursive && !hasWildcards(); }
    // The folder, or the pattern in it.
    std::u16string fullName() const { return isFolder() ? path : inPath(); }
    // Where to look for them: the file, or the directory.
    std::u16string place() const { return isOneFile() ? inPath() : path; }
    // Behind the link, if there is one.
    std::u16string placeToRead() const { return alternate.empty() ? place() : alternate; }

private:
    std::u16string inPath() const { return path + (path.ends_with(u'\\') ? u"" : u"\\") + filespec; }
};
