// Passwords are judged here, so that nobody guesses many of them: after a wrong one everybody in the same
// lane waits, also with the right one. Who could tell the two by the time would guess over a thousand
// connections at once. There is one for each node and network: others sign on meanwhile, also from there. Who
// has signed on before has a lane of his own, which guesses don't fill.
#pragma once

#include <functional>
#include <string>
#include <string_view>

namespace zar {

struct Guesser {
    std::u16string name;     // whose password it should be
    std::u16string address;  // numeric
    bool isKnown = false;    // it has shown what only this one got at an earlier sign-on
    bool waits = true;       // else he could read all anyway, and is only told of
};

// `isRight` is asked when the turn has come, and never when the thread has to end before. The error log
// tells of wrong ones, for each name once a minute.
bool judgePassword(const Guesser& who, const std::function<bool()>& isRight);

// Somebody with IPv6 has as many addresses as he likes, all with the same first half: they count as one.
std::string networkOf(const std::u16string& address);

}  // namespace zar
