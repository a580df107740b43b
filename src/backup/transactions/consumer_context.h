// What a consumer thread works with, handed to every step of sending a transaction.
#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "backup/sending/consumer_dedup.h"
#include "backup/sending/packing_tools.h"
#include "backup/transactions/confirm_settings.h"
#include "backup/transactions/func_spec_info.h"
#include "base/answer.h"
#include "base/rc.h"
#include "base/threads/crew.h"
#include "settings/client_options.h"
#include "settings/current_options.h"
#include "status/tasklet_status.h"

namespace zar {

class SessionObject;
class dcObj;
class QzcBackupController;

struct txnConCtx {
    txnConCtx(QzcBackupController& controller, std::shared_ptr<QzcTaskletStatus> tasklet)
        : controller(controller), tasklet(std::move(tasklet)) {}

    void use(std::shared_ptr<SessionObject> other) {
        session = std::move(other);
        confirm = session ? std::make_unique<dsConfirmSettings>(*session) : nullptr;
    }

    QzcBackupController& controller;
    const std::shared_ptr<QzcTaskletStatus> tasklet;
    const Options options = optGetCurrentOptions();

    std::shared_ptr<SessionObject> session;  // null while transactions are only finished
    std::unique_ptr<dsConfirmSettings> confirm;
    ToolBox tools;
    Crew readers{u"file reader", 4};
    std::unique_ptr<ConsumerDedup> dedup;  // null: objects go whole
    std::shared_ptr<dcObj> deltas;         // likewise

    // Objects that the server had no room for. Some may be left out while others are stored.
    struct {
        std::uint32_t skips = 0;  // that no commit has made up for
        std::uint64_t committedBytes = 0;
        std::uint32_t committedObjects = 0;
        bool happened = false;
    } noSpace;

    // Waiting for a volume to be mounted: what the user answered, or is to be asked.
    Rc mountAnswer = options->tapePrompt ? answer::askForVolume : answer::waitForVolume;
    bool mountAsked = false;  // in this server transaction

    bool noNotes = false;  // no sealed note could be written

    // Requests that are over and have sent nothing: the server hears of many at once (noteEnded).
    bool gathersEnded = false;
    std::vector<funcSpecPtr> ended;
};

}  // namespace zar
