// Databases of groupware servers, saved and brought back by their plug-in:
//
//     fileSpec_t server;
//     rc = ParseTqkOperand(u"\\mail\\*", server);
//     baSpec request = baInitSpec(server, RequestType::groupware);
//     request.extras.get<GroupwareRequest>().databases = {u"mail\\anna.nsf", u"mail\\ben.nsf"};
#pragma once

#include <string>
#include <vector>

#include "backup/backup_kind.h"
#include "image/groupware/groupware_object.h"
#include "restore/restore_kind.h"

namespace zar {

// What operation and value mean is the plug-in's.
struct GroupwareRequest {
    std::u16string argument;  // for its beginning
    std::uint32_t operation = 0;
    std::uint64_t value = 0;
    std::vector<std::u16string> databases;
};
struct GroupwareRestoreRequest {
    std::u16string argument;
    std::vector<TqkReceiving> databases;
};

class GroupwareBackup final : public BackupKind {
public:
    bool hasFileSpace() const override { return false; }
    Rc walk(baProducerCtx& ctx, baSpec& spec) override {
        return walkAsOneObject(ctx, spec, AddCode::groupware);
    }
    // A database that fails is told of, and does not stop the others.
    Rc send(txnConCtx& ctx, txnSpec& spec) override;
};

class GroupwareRestore final : public RestoreKind {
public:
    Names names() const override { return Names::none; }
    Rc buildList(restoreObj& restObj, restoreSpec& spec) override;
    Rc process(restoreObj& restObj, std::span<restoreSpec* const> unit) override;
};

}  // namespace zar
