// What the server's log says of a machine's backup: a row when it begins and one when it ends, with the facts
// that administrators look for.
//
//     BackupSummary summary(backup);
//     summary.tellBegin();
//     ...
//     summary.tellEnd(rc);
#pragma once

#include <chrono>

#include "vm/mover/backup_context.h"

namespace zar {

class BackupSummary {
public:
    explicit BackupSummary(const vmBackupData_t& backup) : backup_(backup) {}

    // By what the guest is held still, and which of its applications.
    void tellBegin(std::u16string_view protection = u"n/a", std::u16string_view applications = u"n/a") const;
    // `noted`: why it is less than was wanted. One that is tried again has not ended.
    void tellEnd(Rc result, Rc noted = {}) const;

private:
    const vmBackupData_t& backup_;
    const std::chrono::steady_clock::time_point begin_ = std::chrono::steady_clock::now();
};

}  // namespace zar
