// What an administrator's command answers: lines and tables, sent piece by piece while they are
// made. See wire/command_answer.h for the records.
//
//     answer.table({{"Node", 10}, {"Objects", 8, CellAlignment::right}, {"Since", 19}});
//     answer.row(name, objects, CommandAnswer::Moment{began});
//     answer.endTable();
#pragma once

#include <cstdint>
#include <span>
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
    void table(std::span<const Column> columns);
    // Its cells are texts, numbers and these.
    struct Amount {
        std::uint64_t tenths;  // shown with one decimal place
    };
    struct Day {
        Seconds time;  // 0: an empty cell
    };
    struct Moment {
        Seconds time;  // likewise
    };
    template <class... Cells>
    void row(const Cells&... cells) {
        (cell(cells), ...);
    }
    void endTable();

    // Keeps what is said until it is released.
    void hold() { isHeld_ = true; }
    void release();

    // Tells the client that the server still works, and finds out whether there is one.
    Rc keepAlive();
    Rc end(std::uint16_t result);
    void breakOff();  // the client hears no more
    // The first failure to send. Nothing is sent after it.
    Rc result() const { return rc_; }

private:
    void u8(std::uint8_t value) { piece_.push_back(value); }
    void u16(std::size_t value);
    void shownText(std::string_view text, std::string_view end = {});
    void cell(std::string_view text) { cell(CellType::text, text); }
    void cell(std::uint32_t number);
    void cell(Amount amount);
    void cell(Day day) { dated(CellType::date, day.time); }
    void cell(Moment moment) { dated(CellType::dateAndTime, moment.time); }
    void cell(CellType type, std::string_view value, std::uint8_t decimals = 0);
    void dated(CellType type, Seconds time);
    void send();

    CommObject& line_;
    std::vector<std::uint8_t> piece_;
    std::vector<std::vector<std::uint8_t>> held_;
    bool isHeld_ = false;
    Rc rc_;
};

}  // namespace zar
