// Images that file servers make of their own file systems, and take back. The plug-in only starts the work:
//
//     baSpec request = baInitSpec(fmNewFileSpec("/vol/vol0", "", ""), RequestType::nas);
//     request.extras.get<NasRequest>().monitored = true;         the run lasts as long as the work
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "backup/backup_kind.h"
#include "image/nas/nas_object.h"
#include "image/nas/remote_monitor.h"
#include "restore/restore_kind.h"

namespace zar {

// Of a backup or a restore.
struct NasRequest {
    bool monitored = false;
    std::vector<std::u16string> files;  // that are wanted of an image; empty: all of it
};

// NAS images, whole or what has changed since the last whole one.
class NasBackup final : public BackupKind {
public:
    bool hasFileSpace() const override { return false; }  // it belongs to the file server's node
    Rc walk(baProducerCtx& ctx, baSpec& spec) override {
        return walkAsOneObject(ctx, spec, AddCode::nas, ListKind::nas);
    }
    Rc send(txnConCtx& ctx, txnSpec& spec) override;
};

class NasRestore final : public RestoreKind {
public:
    Names names() const override { return Names::none; }
    Rc buildList(restoreObj& restObj, restoreSpec& spec) override;
    // A failure is told and becomes the run's code; other requests go on.
    Rc process(restoreObj& restObj, std::span<restoreSpec* const> unit) override;
};

// An operation that the server follows. Its progress is in RequestType::monitorProcess, too.
struct FollowedOperation {
    OperationToken token;
};
class OperationFollowing final : public BackupKind {
public:
    bool hasFileSpace() const override { return false; }
    Rc walk(baProducerCtx& ctx, baSpec& spec) override {
        return walkAsOneObject(ctx, spec, AddCode::monitorProcess, ListKind::monitor);
    }
    Rc send(txnConCtx& ctx, txnSpec& spec) override;
};

// What plug-ins call with their news. The answer goes to the NAS object of the message.
void NasCallback(piNasCallbackMsg* message, piImgCallbackResp* answer);

}  // namespace zar
