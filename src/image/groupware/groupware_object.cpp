/*
 * Carries one conversation with the groupware plug-in, from its start to its termination.
 * new_TqkObject() starts the plug-in and keeps its handle, which goes into every later record;
 * tqkOpen() comes before the work, and the destructor closes and terminates. Each operation fills
 * a versioned record with pointers to local strings and calls an entry by its slot. During
 * tqkSend() and tqkRecv() the plug-in calls TqkCallback(), which finds the object by the address
 * in the message, turns byte sums into differences and asks news whether to go on.
 */
#include "image/groupware/groupware_object.h"

#include <algorithm>
#include <vector>

#include "base/codes.h"
#include "base/messages/messages.h"
#include "base/text/strings.h"
#include "base/trace/trace.h"
#include "image/plugin_start.h"
#include "options/codes.h"
#include "platform/machine.h"
#include "platform/names/path_map.h"
#include "session/session.h"
#include "settings/client_options.h"
#include "status/return_code_messages.h"
#include "system/codes.h"

namespace zar {
namespace {

// These plug-ins keep what they save by themselves.
struct NamesAlone final : PluginServer {
    // All three refuse with notOffered; the object exists because callPlugin() takes a
    // PluginServer.
    Rc store(const PluginSource&) override { return rc::notOffered; }
    Rc fetch(std::uint64_t, const PluginTarget&) override { return rc::notOffered; }
    Rc list(std::uint8_t, const Take&) override { return rc::notOffered; }
};

// Must equal progress and databaseBegins of Event in groupware_kinds.cpp, as both read
// message.type.
constexpr std::uint32_t progress = 0, databaseBegins = 3;

// The room for what a plug-in says, and what it said.
class Said {
public:
    char* room() { return buffer_.data(); }
    // Replaces the caller's message on success too, so words of an earlier call don't stay in it.
    // Only a failure is traced and shown. It returns the rc it was given.
    Rc take(Rc rc, const char* function, std::u16string& message) {
        message = toUtf16(fieldText(std::span<const char>(buffer_)));
        if (rc.ok()) return rc;
        ZAR_TRACE(TR_TQK, "%s failed with message '%s', rc = %d", function, message, rc);
        if (!message.empty()) nlPrintf(1608, message);
        return rc;
    }

private:
    // Zeroed at the start and exactly as large as a TqkMessage. The record holds a bare pointer to
    // it, so a Said must live until the call is over.
    std::vector<char> buffer_ = std::vector<char>(sizeof(TqkMessage));
};

// A name that is there, or none.
const char* orNull(const std::string& name) {
    // The pointer belongs to the string, which must outlive the record it goes into.
    return name.empty() ? nullptr : name.c_str();
}

// The plug-in has written down why it can't begin.
void showLog(const piTqkInitAnswer& answer) {
    // The address comes in two 32-bit halves. The high one is widened before the shift, as
    // shifting a 32-bit value by 32 is undefined: high 1 and low 0x10 give 0x100000010.
    const auto* const name =
        reinterpret_cast<const char*>(std::uintptr_t{answer.logFile.high} << 32 | answer.logFile.low);
    if (!name) return;
    std::string content;
    const DWORD error = readWholeFile(std::string(LinuxPath(toUtf16(name)).view()), content);
    if (error == 0)
        nlPrintf(1609, toUtf16(content));
    else
        ZAR_TRACE(TR_TQK, "Unable to read data from file %s. Error %u", name, error);
}

}  // namespace

// The flags are matched as substrings, in upper case, so service works like SERVICE. The first
// match wins: full service, then TR_TQK with or without TR_API, then TR_API alone, else nothing.
// The results are literals, so the view stays valid after upper is gone.
std::u16string_view tqkTraceClasses(std::u16string_view traceFlags) {
    std::u16string upper(traceFlags);
    StrUpr(upper);
    const auto has = [&](std::u16string_view name) { return upper.find(name) != upper.npos; };
    if (has(u"SERVICE") || has(u"ALL") || traceOn(TR_TQK_DETAIL)) return u"SERVICE";
    if (traceOn(TR_TQK)) return traceOn(TR_API) ? u"WardelAPI,CMD,API,ERI,PCM" : u"WardelAPI,CMD";
    return traceOn(TR_API) ? u"API,ERI,PCM" : u"";
}

// --- Beginning and end ---

std::unique_ptr<TqkObject> new_TqkObject(SessionObject& session, std::u16string_view argument, Rc& rc) {
    // Lives on the heap because begin() gives its address to the plug-in; handing on the pointer
    // doesn't move the object. If begin() fails, the object is destroyed here with plugin_ still
    // null.
    auto object = std::make_unique<TqkObject>(session, std::u16string(argument));
    rc = object->begin();
    return rc.ok() ? std::move(object) : nullptr;
}

TqkObject::TqkObject(SessionObject& session, std::u16string argument)
    : session_(session), argument_(std::move(argument)) {}

TqkObject::~TqkObject() {
    // Without a plug-in there is no handle to end. Otherwise an open conversation is closed first,
    // then terminated; failures can only be traced or dropped here.
    if (!plugin_) return;
    if (open_) (void)tqkClose();
    const piTqkHandleIn in{1, handle_};
    piTqkShortAnswer out{};
    const Rc rc = ask(tqkEntry::terminate, in, out);
    ZAR_TRACE(TR_TQK, "Exit delete_TqkObject(), rc = %d.", rc);
}

template <class Entry, class... Records>
Rc TqkObject::call(std::size_t slot, Records*... records) {
    // Lives for this one call. Slot and Entry must belong together, since the function is looked
    // up by number and the compiler can't check its type.
    NamesAlone server;
    return callPlugin(server, plugin_->function<Entry>(slot), records...);
}

Rc TqkObject::begin() {
    const Options options = session_.options();
    const auto in = std::make_unique<Wiped<piTqkInitBlock>>();
    // The size that piTqkInitBlock::message promises. It has to live until the text is traced
    // below.
    std::vector<char> message(70870);
    // Comes back as tqkObject in each message, where TqkCallback() casts it to a TqkObject.
    in->tqkObject = this;
    in->services = &clientUtil();
    Rc rc;
    put(in->traceFile, options->traceFile, rc);
    put(in->traceClasses, tqkTraceClasses(options->traceFlags), rc);
    put(in->argument, argument_, rc);
    in->traceMax = options->traceMax;
    in->message = message.data();
    // The three texts share one rc, tested here before anything is started.
    if (rc.failed()) return rc;
    piTqkInitAnswer answer{};
    plugin_ = startPlugin(PluginType::groupware, *in, answer, session_, rc);
    if (plugin_) {
        handle_ = answer.handle;
        return {};
    }
    // A missing plug-in is left to the caller without a message; other failures are shown together
    // with the plug-in's log.
    if (rc == rc::pluginMissing) return rc;
    nlPrintf(QzcRCMap::ccMap(rc));
    ZAR_TRACE(TR_TQK, "new_TqkObject: plugin could not be initialized rc %d: %s", rc,
              fieldText(std::span<const char>(message)));
    showLog(answer);
    return rc;
}

Rc TqkObject::tqkOpen(std::u16string& message) {
    Said said;
    piTqkOpenIn in{};
    in.version = 1;
    in.handle = handle_;
    in.message = said.room();
    piTqkOpenOut out{};
    out.version = 1;
    const Rc rc = ask(tqkEntry::open, in, out);
    // Tells the destructor whether a close is due.
    open_ = rc.ok();
    return said.take(rc, "tqkOpen()", message);
}

Rc TqkObject::tqkClose() {
    // Cleared before the call, so that after a failed close the destructor doesn't try again.
    open_ = false;
    const piTqkHandleIn in{1, handle_};
    piTqkShortAnswer out{1, 0};
    const Rc rc = ask(tqkEntry::close, in, out);
    // Two verdicts: that of the call, and only if it went well, the one in the answer.
    return rc.failed() ? rc : Rc(static_cast<std::int32_t>(out.result));
}

// --- Databases ---

Rc TqkObject::tqkSend(const TqkSending& sending, std::u16string& message) {
    // Byte sums start anew with each database, even if the plug-in sends no message that it
    // begins.
    known_ = 0;
    Said said;
    // A named local, because the record keeps only a pointer to its characters.
    const std::string database = toUtf8(sending.database);
    piTqkSendIn in{};
    in.version = 1;
    in.handle = handle_;
    in.operation = sending.operation;
    in.database = database.c_str();
    in.value = sending.value;
    in.isLast = sending.isLast;
    in.message = said.room();
    piTqkShortAnswer out{1, 0};
    const Rc rc =
        call<tqkEntry::Work<piTqkSendIn, piTqkShortAnswer>>(tqkEntry::send, &in, &out, &TqkCallback);
    return said.take(rc, "tqkSend()", message);
}

Rc TqkObject::tqkRecv(const TqkReceiving& receiving, std::uint32_t& restored, std::u16string& message) {
    known_ = 0;
    Said said;
    const std::string database = toUtf8(receiving.database), secondName = toUtf8(receiving.secondName);
    std::array<std::string, 4> names;
    // All four are converted before addresses are taken below; names must not change after that.
    std::ranges::transform(receiving.names, names.begin(), [](const auto& name) { return toUtf8(name); });
    piTqkRecvIn in{};
    in.version = 3;
    in.handle = handle_;
    in.operation = receiving.operation;
    std::ranges::copy(receiving.values, in.values);
    in.database = database.c_str();
    in.secondName = orNull(secondName);
    in.value = receiving.value;
    in.subdir = receiving.subdir;
    in.message = said.room();
    // Without a date the record gets neverDate.
    putDate(in.pitDate, receiving.pitDate.value_or(neverDate));
    std::ranges::transform(names, in.names, orNull);
    std::ranges::copy(receiving.numbers, in.numbers);
    // restored starts at 0, which the caller gets if the plug-in sets no count.
    piTqkRecvOut out{1, 0, 0};
    const Rc rc = call<tqkEntry::Work<piTqkRecvIn, piTqkRecvOut>>(tqkEntry::receive, &in, &out, &TqkCallback);
    restored = out.restored;
    return said.take(rc, "tqkRecv()", message);
}

// --- Questions ---

Rc TqkObject::tqkBeginQuery(const TqkQuestion& question, std::u16string& message) {
    Said said;
    const std::string database = toUtf8(question.database);
    piTqkBeginQueryIn in{};
    in.version = 2;
    in.handle = handle_;
    in.first = question.first;
    in.second = question.second;
    std::ranges::copy(question.values, in.values);
    in.database = database.c_str();
    std::ranges::copy(question.numbers, in.numbers);
    in.message = said.room();
    piTqkShortAnswer out{1, 0};
    Rc rc = ask(tqkEntry::beginQuery, in, out);
    // The result in the answer is read only if the call itself went well, and take() then treats
    // either failure alike.
    if (rc.ok()) rc = Rc(static_cast<std::int32_t>(out.result));
    return said.take(rc, "tqkBeginQuery()", message);
}

Rc TqkObject::tqkGetNextQObj(std::uint32_t value, const std::array<void*, 6>& results) {
    const piTqkQueryIn in{1, handle_, value};
    piTqkNextOut out{};
    out.version = 2;
    // Six addresses go to two places: the first five into results, the sixth into last, behind a
    // reserved field. The record is dropped afterwards, so the caller gets values only through its
    // own addresses.
    std::copy_n(results.begin(), std::size(out.results), out.results);
    out.last = results.back();
    return ask(tqkEntry::getNextQObj, in, out);
}

Rc TqkObject::tqkEndQuery(std::uint32_t value) {
    const piTqkQueryIn in{1, handle_, value};
    piTqkShortAnswer out{1, 0};
    return ask(tqkEntry::endQuery, in, out);
}

// --- News ---

// Each message of progress has the sum of all bytes.
std::uint64_t TqkObject::since(const piTqkCallbackMsg& message) {
    // Sums of 100, 250 and 200 give 100, 150 and 0. The lower sum is kept too, so a following 260
    // gives 60. Messages other than progress give 0.
    if (message.type == databaseBegins) known_ = 0;
    if (message.type != progress) return 0;
    const std::uint64_t now = message.version >= 2 ? message.sent.value() : message.total.value();
    const std::uint64_t before = std::exchange(known_, now);
    return now > before ? now - before : 0;
}

// A message without an object, or an object without news, is answered with success. A failure from
// news becomes action 1, otherwise action is 0.
void TqkCallback(piTqkCallbackMsg* message, piImgCallbackResp* answer) {
    auto* const object = static_cast<TqkObject*>(const_cast<void*>(message->tqkObject));
    const std::uint64_t bytes = object ? object->since(*message) : 0;
    const Rc rc = object && object->news ? object->news(*message, bytes) : rc::success;
    if (rc.failed()) ZAR_TRACE(TR_TQK, "Action Aborted because or rc = %d from user", rc);
    answer->version = 1;
    answer->action = rc.failed();
}

}  // namespace zar
