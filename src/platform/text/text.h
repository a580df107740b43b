// Wide and narrow text. Wide text is UTF-16, narrow text is UTF-8. Letters are told
// and mapped by Unicode's simple mappings, the same under every locale.
#pragma once

#include <string>

#include "platform/text/unicode.h"  // toUtf8, toUtf16
#include "platform/types.h"

namespace zar {

char16_t upperCase(char16_t unit);
char16_t lowerCase(char16_t unit);
void upperCase(std::u16string& text);
void lowerCase(std::u16string& text);

}  // namespace zar

WCHAR* CharUpperW(WCHAR* text);  // in place, up to the terminator
WCHAR* CharLowerW(WCHAR* text);
DWORD CharUpperBuffW(WCHAR* text, DWORD size);
BOOL IsCharAlphaW(WCHAR unit);
BOOL IsCharAlphaNumericW(WCHAR unit);
BOOL IsCharUpperW(WCHAR unit);
BOOL IsCharLowerW(WCHAR unit);
