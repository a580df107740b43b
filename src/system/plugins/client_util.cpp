#include "system/plugins/client_util.h"

#include <algorithm>
#include <cstdarg>
#include <cstring>
#include <string>
#include <vector>

#include "base/codes.h"
#include "base/current.h"
#include "base/files/log_file.h"
#include "base/memory.h"
#include "base/messages/message_file.h"
#include "base/messages/message_repository.h"
#include "base/text/strings.h"
#include "base/threads/mutex.h"
#include "base/threads/thread_data.h"
#include "base/trace/trace.h"
#include "platform/text/text.h"
#include "settings/client_options.h"
#include "settings/current_options.h"
#include "system/codes.h"
#include "system/machine/commands.h"
#include "system/machine/installation.h"
#include "system/plugins/copy_services.h"
#include "system/plugins/plugins.h"

namespace zar {
namespace {

using Narrow = SharedUtil::Narrow;
using Wide = SharedUtil::Wide;
using Size = SharedUtil::Size;

// --- Texts without a length, as plug-ins have them ---

template <class Char>
std::basic_string_view<Char> view(const Char* text) {
    return text ? std::basic_string_view<Char>(text) : std::basic_string_view<Char>();
}

template <class To, class From>
std::basic_string<To> textAs(const From* from) {
    if constexpr (std::is_same_v<To, From>)
        return std::basic_string<To>(view(from));
    else if constexpr (std::is_same_v<To, Narrow>)
        return toUtf8(view(from));
    else
        return toUtf16(view(from));
}

template <class Char>
Char* put(Char* to, std::basic_string_view<Char> text) {
    if (to) *std::ranges::copy(text, to).out = 0;
    return to;
}
template <class To, class From>
To* copy(To* to, const From* from) {
    return put<To>(to, textAs<To>(from));
}
template <class To, class From>
To* copySome(To* to, const From* from, Size count) {
    if (to) zar::StrnCpy(std::span<To>(to, count), textAs<To>(from));
    return to;
}
template <class To, class From>
To* append(To* to, const From* from) {
    if (to) copy(to + view(to).size(), from);
    return to;
}
template <class To, class From>
To* duplicate(const From* from) {
    if (!from) return nullptr;
    const std::basic_string<To> text = textAs<To>(from);
    auto* const block = static_cast<To*>(zar::dsMalloc((text.size() + 1) * sizeof(To)));
    return put<To>(block, text);
}
template <class Char>
const Char* at(const Char* text, std::size_t index) {
    return index == npos ? nullptr : text + index;
}
// Letters keep their places, but may get longer or shorter as UTF-8.
template <class Char, class Change>
Char* changed(Char* text, Change change) {
    if (!text) return text;
    std::basic_string<Char> now(text);
    const std::size_t before = now.size();
    change(now);
    return now.size() <= before ? put<Char>(text, now) : text;
}
template <class Char, class Read>
auto number(const Char* text, const Char** end, Read read) {
    std::size_t length = 0;
    const auto value = read(view(text), &length);
    if (end) *end = text ? text + length : text;
    return value;
}
template <class Char>
Char* token(Char* text, const Char* delimiters) {
    thread_local Char* rest = nullptr;
    if (text) rest = text;
    if (!rest) return nullptr;
    const auto isDelimiter = [&](Char unit) { return view(delimiters).find(unit) != npos; };
    while (*rest && isDelimiter(*rest)) ++rest;
    Char* const begin = rest;
    while (*rest && !isDelimiter(*rest)) ++rest;
    if (begin == rest) return rest = nullptr;
    if (*rest) *rest++ = 0;
    return begin;
}

// --- Arguments without types ---

// What a printf format wants, one after another.
template <class Char>
std::vector<FormatArg> argumentsOf(std::basic_string_view<Char> format, std::va_list list) {
    std::vector<FormatArg> arguments;
    for (std::size_t i = 0; i < format.size(); ++i) {
        if (format[i] != '%') continue;
        bool isLarge = false;
        for (++i; i < format.size(); ++i) {
            const Char unit = format[i];
            const std::string_view modifiers = "-+ #0123456789.hlLwjztI";
            if (unit == '*')
                arguments.emplace_back(va_arg(list, int));
            else if (unit >= 0x80 || modifiers.find(static_cast<char>(unit)) == npos)
                break;
            isLarge = isLarge || unit == 'j' || unit == 'z' || unit == 't' || unit == 'I' ||
                      (unit == 'l' && format[i - 1] == 'l');
        }
        if (i == format.size()) break;
        switch (format[i]) {
            case 's':
                arguments.emplace_back(va_arg(list, const Char*));
                break;
            case 'p':
                arguments.emplace_back(static_cast<const void*>(va_arg(list, void*)));
                break;
            case 'a':
            case 'A':
            case 'e':
            case 'E':
            case 'f':
            case 'F':
            case 'g':
            case 'G':
                arguments.emplace_back(va_arg(list, double));
                break;
            case '%':
                break;
            default:
                if (isLarge)
                    arguments.emplace_back(va_arg(list, long long));
                else
                    arguments.emplace_back(va_arg(list, int));
        }
    }
    return arguments;
}

// What the text of a message wants.
template <class Char>
std::vector<FormatArg> insertsOf(std::uint32_t message, std::va_list list) {
    std::vector<FormatArg> inserts;
    nlsObj* const messages = current<nlsObj>();
    const auto text = messages ? messages->find(MessageNumber::computed(message)) : nullptr;
    if (!text) return inserts;
    using Kind = MessageTemplate::InsertKind;
    for (const Kind kind : text->kinds()) {
        if (kind == Kind::text)
            inserts.emplace_back(va_arg(list, const Char*));
        else if (kind == Kind::real)
            inserts.emplace_back(va_arg(list, double));
        else
            inserts.emplace_back(va_arg(list, int));
    }
    return inserts;
}

// --- What plug-ins read at fixed places ---

constexpr struct {
    std::size_t at;
    TraceClass traceClass;
} traceBytes[] = {
    {9, TR_DISKMAP},
    {10, TR_DISKMAP_DETAIL},
    {11, TR_HCI},
    {12, TR_HCI_DETAIL},
    {13, TR_SNAPDIFFDUMPNAME},
    {14, TR_SNAPSHOT},
    {15, TR_SNAPSHOT_DETAIL},
    {16, TR_SNAPSHOT_DRIVER},
    {17, TR_SNAPSHOT_DRIVER_DETAIL},
    {20, TR_TQK},
    {22, TR_RELVEX},
    {24, TR_VSS},
};

enum class Text { no, unlessEmpty, always };
constexpr struct {
    std::size_t at;
    TestFlag flag;
    Text text = Text::no;
} testRecords[] = {
    {1, TEST_LVSADEBUG},
    {2, TEST_LVSATEST1},
    {3, TEST_LVSATEST2},
    {4, TEST_LVSATEST3},
    {5, TEST_SNAPSHOTCACHESIZEOVERRIDE},
    {7, TEST_SNAPSHOTUSERINTERACT},
    {9, TEST_VSSQUERYAFTERSNAP},
    {10, TEST_NASOFS},
    {11, TEST_SKIPVFILER},
    {12, TEST_FILTERBUSYSNAPSHOTS},
    {13, TEST_FILTERSNAPSHOTSWITHDEPS, Text::always},
    {14, TEST_MATCHDIFFSNAPSHOTNAME, Text::unlessEmpty},
    {15, TEST_MATCHBASESNAPSHOTNAME, Text::unlessEmpty},
    {16, TEST_USEEXISTINGBASESNAPSHOT},
    {17, TEST_SNAPDIFFUSEHTTPS},
    {18, TEST_CHECKSNAPDIFFAPI},
    {19, TEST_VMTASK_MAX_WAIT_TIME},
    {20, TEST_VMBACKUP_MAX_VMDK_SIZE},
    {21, TEST_SNAPDIFFHEARTBEAT},
    {22, TEST_SNAPDIFFBATCHSIZE, Text::unlessEmpty},
    {23, TEST_ENABLESNAPDIFFCMODE},
    {24, TEST_VM_DISABLE_SSO_LOGIN},
    {25, TEST_VM_INIT_POLICY},
    {26, TEST_SNAPDIFFSESSTIMEOUT},
    {27, TEST_SNAPDIFFKEEPALIVE},
    {28, TEST_SNAPDIFFCMODEVOLPREFIX},
};

#pragma pack(push, 1)
struct TestRecord {
    std::uint8_t isSet;
    std::uint32_t value;
    const char* text;
};
// Wide texts of the engine's files and settings.
struct ClientInformation {
    Wide language[26], messages[1025], errorLog[1280], installation[1024], empty[1024], logs[1024],
        scheduleLog[1280], traceFile[1025], traceFlags[1025];
};
struct PluginView {
    std::uint8_t traces[50];
    TestRecord tests[50];
    const ClientInformation* information;
    std::uint64_t unused;
};
#pragma pack(pop)
static_assert(sizeof(ClientInformation) == 17'466 && sizeof(PluginView) == 716);

class ClientUtil final : public SharedUtil {
public:
    ClientUtil();

    // clang-format off
    Narrow* StrCpy(Narrow* to, const Narrow* from) override { return copy(to, from); }
    Narrow* StrCpy(Narrow* to, const Wide* from) override { return copy(to, from); }
    Wide* StrCpy(Wide* to, const Narrow* from) override { return copy(to, from); }
    Wide* StrCpy(Wide* to, const Wide* from) override { return copy(to, from); }
    Narrow* StrnCpy(Narrow* to, const Narrow* from, Size count) override { return copySome(to, from, count); }
    Narrow* StrnCpy(Narrow* to, const Wide* from, Size count) override { return copySome(to, from, count); }
    Wide* StrnCpy(Wide* to, const Narrow* from, Size count) override { return copySome(to, from, count); }
    Wide* StrnCpy(Wide* to, const Wide* from, Size count) override { return copySome(to, from, count); }
    Narrow* StrCat(Narrow* to, const Narrow* from) override { return append(to, from); }
    Narrow* StrCat(Narrow* to, const Wide* from) override { return append(to, from); }
    Wide* StrCat(Wide* to, const Narrow* from) override { return append(to, from); }
    Wide* StrCat(Wide* to, const Wide* from) override { return append(to, from); }
    const Narrow* StrChr(const Narrow* text, Narrow unit) override { return at(text, zar::StrChr(view(text), unit)); }
    const Wide* StrChr(const Wide* text, Wide unit) override { return at(text, zar::StrChr(view(text), unit)); }
    const Narrow* StrrChr(const Narrow* text, Narrow unit) override { return at(text, zar::StrrChr(view(text), unit)); }
    const Wide* StrrChr(const Wide* text, Wide unit) override { return at(text, zar::StrrChr(view(text), unit)); }
    int StrCmp(const Narrow* a, const Narrow* b) override { return zar::StrCmp(view(a), view(b)); }
    int StrCmp(const Narrow* a, const Wide* b) override { return zar::StrCmp(view(a), view(b)); }
    int StrCmp(const Wide* a, const Narrow* b) override { return zar::StrCmp(view(a), view(b)); }
    int StrCmp(const Wide* a, const Wide* b) override { return zar::StrCmp(view(a), view(b)); }
    int StriCmp(const Narrow* a, const Narrow* b) override { return zar::StriCmp(view(a), view(b)); }
    int StriCmp(const Narrow* a, const Wide* b) override { return zar::StriCmp(view(a), view(b)); }
    int StriCmp(const Wide* a, const Narrow* b) override { return zar::StriCmp(view(a), view(b)); }
    int StriCmp(const Wide* a, const Wide* b) override { return zar::StriCmp(view(a), view(b)); }
    int StrnCmp(const Narrow* a, const Narrow* b, Size count) override { return zar::StrnCmp(view(a), view(b), count); }
    int StrnCmp(const Wide* a, const Narrow* b, Size count) override { return zar::StrnCmp(view(a), view(b), count); }
    int StrnCmp(const Wide* a, const Wide* b, Size count) override { return zar::StrnCmp(view(a), view(b), count); }
    const Narrow* StrStr(const Narrow* text, const Narrow* searched) override { return at(text, zar::StrStr(view(text), view(searched))); }
    const Wide* StrStr(const Wide* text, const Wide* searched) override { return at(text, zar::StrStr(view(text), view(searched))); }
    Wide* StrDup(const Wide* text) override { return duplicate<Wide>(text); }
    Wide* StrDup(WideResult, const Narrow* text) override { return duplicate<Wide>(text); }
    Narrow* StrDup(NarrowResult, const Wide* text) override { return duplicate<Narrow>(text); }
    Narrow* StrDup(NarrowResult, const Narrow* text) override { return duplicate<Narrow>(text); }
    Size StrLen(const Narrow* text) override { return StrCharCount(view(text)); }
    Size StrLen(const Wide* text) override { return view(text).size(); }
    Size StrByteLen(const Narrow* text) override { return view(text).size(); }
    Size StrByteLen(const Wide* text) override { return view(text).size() * sizeof(Wide); }
    Narrow* StrUpr(Narrow* text) override { return changed(text, [](auto& now) { zar::StrUpr(now); }); }
    Wide* StrUpr(Wide* text) override { return changed(text, [](auto& now) { zar::StrUpr(now); }); }
    Narrow* StrnUpr(Narrow* text, Size count) override { return changed(text, [=](auto& now) { zar::StrnUpr(now, count); }); }
    Wide* StrnUpr(Wide* text, Size count) override { return changed(text, [=](auto& now) { zar::StrnUpr(now, count); }); }
    Narrow* StrLwr(Narrow* text) override { return changed(text, [](auto& now) { zar::StrLwr(now); }); }
    Wide* StrLwr(Wide* text) override { return changed(text, [](auto& now) { zar::StrLwr(now); }); }
    std::int32_t StrToL(const Narrow* text, const Narrow** end, int base) override { return number(text, end, [=](auto t, auto* e) { return zar::StrToL(t, e, base); }); }
    std::int32_t StrToL(const Wide* text, const Wide** end, int base) override { return number(text, end, [=](auto t, auto* e) { return zar::StrToL(t, e, base); }); }
    std::uint32_t StrToUL(const Narrow* text, const Narrow** end, int base) override { return number(text, end, [=](auto t, auto* e) { return zar::StrToUL(t, e, base); }); }
    std::uint32_t StrToUL(const Wide* text, const Wide** end, int base) override { return number(text, end, [=](auto t, auto* e) { return zar::StrToUL(t, e, base); }); }
    std::int64_t StrToI64(const Narrow* text, const Narrow** end, int base) override { return number(text, end, [=](auto t, auto* e) { return zar::StrToI64(t, e, base); }); }
    std::int64_t StrToI64(const Wide* text, const Wide** end, int base) override { return number(text, end, [=](auto t, auto* e) { return zar::StrToI64(t, e, base); }); }
    std::uint64_t StrToUI64(const Narrow* text, const Narrow** end, int base) override { return number(text, end, [=](auto t, auto* e) { return zar::StrToUI64(t, e, base); }); }
    std::uint64_t StrToUI64(const Wide* text, const Wide** end, int base) override { return number(text, end, [=](auto t, auto* e) { return zar::StrToUI64(t, e, base); }); }
    double StrToD(const Narrow* text, const Narrow** end) override { return number(text, end, [](auto t, auto* e) { return zar::StrToD(t, e); }); }
    double StrToD(const Wide* text, const Wide** end) override { return number(text, end, [](auto t, auto* e) { return zar::StrToD(t, e); }); }
    Narrow* StrTok(Narrow* text, const Narrow* delimiters) override { return token(text, delimiters); }
    Wide* StrTok(Wide* text, const Wide* delimiters) override { return token(text, delimiters); }
    // clang-format on

    void* dsMalloc(std::uint32_t size) override { return zar::dsMalloc(size); }
    void dsFree(void* block) override {
        if (block) zar::dsFree(block);
    }
    void* dsCalloc(std::uint32_t count, std::uint32_t size) override { return zar::dsCalloc(count, size); }

    std::uint32_t initFlags() override;
    int printErrorAt(const Narrow* file, std::uint32_t line, const Narrow* text) override {
        return std::fprintf(stderr, "%s:%u: %s\n", file ? file : "", line, text ? text : "");
    }
    int printErrorAt(const Narrow* file, std::uint32_t line, const Wide* text) override {
        return printErrorAt(file, line, textAs<Narrow>(text).c_str());
    }
    void tracePrintf(const Narrow* file, std::uint32_t line, const Narrow* format, ...) override;
    void tracePrintfW(const Narrow* file, std::uint32_t line, const Wide* format, ...) override;
    std::int32_t errorLogWriteW(const Wide* text) override { return zar::errorLogWrite(view(text)).number(); }
    std::int32_t errorLogWrite(const Narrow* text) override {
        return zar::errorLogWrite(view(text)).number();
    }
    std::int32_t nlMsgTextLogW(Wide* out, std::uint32_t message, ...) override;
    std::int32_t nlMsgTextLog(Narrow* out, std::uint32_t message, ...) override;
    void nlPrintf(std::uint32_t message, ...) override;
    void nlFprintf(std::FILE* stream, std::uint32_t message, ...) override;

    std::int32_t psCmdExecute(const Narrow* command, std::uint32_t wait) override;
    std::int32_t psMutexInit(pkMutex** mutex, std::uint32_t) override {
        *mutex = new (std::nothrow) pkMutex;
        return *mutex ? 0 : rc::noMemory.number();
    }
    std::int32_t psMutexDestroy(pkMutex* mutex) override { return delete mutex, 0; }
    std::int32_t psMutexLock(pkMutex* mutex) override { return mutex->lock(), 0; }
    std::int32_t psMutexUnlock(pkMutex* mutex) override { return mutex->unlock(), 0; }
    PiObj* newPluginObject(std::uint8_t type, std::int32_t* rc) override;
    void delete_PiObj(PiObj* object) override { delete object; }
    void* pkTSD_getSpecificOwn(std::uint32_t key) override {
        return key < threadSlots ? thread_data::own(static_cast<ThreadSlot>(key)).get() : nullptr;
    }
    std::uint32_t piIsPluginAvailable(std::uint8_t type) override {
        return !pluginsOf(static_cast<PluginType>(type)).empty();
    }

    HdwObject* pnew_HdwObject(std::int32_t* rc, std::uint32_t flags) override;
    void delete_HdwObject(HdwObject* object) override;
    std::int32_t hdwOpen(HdwObject* object) override { return object->hdwOpen().number(); }
    std::int32_t hdwClose(HdwObject* object) override { return object->hdwClose().number(); }
    std::int32_t hdwStatus(HdwObject* object) override { return object->hdwStatus().number(); }
    std::int32_t hdwPerformAction(HdwObject* object) override { return object->hdwPerformAction().number(); }

    PiObj* newSnapshotPluginObject(std::int32_t* rc, std::uint8_t provider) override;

private:
    static std::vector<std::uint16_t> pluginsOf(PluginType type) {
        const PluginTable* const table = current<PluginTable>();
        return table ? table->piFindPluginsByType(type) : std::vector<std::uint16_t>();
    }
    PiObj* begin(std::uint16_t id, std::int32_t& rc);

    // Right behind the table of operations.
    PluginView view_{};
    ClientInformation information_{};
    std::array<std::string, std::size(testRecords)> texts_;
};

ClientUtil::ClientUtil() {
    const auto options = optGetCurrentOptions();
    zar::StrCpy(information_.language, options->languageCode);
    zar::StrCpy(information_.messages, options->repositoryPath);
    zar::StrCpy(information_.errorLog, options->errorLogName);
    zar::StrCpy(information_.installation, psGetZarDir().value_or(u""));
    zar::StrCpy(information_.logs, options->errorLogName.substr(0, options->errorLogName.rfind(u'\\') + 1));
    zar::StrCpy(information_.scheduleLog, options->schedLogName);
    zar::StrCpy(information_.traceFile, options->traceFile);
    zar::StrCpy(information_.traceFlags, options->traceFlags);
    view_.information = &information_;
    (void)ClientUtil::initFlags();
}

std::uint32_t ClientUtil::initFlags() {
    for (const auto& each : traceBytes) view_.traces[each.at] = traceOn(each.traceClass);
    for (std::size_t i = 0; i < std::size(testRecords); ++i) {
        const auto& row = testRecords[i];
        TestRecord& record = view_.tests[row.at];
        record.isSet = testFlag(row.flag);
        record.value = record.isSet ? static_cast<std::uint32_t>(testFlagNumber(row.flag)) : 0;
        texts_[i] = record.isSet && row.text != Text::no ? testFlagText(row.flag) : std::string();
        const bool hasText = record.isSet && (row.text == Text::always ||
                                              (row.text == Text::unlessEmpty && !texts_[i].empty()));
        record.text = hasText ? texts_[i].c_str() : nullptr;
    }
    return 0;
}

void ClientUtil::tracePrintf(const Narrow* file, std::uint32_t line, const Narrow* format, ...) {
    std::va_list list;
    va_start(list, format);
    std::string text = formatNarrow("%s(%u): ", file, line);
    appendFormatted(text, view(format), argumentsOf(view(format), list));
    va_end(list);
    traceWrite(text);
}

void ClientUtil::tracePrintfW(const Narrow* file, std::uint32_t line, const Wide* format, ...) {
    std::va_list list;
    va_start(list, format);
    std::u16string text = formatText(u"%s(%u): ", file, line);
    appendFormatted(text, view(format), argumentsOf(view(format), list));
    va_end(list);
    traceWrite(toUtf8(text));
}

std::int32_t ClientUtil::nlMsgTextLogW(Wide* out, std::uint32_t message, ...) {
    std::va_list list;
    va_start(list, message);
    const std::u16string text =
        nlVMsgTextLogW(MessageNumber::computed(message), insertsOf<Wide>(message, list));
    va_end(list);
    put<Wide>(out, text);
    return static_cast<std::int32_t>(text.size());
}

std::int32_t ClientUtil::nlMsgTextLog(Narrow* out, std::uint32_t message, ...) {
    std::va_list list;
    va_start(list, message);
    const std::string text =
        nlVMsgTextLog(MessageNumber::computed(message), insertsOf<Narrow>(message, list));
    va_end(list);
    put<Narrow>(out, text);
    return static_cast<std::int32_t>(text.size());
}

void ClientUtil::nlPrintf(std::uint32_t message, ...) {
    std::va_list list;
    va_start(list, message);
    nlVFprintf(stdout, MessageNumber::computed(message), insertsOf<Narrow>(message, list));
    va_end(list);
}

void ClientUtil::nlFprintf(std::FILE* stream, std::uint32_t message, ...) {
    std::va_list list;
    va_start(list, message);
    nlVFprintf(stream, MessageNumber::computed(message), insertsOf<Narrow>(message, list));
    va_end(list);
}

std::int32_t ClientUtil::psCmdExecute(const Narrow* command, std::uint32_t wait) {
    const std::u16string line = textAs<Wide>(command);
    if (wait == 0) return psCmdStart(line).number();
    ProgramResult result;
    const Rc rc = zar::psCmdExecute(line, result);
    return rc.ok() ? result.status : rc.number();
}

PiObj* ClientUtil::newPluginObject(std::uint8_t type, std::int32_t* rc) {
    const std::vector<std::uint16_t> ids = pluginsOf(static_cast<PluginType>(type));
    return rc && !ids.empty() ? begin(ids.front(), *rc) : nullptr;
}

PiObj* ClientUtil::newSnapshotPluginObject(std::int32_t* rc, std::uint8_t provider) {
    const std::vector<std::uint16_t> ids = pluginsOf(PluginType::snapshot);
    if (!rc || ids.empty()) return nullptr;
    for (const std::uint16_t id : ids) {
        const PiAppInfo* const info = current<PluginTable>()->piGetPluginInfo(id);
        if (info && info->provider && info->provider->stVersion == 1 &&
            info->provider->snapProvider == provider)
            return begin(id, *rc);
    }
    *rc = rc::providerMissing.number();
    return nullptr;
}

PiObj* ClientUtil::begin(std::uint16_t id, std::int32_t& rc) {
    // As snapshot providers know them.
    struct {
        std::uint16_t version = 1;
        const SharedUtil* services;
        std::uint64_t rest[1026] = {};
    } const question{.services = this};
    struct {
        std::uint16_t version = 1;
        std::uint64_t rest[579] = {};
    } answer;
    Rc result;
    std::unique_ptr<PiObj> object = current<PluginTable>()->new_PiObj(id, &question, &answer, result);
    rc = result.number();
    return object.release();
}

HdwObject* ClientUtil::pnew_HdwObject(std::int32_t* rc, std::uint32_t flags) {
    Rc result;
    std::unique_ptr<HdwObject> object = zar::pnew_HdwObject(result, trGetFileName(), this, flags);
    if (rc) *rc = result.number();
    return object.release();
}

void ClientUtil::delete_HdwObject(HdwObject* object) {
    delete object;
}

}  // namespace

std::unique_ptr<SharedUtil> newClientUtil() {
    return std::make_unique<ClientUtil>();
}

const void* PluginTable::clientUtil() {
    std::call_once(servicesMade_, [this] { services_ = newClientUtil(); });
    return services_.get();
}

}  // namespace zar
