// Named streams over extended attributes; streams.h says which name is which.
//
// What the file system refuses as too large lies in the machine directory, under
// "streams/VOLUME-FILE-RANDOM", and the file's attribute "user.zar.large.NAME" holds
// that name. VOLUME and FILE tell a copied reference from the owner's.
#pragma once

#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "platform/files/open_file.h"
#include "platform/streams/streams.h"

namespace zar {

DWORD listNamedStreams(const ObjectRef& object, std::vector<NamedStream>& streams);

// Opens or makes one, by the rules of CreateFileW's dispositions. Null with the last
// error set; `existed` tells what was there before.
std::shared_ptr<OpenFile> openNamedStream(std::shared_ptr<DiskFile> file, std::u16string_view name,
                                          DWORD disposition, bool writes, bool& existed);

// Answer 0 or a Win32 code.
DWORD removeNamedStream(const ObjectRef& object, std::u16string_view name);
DWORD removeNamedStreams(const ObjectRef& object);

// Into an object of another kind, which may not take all of them.
void copyNamedStreams(const ObjectRef& from, const ObjectRef& to);

// The parts in the machine directory that the object owns. Taken before the object
// goes, given back after it went.
std::vector<std::string> ownedStreamFiles(const ObjectRef& object, std::string_view attributeNames);
void removeStreamFiles(const std::vector<std::string>& files);

// The names of all attributes, each ended by NUL. Answers an errno.
int readAttributeNames(const ObjectRef& object, std::string& names);

}  // namespace zar
