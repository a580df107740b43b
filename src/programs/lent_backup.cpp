/*
 * Backs up folders, the files of a component or a whole drive of another machine, under that
 * machine's names and by its options. What is read comes first: snapshots are opened, or a drive's
 * request is made from the copy of its device. Then a copy of the options here is fitted to the
 * other machine, the operands become requests, and runBackup takes them together. For folders and
 * components a volume alias leads the reading to the snapshot's device, so the snapshots must
 * outlive the run.
 */
#include "programs/lent_backup.h"

#include <algorithm>
#include <map>
#include <memory>

#include "base/codes.h"
#include "base/win32_rc.h"
#include "c2c/wanted_detail.h"
#include "image/codes.h"
#include "localdb/codes.h"
#include "object/file_names.h"
#include "options/codes.h"
#include "options/files/option_lines.h"
#include "options/table/option_defaults.h"
#include "options/table/option_names.h"
#include "options/table/option_row.h"
#include "platform/names/path_map.h"
#include "platform/snapshots/lent_snapshot.h"
#include "platform/text/text.h"
#include "programs/backup_operands.h"
#include "programs/backup_run.h"
#include "settings/client_options.h"
#include "settings/current_options.h"
#include "settings/option_ids.h"
#include "system/paths/operands.h"
#include "system/paths/path_parsing.h"
#include "vss/drive_images.h"

