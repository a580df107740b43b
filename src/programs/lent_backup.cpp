#include "programs/lent_backup.h"

#include "base/win32_rc.h"
#include "object/file_names.h"
#include "options/option_lines.h"
#include "platform/snapshots/lent_snapshot.h"
#include "programs/backup_run.h"
#include "settings/current_options.h"
#include "system/operands.h"
#include "system/path_parsing.h"

namespace zar {
namespace {

// Whose files they are says what is left out.
std::shared_ptr<OptionSet> optionsOf(const LentFolder& lent) {
    auto options = std::make_shared<OptionSet>(*optGetCurrentOptions());
    (void)options->change([&](clientOptions& changed) {
        changed.asNodeName = lent.node;
        changed.offloadNodeName.clear();
        changed.snapshotProviderFs = SnapshotProvider::none;
        changed.setBy[static_cast<std::size_t>(OptionId::snapshotProviderFs)] = optionSource::application;
        changed.inclExcl.reset();
        OptionInput input(changed);
        for (const std::u16string& rule : lent.rules) {
            const SplitOptionLine line = optSplitLine(rule);
            if (!line.name.starts_with(u"INCLUDE") && !line.name.starts_with(u"EXCLUDE"))
                return rc::invalidParameter;
            if (const Rc rc = optSetOptionText(input, rule, optionSource::file); rc.failed()) return rc;
        }
        return rc::success;
    });
    return options;
}

// "\\anna-pc\c$" is C: there, and people read it so.
Rc namesOf(const ObjectNames& names, const std::u16string& device, fileSpec_t& spec) {
    const std::size_t drive = names.fs.rfind(u'\\') + 1;
    if (names.fs.size() != drive + 2 || names.fs.back() != u'$') return rc::notOffered;
    const std::u16string path = std::u16string{names.fs[drive], u':'} + names.hl + names.ll;
    if (const Rc rc = parseBackOperand(path, spec, OperandParsing::lite); rc.failed()) return rc;
    spec.fs = names.fs;
    FileSpaceFacts& space = spec.space.edit();
    space.origFsName = names.fs;
    space.volAlias = device;
    space.volAliasId = 1;
    fmSetSpecUseVolAlias(spec, true);
    return {};
}

}  // namespace

Rc backUpLent(Client& client, Console& console, const AgentBackup& backup) {
    LentSnapshot snapshot(backup.lent->snapshot);
    if (const DWORD error = snapshot.open()) {
        console.fail("The snapshot can't be read on this machine: its disk is not here.");
        return TransWin32Err(error);
    }
    const OwnOptions own(optionsOf(*backup.lent));
    BackupCommand command{backup.type,
                          backup.type == RequestType::selective ? RunKind::selective : RunKind::incremental};
    for (const AgentOperand& operand : backup.operands) {
        fileSpec_t spec;
        if (const Rc rc = namesOf(operand.names, snapshot.device(), spec); rc.failed()) return rc;
        baSpec request = requestOf(std::move(spec), backup.type, operand.subfolders);
        request.journaled = false;
        command.requests.push_back(std::move(request));
    }
    command.choose = [&](baSpec& request) {
        request.noFiles = backup.dirsOnly;
        request.noDirs = backup.filesOnly;
    };
    return runBackup(client, console, {}, command);
}

}  // namespace zar
