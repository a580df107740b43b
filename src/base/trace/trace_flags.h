// The switches of the trace facility. Trace classes (TR_SESSION) choose which
// trace lines are written; test flags (TEST_CASESENSITIVE), some with a number
// or a text, change single code paths and limits. Users name both in lists.
#pragma once

#include <array>
#include <atomic>
#include <cstdint>
#include <string>
#include <string_view>

#include "base/rc.h"
#include "base/secret.h"
#include "base/trace/trace_names.h"

namespace zar {

#define ZAR_NAME(name) TR_##name,
enum TraceClass : std::uint16_t { ZAR_TRACE_CLASSES(ZAR_NAME) traceClassCount };
#undef ZAR_NAME

#define ZAR_NAME(name) TEST_##name,
enum TestFlag : std::uint16_t { ZAR_TEST_FLAGS(ZAR_NAME) testFlagCount };
#undef ZAR_NAME

// Every path of the engine asks these, with or without an engine running, so
// they are plain bytes of the process and not members of an object.
struct SwitchBytes {
    constexpr SwitchBytes() { testFlags[TEST_CASESENSITIVE] = 1; }
    std::array<std::uint8_t, traceClassCount> traceClasses{};
    std::array<std::uint8_t, testFlagCount> testFlags{};
};
alignas(64) inline constinit SwitchBytes switchBytes;

inline bool traceOn(TraceClass traceClass) {
    return std::atomic_ref(switchBytes.traceClasses[traceClass]).load(std::memory_order_relaxed) != 0;
}
inline bool testFlag(TestFlag flag) {
    return std::atomic_ref(switchBytes.testFlags[flag]).load(std::memory_order_relaxed) != 0;
}

// What was given with the flag; 0 and empty when nothing was.
std::int32_t testFlagNumber(TestFlag flag);
std::string testFlagText(TestFlag flag);  // "****" for a flag that holds a secret
Secret testFlagSecret(TestFlag flag);

void setTestFlag(TestFlag flag, bool on = true, std::int32_t number = 0, std::string_view text = {});
void setTraceClass(TraceClass traceClass, bool on = true);

// A list of classes, aggregates and ALL, each with "-" in front to switch it
// off. -1 at the first unknown name, which is printed unless silent; what
// stands before it has taken effect. Options call traceSetFlags of trace.h.
Rc trParseFlags(std::string_view list, bool silent);

// The TESTFLAGS list: NAME or NAME:value. -1 for an unknown name or a bad value.
Rc trSetTestFlags(std::string_view list);

// The names on standard output.
void trPrintClassTables();
void trPrintTestFlags();

// Back to the state before any list: classes off except ERROR, test flags off
// except CASESENSITIVE, their numbers and texts gone.
void clearTraceClasses();
void clearTestFlags();

std::string_view traceClassName(TraceClass traceClass);
std::string_view testFlagName(TestFlag flag);

// A flag as listings show it: "NAME", "NAME:12" or "NAME:text".
std::string testFlagListing(TestFlag flag);

}  // namespace zar
