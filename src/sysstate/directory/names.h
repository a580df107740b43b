// Distinguished names: "CN=anna\\, the elder,OU=Sales,DC=example,DC=org". A backslash takes from the
// character behind it what it would mean.
#pragma once

#include <string>
#include <string_view>

#include "base/rc.h"
#include "base/text/strings.h"

namespace zar {

std::size_t FindUnescapedChar(std::u16string_view dn, char16_t wanted);

// "CN=anna\\, the elder" and what it lies in; that is empty at the top.
struct SplitName {
    std::u16string_view first, rest;
};
SplitName SplitDN(std::u16string_view dn);
void UnescapeDN(std::u16string& text);

// How people call an object: "anna, the elder", also while it is deleted.
std::u16string GetDisplayName(std::u16string_view dn);

bool isSameDN(std::u16string_view one, std::u16string_view other);
bool isBelowDN(std::u16string_view dn, std::u16string_view base);

// The directory's own, which nobody loses or brings back by itself: "CN=System" of the domain, and its
// controllers.
bool isExcluded(std::u16string_view dn, std::u16string_view domain);

// What people name objects by: a name, with what is in it; "{number}", "cn=anna*" or "(&(a=b)(c=d))".
struct DirectorySearch {
    std::u16string dn;  // else
    std::string filter;
};
Rc readSearch(std::u16string_view text, DirectorySearch& search);

// A value between brackets of a filter; every character stands for itself.
std::string filterValue(std::string_view value);
std::string DNSearchArg(std::u16string_view dn);

// Stands in the name of an object that was deleted, before its number.
inline constexpr std::u16string_view deletionTag = u"\\0ADEL:";

// As "{70c44c1e-315d-433a-b352-e8db416333e6}" stands in a filter. rc::directoryNameInvalid for another text.
Rc StringToGUID(std::u16string_view text, std::string& bytes);

// The way back, for the 16 bytes of a number.
std::string GUIDToString(std::string_view bytes);
// "S-1-5-21-…-500"; empty for bytes that are no such identifier.
std::string SIDToString(std::string_view bytes);

// Parents before what is in them, by names from the root's end.
bool isBeforeDN(std::u16string_view one, std::u16string_view other);

}  // namespace zar
