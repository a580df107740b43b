/*
 * Backs up components as groups of files, each compared with the group that the server holds from
 * before. For one component the former members are read, then its files are walked: what is new or
 * changed is queued for the new group, what is unchanged is marked in former_. The marked ones are
 * then assigned to the new group by their ids, or walked once more and sent where that can't be
 * done. The functions at the end build the request, send members with their file space in the
 * path, and report files that an earlier group had and this machine has not.
 */
#include "backup/groups/component_files.h"

#include <algorithm>
#include <unordered_map>

#include "backup/groups/group_files.h"
#include "backup/groups/group_leaders.h"
#include "backup/groups/vss_groups.h"
#include "backup/object_news.h"
#include "backup/sending/send_context.h"
#include "backup/sending/send_decisions.h"
#include "backup/transactions/consumer_context.h"
#include "backup/transactions/producer_context.h"
#include "backup/walk/operand_walk.h"
#include "base/codes.h"
#include "base/files/log_file.h"
#include "base/messages/messages.h"
#include "base/text/dates.h"
#include "base/text/display_numbers.h"
#include "base/text/name_tests.h"
#include "base/text/strings.h"
#include "base/trace/trace.h"
#include "filedata/attributes/attribute_comparison.h"
#include "filedata/attributes/attribute_reading.h"
#include "filedata/followed_links.h"
#include "filedata/object_names.h"
#include "object/file_names.h"
#include "options/policy/policy_object.h"
#include "platform/names/path_map.h"
#include "session/conversation/server_events.h"
#include "session/session.h"
#include "settings/client_options.h"
#include "settings/option_ids.h"
#include "system/paths/operands.h"
#include "verbs/backup_answers.h"

namespace zar {
namespace {

// File systems note the time of a write in steps. Who wrote twice within one may have changed a file
// behind the snapshot without a trace: what was young then is sent again.
constexpr std::int64_t youngSeconds = 2;

// Somebody has asked for every word.
bool isVerbose(const clientOptions& options) {
    return options.verbose && options.setBy[static_cast<std::size_t>(OptionId::verbose)] != 0;
}

// component_ and figures_ are set anew for each component, former_ whenever its former group is
// read, and files_ for each description in it. The comparing methods read all of them, so they
// work only below walkObjects and enter.
class ComponentWalk final : public OperandWalk {
public:
    ComponentWalk(baProducerCtx& ctx, baSpec& spec)
        : OperandWalk(ctx, spec, OperationKind::group), own_(spec.extras.get<ObjEnumRequest>()) {}
    Rc backUp() { return run(ListKind::backup); }

private:
    // A member of the former group. The mark starts as false, so a file that the walk never meets,
    // since it was deleted, is not taken over and drops out of the new group.
    struct Former {
        attrib_t attrib;
        std::uint64_t id;
        bool isSame = false;  // the file is as it was
    };

    Rc walkObjects() override;
    Rc walkComponent();
    void markFormer(const std::vector<VssFiledesc>& list, bool isSame);
    Rc walkFiles(const std::vector<VssFiledesc>& list);
    Rc readFormerGroup();
    Rc takeOver();
    Rc join(const std::vector<std::uint64_t>& same);
    Rc enter(const VssFiledesc& files);
    Rc visit(const fileSpec_t& place, DirEntry& entry);
    void bindToGroup(attrib_t& attrib) const;
    Rc lead(const VssFiledesc& files, fileSpec_t& place);

    Rc compare(const fileSpec_t& directory, Listing& listing) override;
    Rc compareAlone(const fileSpec_t& object, DirEntry& entry) override;
    void notRead(const fileSpec_t& directory) override;
    bool isLeftOut(const fileSpec_t& directory, std::u16string_view name, bool isDirectory) const;
    bool isChanged(const Former& former, std::u16string_view path, attrib_t& attrib) const;
    bool isAbsolute(const attrib_t& attrib) const;
    bool liesReadable(const Former& former, const fileSpec_t& object, const attrib_t& attrib) const;
    // Both have to agree: the component bears errors, and the user lets missing files be skipped.
    bool mayMiss() const {
        return component_->continueOnError && ctx_.session->options()->skipMissingSysWFiles;
    }

