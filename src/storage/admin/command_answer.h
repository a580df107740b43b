// What an administrator's command answers: lines and tables, sent piece by piece while they are
// made. See wire/command_answer.h for the records.
//
//     answer.table("Nodes", {{"Node", 10}, {"Objects", 8, CellAlignment::right}});
//     answer.text(name);
//     answer.number(objects);
//     answer.endTable();
#pragma once

#include <cstdint>
#include <initializer_list>
#include <string_view>
#include <vector>

#include "base/rc.h"
#include "session/transport/comm_object.h"
#include "storage/catalogue/catalogue.h"
#include "wire/command_answer.h"

namespace zar {

class CommandAnswer {
public:
    explicit CommandAnswer(CommObject& line) : line_(line) {}

    void say(std::string_view line);

    struct Column {
        std::string_view heading;
        std::uint16_t width;
        CellAlignment alignment = CellAlignment::left;
    };
    void table(std::string_view title, std::initializer_list<Column> columns);
    // The next cell.
    void text(std::string_view text);
    void number(std::uint32_t number);
    void amount(std::uint64_t tenths);  // with one decimal place
    void date(Seconds time);            // empty for none
    void dateAndTime(Seconds time);
    void endTable();

    // Keeps what is said until it is released.
    void hold() { isHeld_ = true; }
    void release();

    // Tells the client that the server still works, and finds out whether there is one.
    Rc keepAlive();
    Rc end(std::uint16_t result);
    // The first failure to send. Nothing is sent after it.
    Rc result() const { return rc_; }

private:
    void u8(std::uint8_t value) { piece_.push_back(value); }
    void u16(std::size_t value);
    void shownText(std::string_view text, std::string_view end = {});
    void cell(CellType type, std::string_view value, std::uint8_t decimals = 0);
    void send();

    CommObject& line_;
    std::vector<std::uint8_t> piece_;
    std::vector<std::vector<std::uint8_t>> held_;
    bool isHeld_ = false;
    Rc rc_;
};

}  // namespace zar
