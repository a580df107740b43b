// How names of a file space compare, and how they are spelled on disk.
//
// While the test flag CASESENSITIVE is on, as it is from the start, names mean exactly the
// object spelled so. Off, a name that does not exist is looked for in every spelling.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "filedata/codes.h"
#include "localdb/codes.h"
#include "object/file_spec.h"

namespace zar {

// The order of names: by their units, or by the units in upper case. Sorting, merging, the
// directory tree and the keys of the server's objects all take the one of their file space.
class NameOrder {
public:
    explicit NameOrder(const fileSpec_t& spec);

    bool isCaseSensitive() const { return caseSensitive_; }
    int compare(std::u16string_view a, std::u16string_view b) const;  // below 0 when a comes first
    bool operator()(std::u16string_view a, std::u16string_view b) const { return compare(a, b) < 0; }

private:
    bool caseSensitive_;
};

// For merging two lists: below 0 when `a` is next, above 0 when `b` is, 0 for the same object.
// A list without a next name leaves the other one to go on.
int fioNameCompare(const NameOrder& order, std::optional<std::u16string_view> a,
                   std::optional<std::u16string_view> b);

bool fioFsIsCaseSensitive(const fileSpec_t& spec);

// Gives the record's path, or its name, the spelling on disk. rc::pathNotFound when there
// is no such object.
Rc fioPathCase(fileSpec_t& spec);
Rc fioNameCase(fileSpec_t& spec);  // a name with wildcards stays
// rc::caseConflict for an object that was found under another spelling than the path has,
// while the option CASESENSITIVEAWARE is on.
Rc checkSpelling(std::u16string_view path, std::u16string_view found);
// The last component of a path as it is spelled on disk.
Rc NameCase(std::u16string_view path, std::u16string& name);

}  // namespace zar
