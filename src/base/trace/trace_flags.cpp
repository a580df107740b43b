/*
 * Parses the users' lists of trace classes and test flags and keeps the resulting switches. On/off
 * states are bytes in switchBytes, which traceOn and testFlag read without a lock; numbers and
 * texts given with test flags live in a map under a mutex. Class lists go through parseClasses,
 * which calls itself for aggregates. Test flag lists go through takeFlag, then give, which stores
 * value and switch, then settle, which corrects flags that contradict each other. Both parsers
 * work from left to right and stop at the first bad entry, with the earlier ones already in
 * effect.
 */
#include "base/trace/trace_flags.h"

#include <algorithm>
#include <cstdio>
#include <map>
#include <mutex>
#include <optional>

#include "base/codes.h"
#include "platform/text/digits.h"
#include "platform/text/letters.h"
#include "platform/text/parts.h"

namespace zar {
namespace {

// The enums of the header expand the same lists, so a name's position in these arrays equals its
// enum value. find and the name lookups depend on that.
#define ZAR_NAME(name) #name,
constexpr std::string_view classNames[] = {ZAR_TRACE_CLASSES(ZAR_NAME)};
constexpr std::string_view testFlagNames[] = {ZAR_TEST_FLAGS(ZAR_NAME)};
#undef ZAR_NAME

// They choose code pages for consoles, logs and messages, which are all UTF-8 here.
constexpr std::string_view flagsWithoutEffect[] = {"ANSIINPUT", "ANSINLSREPOS", "OEMDISPLAY", "OEMLOGMSGS",
                                                   "OEMNLSREPOS"};

// A name that stands for a list of classes. The list has the syntax users write, including "-" and
// other aggregates, and is parsed anew at each use. No row may lead back to itself, or
// parseClasses would recurse without end.
struct Aggregate {
    std::string_view name;
    std::string_view classes;
};
// clang-format off
constexpr Aggregate aggregates[] = {
    {"ALL_API", "API API_DETAIL"},
    {"ALL_BACK", "INCR TXN POLICY PFM PFM_DETAIL"},
    {"ALL_COMPRESS", "COMPRESS COMPRESS_DETAIL"},
    {"ALL_CACHEDB", "BACACHE CACHEDB BTREEDB BACACHEMIGR"},
    {"ALL_DEDUP", "DEDUP DEDUPDETAIL DEDUPENTER DEDUPDB FP"},
    {"ALL_FILE", "DIROPS FILEOPS FIOATTRIBS OFSFILENAME"},
    {"ALL_IMAGE", "IMAGE APPL API API_DETAIL DISKMAP DISKMAP_DETAIL IMAGETHREAD IMAGE_DETAIL SNAPSHOT SNAPSHOT_DETAIL SNAPSHOT_DRIVER SNAPSHOT_DRIVER_DETAIL"},
    {"ALL_JBB", "JBBSERVICE JBBDAEMON JBBFILEMON JBBDBACCESS JBBFSNOTIFY JBBNPCOMM JBBVERBINFO JBBDBINFO JBBCOMM JBBQUERY"},
    {"ALL_FMDB", "FMDBNPDB FMDBFSDB FMDBOBJDB FMDB"},
    {"ALL_NAS", "NAS NAS_DETAIL APPL API API_DETAIL"},
    {"RELVEXHW", "APPL C2C RELVEX DISKMAP HCI HWVM IMAGE SBRM SNAPSHOT UTIL HDW"},
    {"RELVEXHW_DETAIL", "RELVEXHW RELVEX_DETAIL ALL_IMAGE HCI HCI_DETAIL LSM SESSION VERBINFO HDW_DETAIL"},
    {"ALL_PROC", "ALL_BACK ALL_FILE ALL_SESS"},
    {"ALL_SESS", "SESSION VERBINFO SESSVERB VERBADMIN VERBDETAIL C2C"},
    {"ALL_SNAPSHOT", "SNAPSHOT SNAPSHOT_DETAIL SNAPSHOT_DRIVER SNAPSHOT_DRIVER_DETAIL SNAPSHOT_INFO"},
    {"ALL_VSS", "VSS OBJENUM ALL_SNAPSHOT SBRM C2C RESTFILECOPY RESTORE UTIL HCI HCI_DETAIL GROUPS DISKMAP DISKMAP_DETAIL WIN2K LPM"},
    {"ALL_SNAPDIFF", "ONTAPAPI SNAPSHOT SNAPDIFF_INFO HDW SNAPDIFF_SESSINFO SNAPSHOT_INFO"},
    {"DEVELOP", "SERVICE -TIMESTAMP"},
    {"HYPERV", "GROUPS SNAPSHOT WMI VSS VSS_HYPERV HYPERV_GEN"},
    {"MOBILE", "DELTA ENCRYPT -TIMESTAMP"},
    {"OPTIONS", "CONFIG"},
    {"PERFORM", "CONFIG STATS"},
    {"SERVICE", "ALL -NLS -COMMDETAIL -COMMFULL -DIRDETAIL -MEMORY -MEMDETAIL -MAC_DETAIL -INCLEXCL_DETAIL -CLIENTTYPE -PROXY_DETAIL -EXTRC_DETAIL -DEBUG -PFM_DETAIL -VM_DETAIL -VSS_DETAIL -XATTR_DETAIL -BTREEDB -EDITOR -CACHEDB -DBPERF -EXCLUDECACHE -SMSIGNALHANDLER -FP -FPDETAIL1 -FPDETAIL2 -DEDUPENTER -DEDUPDETAIL"},
    {"SCHEDULER", "SERVICE -THREAD_STATUS -PFM -PFM_DETAIL INCLEXCL_DETAIL"},
    {"SUBFILE", "DELTA DELTASTAT TXN"},
    {"SMALL", "SM SMLOG SMVERBOSE SMSIGNALHANDLER SMXDSM SMXDSMDETAIL SMSESS SMSCOUT SMSCOUTDETAIL SMSCOUTSEARCH SMSCOUTSEARCHDETAIL SMSCOUTSCAN SMSCOUTSCANDETAIL SMSCOUTQUERY SMSCOUTQUERYDETAIL SMSCOUTCOMM SMSCOUTCOMMDISPATCHER SMSCOUTCOMMCALLER SMSCOUTCOMMSOAP SMSCOUTHASHTABLE SMSCOUTHASHTABLEDETAIL SMRECONCILE SMRECONCILEDETAIL SMMULTISERVER SMEXTHSM SMEXCEPTION SMAUTOMIG SMAUTOMIGDETAIL SMFSTABLE SMFSTABLEDETAIL"},
    {"VM", "VMBACK VMDATA VMDEV VMGEN VMGRP VMRESTINST VMRESTFILE VMOVF VMREST VMSCAN VMVCB VMVDDK VMVI VMKRVVSS VCLOUD PID TID"},
};
// clang-format on

struct SubOption {
    std::string_view name;
    // One bit for each option, so that several fit into the flag's number.
    std::int32_t mask;
};
constexpr SubOption instrumentOptions[] = {{"DETAIL", 1}, {"API", 2}, {"DBOPS", 4}};

// What was given with test flags. It lives as long as the switch bytes.
struct FlagValue {
    std::int32_t number = 0;
    // Kept as Secret for all flags, since the same field also holds the password.
    Secret text;
};
struct FlagValues {
    // Guards the map only; the switch bytes are accessed atomically instead.
    std::mutex mutex;
    std::map<TestFlag, FlagValue> given;
};
FlagValues& flagValues() {
    // Never deleted, so that code running while the process shuts down can still ask for values.
    static FlagValues& values = *new FlagValues;
    return values;
}

bool holdsSecret(TestFlag flag) {
    return flag == TEST_ADLDAPPASSWORD;
}

void store(std::uint8_t& byte, bool on) {
    // Relaxed order is enough for a lone switch: readers see the old or the new byte, but may
    // conclude nothing from it about other data.
    std::atomic_ref(byte).store(on, std::memory_order_relaxed);
}

// Returns the position of the name as the enum value. The comparison is exact, so callers pass the
// name in upper case.
template <class Enum>
std::optional<Enum> find(std::span<const std::string_view> names, std::string_view name) {
    const auto found = std::ranges::find(names, name);
    if (found == names.end()) return std::nullopt;
    return static_cast<Enum>(found - names.begin());
}

constexpr std::string_view blanks = " \t\r\n";

std::string_view takeWord(std::string_view& list) {
    // If only blanks are left the search gives npos; min turns that into the whole length, as
    // remove_prefix must not go past the end. The word is then empty, which tells the caller that
    // the list is used up.
    list.remove_prefix(std::min(list.find_first_not_of(blanks), list.size()));
    const std::string_view word = list.substr(0, list.find_first_of(blanks));
    list.remove_prefix(word.size());
    return word;
}

// Applies the words in order, so a later one overrides an earlier one: "ALL -ALL_API" switches the
// classes on and then API and API_DETAIL off again. Aggregates are looked up before classes and
// would hide a class of the same name.
Rc parseClasses(std::string_view list, bool on, bool silent) {
    for (std::string_view word = takeWord(list); !word.empty(); word = takeWord(list)) {
        const bool negated = word.front() == '-';
        const std::string name = asciiUpper(word.substr(negated ? 1 : 0));
        // Inside a list that is being switched off, nothing is switched on. "-DEVELOP" parses
        // "SERVICE -TIMESTAMP" with on false, so TIMESTAMP goes off as well instead of being
        // negated twice.
        const bool value = on && !negated;
        const auto aggregate = std::ranges::find(aggregates, name, &Aggregate::name);
        if (name == "ALL") {
            // TIMESTAMP and PREFIX are left alone by both "ALL" and "-ALL"; they change only when
            // a list names them.
            for (std::uint16_t i = 0; i < traceClassCount; ++i)
                if (i != TR_TIMESTAMP && i != TR_PREFIX) setTraceClass(static_cast<TraceClass>(i), value);
        } else if (aggregate != std::end(aggregates)) {
            if (const Rc rc = parseClasses(aggregate->classes, value, silent); rc.failed()) return rc;
        } else if (const auto traceClass = find<TraceClass>(classNames, name)) {
            setTraceClass(*traceClass, value);
        } else {
            if (!silent) std::printf("Invalid trace flag: %s\n", name.c_str());
            return rc::refused;
        }
    }
    return rc::success;
}

struct GivenFlag {
    std::string name;
    FlagValue value;
};

// Combines the options between slashes: "DETAIL/DBOPS" gives 1 | 4 = 5. An empty list gives 0, and
// one unknown option refuses the whole value.
std::optional<std::int32_t> parseInstrumentOptions(std::string_view list) {
    std::int32_t mask = 0;
    while (!list.empty()) {
        const auto option =
            std::ranges::find(instrumentOptions, asciiUpper(takePart(list, '/')), &SubOption::name);
        if (option == std::end(instrumentOptions)) return std::nullopt;
        mask |= option->mask;
    }
    return mask;
}

// A text in double quotes, with doubled quotes inside, at the start of the list.
std::optional<Secret> takeQuoted(std::string_view& list) {
    std::string text;
    // Starts at 1 to pass over the opening quote, which the caller has already checked.
    for (std::size_t i = 1; i < list.size(); ++i) {
        if (list[i] == '"') {
            // A quote ends the text unless another one follows directly. For "a ""b"".txt" in
            // quotes the result is a "b".txt, and the list then begins after the closing quote.
            if (i + 1 == list.size() || list[i + 1] != '"') {
                list.remove_prefix(i + 1);
                Secret result(text);
                // The text may be a password, so this working buffer is wiped before the function
                // returns, also when the closing quote is missing.
                wipe(text.data(), text.size());
                return result;
            }
            ++i;
        }
        text += list[i];
    }
    wipe(text.data(), text.size());
    return std::nullopt;
}

// The next flag with its value. Nothing when the value is malformed.
std::optional<GivenFlag> takeFlag(std::string_view& list) {
    list.remove_prefix(std::min(list.find_first_not_of(blanks), list.size()));
    GivenFlag flag;
    const std::size_t nameEnd = std::min(list.find_first_of(": \t\r\n"), list.size());
    flag.name = asciiUpper(list.substr(0, nameEnd));
    list.remove_prefix(nameEnd);
    // A flag without a colon is complete: its number is 0 and its text empty.
    if (list.empty() || list.front() != ':') return flag;
    list.remove_prefix(1);

    // INSTRUMENT has its own option syntax, so a quote after it is not read as the start of a
    // text.
    if (flag.name != "INSTRUMENT" && !list.empty() && list.front() == '"') {
        auto text = takeQuoted(list);
        // Only a blank or the end may follow the closing quote; "a"b is refused rather than split
        // in two.
        if (!text || (!list.empty() && blanks.find(list.front()) == blanks.npos)) return std::nullopt;
        flag.value.text = std::move(*text);
        return flag;
    }
    const std::string_view value = list.substr(0, list.find_first_of(blanks));
    list.remove_prefix(value.size());
    if (flag.name == "INSTRUMENT") {
        const auto mask = parseInstrumentOptions(value);
        if (!mask) return std::nullopt;
        flag.value.number = *mask;
        return flag;
    }
    const std::string_view digits = value.substr(value.starts_with('+') ? 1 : 0);
    // An empty value, as in "TIMEOUT:", leaves the number at 0. Anything readNumber rejects makes
    // the flag malformed.
    if (!digits.empty() && !readNumber(digits, flag.value.number)) return std::nullopt;
    return flag;
}

// Replaces number and text together: "TIMEOUT:7" followed by "TIMEOUT" leaves the number at 0.
// Switching a flag off drops its value too.
void give(TestFlag flag, bool on, FlagValue value) {
    FlagValues& values = flagValues();
    {
        std::lock_guard lock(values.mutex);
        if (on)
            values.given[flag] = std::move(value);
        else
            values.given.erase(flag);
    }
    store(switchBytes.testFlags[flag], on);
}

FlagValue valueOf(TestFlag flag) {
    FlagValues& values = flagValues();
    std::lock_guard lock(values.mutex);
    const auto found = values.given.find(flag);
    // Returns a copy, so the caller can use the value after the lock is released.
    return found == values.given.end() ? FlagValue{} : found->second;
}

// Flags that stand for each other's opposite.
void settle(TestFlag given) {
    if (given == TEST_CASEINSENSITIVE) store(switchBytes.testFlags[TEST_CASESENSITIVE], false);
    if (given == TEST_CASESENSITIVE) store(switchBytes.testFlags[TEST_CASEINSENSITIVE], false);
    // Asks for the current state, not for the flag just given, so it takes effect again after
    // every later flag in a list. That is why SHOWALLCONSISTENTRC stays off even when it follows
    // DISABLECONSISTENTRC.
    if (testFlag(TEST_DISABLECONSISTENTRC)) {
        store(switchBytes.testFlags[TEST_IGNOREPRESCHEDULECMD], true);
        store(switchBytes.testFlags[TEST_IGNOREPOSTSCHEDULECMD], true);
        store(switchBytes.testFlags[TEST_SHOWALLCONSISTENTRC], false);
    }
}

std::string joined(const auto& names) {
    std::string text;
    for (const std::string_view name : names) {
        if (!text.empty()) text += ", ";
        text += name;
    }
    return text;
}

}  // namespace

std::int32_t testFlagNumber(TestFlag flag) {
    return valueOf(flag).number;
}

std::string testFlagText(TestFlag flag) {
    const Secret text = valueOf(flag).text;
    // The mask appears only if a text was given, so listings still show whether a password is set.
    return holdsSecret(flag) && !text.empty() ? "****" : std::string(text.reveal());
}

Secret testFlagSecret(TestFlag flag) {
    return valueOf(flag).text;
}

void setTestFlag(TestFlag flag, bool on, std::int32_t number, std::string_view text) {
    // Does not call settle; a caller that sets one of two opposite flags here has to set the other
    // one itself.
    give(flag, on, {number, Secret(text)});
}

void setTraceClass(TraceClass traceClass, bool on) {
    store(switchBytes.traceClasses[traceClass], on);
}

Rc trParseFlags(std::string_view list, bool silent) {
    return parseClasses(list, true, silent);
}

Rc trSetTestFlags(std::string_view list) {
    // Guarantees takeFlag at least one character that is not blank, so every round shortens the
    // list.
    while (list.find_first_not_of(blanks) != list.npos) {
        auto given = takeFlag(list);
        if (!given) return rc::refused;
        if (given->name == "ALL") {
            // Each flag receives its own copy of the value, which is why it is not moved here.
            for (std::uint16_t i = 0; i < testFlagCount; ++i)
                give(static_cast<TestFlag>(i), true, given->value);
            continue;
        }
        // Accepted together with any well-formed value, so that lists containing these names still
        // work.
        if (std::ranges::find(flagsWithoutEffect, given->name) != std::end(flagsWithoutEffect)) continue;
        const auto flag = find<TestFlag>(testFlagNames, given->name);
        if (!flag) return rc::refused;
        give(*flag, true, std::move(given->value));
        // Must follow give, because settle reads the switch that give has just stored.
        settle(*flag);
    }
    return rc::success;
}

void trPrintClassTables() {
    std::printf("Trace Class Table:\n%s\n\nTrace Aggregate Table:\n", joined(classNames).c_str());
    for (const Aggregate& row : aggregates)
        std::printf("%s = %s\n", std::string(row.name).c_str(), std::string(row.classes).c_str());
}

void trPrintTestFlags() {
    std::printf("Test Class Table:\n%s\n", joined(testFlagNames).c_str());
}

void clearTraceClasses() {
    // ERROR is not switched on here, it merely keeps the state it has.
    for (std::uint16_t i = 0; i < traceClassCount; ++i)
        if (i != TR_ERROR) setTraceClass(static_cast<TraceClass>(i), false);
}

void clearTestFlags() {
    // Writes every byte, which also restores CASESENSITIVE after CASEINSENSITIVE had cleared it.
    for (std::uint16_t i = 0; i < testFlagCount; ++i)
        store(switchBytes.testFlags[i], i == TEST_CASESENSITIVE);
    FlagValues& values = flagValues();
    std::lock_guard lock(values.mutex);
    values.given.clear();
}

std::string_view traceClassName(TraceClass traceClass) {
    // The class is used as an index unchecked, so it must be below traceClassCount.
    return classNames[traceClass];
}
std::string_view testFlagName(TestFlag flag) {
    return testFlagNames[flag];
}

std::string testFlagListing(TestFlag flag) {
    const std::string name(testFlagName(flag));
    const std::int32_t number = testFlagNumber(flag);
    // The mask is turned back into names, each followed by a blank: 5 lists DETAIL and DBOPS.
    if (flag == TEST_INSTRUMENT) {
        std::string options;
        for (const SubOption& option : instrumentOptions)
            if (number & option.mask) options.append(option.name) += ' ';
        return name + ":" + options;
    }
    // A number takes precedence over a text, and 0 counts as not given, so "TIMEOUT:0" is listed
    // as "TIMEOUT".
    if (number != 0) return name + ":" + std::to_string(number);
    // Taken from testFlagText and not from the stored value, which keeps the password out of
    // listings.
    const std::string text = testFlagText(flag);
    return text.empty() ? name : name + ":" + text;
}

}  // namespace zar
