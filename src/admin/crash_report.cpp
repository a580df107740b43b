/*
 * Writes a report and a memory dump when the program dies of an exception that nobody handles. The
 * constructor of CrashReports works out the paths, the banner and a note about the dump folder,
 * keeps them in static buffers, and only then installs diagCrashFilter. The filter puts its text
 * together in another such buffer with ReportText, which takes no heap, and hands it to the log
 * and the screen. As the buffers belong to the whole process, a second CrashReports overwrites
 * what the first prepared.
 */
#include "admin/crash_report.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <iterator>
#include <string>

#include "base/files/private_files.h"
#include "base/product.h"
#include "platform/errors.h"
#include "platform/names/path_map.h"

#include "platform/registry/product_keys.h"
#include "platform/registry/registry.h"
#include "platform/system_info.h"
#include "platform/text/text.h"

namespace zar {
namespace {

constexpr std::size_t longestPath = 4096, longestFolderName = 248;
constexpr WCHAR registryKey[] = ZAR_PRODUCT_KEY, registryValue[] = u"ClientCrashDumpDir";
constexpr std::string_view separator =
    "--------------------------------------------------------------------------------\n";

// One process has one of each.
char logPath[longestPath], dumpPath[longestPath];
ReportText dumpNote;  // why the dump does not lie where the registry wants it
// Static, because a ReportText holds 32768 bytes, and the thread that crashed may have run out of
// stack.
ReportText banner, report;

struct ExceptionName {
    std::uint32_t code;
    const char* name;
};
// Searched from the top, so of two entries with the same code the first would give the name.
constexpr ExceptionName names[] = {
    {EXCEPTION_ACCESS_VIOLATION, "EXCEPTION_ACCESS_VIOLATION"},
    {EXCEPTION_DATATYPE_MISALIGNMENT, "EXCEPTION_DATATYPE_MISALIGNMENT"},
    {0x80000003, "EXCEPTION_BREAKPOINT"},
    {0x80000004, "EXCEPTION_SINGLE_STEP"},
    {0xC000008C, "EXCEPTION_ARRAY_BOUNDS_EXCEEDED"},
    {0xC000008D, "EXCEPTION_FLT_DENORMAL_OPERAND"},
    {EXCEPTION_FLT_DIVIDE_BY_ZERO, "EXCEPTION_FLT_DIVIDE_BY_ZERO"},
    {EXCEPTION_FLT_INEXACT_RESULT, "EXCEPTION_FLT_INEXACT_RESULT"},
    {EXCEPTION_FLT_INVALID_OPERATION, "EXCEPTION_FLT_INVALID_OPERATION"},
    {EXCEPTION_FLT_OVERFLOW, "EXCEPTION_FLT_OVERFLOW"},
    {0xC0000092, "EXCEPTION_FLT_STACK_CHECK"},
    {EXCEPTION_FLT_UNDERFLOW, "EXCEPTION_FLT_UNDERFLOW"},
    {EXCEPTION_INT_DIVIDE_BY_ZERO, "EXCEPTION_INT_DIVIDE_BY_ZERO"},
    {EXCEPTION_INT_OVERFLOW, "EXCEPTION_INT_OVERFLOW"},
    {0xC0000096, "EXCEPTION_PRIV_INSTRUCTION"},
    {EXCEPTION_IN_PAGE_ERROR, "EXCEPTION_IN_PAGE_ERROR"},
    {EXCEPTION_ILLEGAL_INSTRUCTION, "EXCEPTION_ILLEGAL_INSTRUCTION"},
    {0xC0000025, "EXCEPTION_NONCONTINUABLE_EXCEPTION"},
    {0xC00000FD, "EXCEPTION_STACK_OVERFLOW"},
    {0xC0000026, "EXCEPTION_INVALID_DISPOSITION"},
    {0x80000001, "EXCEPTION_GUARD_PAGE"},
    {0xC0000008, "EXCEPTION_INVALID_HANDLE"},
    {processAborted, "aborted by itself"},
};

void tellDisplacement(std::uintptr_t bytes) {
    if (bytes != 0) (report << "+").decimal(bytes) << (bytes == 1 ? " byte" : " bytes");
}

void tellFrame(void*, const CrashFrame& frame) {
    (report << "0x").hexadecimal(frame.address, 16) << " " << frame.module;
    if (frame.function) {
        (report << ", ").function(frame.function) << "()";
        tellDisplacement(frame.displacement);
    }
    if (frame.file)
        (report << ", " << frame.file << ", line ").decimal(static_cast<std::uint64_t>(frame.line));
    report << "\n";
}

void writeDump(const EXCEPTION_POINTERS& exception) {
    // The note was written at the start of the program, but is told only here, where it explains
    // the place of the dump. It is empty when nothing went wrong.
    report << dumpNote.view();
    if (const int error = writeCrashDump(dumpPath, exception); error != 0)
        (report << "Unable to write crash dump to file '" << dumpPath << "', error ")
            .decimal(static_cast<std::uint64_t>(error));
    else
        report << "Crash dump successfully written to file '" << dumpPath << "'";
}

// Runs in the process that has just failed, so it keeps to the static buffers and to text
// functions that don't allocate.
long diagCrashFilter(EXCEPTION_POINTERS* exception) {
    const CrashTime now = crashTime();
    const EXCEPTION_RECORD& record = *exception->ExceptionRecord;
    report.clear();
    report << separator;
    const auto number = [](int value) { return static_cast<std::uint64_t>(value); };
    (report.decimal(number(now.year), 4) << "/").decimal(number(now.month), 2) << "/";
    (report.decimal(number(now.day), 2) << " ").decimal(number(now.hour), 2) << ":";
    (report.decimal(number(now.minute), 2) << ":").decimal(number(now.second), 2) << "\n";
    // The banner ends with the program's file name, so that the line reads on as "app.exe caused
    // exception C0000005 (EXCEPTION_ACCESS_VIOLATION) at ...".
    report << banner.view() << " caused exception ";
    (report.hexadecimal(record.ExceptionCode, 8) << " (" << exceptionName(record.ExceptionCode) << ") at ")
            .hexadecimal(record.ExceptionAddress, 16)
        << "\n\nStack Trace:\n";
    walkCrashedStack(*exception, tellFrame, nullptr);
    report << "\n";
    // First what takes no room: the disk may be full.
    const std::size_t told = report.view().size();
    const int error = appendToCrashLog(logPath, report.view().data(), told);
    writeDump(*exception);
    report << "\n\n";
    // Only what came after `told` is appended, or the stack trace would be in the log twice. If
    // the first attempt failed, the second is left out; the screen gets the whole text either way.
    const std::string_view rest = report.view().substr(told);
    if (error == 0) (void)appendToCrashLog(logPath, rest.data(), rest.size());
    showCrash(report.view().data(), report.view().size());
    return 0;  // the system ends the process
}

// Where the registry wants the dump; empty when it says nothing, or nothing usable.
std::u16string dumpFolder() {
    constexpr std::string_view instead = " The dump will be written to the default directory.\n\n";
    HKEY key{};
    // No key means that nobody asked for another folder, so no note is left. The same goes for a
    // missing value below.
    if (RegOpenKeyExW(HKEY_LOCAL_MACHINE, registryKey, 0, KEY_READ, &key) != 0) return {};
    WCHAR value[1024] = {};
    // The size is in bytes and leaves out the last character. The registry may hand back text
    // without a final zero; the zeroed array then still ends it.
    DWORD type = 0, size = sizeof value - sizeof(WCHAR);
    const LONG error =
        RegQueryValueExW(key, registryValue, nullptr, &type, reinterpret_cast<BYTE*>(value), &size);
    RegCloseKey(key);
    const std::u16string folder(value);
    if (error == ERROR_FILE_NOT_FOUND) return {};
    // ERROR_MORE_DATA means that the value did not even fit the buffer, so it is told as a name
    // too long and must be tested before the general failure.
    if (error == ERROR_MORE_DATA || folder.size() > longestFolderName)
        dumpNote << "ERROR - The directory name specified by registry value ClientCrashDumpDir exceeds the "
                    "maximum "
                    "length of 248 characters."
                 << instead;
    else if (error != 0)
        dumpNote << "ERROR - RegQueryValueEx() failed." << instead;
    else if (type != REG_SZ)
        dumpNote << "ERROR - The value specified by registry value ClientCrashDumpDir is not of type REG_SZ."
                 << instead;
    else if (const Rc rc = psCreatePrivateDir(folder); rc.ok())
        return folder;
    else
        (dumpNote
         << "ERROR - The directory specified by registry value ClientCrashDumpDir could not be made, "
            "return code ")
                .decimal(static_cast<std::uint64_t>(std::abs(rc.number())))
            << "." << instead;
    // Each case that left a note ends here, and the empty result makes the constructor take the
    // program's own folder.
    return {};
}

// Turns folder and name into a path of the host system while the heap can still be used, and
// leaves it in a fixed buffer for the filter.
void keep(char (&place)[longestPath], std::u16string_view folder, std::u16string_view name) {
    // Cuts backslashes at the end, so that "C:\a\" and "C:\a" both give "C:\a\zarcrash.log". For
    // an empty folder npos + 1 is 0, and nothing is taken.
    std::u16string path(folder.substr(0, folder.find_last_not_of(u'\\') + 1));
    path.append(u"\\").append(name);
    const LinuxPath file(path);
    const std::size_t size =
        file.error() == 0 && !file.isShortened() ? file.view().copy(place, longestPath - 1) : 0;
    // Also ends the text when the path could not be used: the size is 0 then and the buffer holds
    // an empty string.
    place[size] = 0;
}

}  // namespace

// Returns pointers to constants and allocates nothing, so the filter can call it.
const char* exceptionName(std::uint32_t code) {
    const auto found = std::ranges::find(names, code, &ExceptionName::code);
    return found == std::end(names) ? "<exception unknown>" : found->name;
}

CrashReports::CrashReports(std::u16string_view folder) {
    // The buffers outlive the object; without clearing, the notes of an earlier one would stay in
    // front.
    dumpNote.clear();
    banner.clear();
    const std::u16string dumps = dumpFolder();
    keep(logPath, folder, u"zarcrash.log");
    keep(dumpPath, dumps.empty() ? folder : std::u16string_view(dumps), u"zarcrash.dmp");
    const std::string program = toUtf8(programFile());
    // Without a backslash rfind gives npos, and npos + 1 is 0, so that the whole name is taken.
    banner << productName << "\nVersion: " << productVersion << "\nBuild date:" << buildDate() << "\n\n"
           << (program.empty() ? "<unknown module>" : program.substr(program.rfind('\\') + 1));
    // Comes last: from here on a crash in any thread may read the buffers, which must be complete
    // by then.
    previous_ = SetUnhandledExceptionFilter(diagCrashFilter);
}

CrashReports::~CrashReports() {
    // Puts back what the constructor found. Objects whose lives overlap therefore have to end in
    // reverse order.
    SetUnhandledExceptionFilter(previous_);
}

// --- Text ---

ReportText& ReportText::operator<<(std::string_view text) {
    // size_ never passes the end of the buffer; once it is full, the difference is 0 and further
    // text is dropped. No zero is written behind the text, so readers need the size from view().
    const std::size_t size = std::min(text.size(), sizeof text_ - size_);
    std::memcpy(text_ + size_, text.data(), size);
    size_ += size;
    return *this;
}

ReportText& ReportText::operator<<(const char* text) {
    return *this << std::string_view(text);
}

ReportText& ReportText::decimal(std::uint64_t number, int digits) {
    // 20 digits hold the largest 64-bit number. They are filled in from the right, and `digits` is
    // the least count: 7 with 2 digits gives "07", and the default of 1 makes 0 a "0" instead of
    // nothing.
    char text[20];
    char* at = text + sizeof text;
    for (; (number != 0 || digits > 0) && at > text; number /= 10, --digits)
        *--at = static_cast<char>('0' + number % 10);
    return *this << std::string_view(at, static_cast<std::size_t>(text + sizeof text - at));
}

ReportText& ReportText::hexadecimal(std::uint64_t number, int digits) {
    // Writes exactly `digits` digits, the highest first, and loses what lies above them: 0x1A2
    // gives "01A2" with 4 and "A2" with 2. More than 16 would shift by 64 bits or more, which C++
    // leaves undefined.
    for (int shift = 4 * (digits - 1); shift >= 0; shift -= 4) {
        const char digit = "0123456789ABCDEF"[number >> shift & 15];
        *this << std::string_view(&digit, 1);
    }
    return *this;
}

// "_ZN3zar6Engine5startEv": after the prefix each name stands behind its length. Where something
// else comes, templates above all, the rest is left out.
ReportText& ReportText::function(const char* symbol) {
    std::string_view rest(symbol);
    if (!rest.starts_with("_Z")) return *this << symbol;
    rest.remove_prefix(2);
    // Each prefix is taken off at most once and in this order, so "NK" of a const method goes, and
    // so does "St": names from std appear without "std::".
    for (const std::string_view prefix : {"L", "N", "K", "St"})
        if (rest.starts_with(prefix)) rest.remove_prefix(prefix.size());
    bool any = false;
    while (!rest.empty() && rest.front() >= '0' && rest.front() <= '9') {
        // Reads the length before a name: "3zar6Engine5startEv" yields zar, Engine and start, and
        // the E ends the outer loop. The minimum keeps the length within what is left, so that a
        // long row of digits can't overflow it.
        std::size_t size = 0;
        for (; !rest.empty() && rest.front() >= '0' && rest.front() <= '9'; rest.remove_prefix(1))
            size =
                std::min<std::size_t>(size * 10 + static_cast<std::size_t>(rest.front() - '0'), rest.size());
        const std::string_view name = rest.substr(0, size);
        rest.remove_prefix(std::min(size, rest.size()));
        // The name that stands for an unnamed namespace is passed over: "3zar12_GLOBAL__N_14keep"
        // becomes "zar::keep".
        if (name.starts_with("_GLOBAL__N")) continue;
        *this << (any ? "::" : "") << name;
        any = true;
    }
    // Where no name could be read, as in "_ZdlPv", the symbol is written as it is.
    return any ? *this : *this << symbol;
}

}  // namespace zar