    ObjEnumRequest& own_;
    const objEnum* component_ = nullptr;
    const VssFiledesc* files_ = nullptr;
    // The keys have the form that groupFileKey makes. A lookup with a path put together in another
    // way would miss, and the file would be sent as new.
    std::unordered_map<std::u16string, Former> former_;
    dsDate young_;            // what was written from then on
    bool sendsSame_ = false;  // the second walk: for what could not be taken over
    ObjEnumRequest::Figures figures_;
};

Rc ComponentWalk::walkObjects() {
    for (const objEnum& component : own_.components) {
        component_ = &component;
        figures_ = {};
        // A transaction is for one group.
        Rc rc = ctx_.list.tlQueueCurrent();
        ctx_.list.tlSetGroup(component.groupId);
        if (rc.ok()) rc = walkComponent();
        if (rc.ok()) rc = ctx_.list.tlQueueCurrent();
        // Done after a failure, too, so that nothing queued later lands in this group.
        ctx_.list.tlSetGroup(0);
        if (rc.failed()) return rc;
        // One entry for each finished component, in their order. After a failure there are fewer
        // entries than components.
        own_.figures->push_back(figures_);
        ZAR_TRACE(TR_GROUPS, "PrivObjEnumBack(): '%s' of '%s': %llu objects, %llu of them are sent\n",
                  component.componentName, component.writerName, figures_.objects, figures_.sent);
    }
    return {};
}

// Without a connection the walk ends here. If the former group can't be read for another reason,
// only the comparison is lost: each file that is met then counts as new.
Rc ComponentWalk::walkComponent() {
    const Rc rc = readFormerGroup();
    if (isCommFailure(rc)) return rc;
    if (rc.failed()) former_.clear();  // then all of it is sent
    if (!component_->asBefore.empty()) {
        // The order matters. With C:\data as before and C:\data\logs in the list to compare,
        // everything below C:\data is marked first, then the logs lose their mark and have to earn
        // it again.
        markFormer(component_->asBefore, true);
        markFormer(component_->fileList, false);  // they may lie in folders of the others
    }
    Rc walked = walkFiles(component_->fileList);
    // With former_ cleared, the marks of these files are gone as well, so they have to be walked
    // and sent like the others.
    if (walked.ok() && rc.failed()) walked = walkFiles(component_->asBefore);
    return walked.ok() ? takeOver() : walked;
}

void ComponentWalk::markFormer(const std::vector<VssFiledesc>& list, bool isSame) {
    for (const VssFiledesc& files : list) {
        // A pattern means only some of its folder.
        const bool isWhole = files.recursive || files.isOneFile();
        // A pattern may set marks but takes none away: the walk would not meet the other files of
        // that folder, and so could not mark them again.
        if (fileSpec_t place; (isSame || isWhole) && placeOf(files, place).ok()) {
            const std::u16string key = groupFileKey(fmGetRealFsName(place), place.hl.view(), place.ll.view());
            for (auto& [name, former] : former_)
                if (isWithin(name, key)) former.isSame = isSame;
        }
    }
}

Rc ComponentWalk::walkFiles(const std::vector<VssFiledesc>& list) {
    for (const VssFiledesc& files : list)
        if (const Rc rc = enter(files); rc.failed()) return rc;
    return {};
}

// What has not changed need not travel.
Rc ComponentWalk::takeOver() {
    std::vector<std::uint64_t> same;
    for (const auto& [name, former] : former_)
        if (former.isSame) same.push_back(former.id);
    if (same.empty()) return {};
    std::ranges::sort(same);
    // A component that goes as a whole may join only if nothing of it was sent. When 1 of its 300
    // files has changed, the other 299 are not assigned but sent in the second walk.
    if (!component_->allOrNothing || figures_.sent == 0) {
        const Rc rc = join(same);
        if (rc.ok() && options_->verbose) nlPrintf(14085, utFormatUInt64(same.size()));
        // A refusal by the server is logged and the files are sent instead. A broken connection is
        // returned, for the second walk would need it.
        if (rc.ok() || isCommFailure(rc)) return rc;
        (void)errorLogWrite(nlMsgTextW(14086, component_->writerName, component_->componentName, rc));
    }
    // In this walk compareAlone queues just the files that still bear the mark, so those sent in
    // the first one don't travel twice. Both lists are walked, since marked files may lie under
    // either.
    sendsSame_ = true;
    Rc rc = walkFiles(component_->fileList);
    if (rc.ok()) rc = walkFiles(component_->asBefore);
    sendsSame_ = false;
    return rc;
}

Rc ComponentWalk::join(const std::vector<std::uint64_t>& same) {
    const std::uint64_t group = component_->groupId, parent = component_->parentGroupId,
                        former = component_->serverGroupId;
    const auto lock = ctx_.list.tlLockSessionTimed();
    SessionObject& session = *ctx_.session;
    // If the group has a parent, nothing was sent and all former members are the same, the former
    // group as a whole can stand in for the new one. With 300 of 300 unchanged that is one
    // assignment; with 299 the members are assigned one by one.
    if (parent == 0 || figures_.sent > 0 || same.size() != former_.size())
        return baAssignMembersToGroup(session, groupType::peer, group, same);
    // The former group is joined to the parent before the new one is taken out: a failure in
    // between leaves the parent with both rather than with neither.
    Rc rc = baAssignMembersToGroup(session, groupType::peer, parent, {&former, 1});
    if (rc.ok()) rc = baRemoveMemberFromGroup(session, groupType::peer, parent, group);
    if (rc.ok()) (void)GroupRecoveryProcess(session, group);  // servers may refuse that
    return rc;
}

Rc ComponentWalk::readFormerGroup() {
    former_.clear();
    // No former group is no error: former_ stays empty, and each file that is met is sent.
    if (component_->serverGroupId == 0) return {};
    // For a group of 12:00:10 this is 12:00:08, and a file written at or after that time counts as
    // young.
    young_ = dateFromTime(dateToTime(component_->serverGroupDate) - youngSeconds);
    const auto lock = ctx_.list.tlLockSessionTimed();
    return listGroupFiles(*ctx_.session, own_.fsID, component_->serverGroupId,
                          [&](const std::u16string& name, const BackupObject& object) {
                              // Should a name be listed twice, the later entry holds.
                              former_.insert_or_assign(name, Former{object.attrib, object.record.objId});
                          });
}

// Where they are read: the live files, or the snapshot of their drive. After a failure what it is about.
Rc ComponentWalk::lead(const VssFiledesc& files, fileSpec_t& place) {
    fileSpec_t behind;
    Rc rc = placeOf(files, place);
    if (rc.ok() && !files.alternate.empty()) rc = placeToReadOf(files, behind);
    if (rc.failed()) {
        // The caller hands the place to fail, so it is filled from the description even though it
        // could not be parsed.
        place = objectAt({}, u'\\' + files.path);
        ZAR_TRACE(TR_GROUPS, "parseBackOperand for file '%s' failed: %d\n", files.path, rc);
        return rc;
    }
    FileSpaceFacts& space = place.space.edit();
    space.origFsName = own_.fsName;
    space.fsCSType = 1;
    place.fsID = own_.fsID;
    place.realFSInHl = true;
    place.objType = component_->systemObject;
    const bool isLed = component_->fromSnapshot && own_.lead;
    // Without an alternate path the place itself is led to the snapshot. With one, the place keeps
    // the name under which the file is stored, and the alternate place is led and then linked
    // behind it.
    if (files.alternate.empty()) return isLed ? own_.lead(spec_, place) : Rc();
    if (isLed) rc = own_.lead(spec_, behind);
    return rc.ok() && !leadLinkTo(place, behind) ? rc::notFound : rc;
}

Rc ComponentWalk::enter(const VssFiledesc& files) {
    files_ = &files;
    fileSpec_t place;
    if (const Rc rc = lead(files, place); rc.failed()) return fail(place, rc);
    spec_.subdirs = files.recursive;
    DirEntry entry;
    // One file is visited and that is all. A folder with the pattern * is visited itself and then
    // walked; with *.log it is walked, but does not become a member itself.
    const bool isFile = files.isOneFile();
    entry.name = place.ll;
    if (const Rc rc = fioGetAttrib(place, entry.attrib); rc.failed()) {
        // Only a place that is not there may be passed over. Other errors, such as denied access,
        // go to fail even when gaps are allowed.
        if (!mayMiss() || rc != rc::notFound) return fail(place, rc);
        nlPrintf(5279, typedPathOf(fmGetRealFullName(place)));
        return {};
    }
    // Its own attributes belong to what is backed up as a whole.
    if (isFile || files.filespec == u"*")
        if (const Rc rc = visit(place, entry); rc.failed()) return rc;
    return isFile ? rc::success : walkInto(place, entry);
}

Rc ComponentWalk::visit(const fileSpec_t& place, DirEntry& entry) {
    const BindRulesPtr rules = ctx_.session->policy->rules();
    const std::u16string path = fmGetRealFullName(place);
    if (component_->fileKind) entry.attrib.dep.objFileType = component_->fileKind(files_->fullName());
    entry.isDirectory() ? pbDirEntryBind(*rules, path, entry.attrib, kind_)
                        : pbFileBind(*rules, path, entry.attrib, kind_);
    if (!entry.isDirectory() && isExcluded(pbDecision(entry.attrib))) return {};  // as keys of ours are
    return compareAlone(place, entry);
}

// --- Objects ---

bool ComponentWalk::isLeftOut(const fileSpec_t& directory, std::u16string_view name, bool isDirectory) const {
    // Names start with a backslash, which patterns don't have: \system.log is compared as
    // system.log. An empty name must not come here.
    name.remove_prefix(1);
    const auto fits = [&](std::u16string_view pattern) {
        return pattern == u"*" || StrWildMatch(name, pattern, u'*', u'?', !fioFsIsCaseSensitive(directory));
    };
    // Folders are not held against the pattern: with *.log a subfolder named old must still be
    // walked for the logs in it.
    if (!isDirectory && !fits(files_->filespec)) return true;
    if (name.starts_with(u"$KRV")) return true;  // a temporary file of ours
    const std::u16string place = fmGetRealVolume(directory) + directory.hl.str();
    return std::ranges::any_of(component_->excludeList, [&](const VssFiledesc& excluded) {
        // An exclusion of *.tmp in C:\data leaves C:\data\old alone unless it is recursive.
        const bool isThere = excluded.recursive ? isWithin(place, excluded.path) : place == excluded.path;
        return isThere && fits(excluded.filespec);
    });
}

Rc ComponentWalk::compare(const fileSpec_t& directory, Listing& listing) {
    std::erase_if(listing.directories, [&](const std::unique_ptr<DirEntry>& entry) {
        return isLeftOut(directory, entry->name, entry->isDirectory());
    });
    std::erase_if(listing.files.entries,
                  [&](const FileEntry::Ptr& file) { return isLeftOut(directory, file->name(), false); });
    // Without recursion the subfolders are not compared, and so don't join the group; the files of
    // this folder still do.
    if (files_->recursive)
        if (const Rc rc = compareEach(directory, listing.directories); rc.failed()) return rc;
    return compareEach(directory, listing.files);
}

// What lies there is in the new group as it was in the former one.
void ComponentWalk::notRead(const fileSpec_t& directory) {
    // The closing backslash keeps neighbours apart: what lies in \data is meant, not what lies in
    // \database.
    const std::u16string inside = groupFileKey(fmGetRealFsName(directory), directory.hl.view(), u"\\");
    for (auto& [name, former] : former_)
        if (name.starts_with(inside)) former.isSame = true;
}

// What belongs together expires together.
void ComponentWalk::bindToGroup(attrib_t& attrib) const {
    // A component without a copy group leaves its files with the classes that the rules gave them.
    if (component_->copyGroup == 0) return;
    const PolicySetPtr policy = ctx_.session->policy->psqGetPolicySet();
    attrib.mcNum = component_->mgmtClass;
    attrib.cgNum = component_->copyGroup;
    attrib.mgmtClass = sharedClass(policy, psqGetMCByNumber(policy.get(), component_->mgmtClass));
}

// Windows writes these at all times: they alone are no reason to send a whole component.
bool isAlwaysWritten(std::u16string_view path) {
    const auto fits = [&](std::u16string_view name) { return StrWildMatch(path, name, u'*', u'?', true); };
    return fits(u"*\\system32\\catroot2\\*") ||
           (!testFlag(TEST_DISABLESKIPWPAFILES) &&
            fits(u"*7b296fb0-376b-497e-b012-9c450e1b7327-2p-?.c7483456-a289-439d-8115-601632d005a0*"));
}

bool ComponentWalk::isChanged(const Former& former, std::u16string_view path, attrib_t& attrib) const {
    const std::optional<dsDate> written = fioGetAttribDate(attrib, AttribTime::lastWrite, true);
    // A file without a readable time of writing counts as young, so it is sent rather than taken
    // over on trust.
    const bool isYoung = !written || *written >= young_;
    const bool isFile = objectType::isFile(attrib.type);
    // Has to stand before the test of age, which such files would fail nearly each time. Without
    // allOrNothing they are treated like any other file.
    if (component_->allOrNothing && isFile && isAlwaysWritten(path)) return false;
    // Windows keeps event logs open, and their attributes as they were.
    if (isFile && (isYoung || StrWildMatch(path, u"*.evtx", u'*', u'?', true))) return true;
    // Folders come here even when they are young: for them the attributes alone decide.
    const bool changed = fioCmpAttribs(former.attrib, attrib) != AttribChange::equal;
    // Whatever the comparison left in it, a file that gets this far is not queued with this flag
    // set.
    attrib.attrOnly = false;
    return changed;
}

// The copy group's mode holds as it does for other files. Its frequency does not: files of a component belong
// together, and a program may remove its logs once they are backed up.
bool ComponentWalk::isAbsolute(const attrib_t& attrib) const {
    // There may be no copy group; then only the request can ask for an absolute backup.
    const CopyGroup* const group = copyGroupOf(attrib, AddCodeRow::Group::backup);
    return spec_.absolute || (group && copiesAlways(*group));
}

// Stored before a line enciphered it, or by somebody without the key.
bool ComponentWalk::liesReadable(const Former& former, const fileSpec_t& object,
                                 const attrib_t& attrib) const {
    // Such a file is sent again although it did not change: taking it over would keep the
    // unenciphered copy in the new group.
    return objectType::isFile(attrib.type) && former.attrib.encrAlg == EncrAlg::none &&
           !fioAttribIsEncrypted(attrib) && isToBeEnciphered(*options_, object, attrib);
}

Rc ComponentWalk::compareAlone(const fileSpec_t& object, DirEntry& entry) {
    Rc rc;
    if (isUnusable(object, entry, rc)) return rc;
    if (rc = inspect(object, entry.attrib); rc.failed()) return rc;
    // Before isAbsolute, which reads the copy group that is set here.
    bindToGroup(entry.attrib);
    const auto former =
        former_.find(groupFileKey(fmGetRealFsName(object), object.hl.view(), object.ll.view()));
    if (sendsSame_) {
        // Files met here that have no mark were sent in the first walk already.
        if (former == former_.end() || !former->second.isSame) return {};
        ++figures_.sent;
        return baQueueObject(object, entry);
    }
    constexpr std::uint64_t betweenNews = 500;
    ++figures_.objects;
    // With a former group many files pass without being sent, so progress is told at 500, 1000,
    // 1500 and so on.
    if (!former_.empty() && isVerbose(*options_) && figures_.objects % betweenNews == 0)
        nlPrintf(1899, utFormatUInt64(figures_.objects));
    figures_.bytes += entry.attrib.fileSize;
    // Only the figures are wanted: the file is counted, but neither queued nor marked.
    if (component_->sizeOnly) return {};
    // The search result is tested first, since the tests behind it read the former member.
    if (former == former_.end() || isAbsolute(entry.attrib) ||
        liesReadable(former->second, object, entry.attrib) ||
        isChanged(former->second, fmGetRealFullName(object), entry.attrib)) {
        if (former != former_.end()) former->second.isSame = false;  // a pattern may have it among others
        ++figures_.sent;
        return baQueueObject(object, entry);
    }
    // Only marked here; the server hears of it in takeOver. If a is unchanged, b rewritten and c
    // deleted, a is assigned by its id, b is sent and c is in neither set.
    former->second.isSame = true;
    return ctx_.tasklet->ccBackStatusCallbackRoutine(BackupNews::assigned, eventOf(object, entry.attrib));
}

}  // namespace

Rc psBaObjEnum(baProducerCtx& ctx, baSpec& spec) {
    return ComponentWalk(ctx, spec).backUp();
}

Rc requestOfComponents(std::u16string_view path, ObjEnumRequest own, baSpec& request) {
    fileSpec_t drive;
    if (const Rc rc = parseBackOperand(path, drive); rc.failed()) return rc;
    request = baInitSpec(drive, RequestType::vssGroup);
    request.fileSpec.space.edit().origFsName = own.fsName;
    request.fileSpec.ll = u"\\*";
    request.fileSpec.fsID = own.fsID;
    request.solveSparse = false;
    // Moved last, as the name and number of the file space are read from it above.
    request.extras.get<ObjEnumRequest>() = std::move(own);
    return {};
}

static Rc parsePlace(std::u16string operand, fileSpec_t& place) {
    if (operand.ends_with(u'\\') && operand.size() > 3) operand.pop_back();
    if (operand.size() == 2) operand += u'\\';
    const Rc rc = parseBackOperand(operand, place);
    // A bare drive is parsed as all that lies in its root. An operand that ends in * does mean
    // that, and stays as it is.
    const bool isDrive = place.hl.empty() && place.ll == u"\\*" && !operand.ends_with(u'*');
    if (isDrive) place.ll = u"\\";  // itself, not what lies in it
    return rc;
}

Rc placeOf(const VssFiledesc& files, fileSpec_t& place) {
    return parsePlace(files.place(), place);
}

Rc placeToReadOf(const VssFiledesc& files, fileSpec_t& place) {
    return parsePlace(files.placeToRead(), place);
}

ComponentFileKind::ComponentFileKind() : FileKind(psBaObjEnum) {}

// Members have the file space that they come from in front of their path.
Rc ComponentFileKind::tellServer(const SendContext& context, TxnItem& item, const ObjectHeader& header) {
    if (rowOf(item.kind).verb != AddCodeRow::Verb::backIns)
        return FileKind::tellServer(context, item, header);
    BackupInsert insert = insertOf(item, header);
    insert.fsNameInPath = true;
    const auto* const own = context.funcSpec.request.extras.find<ObjEnumRequest>();
    // The results of all members with data are gathered in one value by OR, before the insert is
    // sent and whatever comes of it.
    if (own && rowOf(item.kind).hasData) *own->result |= vssResultOf(item.attrib);
    return cuBackIns(*context.session, insert);
}

Rc ComponentFileKind::complete(txnConCtx& ctx, funcSpecInfo& funcSpec) {
    const auto* const own = funcSpec.request.extras.find<ObjEnumRequest>();
    return own && own->sent ? own->sent(ctx, funcSpec) : Rc();
}

// --- What this machine has not any more ---

namespace {

Rc findLost(SessionObject& session, std::uint32_t fsID, std::uint64_t group,
            const std::vector<VssFiledesc>& gone, std::vector<std::u16string>& lost) {
    if (gone.empty() || group == 0) return {};
    struct Wanted {
        std::u16string key;
        bool wasThere = false;
    };
    std::vector<Wanted> wanted;
    for (const VssFiledesc& files : gone) {
        fileSpec_t place;
        const bool isKnown = placeOf(files, place).ok();
        // A path that can't be parsed can't be looked up either. It counts as having been there,
        // so that it is reported rather than passed over in silence.
        wanted.push_back(
            {isKnown ? groupFileKey(fmGetRealFsName(place), place.hl.view(), place.ll.view()) : u"",
             !isKnown});
    }
    const Rc rc = listGroupFiles(session, fsID, group, [&](const std::u16string& name, const BackupObject&) {
        for (Wanted& one : wanted) one.wasThere = one.wasThere || isWithin(name, one.key);
    });
    // Filled even if the listing broke off, but checkLost then returns the error before it reports
    // any of them.
    for (std::size_t i = 0; i < gone.size(); ++i)
        if (wanted[i].wasThere) lost.push_back(gone[i].fullName());
    return rc;
}

}  // namespace

Rc checkLost(SessionObject& session, const objEnum& component, std::uint32_t fsID, std::uint64_t lastGroup,
             const std::vector<VssFiledesc>& gone, std::vector<std::u16string>& lost) {
    if (const Rc rc = findLost(session, fsID, lastGroup, gone, lost); rc.failed()) return rc;
    for (const std::u16string& path : lost) {
        const std::u16string title = component.writerName + u' ' + component.componentName;
        nlPrintf(14251, title, typedPathOf(path));
        static_cast<void>(cuLogEvent(eventTo::server, &session, 14251, title, typedPathOf(path)));
    }
    // With two lost files both are reported first, here and to the server; then the result is
    // notFound, unless missing files may be skipped.
    return lost.empty() || session.options()->skipMissingSysWFiles ? Rc() : rc::notFound;
}

}  // namespace zar
