// One key for all that a node has encrypted, on whatever computer it is typed.
#pragma once

#include <memory>
#include <string>
#include <utility>

#include "programs/run_output.h"

namespace zar {

class Client;
class SessionObject;

// While something comes that nobody has asked for, people hear of no more than its key. `of`: what they know
// it as, where its files' names say nothing.
class KeyOutput : public RunOutput {
public:
    explicit KeyOutput(Console& console, std::string of = {})
        : RunOutput(console, ""), console_(console), of_(std::move(of)) {}
    Rc ccOutputMsg(const QzcStatusBlock& block, QzcTaskletMsg& message) override;
    Rc ccOutputProgress(const QzcStatusBlock&) override { return {}; }
    void ccOutputFinalStats(const QzcStatusBlock&) override {}

private:
    Console& console_;
    const std::string of_;
    bool hasNone_ = false;  // and is not asked again
};

// Before a backup that would ask for a new key: where the node has encrypted files, or another one in the
// same folder, their key is asked for, tried on one of them, and good for new ones. Another key takes
// somebody who says so. Keys in use go on.
Rc useEarlierKey(Client& client, const std::shared_ptr<SessionObject>& session, Console& console);

// Where a key is kept, and there is none yet: it is chosen even if this run has nothing to encrypt, for at
// night nobody is there to type it.
void chooseFirstKey(const SessionObject& session, const Console& console, RunOutput& output);
// The same where it is not kept: machines are enciphered from their first byte.
void chooseKeyNow(const SessionObject& session, const Console& console, RunOutput& output);

}  // namespace zar
