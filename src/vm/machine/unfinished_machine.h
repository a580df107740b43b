// A machine that a restore is still making. Whoever is killed meanwhile can't take it away again: the next one who
// looks for machines does.
#pragma once

#include <string_view>

#include "base/files/lock_file.h"
#include "settings/client_options.h"

namespace zar {

class UnfinishedMachine {
public:
    UnfinishedMachine() = default;
    ~UnfinishedMachine() { end(); }
    UnfinishedMachine(const UnfinishedMachine&) = delete;
    UnfinishedMachine& operator=(const UnfinishedMachine&) = delete;

    // Before it is made. Its UUID is nobody else's, and never will be.
    Rc begin(const clientOptions& options, std::u16string_view uuid);
    void end();  // it is whole, or gone

    // With a host at hand: takes away what nobody is making any more.
    static void removeLeft(const clientOptions& options);

private:
    std::u16string file_;
    psLockFile lock_;
};

}  // namespace zar
