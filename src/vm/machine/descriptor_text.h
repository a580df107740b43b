// The text of a machine's descriptor: elements of one line each, in the blocks of an envelope. It looks like
// XML and is read line by line; the first tag of a line says what the line is.
//
//     OvfWriter out;
//     out.element(4, "krv:Uuid", options.uuid);
//
//     OvfReader in(text);
//     while (in.getNextOvfLine())
//         if (in.tag() == "krv:Uuid") options.uuid = in.value().value_or("");
#pragma once

#include <concepts>
#include <cstddef>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace zar {

// What a descriptor begins with.
inline constexpr std::string_view
    ovfDeclaration = "<?xml version=\"1.0\" encoding=\"UTF-8\"?>",
    ovfEnvelope =
        "<Envelope"
        " xmlns:ovf=\"http://schemas.dmtf.org/ovf/envelope/2\""
        " xmlns:ofvenv=\"http://schemas.dmtf.org/ovf/environment/1\""
        " xmlns:rasd=\"http://schemas.dmtf.org/wbem/wscim/1/cim-schema/2/CIM_ResourceAllocationSettingData\""
        " xmlns:vssd=\"http://schemas.dmtf.org/wbem/wscim/1/cim-schema/2/CIM_VirtualSystemSettingData\""
        " xmlns:epasd=\"http://schemas.dmtf.org/wbem/wscim/1/cim-schema/2/"
        "CIM_EthernetPortAllocationSettingData.xsd\""
        " xmlns:sasd=\"http://schemas.dmtf.org/wbem/wscim/1/cim-schema/2/"
        "CIM_StorageAllocationSettingData.xsd\""
        " xmlns:cim=\"http://schemas.dmtf.org/wbem/wscim/1/common.xsd\">";

// Texts of people may hold anything, so a few values travel escaped.
std::string ovfXmlEscape(std::string_view text);
std::string ovfXmlUnescape(std::string_view text);

class OvfWriter {
public:
    // Values are written as they are, but their line feeds become blanks: what a guest says of itself must
    // not add lines.
    void storeNextOvfLine(int indent, std::string_view text);
    void element(int indent, std::string_view tag, std::string_view value);
    void element(int indent, std::string_view tag, const char* value) {
        element(indent, tag, std::string_view(value));
    }
    void element(int indent, std::string_view tag, bool value) {
        element(indent, tag, value ? "true" : "false");
    }
    void element(int indent, std::string_view tag, std::integral auto value) {
        element(indent, tag, std::string_view(std::to_string(value)));
    }
    void element(int indent, std::string_view tag, const std::vector<std::int64_t>& worldWideNames);
    template <class Value>
    void element(int indent, std::string_view tag, const std::optional<Value>& value) {
        if (value) element(indent, tag, *value);
    }
    void open(int indent, std::string_view tag) { storeNextOvfLine(indent, '<' + std::string(tag) + '>'); }
    void close(int indent, std::string_view tag) { storeNextOvfLine(indent, "</" + std::string(tag) + '>'); }
    void emptyLine() { text_ += '\n'; }

    std::string take() { return std::move(text_); }

private:
    void append(std::string_view text);

    std::string text_;
};

class OvfReader {
public:
    explicit OvfReader(std::string_view text) : rest_(text) {}

    bool getNextOvfLine();  // false at the end; the last line stays

    std::string_view line() const { return line_; }
    // Without "<" and attributes: "krv:Uuid", "/Item". Empty for a line without one.
    std::string_view tag() const { return tag_; }
    bool closes(std::string_view tag) const { return tag_.starts_with('/') && tag_.substr(1) == tag; }
    // Between the tag and its end on the same line; nothing when that is missing.
    std::optional<std::string_view> value() const;
    std::optional<std::string_view> attribute(std::string_view name) const;

    // The value of the line, when it is that of this element.
    bool read(std::string_view tag, auto& value) const {
        if (tag != tag_) return false;
        if (const std::optional<std::string_view> text = this->value()) set(*text, value);
        return true;
    }

    // Each line of the block that the current line opens, up to its end, on which it stops. False when the
    // text ends first. A block on a single line has none.
    bool eachLineOf(std::string_view block, auto&& visit) {
        if (value()) return true;
        while (getNextOvfLine()) {
            if (closes(block)) return true;
            visit();
        }
        return false;
    }

    template <class Value>
    static Value valueOf(std::string_view text) {
        Value value{};
        set(text, value);
        return value;
    }

private:
    static void set(std::string_view text, std::string& value) { value = text; }
    static void set(std::string_view text, bool& value) { value = text == "true"; }
    static void set(std::string_view text, std::integral auto& value) {
        value = static_cast<std::remove_cvref_t<decltype(value)>>(number(text));
    }
    template <class Value>
    static void set(std::string_view text, std::optional<Value>& value) {
        set(text, value.emplace());
    }
    static std::int64_t number(std::string_view text);

    std::string_view rest_, line_, tag_;
};

}  // namespace zar
