// When a program dies of a fault, its owner finds out where: a report on standard error and in
// "zarcrash.log", and the memory in "zarcrash.dmp" for a debugger. Both lie in the program's folder,
// the dump in that of the registry value "ClientCrashDumpDir" if there is one, and only their owner
// can read them.
//
//     const CrashReports crashReports(u"C:\\home\\anna\\.zar");
//
// All that a report needs is made ready before: whoever reports has no heap and no locks.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string_view>

#include "platform/processes/crashes.h"

namespace zar {

class CrashReports {
public:
    explicit CrashReports(std::u16string_view folder);  // psInitCliCrashHandler
    ~CrashReports();                                    // psEndCliCrashHandler
    CrashReports(const CrashReports&) = delete;
    CrashReports& operator=(const CrashReports&) = delete;

private:
    LPTOP_LEVEL_EXCEPTION_FILTER previous_;
};

// "EXCEPTION_ACCESS_VIOLATION"; "<exception unknown>" for a code that has no name.
const char* exceptionName(std::uint32_t code);

// Text in memory of a fixed size. What does not fit is left out.
class ReportText {
public:
    ReportText& operator<<(const char* text);
    ReportText& operator<<(std::string_view text);
    ReportText& decimal(std::uint64_t number, int digits = 1);
    ReportText& hexadecimal(std::uint64_t number, int digits);
    // The name of a function as C++ writes it, as far as it can be read off: "zar::Engine::start".
    ReportText& function(const char* symbol);

    void clear() { size_ = 0; }
    std::string_view view() const { return {text_, size_}; }

private:
    char text_[32768];
    std::size_t size_ = 0;
};

}  // namespace zar
