// Wide and narrow text. Wide text is UTF-16, narrow text is UTF-8 unless a
// code page says otherwise. Letters are told and mapped by Unicode's simple
// mappings, the same under every locale.
#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "platform/types.h"
#include "platform/unicode.h"  // toUtf8, toUtf16

namespace zar {

// Code pages by their Windows numbers: 65001 is UTF-8; 0 stands for the
// process code page and 1 for the console's.
inline constexpr std::uint32_t utf8CodePage = 65001;

// What does not fit the other side becomes "?" or U+FFFD, and `lossy` tells it; with
// UTF-8 nothing is lost (see unicode.h). An unknown code page answers nothing.
std::optional<std::string> toCodePage(std::u16string_view text, std::uint32_t codePage,
                                      bool* lossy = nullptr);
std::optional<std::u16string> fromCodePage(std::string_view text, std::uint32_t codePage,
                                           bool* lossy = nullptr);

// What GetACP and GetOEMCP answer. UTF-8 both, until something sets them;
// false for a code page that this machine does not know.
bool setCodePages(std::uint32_t process, std::uint32_t console);

char16_t upperCase(char16_t unit);
char16_t lowerCase(char16_t unit);
void upperCase(std::u16string& text);
void lowerCase(std::u16string& text);

}  // namespace zar

UINT GetACP();
UINT GetOEMCP();

inline constexpr UINT CP_ACP = 0;
inline constexpr UINT CP_OEMCP = 1;
inline constexpr UINT CP_UTF8 = 65001;
inline constexpr DWORD MB_ERR_INVALID_CHARS = 8;
inline constexpr DWORD WC_ERR_INVALID_CHARS = 0x80;

// A size of -1 takes the source up to and with its terminator. Without room in the
// target they answer the room needed. 0 is a failure: last error 122 when the target is
// too small, 1113 for what does not convert when the flags forbid that, 87 for an
// unknown code page. A default character is taken where the code page has none for one.
int MultiByteToWideChar(UINT codePage, DWORD flags, const char* text, int size, WCHAR* target, int room);
int WideCharToMultiByte(UINT codePage, DWORD flags, const WCHAR* text, int size, char* target, int room,
                        const char* defaultCharacter, BOOL* usedDefault);

WCHAR* CharUpperW(WCHAR* text);  // in place, up to the terminator
WCHAR* CharLowerW(WCHAR* text);
DWORD CharUpperBuffW(WCHAR* text, DWORD size);
DWORD CharLowerBuffW(WCHAR* text, DWORD size);
BOOL IsCharAlphaW(WCHAR unit);
BOOL IsCharAlphaNumericW(WCHAR unit);
BOOL IsCharUpperW(WCHAR unit);
BOOL IsCharLowerW(WCHAR unit);
