/*
 * Carries calls to a hardware plug-in in records with fixed places. pnew_HdwObject finds the
 * plug-in, begins it and keeps the handle from its answer; the other calls put this handle into a
 * zeroed question, reach the plug-in's function through call and let ended move code and message
 * into the object. The table in actions says which operands and results travel with an action.
 * Both stay in the object between calls, so a result of one action can serve as an operand of the
 * next.
 */
#include "system/plugins/copy_services.h"

#include <algorithm>
#include <cstddef>
#include <cstring>
#include <vector>

#include "base/current.h"
#include "base/memory.h"
#include "base/messages/messages.h"
#include "base/secret.h"
#include "base/trace/trace.h"
#include "system/codes.h"
#include "system/plugins/codes.h"

namespace zar {
namespace {

enum Slot : std::size_t { open = 2, close = 3, status = 4, performAction = 5 };

// A record of a separately built library, filled and read by places.
class Record : NoCopy {
public:
    // All bytes start as 0, so a place that is never put reads as 0, and a text shorter than its
    // field already has its ending zero.
    explicit Record(std::size_t size) : bytes_(size) {}
    ~Record() { wipe(bytes_.data(), bytes_.size()); }  // one holds a password

    void* data() { return bytes_.data(); }
    // The type of the value decides how many bytes are written, so callers spell it out, as in
    // std::uint16_t{1}.
    void put(std::size_t at, auto value) { std::memcpy(&bytes_[at], &value, sizeof value); }
    void put(std::size_t at, std::uint64_t value, std::size_t width) {
        std::memcpy(&bytes_[at], &value, width);  // little-endian, as the machine is
    }
    std::uint64_t number(std::size_t at, std::size_t width) const {
        std::uint64_t value = 0;
        std::memcpy(&value, &bytes_[at], width);
        return value;
    }
    void copy(std::size_t at, std::size_t width, void* to) const { std::memcpy(to, &bytes_[at], width); }
    // Cut where the field ends.
    void text(std::size_t at, std::size_t bytes, std::u16string_view text) {
        // One character is kept free for the zero: a field of 514 bytes holds 257, so at most 256
        // are copied.
        text = text.substr(0, bytes / sizeof(char16_t) - 1);
        if (!text.empty()) std::memcpy(&bytes_[at], text.data(), text.size() * sizeof(char16_t));
    }
    std::u16string text(std::size_t at, std::size_t bytes) const {
        std::u16string found(bytes / sizeof(char16_t), u'\0');
        std::memcpy(found.data(), &bytes_[at], bytes);
        // Without a zero in the field, find gives npos and the whole field is the text.
        return found.substr(0, found.find(u'\0'));
    }

private:
    std::vector<std::uint8_t> bytes_;
};

std::u16string_view view(const char16_t* text) {
    return text ? std::u16string_view(text) : std::u16string_view();
}

void release(char16_t* text) {
    if (text) dsFree(text);
}

struct Field {
    std::size_t at, width;
};
// A row holds for its action, and for one form of it unless form is -1. Operands are places in the
// question, results places in the answer.
struct ActionRow {
    int action;
    int form;  // what the operand at 96 says; -1 for all
    std::vector<Field> operands, results;
};

// clang-format off
const std::vector<ActionRow>& actions() {
    // A place has the same width in every row that names it, since widthAt takes the first it
    // finds. The places have to stay within the 256 bytes that the object keeps of each kind: the
    // last operand ends at 264 + 8 = 272, which is 16 + 256.
    static const std::vector<ActionRow> rows = {
        {0,  -1, {{16, 8}}, {}},
        {1,  -1, {{24, 8}, {32, 2}, {148, 2}}, {{8208, 8}}},
        {2,  -1, {{24, 8}, {32, 2}, {148, 2}}, {}},
        {3,  -1, {{24, 8}, {32, 2}, {148, 2}}, {}},
        {4,  -1, {{24, 8}, {32, 2}, {148, 2}}, {{8216, 4}}},
        {5,  -1, {}, {{8220, 2}, {8222, 2}}},
        {6,  -1, {{40, 8}, {48, 8}}, {{8224, 4}}},
        {7,  -1, {{56, 8}}, {{8224, 4}, {8232, 8}, {8240, 8}}},
        {8,  -1, {{24, 8}, {56, 8}}, {{8224, 4}}},
        {9,  -1, {{64, 8}}, {{8248, 8}, {8256, 8}}},
        {10, -1, {{24, 8}}, {}},
        {11, -1, {{72, 8}}, {}},
        {12, -1, {}, {{8264, 8}}},
        {13, -1, {{24, 8}}, {{8272, 4}}},
        {14, -1, {{80, 8}}, {{8352, 8}}},
        {15, -1, {{88, 8}}, {{8344, 8}}},
        {16, 1,  {{148, 2}, {152, 8}, {160, 8}, {168, 8}, {176, 8}, {184, 8}, {192, 8}, {200, 4}, {204, 4},
                  {208, 8}, {216, 4}, {220, 4}, {224, 2}, {228, 4}, {232, 4}, {236, 4}, {240, 4}, {248, 8}},
                 {{8412, 1}, {8416, 8}, {8424, 8}, {8432, 4}, {8436, 4}, {8448, 8}, {8456, 8}}},
        {16, 3,  {{104, 8}, {112, 8}, {120, 8}, {128, 8}, {136, 8}, {144, 4}},
                 {{8360, 2}, {8364, 4}, {8368, 4}, {8372, 4}, {8376, 4}, {8380, 4}, {8384, 4}, {8392, 8},
                  {8400, 4}, {8404, 4}}},
        {16, 4,  {{148, 2}, {256, 8}}, {{8440, 8}}},
        {16, 5,  {{148, 2}, {264, 8}}, {}},
    };
    return rows;
}
// clang-format on

constexpr std::size_t formAt = 96, operandsAt = 16, resultsAt = 8208;

// Some results are the operands of other actions.
constexpr struct {
    // Both places of a pair have the same width. Action 14 gives 8352, which 15 takes at 88, and
    // 15 gives 8344, which 14 takes at 80.
    std::size_t result, operand;
} handedOn[] = {{8344, 80}, {8352, 88}, {8360, 148}, {8384, 240}};

bool isWarning(Rc code) {
    return code == rc::copiesListedWithWarning || code == rc::copiesListedWithNotice ||
           code == rc::copyDoneWithWarning;
}

// The answer has its code there. A plug-in that lacks the function has done nothing.
std::int16_t call(const PiObj& plugin, Slot slot, Record& question, Record& answer, std::size_t codeAt) {
    auto* const entry = plugin.function<std::int16_t(const void*, void*)>(slot);
    if (entry) return entry(question.data(), answer.data());
    // Put where the plug-in would have put its code, so that ended reports it like any answer.
    answer.put(codeAt, rc::functionMissing.number());
    return static_cast<std::int16_t>(rc::functionMissing.number());
}

// Keeps the answer's code and the message behind it.
Rc ended(HdwObject& object, const Record& answer, std::size_t codeAt) {
    // In bytes, so 4096 characters. The message follows the four bytes of the code, and an answer
    // needs at least codeAt + 4 + 8192 bytes: 8204 for hdwOpen, 8200 for hdwClose.
    constexpr std::size_t longest = 8192;
    object.returnCode = static_cast<std::uint32_t>(answer.number(codeAt, 4));
    const std::u16string message = answer.text(codeAt + 4, longest);
    release(object.message);
    // The extra character, zeroed by dsCalloc, ends the text. If there is no memory, the message
    // stays null and the code is still answered.
    object.message = static_cast<char16_t*>(dsCalloc(message.size() + 1, sizeof(char16_t)));
    if (object.message) std::ranges::copy(message, object.message);
    return Rc(static_cast<std::int32_t>(object.returnCode));
}

// Of an operand or a result; 0 for a place that is neither.
std::size_t widthAt(std::size_t at) {
    if (at == formAt) return 1;
    for (const ActionRow& row : actions())
        for (const auto* const fields : {&row.operands, &row.results})
            if (const auto field = std::ranges::find(*fields, at, &Field::at); field != fields->end())
                return field->width;
    // With this width setOperand, operand and result copy no bytes, and the value read is 0.
    return 0;
}

}  // namespace

std::unique_ptr<HdwObject> pnew_HdwObject(Rc& rc, std::string_view traceFile, const void* services,
                                          std::uint32_t flags) {
    PluginTable* const table = current<PluginTable>();
    const auto ids = table ? table->piFindPluginsByType(PluginType::hardware) : std::vector<std::uint16_t>();
    if (ids.empty()) {
        rc = rc::pluginMissing;
        (void)nlMsgTextLog(1583);
        return nullptr;
    }
    Record question(6280), answer(4628);
    question.put(0, std::uint32_t{0x70001});
    question.put(4, std::uint32_t{0x40001});
    // The name has the 6256 bytes from 8 up to the flags at 6264; one of them stays for its zero.
    traceFile = traceFile.substr(0, 6255);
    traceFile.copy(static_cast<char*>(question.data()) + 8, traceFile.size());
    question.put(6264, flags);
    question.put(6272, services);
    auto object = std::make_unique<HdwObject>();
    // The object holds a plain pointer, so ownership passes to it here and its destructor deletes
    // the plug-in's object. On failure rc is left to new_PiObj.
    object->plugin = table->new_PiObj(ids.front(), question.data(), answer.data(), rc).release();
    if (!object->plugin) return nullptr;
    std::ranges::copy(object->plugin->info.version, object->version);
    object->services = services;
    object->handle = static_cast<std::uint32_t>(answer.number(4, 4));
    return object;
}

HdwObject::~HdwObject() {
    // Has to come before the loop, which frees the password. The volume and furtherTexts are not
    // in the list: they stay the caller's.
    if (password) wipe(password, view(password).size() * sizeof(char16_t));
    for (char16_t* const text : {message, primaryServer, secondaryServer, serverPort, userName, password,
                                 copyServicesDirectory, javaDirectory})
        release(text);
    delete plugin;
}

void HdwObject::setOperand(std::size_t at, std::uint64_t value) {
    // Places count from the start of the question, so 148 is operands[132]. Only the low bytes
    // that fit the width are kept: 0x12345 put at 148, two bytes wide, becomes 0x2345.
    std::memcpy(&operands[at - operandsAt], &value, widthAt(at));
}

std::uint64_t HdwObject::operand(std::size_t at) const {
    std::uint64_t value = 0;
    std::memcpy(&value, &operands[at - operandsAt], widthAt(at));
    return value;
}

std::uint64_t HdwObject::result(std::size_t at) const {
    std::uint64_t value = 0;
    std::memcpy(&value, &results[at - resultsAt], widthAt(at));
    return value;
}

Rc HdwObject::hdwOpen() {
    // Sizes in bytes, zero included. The text fields follow each other without gaps: 18 + 514 =
    // 532, 2074 + 2050 = 4124, and so on up to the timeout at 12324.
    constexpr std::size_t name = 514, place = 2050;
    Record question(12344), answer(8204);
    question.put(0, std::uint16_t{1});
    question.put(4, handle);
    question.put(8, services);
    question.put(16, storageType);
    question.text(18, name, view(userName));
    question.text(532, name, view(password));
    question.text(1046, name, view(furtherTexts[0]));
    question.text(1560, name, view(furtherTexts[1]));
    question.text(2074, place, view(primaryServer));
    question.text(4124, place, view(secondaryServer));
    question.text(6174, place, view(serverPort));
    question.text(8224, place, view(copyServicesDirectory));
    question.text(10274, place, view(javaDirectory));
    question.put(12324, serverTimeout);
    question.put(12328, backgroundCopyRate);
    // This operand of action 16 goes along here too, so it has to be set before opening to count.
    question.put(12340, operand(144), 4);
    answer.put(0, std::uint16_t{1});
    // The password is left out of the trace.
    ZAR_TRACE(
        TR_HCI_DETAIL,
        "hdwOpen(): INPUT Parameters:\n   Storage Subsystem Type: %d\n   Servers: '%s', '%s', port '%s'\n"
        "   User Name: '%s'\n   Timeout: %d, Background Copy Rate: %d\n",
        storageType, view(primaryServer), view(secondaryServer), view(serverPort), view(userName),
        serverTimeout, backgroundCopyRate);
    call(*plugin, open, question, answer, 8);
    openResults[0] = static_cast<std::uint16_t>(answer.number(2, 2));
    openResults[1] = static_cast<std::uint16_t>(answer.number(4, 2));
    return ended(*this, answer, 8);
}

Rc HdwObject::hdwClose() {
    Record question(8), answer(8200);
    question.put(0, std::uint16_t{1});
    question.put(4, handle);
    call(*plugin, close, question, answer, 4);
    return ended(*this, answer, 4);
}

Rc HdwObject::hdwStatus() {
    Record question(16), answer(8208);
    question.put(0, std::uint16_t{1});
    question.put(4, handle);
    // The pointer goes into the record, not the text, so volume has to stay valid during the call.
    question.put(8, volume);
    call(*plugin, status, question, answer, 4);
    changedObjects = answer.number(8200, 8);
    return ended(*this, answer, 4);
}

Rc HdwObject::hdwPerformAction() {
    Record question(272), answer(8472);
    question.put(0, std::uint16_t{1});
    question.put(4, handle);
    question.put(12, action);
    const int form = std::max(static_cast<int>(operand(formAt)), 1);  // 0 is as 1
    // The form goes out as it was set: 0 stays 0, though the row for 1 is used.
    if (action == 16) question.put(formAt, operand(formAt), 1);
    const auto row = std::ranges::find_if(actions(), [&](const ActionRow& each) {
        return each.action == action && (each.form < 0 || each.form == form);
    });
    // Without a row, as for action 17 or form 2 of action 16, the plug-in is still called, but it
    // gets no operands and no results are taken.
    if (row != actions().end())
        for (const Field& field : row->operands) question.put(field.at, operand(field.at), field.width);
    answer.put(0, std::uint16_t{1});
    ZAR_TRACE(TR_HCI, "Invoking HDW plugin to perform action: \nHDW Action Type:  <%d>\n", action);
    const std::int16_t called = call(*plugin, performAction, question, answer, 8);
    const Rc rc = ended(*this, answer, 8);
    // The function's return value and the code both have to be good, while a warning counts
    // whatever the function returned. Otherwise results and operands keep what they held before.
    if ((called == 0 && rc.ok()) || isWarning(rc)) {
        if (row == actions().end()) return rc;
        for (const Field& field : row->results)
            answer.copy(field.at, field.width, &results[field.at - resultsAt]);
        // Has to follow the copying above, because result reads the object's own bytes.
        for (const auto& each : handedOn)
            if (std::ranges::find(row->results, each.result, &Field::at) != std::end(row->results))
                setOperand(each.operand, result(each.result));
    } else {
        ZAR_TRACE(TR_HCI, "Failed to perform an action.\nAction Type: <%d> RC: <%d> piHdwRc: <%d>\n", action,
                  called, returnCode);
    }
    return rc;
}

}  // namespace zar
