#include "archive/archive_backup.h"

#include <algorithm>
#include <string>
#include <vector>

#include "archive/codes.h"
#include "backup/sending/send_context.h"
#include "backup/transactions/producer_context.h"
#include "backup/walk/operand_walk.h"
#include "base/codes.h"
#include "base/messages/messages.h"
#include "filedata/followed_links.h"
#include "object/file_names.h"
#include "platform/files/links.h"
#include "settings/client_options.h"
#include "verbs/archive_inserts.h"
#include "verbs/archive_updates.h"

namespace zar {
namespace {

class ArchiveWalk final : public OperandWalk {
public:
    ArchiveWalk(baProducerCtx& ctx, baSpec& spec) : OperandWalk(ctx, spec, OperationKind::archive) {
        const auto* const request = spec.extras.find<ArchiveRequest>();
        deletes_ = request && request->deleteFiles;
        if (deletes_ && !options_->configDir.empty()) keep(followLinks(options_->configDir));
    }
    Rc archive() { return run(ListKind::archive); }

private:
    Rc prepare() override {
        sendMissingParents(true);
        return {};
    }
    Rc compare(const fileSpec_t& directory, Listing& listing) override {
        if (deletes_ && holdsBackups(listing)) keep(fmGetRealPathName(directory));
        if (!spec_.noDirs)
            if (const Rc rc = compareEach(directory, listing.directories); rc.failed()) return rc;
        return spec_.noFiles ? Rc() : compareEach(directory, listing.files);
    }
    Rc compareAlone(const fileSpec_t& object, DirEntry& entry) override {
        Rc rc;
        if (isUnusable(object, entry, rc)) return rc;
        if (rc = inspect(object, entry.attrib); rc.failed()) return rc;
        if (!baNameMatchesOperand(entry.name) || migrated_.leavesOut(object, entry.attrib)) return {};
        if (psIsParvexStubFile(entry.attrib))
            if (rc = migrated_.psParvexTor(object); rc.failed()) return putOff(object, rc);
        fileSpec_t held = object;
        return holdOpen(held, entry, rc) ? queue(held, entry.attrib) : rc;
    }
    Rc queueMigrated(const fileSpec_t& stub, DirEntry& entry) override { return queue(stub, entry.attrib); }

    Rc queue(const fileSpec_t& found, attrib_t attrib) {
        fileSpec_t object = found;
        if (followsLinks_ && attrib.dep.bVolMountPoint) (void)followLink(object, attrib);
        const AddCode code = codeOf(found, attrib);
        if (const Rc rc = ctx_.list.tlArchObj(code, spec_, attrib, object); rc.failed()) return rc;
        if (code == AddCode::archiveDirectory) noteKnownDirectory(found);
        return {};
    }

    AddCode codeOf(const fileSpec_t& found, const attrib_t& attrib) {
        const auto goes = [&] { return deletes_ && !isOwn(found) && isKept(attrib); };
        if (objectType::isForeignLink(attrib.type))
            return goes() ? AddCode::archiveLinkAndDelete : AddCode::archiveLink;
        if (objectType::isDirectory(attrib.type)) return AddCode::archiveDirectory;
        return goes() ? AddCode::archiveFileAndDelete : AddCode::archiveFile;
    }

    // Options and keys, without which nobody comes to the archive; and backups of whomever, for the archive
    // itself may lie among them.
    bool isOwn(const fileSpec_t& object) const {
        const std::u16string name = fmGetRealFullName(object);
        return std::ranges::any_of(kept_, [&](const auto& folder) { return name.starts_with(folder); });
    }
    static bool holdsBackups(const Listing& listing) {
        const auto has = [](const auto& entries, std::u16string_view name) {
            return std::ranges::any_of(entries, [&](const auto& entry) { return nameOf(*entry) == name; });
        };
        return has(listing.files.entries, u"\\catalogue.db") && has(listing.files.entries, u"\\key") &&
               has(listing.directories, u"\\data");
    }
    void keep(std::u16string folder) {
        if (!folder.ends_with(u'\\')) folder += u'\\';
        kept_.push_back(std::move(folder));
    }

    // An archive of no days may be gone at once.
    bool isKept(const attrib_t& attrib) {
        constexpr std::uint8_t fromEvent = 1;
        const CopyGroup* const group =
            attrib.mgmtClass && attrib.mgmtClass->archive ? &*attrib.mgmtClass->archive : nullptr;
        if (!group || group->retainVersion != 0 || group->retentionInit == fromEvent) return true;
        if (std::exchange(isTold_, true)) return false;
        tellWarning(
            formatText(u"Files of the class %s are archived, but stay here: it keeps archives for 0 days.",
                       attrib.mgmtClass->name));
        return false;
    }

    bool deletes_ = false, isTold_ = false;
    std::vector<std::u16string> kept_;  // folders in which nothing is deleted
    const bool followsLinks_ = options_->archSymlinkAsFile;
};

}  // namespace

Rc ArchiveBackup::prepare(baProducerCtx&, baSpec& spec) {
    const std::u16string& description = spec.extras.get<ArchiveRequest>().description;
    return description.find_first_of(u"*?") == description.npos ? rc::success : rc::descriptionPattern;
}

Rc ArchiveBackup::walk(baProducerCtx& ctx, baSpec& spec) {
    return ArchiveWalk(ctx, spec).archive();
}

Rc ArchiveBackup::tellServer(const SendContext& context, TxnItem& item, const ObjectHeader& header) {
    using Verb = AddCodeRow::Verb;
    SessionObject& session = *context.session;
    const ArchiveRecord& archive = item.extras.get<ArchiveRecord>();
    switch (rowOf(item.kind).verb) {
        case Verb::archIns:
            return cuArchIns(session, {.spec = header.names,
                                       .objType = header.type,
                                       .mgmtClass = item.attrib.mcNum,
                                       .copyGroup = item.attrib.cgNum,
                                       .description = archive.description,
                                       .objInfo = header.objInfo,
                                       .sizeEstimate = header.sizeEstimate,
                                       .mountWait = item.mountWait});
        case Verb::archUpd:
            return cuArchUpd(session, {.versionId = archive.objectId, .actions = archiveUpdate::renew});
        case Verb::archDel:
            return cuArchDel(session, archive.objectId);
        default:
            return BackupKind::tellServer(context, item, header);
    }
}

}  // namespace zar
