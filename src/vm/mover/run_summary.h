// What the server's log says of a run with a virtual machine: a row when it begins and one when it ends, with
// the facts that administrators look for. Who runs it reads the same. A server that can't be told changes
// nothing of that.
//
//     BackupSummary summary(backup);
//     summary.tellBegin();
//     ...
//     summary.tellEnd(rc);
#pragma once

#include <chrono>

#include "base/messages/message_number.h"
#include "vm/mover/backup_context.h"

namespace zar {

class BackupSummary {
public:
    explicit BackupSummary(vmBackupData_t& backup) : backup_(backup) {}

    // By what the guest is held still, and which of its applications. A failure ends the backup.
    Rc tellBegin(std::u16string_view protection = u"n/a", std::u16string_view applications = u"n/a") const;
    // `noted`: why it is less than was wanted. One that is tried again has not ended.
    void tellEnd(Rc result, Rc noted = {}) const;

private:
    template <class... Inserts>
    Rc tell(VmMessageKind how, MessageNumber row, MessageNumber rowOfKind, const Inserts&... inserts) const;

    vmBackupData_t& backup_;
    const std::chrono::steady_clock::time_point begin_ = std::chrono::steady_clock::now();
};

struct RunFigures {
    std::u16string_view activity, product;
    std::int32_t code = 0;
    std::uint64_t bytes = 0, examined = 0, affected = 0, failed = 0;
};

class RestoreSummary {
public:
    // `kind`: "Hyper-V". Empty for a whole machine of this computer's host: older servers know only those.
    RestoreSummary(SessionObject& session, std::u16string_view machine, std::u16string_view kind = {});

    void tellBegin() const;
    void tellEnd(std::uint64_t bytes, Rc result) const;

protected:
    void tellEnd(const RunFigures& figures) const;

private:
    template <class... Inserts>
    void tell(std::uint8_t people, MessageNumber row, MessageNumber rowOfKind,
              const Inserts&... inserts) const;

    SessionObject& session_;
    const std::u16string machine_;
    const std::u16string_view kind_;
    std::u16string node_, signedOn_;
    const std::chrono::steady_clock::time_point begin_ = std::chrono::steady_clock::now();
};

}  // namespace zar
