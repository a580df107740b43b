#include "image/image_object.h"

#include <algorithm>
#include <source_location>

#include "base/current.h"
#include "base/log_file.h"
#include "base/messages.h"
#include "base/trace.h"
#include "object/file_names.h"
#include "session/session_functions.h"
#include "system/installation.h"
#include "system/sys_info.h"
#include "verbs/backup_queries.h"

namespace zar {
namespace {

constexpr Rc hasResponse{imageEntry::hasResponse}, noMore{imageEntry::noMore};
constexpr Rc noDiskQuery{4105};

// Dates of plug-ins have their year in the machine's order.
dsDate::Bytes hostForm(const dsDate& date) {
    dsDate::Bytes bytes = date.bytes();
    std::swap(bytes[0], bytes[1]);
    return bytes;
}

// For texts that are cut nowhere: a name that does not fit is refused.
template <std::size_t size>
void put(char16_t (&field)[size], std::u16string_view text, Rc& rc) {
    if (!putText(field, text) && rc.ok()) rc = rc::nameTooLong;
}

template <std::size_t size>
void putPassword(char16_t (&field)[size], const Secret& password, Rc& rc) {
    std::u16string text = toUtf16(password.reveal());
    put(field, text, rc);
    wipe(text.data(), text.size() * sizeof(char16_t));
}

void logFailure(std::string_view text, Rc rc, std::source_location where = std::source_location::current()) {
    (void)errorLogWrite(nlMsgTextW(5250, "new_ImageObject", text, rc, where.file_name(), where.line()));
}

// What the plug-in reads as options. Nothing of it is left out for want of room.
class OptionString {
public:
    void add(std::u16string_view name, std::u16string_view value) {
        ((text_ += text_.empty() ? u"-" : u" -") += name) += u'=';
        text_ += value;
    }
    void addQuoted(std::u16string_view name, std::u16string_view value) {
        std::u16string quoted = u"\"";
        for (const char16_t c : value) {
            if (c == u'"' || c == u'\\') quoted += u'\\';
            quoted += c;
        }
        add(name, quoted += u'"');
    }
    // An argument of the process, "-name=value".
    void addArgument(std::string_view argument) {
        const std::size_t at = argument.find('=');
        if (!argument.starts_with('-') || at == argument.npos) return;
        const std::u16string name = toUtf16(argument.substr(1, at - 1)),
                             value = toUtf16(argument.substr(at + 1));
        if (value.find_first_of(u" \"") == value.npos)
            add(name, value);
        else
            addQuoted(name, value);
    }
    const std::u16string& text() const { return text_; }

private:
    std::u16string text_;
};

piImgHandleIn handleRecord(std::uint32_t handle) {
    return {1, handle};
}

}  // namespace

// --- Beginning and end ---

std::unique_ptr<ImageObject> new_ImageObject(SessionObject& session, ImageUse use, std::uint32_t objectSet,
                                             Rc& rc) {
    rc = {};
    if (use == ImageUse::all && !sessTestFuncMap(session, ServerFunction::version3_5)) {
        rc = rc::serverTooOld;
        return nullptr;
    }
    PluginTable* const table = current<PluginTable>();
    const std::vector<std::uint16_t> ids =
        table ? table->piFindPluginsByType(PluginType::image) : std::vector<std::uint16_t>();
    if (ids.empty()) {
        rc = rc::pluginsUnusable;
        logFailure("image plugin could not be loaded", rc);
        return nullptr;
    }
    const Options options = session.options();
    std::vector<const char*> arguments;  // for the plug-in's beginning only
    for (const std::string& argument : psGetSysInfo().arguments) arguments.push_back(argument.c_str());
    arguments.push_back(nullptr);
    const auto in = std::make_unique<Wiped<piImgInitBlock>>();
    std::ranges::copy(std::array<std::uint16_t, 4>{1, 7, 1, 4}, in->version);
    put(in->programDirectory, psGetProgramDir(), rc);
    put(in->optionsFile, options->optionsFilePath, rc);
    put(in->errorLogName, options->errorLogName, rc);
    in->arguments = arguments.data();
    std::ranges::copy(std::array<std::uint8_t, 4>{traceOn(TR_APPL), traceOn(TR_IMAGE),
                                                  traceOn(TR_IMAGETHREAD), traceOn(TR_IMAGE_DETAIL)},
                      in->trace);
    in->services = &clientUtil();
    piImgInitAnswer answer{};
    std::unique_ptr<PiObj> plugin = rc.ok() ? table->new_PiObj(ids.front(), in.get(), &answer, rc) : nullptr;
    if (!plugin) {
        logFailure("image plugin could not be initialized", rc);
        return nullptr;
    }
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

Rc ImageObject::readOptionString(std::u16string& text) const {
    const Options options = session_.options();
    const SessionNames& names = session_.attr.names;
    OptionString out;
    out.add(u"IGNOREFAIL", u"YES");
    out.add(u"FASTQUERYBACKUP", u"NO");
    const std::vector<std::string>& arguments = psGetSysInfo().arguments;
    for (std::size_t i = 1; i < arguments.size(); ++i) out.addArgument(arguments[i]);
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
    text = out.text();
    if (text.size() < std::size(piImgOpenIn{}.options)) return {};
    ZAR_TRACE(TR_IMAGE, "The options are too long for the plug-in: %u characters", text.size());
    return rc::invalidParameter;
}

Rc ImageObject::imgOpen() {
    const auto in = std::make_unique<Wiped<piImgOpenIn>>();
    const SessionAttributes& attr = session_.attr;
    Rc rc;
    std::u16string options;
    if (const Rc long_ = readOptionString(options); long_.failed()) return long_;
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
    put(in->options, options, rc);
    in->function23 = sessTestFuncMap(session_, ServerFunction::version5_1);
    if (rc.failed()) return rc;
    piImgOpenOut out{};
    rc = call<imageEntry::Call<piImgOpenIn, piImgOpenOut>>(imageEntry::open,
                                                           static_cast<const piImgOpenIn*>(in.get()), &out);
    if (rc.failed()) return rc;
    handle_ = out.handle;
    open_ = true;
    return {};
}

Rc ImageObject::imgClose() {
    open_ = false;
    const piImgHandleIn in = handleRecord(handle_);
    piImgShortAnswer out{};
    return call<imageEntry::Call<piImgHandleIn, piImgShortAnswer>>(imageEntry::close, &in, &out);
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
    std::ranges::copy(hostForm(pitDate.value_or(neverDate)), in->pitDate);
    put(in->origFsName, source.space->origFsName, rc);
    in->objectSet = objectSet_;
    in->fsID = source.fsID;
    if (rc.failed()) return rc;
    piImgShortAnswer out{.version = 1, .reserved = {}};
    return call<imageEntry::Call<piImgQueryIn, piImgShortAnswer>>(
        imageEntry::beginQuery, static_cast<const piImgQueryIn*>(in.get()), &out);
}

Rc ImageObject::imgBeginQuery() {
    return begin(state, session_.attr.names.owner(), true);
}

Rc ImageObject::imgGetNextResp(piImgQueryResp& answer) {
    piImgNextIn in{};
    in.version = 1;
    in.handle = handle_;
    const Rc rc = call<imageEntry::Call<piImgNextIn, piImgQueryResp>>(
        imageEntry::getQueryResp, static_cast<const piImgNextIn*>(&in), &answer);
    return rc == hasResponse && answer.objectInfoLength > sizeof answer.objectInfo ? rc::systemError : rc;
}

Rc ImageObject::imgEndQuery() {
    const piImgHandleIn in = handleRecord(handle_);
    piImgShortAnswer out{};
    return call<imageEntry::Call<piImgHandleIn, piImgShortAnswer>>(imageEntry::endQuery, &in, &out);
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
    using Entry = imageEntry::Call<piImgQueryDiskIn, piImgQueryDiskOut>;
    if (!plugin_->function<Entry>(imageEntry::queryDisk)) return noDiskQuery;
    piImgQueryDiskIn in{1, handle_, firstCursor, secondCursor, {}};
    Rc rc;
    put(in.fsName, source.fs, rc);
    if (rc.failed()) return rc;
    piImgQueryDiskOut out{};
    rc = call<Entry>(imageEntry::queryDisk, static_cast<const piImgQueryDiskIn*>(&in), &out);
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
    if (found == found_.end() || !fetching) return Rc(abortNoMatch);
    return fetching(found->second, target);
}

Rc ImageObject::list(std::uint8_t asked, const Take& take) {
    constexpr std::uint8_t active = 1;
    const Rc rc = cuBackQryEnh(session_, {.spec = source,
                                          .objType = ObjType::image,
                                          .node = fromNode,
                                          .objState = asked == active ? ObjState::active : ObjState::any,
                                          .pitDate = pitDate.value_or(dsDate())});
    if (rc.failed()) return rc;
    BackupAnswers answers(session_);
    BackupObject object;
    const std::u16string fsName = source.fs.str();
    const std::vector<std::uint8_t> nothing;
    Rc next;
    while ((next = cuGetBackQryResp(answers, object)).ok()) {
        const std::vector<std::uint8_t>& facts =
            object.attrib.dep.special ? *object.attrib.dep.special : nothing;
        PluginObject told{.id = object.record.objId,
                          .size = object.attrib.fileSize,
                          .fsName = fsName.c_str(),
                          .hl = object.hl.c_str(),
                          .ll = object.ll.c_str(),
                          .date = {},
                          .isActive = object.record.isActive(),
                          .objectInfo = facts.data(),
                          .objectInfoLength = static_cast<std::uint16_t>(facts.size())};
        std::ranges::copy(hostForm(object.record.insDate), told.date);
        take(told);
        found_[object.record.objId] = object;
    }
    return next == rc::finished || next == Rc(abortNoMatch) ? rc::success : next;
}

Rc baRunImageQuery(ImageObject& image) {
    if (const Rc rc = image.imgOpen(); rc.failed()) return rc;
    std::vector<piImgQueryResp> images;
    const Rc asked = image.imgQueryImageList(images), closed = image.imgClose();
    if (asked.failed()) return asked;
    if (closed.failed()) return closed;
    return images.empty() ? Rc(abortNoMatch) : rc::finished;
}

dsDate imageDate(const piImgQueryResp& image) {
    dsDate::Bytes bytes;
    std::copy(std::begin(image.date), std::end(image.date), bytes.begin());
    std::swap(bytes[0], bytes[1]);
    return dsDate::fromBytes(bytes);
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