namespace zar {
namespace {

// Whose files they are says what is left out, and how the others are sent. Nothing else: a rule that would
// run a command here, or that a later version has, is refused.
Rc lentOptions(const LentFrom& lent, std::shared_ptr<OptionSet>& options, std::u16string& refused) {
    options = std::make_shared<OptionSet>(*optGetCurrentOptions());
    return options->change([&](clientOptions& changed) {
        changed.asNodeName = lent.node;
        changed.offloadNodeName.clear();
        changed.encryptKey = EncryptKey::none;  // this computer's own opens nothing there
        changed.snapshotProviderFs = SnapshotProvider::none;
        changed.setBy[static_cast<std::size_t>(OptionId::snapshotProviderFs)] = optionSource::application;
        changed.preSnapshotCmd.clear();  // these are for what this one has
        changed.postSnapshotCmd.clear();
        // The copy began with the list of this machine. Unless that goes, it would have a say in
        // what is left out of the other one's files.
        changed.inclExcl.reset();
        optForget(changed, optionBy::reader);
        OptionInput input(changed);
        for (const std::u16string& rule : lent.rules) {
            // Noted before the checks, so that after a failure it names the rule that caused it.
            // After success it is just the last rule.
            refused = rule;
            const OptionRow* const option = optGetOptionName(optSplitLine(rule).name);
            if (!option || (option->use.ways & optionBy::reader) == 0) return rc::invalidParameter;
            if (const Rc rc = optSetOptionText(input, rule, optionSource::file); rc.failed()) return rc;
        }
        return rc::success;
    });
}

// The snapshots while they are read. Folders of one file system have the same.
class Snapshots {
public:
    // Opens a snapshot at the first operand that needs it, and looks in it for the folder of each:
    // two folders of one snapshot open it once, but both are checked. A snapshot that can't be
    // opened gives a translated Win32 error, a folder that it lacks pathNotFound.
    Rc open(const std::vector<AgentOperand>& operands) {
        for (const AgentOperand& operand : operands) {
            std::unique_ptr<LentSnapshot>& one = open_[operand.snapshot];
            if (!one) {
                one = std::make_unique<LentSnapshot>(operand.snapshot);
                if (const DWORD error = one->open()) return TransWin32Err(error);
            }
            if (!one->holds(operand.names.hl)) return rc::pathNotFound;
        }
        return {};
    }
    // Leads a file of the other machine into its snapshot.
    void lead(const AgentOperand& operand, fileSpec_t& file) const {
        // The name stays that of the other machine, and the alias alone points to the device here.
        // at() throws for a snapshot that open() has not taken, so open() must have succeeded
        // before.
        file.fs = operand.names.fs;
        fmUseVolAlias(file, open_.at(operand.snapshot)->device());
    }

private:
    std::map<std::string, std::unique_ptr<LentSnapshot>> open_;
};

// "\\anna-pc\c$" is C: there, and people read it so. Empty for what is no drive.
std::u16string pathThere(const ObjectNames& names) {
    // In "\\anna-pc\c$" the last backslash is at 9, so the drive is at 10 and the size must be 12.
    // A share such as "data$" is too long for that and gives nothing.
    const std::size_t drive = names.fs.rfind(u'\\') + 1;
    if (names.fs.size() != drive + 2 || names.fs.back() != u'$') return {};
    return std::u16string{names.fs[drive], u':'} + names.hl;
}

Rc folderRequest(const AgentBackup& backup, const AgentOperand& operand, const Snapshots& snapshots,
                 baSpec& request) {
    const std::u16string path = pathThere(operand.names);
    fileSpec_t spec;
    if (path.empty()) return rc::notOffered;
    if (const Rc rc = parseBackOperand(path + operand.names.ll, spec, OperandParsing::lite); rc.failed())
        return rc;
    spec.space.edit().origFsName = operand.names.fs;
    // Has to follow the parsing, which fills the spec from a path like "c:\docs" and knows nothing
    // of the snapshot.
    snapshots.lead(operand, spec);
    request = requestOf(std::move(spec), backup.type, operand.subfolders);
    request.journaled = false;
    return {};
}

// Puts all operands into one request, each as one more file description of the first component.
// The request keeps pointers to the operands and a reference to the snapshots, so both must
// outlive the run.
Rc componentRequest(const AgentBackup& backup, const Snapshots& snapshots, baSpec& request) {
    ObjEnumRequest own = *backup.lent->component;
    std::map<std::u16string, const AgentOperand*> operands;  // by where the walk begins
    std::vector<VssFiledesc>& files = own.components.front().fileList;
    for (const AgentOperand& operand : backup.operands) {
        const std::u16string path = pathThere(operand.names);
        // The first character of ll is cut off below, so that "\*" becomes "*". With fewer than
        // two there would be no name left.
        if (path.empty() || operand.names.ll.size() < 2) return rc::notOffered;
        fileSpec_t place;
        files.push_back({path, operand.names.ll.substr(1), operand.subfolders});
        if (const Rc rc = placeOf(files.back(), place); rc.failed()) return rc;
        operands[fmGetFullName(place)] = &operand;
    }
    // The place is looked up by its full name before lead() changes the file space in it. One that
    // is not in the map makes at() throw.
    own.lead = [&snapshots, operands = std::move(operands)](const baSpec&, fileSpec_t& file) {
        snapshots.lead(*operands.at(fmGetFullName(file)), file);
        return Rc();
    };
    // Copied first, for `files` refers into `own`, which the next line gives away.
    const std::u16string first = files.front().path;
    return requestOfComponents(first, std::move(own), request);
}

// A whole drive, from the copy of its device.
Rc driveRequest(const AgentBackup& backup, baSpec& request) {
    const AgentOperand& operand = backup.operands.front();
    ObjEnumRequest own = *backup.lent->component;
    const std::u16string path = pathThere(operand.names);
    const std::string device = LentSnapshot(operand.snapshot).copyOfDevice();
    fileSpec_t volume;
    if (path.empty()) return rc::notOffered;
    if (device.empty()) return rc::volumeMissing;
    if (const Rc rc = parseBackOperand(path + operand.names.ll, volume, OperandParsing::lite); rc.failed())
        return rc;
    volume.fs = operand.names.fs;
    request = requestOfDrive(volume, std::move(own));
    ImageRequest& image = request.extras.get<ImageRequest>();
    image.snapshotVolume = pathMap().toWindows(device);
    image.isLent = true;
    return {};
}

}  // namespace

Rc backUpLent(Client& client, Console& console, const AgentBackup& backup, AgentReport& report) {
    Snapshots snapshots;
    baSpec drive;
    const bool isDrive = backup.type == RequestType::vssImage;
    if (const Rc rc = isDrive ? driveRequest(backup, drive) : snapshots.open(backup.operands); rc.failed()) {
        // When holds() found no folder, the snapshot itself could be opened, and talk of an absent
        // disk would mislead.
        if (rc != rc::pathNotFound)
            console.fail("The snapshot can't be read on this machine: its disk is not here.");
        return rc;
    }
    std::shared_ptr<OptionSet> options;
    std::u16string refused;
    if (const Rc rc = lentOptions(*backup.lent, options, refused); rc.failed())
        return console.refuse(rc, "This machine can't go by a line of the options there: " + toUtf8(refused));
    (void)options->change([&](clientOptions& changed) {
        takeWantedDetail(backup.more, changed);
        return Rc();
    });
    const OwnOptions own(std::move(options));
    const bool isFolder = !backup.lent->component;
    // A component or a drive goes as a selective run whatever its type says; folders do so when
    // the type is selective, and are incremental otherwise.
    const bool compares = isFolder && backup.type != RequestType::selective;
    BackupCommand command{.type = backup.type,
                          .kind = compares ? RunKind::incremental : RunKind::selective,
                          .choose = [&](baSpec& request) {
                              request.noFiles = backup.dirsOnly;
                              request.noDirs = backup.filesOnly;
                              request.absolute =
                                  std::ranges::find(backup.more, "-absolute") != backup.more.end();
                          }};
    std::shared_ptr<std::vector<ObjEnumRequest::Figures>> figures;
    for (const AgentOperand& operand : backup.operands) {
        // The run starts after this loop, so an operand that is refused, even the last, keeps the
        // others from being sent too.
        baSpec& request = command.requests.emplace_back();
        const Rc rc = isFolder  ? folderRequest(backup, operand, snapshots, request)
                      : isDrive ? (request = std::move(drive), Rc())
                                : componentRequest(backup, snapshots, request);
        if (rc.failed()) return rc;
        if (isFolder) continue;
        figures = request.extras.get<ObjEnumRequest>().figures;
        break;  // all of them are its files
    }
    const Rc rc = runBackup(client, console, {}, command);
    if (rc.ok() && figures && !figures->empty()) report.sent(figures->front());
    return rc;
}

}  // namespace zar
