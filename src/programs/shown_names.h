// Names and failures as people at a Linux console read them.
#pragma once

#include <string>
#include <string_view>

#include "base/rc.h"
#include "status/tasklet_messages.h"

namespace zar {

// "/home/anna/a b" for an object of this machine; other names stay as they are. What
// could steer a terminal becomes "?".
std::string shownPath(const ObjectNames& names);
std::string shownPath(std::u16string_view windowsPath);

// A message of the engine, with the names of objects in it, which stand in quotes, as above.
std::string shownMessage(std::u16string_view message);

// The message that stands for the code, with the object's name. `logged` also logs it and
// raises the exit status.
enum class Issue : bool { shown, logged };
std::string failureText(Rc rc, std::string_view path, Issue issue);

// What to do about it; empty when the message says all there is to say.
std::string_view adviceFor(Rc rc);

}  // namespace zar
