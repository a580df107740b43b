#include "system/plugins/copy_services.h"

#include <algorithm>
#include <cstddef>
#include <cstring>
#include <vector>

#include "base/current.h"
#include "base/messages/messages.h"
#include "base/trace/trace.h"
#include "platform/text/text.h"
#include "system/codes.h"
#include "system/plugins/codes.h"

namespace zar {
namespace {

enum Slot : std::size_t { open = 2, close = 3, status = 4, performAction = 5 };

// A record of a separately built library, filled and read by places.
class Record : NoCopy {
public:
    explicit Record(std::size_t size) : bytes_(size) {}
    ~Record() { wipe(bytes_.data(), bytes_.size()); }  // one holds a password

    void* data() { return bytes_.data(); }
    void put(std::size_t at, auto value) { std::memcpy(&bytes_[at], &value, sizeof value); }
    void put(std::size_t at, std::uint64_t value, std::size_t width) {
        std::memcpy(&bytes_[at], &value, width);  // little-endian, as the machine is
    }
    std::uint64_t number(std::size_t at, std::size_t width) const {
        std::uint64_t value = 0;
        std::memcpy(&value, &bytes_[at], width);
        return value;
    }
    // Cut where the field ends.
    void text(std::size_t at, std::size_t bytes, std::u16string_view text) {
        text = text.substr(0, bytes / sizeof(char16_t) - 1);
        std::memcpy(&bytes_[at], text.data(), text.size() * sizeof(char16_t));
    }
    std::u16string text(std::size_t at, std::size_t bytes) const {
        std::u16string found(bytes / sizeof(char16_t), u'\0');
        std::memcpy(found.data(), &bytes_[at], bytes);
        return found.substr(0, found.find(u'\0'));
    }

private:
    std::vector<std::uint8_t> bytes_;
};

struct Field {
    std::size_t at, width;
};
struct ActionRow {
    int action;
    int form;  // what the operand at 96 says; -1 for all
    std::vector<Field> operands, results;
};

// clang-format off
const std::vector<ActionRow>& actions() {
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

constexpr std::size_t formAt = 96;

// Some results are the operands of other actions.
constexpr struct {
    std::size_t result, operand;
} handedOn[] = {{8344, 80}, {8352, 88}, {8360, 148}, {8384, 240}};

bool isWarning(Rc code) {
    return code == rc::copiesListedWithWarning || code == rc::copiesListedWithNotice ||
           code == rc::copyDoneWithWarning;
}

std::int16_t call(const PiObj& plugin, Slot slot, Record& question, Record& answer) {
    auto* const entry = plugin.function<std::int16_t(const void*, void*)>(slot);
    return entry ? entry(question.data(), answer.data())
                 : static_cast<std::int16_t>(rc::functionMissing.number());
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
    traceFile = traceFile.substr(0, 6255);
    std::memcpy(static_cast<char*>(question.data()) + 8, traceFile.data(), traceFile.size());
    question.put(6264, flags);
    question.put(6272, services);
    auto object = std::make_unique<HdwObject>();
    object->plugin_ = table->new_PiObj(ids.front(), question.data(), answer.data(), rc);
    if (!object->plugin_) return nullptr;
    object->version = object->plugin_->info.version;
    object->services_ = services;
    object->handle_ = static_cast<std::uint32_t>(answer.number(4, 4));
    return object;
}

Rc HdwObject::hdwOpen() {
    constexpr std::size_t name = 514, place = 2050;
    Record question(12344), answer(8204);
    question.put(0, std::uint16_t{1});
    question.put(4, handle_);
    question.put(8, services_);
    question.put(16, storageType);
    question.text(18, name, userName);
    std::u16string revealed = toUtf16(password.reveal());
    question.text(532, name, revealed);
    wipe(revealed.data(), revealed.size() * sizeof(char16_t));
    question.text(1046, name, firstText);
    question.text(1560, name, secondText);
    question.text(2074, place, primaryServer);
    question.text(4124, place, secondaryServer);
    question.text(6174, place, serverPort);
    question.text(8224, place, copyServicesDirectory);
    question.text(10274, place, javaDirectory);
    question.put(12324, serverTimeout);
    question.put(12328, backgroundCopyRate);
    question.put(12340, operands[144], 4);
    answer.put(0, std::uint16_t{1});
    ZAR_TRACE(
        TR_HCI_DETAIL,
        "hdwOpen(): INPUT Parameters:\n   Storage Subsystem Type: %d\n   Servers: '%s', '%s', port '%s'\n"
        "   User Name: '%s'\n   Timeout: %d, Background Copy Rate: %d\n",
        storageType, primaryServer, secondaryServer, serverPort, userName, serverTimeout, backgroundCopyRate);
    (void)call(*plugin_, open, question, answer);
    openResults[0] = static_cast<std::uint16_t>(answer.number(2, 2));
    openResults[1] = static_cast<std::uint16_t>(answer.number(4, 2));
    returnCode = static_cast<std::uint32_t>(answer.number(8, 4));
    message = answer.text(12, 8192);
    return Rc(static_cast<std::int32_t>(returnCode));
}

Rc HdwObject::hdwClose() {
    Record question(8), answer(8200);
    question.put(0, std::uint16_t{1});
    question.put(4, handle_);
    (void)call(*plugin_, close, question, answer);
    returnCode = static_cast<std::uint32_t>(answer.number(4, 4));
    message = answer.text(8, 8192);
    return Rc(static_cast<std::int32_t>(returnCode));
}

Rc HdwObject::hdwStatus(const std::u16string& volume, std::uint64_t& changedObjects) {
    Record question(16), answer(8208);
    question.put(0, std::uint16_t{1});
    question.put(4, handle_);
    question.put(8, volume.c_str());
    (void)call(*plugin_, status, question, answer);
    returnCode = static_cast<std::uint32_t>(answer.number(4, 4));
    message = answer.text(8, 8192);
    changedObjects = answer.number(8200, 8);
    return Rc(static_cast<std::int32_t>(returnCode));
}

Rc HdwObject::hdwPerformAction() {
    Record question(272), answer(8472);
    question.put(0, std::uint16_t{1});
    question.put(4, handle_);
    question.put(12, action);
    const int form = std::max(static_cast<int>(operands[formAt]), 1);  // 0 is as 1
    if (action == 16) question.put(formAt, operands[formAt], 1);
    const auto row = std::ranges::find_if(actions(), [&](const ActionRow& each) {
        return each.action == action && (each.form < 0 || each.form == form);
    });
    if (row != actions().end())
        for (const Field& field : row->operands) question.put(field.at, operands[field.at], field.width);
    answer.put(0, std::uint16_t{1});
    ZAR_TRACE(TR_HCI, "Invoking HDW plugin to perform action: \nHDW Action Type:  <%d>\n", action);
    const std::int16_t called = call(*plugin_, performAction, question, answer);
    returnCode = static_cast<std::uint32_t>(answer.number(8, 4));
    message = answer.text(12, 8192);
    if ((called == 0 && returnCode == 0) || isWarning(Rc(static_cast<std::int32_t>(returnCode)))) {
        if (row == actions().end()) return Rc(static_cast<std::int32_t>(returnCode));
        for (const Field& field : row->results) results[field.at] = answer.number(field.at, field.width);
        for (const auto& each : handedOn)
            if (std::ranges::find(row->results, each.result, &Field::at) != std::end(row->results))
                operands[each.operand] = results[each.result];
    } else {
        ZAR_TRACE(TR_HCI, "Failed to perform an action.\nAction Type: <%d> RC: <%d> piHdwRc: <%d>\n", action,
                  called, returnCode);
    }
    return Rc(static_cast<std::int32_t>(returnCode));
}

}  // namespace zar
