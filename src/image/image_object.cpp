#include "image/image_object.h"

#include <algorithm>

#include "base/codes.h"
#include "image/codes.h"
#include "session/codes.h"
#include "session/session.h"
#include "session/session_functions.h"
#include "settings/client_options.h"
#include "system/machine/installation.h"
#include "system/paths/operands.h"
#include "verbs/backup_queries.h"
#include "verbs/tables_of_contents.h"

namespace zar {
namespace {

constexpr Rc hasResponse{imageEntry::hasResponse}, noMore{imageEntry::noMore};

}  // namespace

// --- Beginning and end ---

std::unique_ptr<ImageObject> new_ImageObject(SessionObject& session, ImageUse use, std::uint32_t objectSet,
                                             Rc& rc) {
    rc = {};
    if (use == ImageUse::all && !sessTestFuncMap(session, ServerFunction::version3_5)) {
        rc = rc::serverTooOld;
        return nullptr;
    }
    const auto in = std::make_unique<Wiped<piImgInitBlock>>();
    std::ranges::copy(std::array<std::uint8_t, 4>{traceOn(TR_APPL), traceOn(TR_IMAGE),
                                                  traceOn(TR_IMAGETHREAD), traceOn(TR_IMAGE_DETAIL)},
                      in->trace);
    in->services = &clientUtil();
    piImgInitAnswer answer{};
    std::unique_ptr<PiObj> plugin = startPlugin(PluginType::image, *in, answer, session, rc);
    if (!plugin) return nullptr;
    return std::make_unique<ImageObject>(session, std::move(plugin), objectSet);
}

ImageObject::ImageObject(SessionObject& session, std::unique_ptr<PiObj> plugin, std::uint32_t objectSet)
    : fromNode(session.attr.names.fromNode()),
      fromOwner(session.attr.names.queryOwner()),
      session_(session),
      plugin_(std::move(plugin)),
      objectSet_(objectSet) {}

ImageObject::~ImageObject() {
    if (open_) (void)imgClose();
}

OptionString ImageObject::optionString() const {
    const Options options = session_.options();
    const SessionNames& names = session_.attr.names;
    OptionString out;
    out.add(u"IGNOREFAIL", u"YES");
    out.add(u"FASTQUERYBACKUP", u"NO");
    out.addArguments();
    out.add(u"TAPEPROMPT", u"NO");
    if (names.proxy && !names.asNode().empty()) {
        out.add(u"ASNODE", names.asNode());
    } else {
        if (!fromNode.empty()) out.add(u"FROMNODE", fromNode);
        if (!fromOwner.empty()) out.add(u"FROMOWNER", fromOwner);
    }
    if (options->deduplication && options->enableDedupCache) {
        out.add(u"ENABLEDEDUPCACHE", u"YES");
        out.addQuoted(u"DEDUPCACHEPATH", options->dedupCachePath);
    }
    if (!options->nrTablePath.empty()) out.addQuoted(u"NRTABLEPATH", options->nrTablePath);
    return out;
}

Rc ImageObject::imgOpen() {
    const auto in = std::make_unique<Wiped<piImgOpenIn>>();
    const SessionAttributes& attr = session_.attr;
    Rc rc = optionString().putInto(in->options);
    if (rc.failed()) return rc;
    in->version = 1;
    if (session_.options()->passwordAccess != PasswordAccess::generate) {
        put(in->node, attr.names.authorizingNode(), rc);
        put(in->owner, attr.names.owner(), rc);
        putPassword(in->password, attr.password, rc);
    }
    if (!attr.userId.empty()) {
        put(in->user, attr.userId, rc);
        putPassword(in->userPassword, attr.password, rc);
    }
    put(in->application, u"VUZEDI", rc);
    in->function23 = sessTestFuncMap(session_, ServerFunction::version5_1);
    if (rc.failed()) return rc;
    piImgOpenOut out{};
    rc = ask<piImgOpenIn>(imageEntry::open, *in, out);
    if (rc.failed()) return rc;
    handle_ = out.handle;
    open_ = true;
    return {};
}

Rc ImageObject::imgClose() {
    open_ = false;
    const piImgHandleIn in{1, handle_};
    piImgShortAnswer out{};
    return ask(imageEntry::close, in, out);
}

// --- Questions ---

Rc ImageObject::begin(std::uint8_t asked, std::u16string_view owner, bool withInfo) {
    const auto in = std::make_unique<piImgQueryIn>();
    Rc rc;
    in->version = 3;
    in->handle = handle_;
    in->kind = 1;
    put(in->fsName, source.fs, rc);
    if (withInfo) std::ranges::copy(std::span(info.objectInfo).first<255>(), in->objectInfo);
    in->objectType = 6;
    constexpr std::uint8_t all = 0xFF;
    const bool ofMoment = pitDate && !pitDate->isZero() && pitDate->year() != neverDate.year();
    in->state = withInfo && ofMoment ? all : asked;
    put(in->owner, owner, rc);
    putDate(in->pitDate, pitDate.value_or(neverDate));
    put(in->origFsName, source.space->origFsName, rc);
    in->objectSet = objectSet_;
    in->fsID = source.fsID;
    if (rc.failed()) return rc;
    piImgShortAnswer out{.version = 1, .reserved = {}};
    return ask(imageEntry::beginQuery, *in, out);
}

Rc ImageObject::imgBeginQuery() {
    return begin(state, session_.attr.names.owner(), true);
}

Rc ImageObject::imgGetNextResp(piImgQueryResp& answer) {
    const piImgNextIn in{{1, handle_}, {}};
    const Rc rc = ask(imageEntry::getQueryResp, in, answer);
    return rc == hasResponse && answer.objectInfoLength > sizeof answer.objectInfo ? rc::systemError : rc;
}

Rc ImageObject::imgEndQuery() {
    const piImgHandleIn in{1, handle_};
    piImgShortAnswer out{};
    return ask(imageEntry::endQuery, in, out);
}

Rc ImageObject::imgQueryImageList(std::vector<piImgQueryResp>& images) {
    if (const Rc rc = imgBeginQuery(); rc.failed()) return rc;
    Rc rc;
    while (true) {
        piImgQueryResp answer{};
        answer.version = 2;
        if (rc = imgGetNextResp(answer); rc != hasResponse) break;
        images.push_back(answer);
    }
    const Rc ended = imgEndQuery();
    return rc == noMore ? ended : rc;
}

Rc ImageObject::imgQueryImageListFiltered(std::vector<piImgQueryResp>& images, bool marked) {
    std::vector<piImgQueryResp> all;
    const Rc rc = imgQueryImageList(all);
    std::ranges::copy_if(all, std::back_inserter(images),
                         [&](const piImgQueryResp& image) { return !marked || image.isFiltered != 0; });
    return rc == noMore ? rc::success : rc;
}

Rc ImageObject::imgGetImageInfo() {
    info = {};
    if (const Rc rc = begin(1, u"", false); rc.failed()) return rc;
    Rc rc;
    while ((rc = imgGetNextResp(info)) == hasResponse) continue;
    return rc == noMore ? imgEndQuery() : rc;
}

Rc ImageObject::imgQueryDisk(std::uint64_t& firstCursor, std::uint64_t& secondCursor, Disk& disk) {
    using Entry = PluginCall<piImgQueryDiskIn, piImgQueryDiskOut>;
    if (!plugin_->function<Entry>(imageEntry::queryDisk)) return rc::diskQueryMissing;
    piImgQueryDiskIn in{1, handle_, firstCursor, secondCursor, {}};
    Rc rc;
    put(in.fsName, source.fs, rc);
    if (rc.failed()) return rc;
    piImgQueryDiskOut out{};
    rc = ask(imageEntry::queryDisk, in, out);
    if (rc == noMore) firstCursor = 0;
    if (rc.failed() || !out.disk) return rc;
    const auto textOf = [](std::span<const char> field) {
        return toUtf16(std::string_view(field.data(), std::ranges::find(field, '\0') - field.begin()));
    };
    disk = {textOf(out.disk->name), textOf(out.disk->kind), out.disk->value};
    firstCursor = reinterpret_cast<std::uintptr_t>(out.disk);
    secondCursor = out.secondCursor;
    return {};
}

// --- What the plug-in asks for ---

Rc ImageObject::fetch(std::uint64_t id, const PluginTarget& target) {
    const auto found = found_.find(id);
    if (found == found_.end() || !fetching) return Rc(abortReason::noMatch);
    return fetching(found->second, target);
}

void ImageObject::tell(const BackupObject& object, const Take& take) {
    const std::u16string fsName = source.fs.str();
    const std::vector<std::uint8_t> nothing;
    const std::vector<std::uint8_t>& facts = object.attrib.dep.special ? *object.attrib.dep.special : nothing;
    PluginObject told{.id = object.record.objId,
                      .size = object.attrib.fileSize,
                      .fsName = fsName.c_str(),
                      .hl = object.hl.c_str(),
                      .ll = object.ll.c_str(),
                      .date = {},
                      .isActive = object.record.isActive(),
                      .objectInfo = facts.data(),
                      .objectInfoLength = static_cast<std::uint16_t>(facts.size())};
    putDate(told.date, object.record.insDate);
    take(told);
    found_[object.record.objId] = object;
}

Rc ImageObject::list(std::uint8_t asked, const Take& take) {
    if (set) return listSet(take);
    constexpr std::uint8_t active = 1;
    const Rc rc =
        group != 0 ? cuBackQryGroups(session_, {.fsID = source.fsID,
                                                .leader = group,
                                                .objType = ObjType::image,
                                                .node = fromNode,
                                                .objState = ObjState::any})
                   : cuBackQryEnh(session_, {.spec = source,
                                             .objType = ObjType::image,
                                             .node = fromNode,
                                             .objState = asked == active ? ObjState::active : ObjState::any,
                                             .pitDate = pitDate.value_or(dsDate())});
    if (rc.failed()) return rc;
    return forEachAnswer(BackupAnswers(session_), [&](const BackupObject& object) { tell(object, take); });
}

// A set answers with all that it holds.
Rc ImageObject::listSet(const Take& take) {
    const fileSpec_t everything;
    if (const Rc rc = cuObjectSetContentsQuery(session_, {.spec = everything}); rc.failed()) return rc;
    SetVolumes volume = *set;
    AnswerLoop answers(session_, answeringVolumes(session_, volume));
    TocEntry entry;
    Rc next;
    while ((next = cuGetObjectSetTocResp(answers, session_, entry)).ok()) {
        const BackupObject& object = entry.object;
        if (object.record.objType == ObjType::image && entry.fsName == source.fs.view() &&
            object.hl == source.hl.view() && object.ll == source.ll.view())
            tell(object, take);
    }
    return next == rc::finished ? rc::success : next;
}

Rc baRunImageQuery(ImageObject& image) {
    if (const Rc rc = image.imgOpen(); rc.failed()) return rc;
    std::vector<piImgQueryResp> images;
    const Rc asked = image.imgQueryImageList(images), closed = image.imgClose();
    if (asked.failed()) return asked;
    if (closed.failed()) return closed;
    return images.empty() ? Rc(abortReason::noMatch) : rc::finished;
}

Rc imgParseVolumeSpec(std::u16string_view volume, fileSpec_t& spec) {
    if (parseBackOperand(volume, spec).failed()) return rc::noMemory;
    spec.ll = {};
    return {};
}

Rc imgNewDrFileSpec(std::u16string_view path, fileSpec_t& spec) {
    spec = {};
    spec.fs = psGetDrPath();
    spec.hl = std::u16string(path) + u'\\';
    return {};
}

std::uint32_t imageBufferSize(TestFlag flag) {
    constexpr std::uint32_t usual = 262144, most = 1048576;
    const std::uint64_t wanted = std::uint64_t{1024} * static_cast<std::uint32_t>(testFlagNumber(flag));
    return testFlag(flag) && wanted != 0 && wanted <= most ? static_cast<std::uint32_t>(wanted) : usual;
}

bool imgIsFsTypeSupported(std::uint32_t type) {
    constexpr std::uint32_t vorrel = 41, qfs = 46, zfs = 59;
    return type != vorrel && type != qfs && type != zfs;
}

}  // namespace zar
