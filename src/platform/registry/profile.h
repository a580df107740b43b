// Private profile files: sections in brackets, lines of key=value. They are read as
// UTF-16 with a byte order mark or as UTF-8, and written back the way they were found.
#pragma once

#include "platform/types.h"

// The section's lines one after another, each with its terminator, and a last one.
// Answers the characters without that last one; size - 2 when the section was cut.
DWORD GetPrivateProfileSectionW(const WCHAR* section, WCHAR* buffer, DWORD size, const WCHAR* file);

// The value, or the default, without blanks and quotes around it. Answers its length;
// size - 1 when it was cut.
DWORD GetPrivateProfileStringW(const WCHAR* section, const WCHAR* key, const WCHAR* otherwise, WCHAR* buffer,
                               DWORD size, const WCHAR* file);

// A null value removes the key, a null key the section. The file is made when there is
// none, and replaced as a whole.
BOOL WritePrivateProfileStringW(const WCHAR* section, const WCHAR* key, const WCHAR* value,
                                const WCHAR* file);
