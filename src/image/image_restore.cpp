/*
 * Restores images of volumes by letting the image plug-in write them while the client fetches the
 * data from the server. buildList() queries the images, keeps the fitting ones and leaves them
 * with the open ImageObject as FoundImages in the request's extras; process() then takes them one
 * by one. During its call the plug-in comes back through the `fetching` callback, which runs the
 * client's own restore list, and placeOf() leads those bytes to the plug-in's target.
 * FoundImages::target is what links the two, so it is set only while a list runs. Without a
 * buildList() before it, process() finds nothing to do.
 */
#include "image/image_restore.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "base/answer.h"
#include "base/codes.h"
#include "base/files/log_file.h"
#include "base/messages/messages.h"
#include "base/trace/trace.h"
#include "image/codes.h"
#include "image/files_after_image.h"
#include "image/image_callback.h"
#include "object/file_names.h"
#include "platform/names/path_map.h"
#include "platform/security/people.h"
#include "platform/volumes/disks/raw_volume.h"
#include "restore/choosing/list_building.h"
#include "restore/receiving/batches.h"
#include "restore/receiving/stream_answer.h"
#include "session/session_check.h"
#include "settings/client_options.h"
#include "system/machine/cluster.h"

namespace zar {
namespace {

// The plug-in's side of an object that comes from the server.
class PluginPlace final : public ObjectPlace {
public:
    // Keeps references only: the target and the FoundImages behind them must outlive this place.
    PluginPlace(const PluginTarget& target, Rc& result, bool& written)
        : target_(target), result_(result), written_(written) {}
    Rc open(const restListEntry&, OpenMode) override { return note(target_.begin(target_.context)); }
    Rc write(ByteView bytes) override {
        return note(target_.write(target_.context, bytes.data(), bytes.size()));
    }
    Rc close(bool& stands) override {
        const Rc rc = note(target_.end(target_.context));
        // `written_` turns true only here, after the plug-in has accepted the end. A stream that
        // breaks off before its close leaves it false.
        stands = written_ = rc.ok();
        return rc;
    }

private:
    // The code also stays behind in FoundImages::result, where the `fetching` callback picks it up
    // once the list has run.
    Rc note(std::int16_t code) { return result_ = Rc(code); }

    const PluginTarget& target_;
    Rc& result_;
    bool& written_;
};

// What a request finds out on its way.
struct FoundImages {
    std::shared_ptr<ImageObject> image;
    std::vector<piImgQueryResp> chosen;
    // Points to what the plug-in handed to `fetching`, hence null at all other times.
    const PluginTarget* target = nullptr;  // of the image that is on its way
    Rc result;
    bool written = false;  // all of the last one
    // Belongs to the whole request: once one image has changed the session, no later image tries
    // it again.
    bool goesByNetwork = false;
    bool toldOfWaiting = false;
};

// A new file takes an image, too. Whoever names a device that is not there means no file.
Rc findDestination(const std::u16string& name, bool& isFile) {
    const LinuxPath path(name);
    RawVolume volume;
    // A path that already has an error is not opened; its own error counts.
    const DWORD error = path.error() ? path.error() : volume.open(path.c_str(), RawVolume::Access::read);
    // Three outcomes: what opens is a file unless it is a device; what does not open is a new file
    // if its name is not a device's; a device name that does not open ends in rc::volumeMissing.
    isFile = error ? !isDeviceName(path.view()) : !volume.isDevice();
    return error && !isFile ? rc::volumeMissing : rc::success;
}

Rc fillRecord(piImgGetIn& in, const ImageObject& image, const piImgQueryResp& chosen,
              const std::u16string& destination) {
    in.version = 4;
    in.handle = image.handle();
    std::ranges::copy(chosen.fsName, in.fsName);
    bool isFile = false;
    if (const Rc rc = findDestination(destination, isFile); rc.failed()) return rc;
    // Either `file` or `destination` is filled, and the other stays 0. `file` borrows the caller's
    // string, which therefore has to live until the plug-in returns.
    if (isFile)
        in.file = destination.c_str();
    else if (!putText(in.destination, destination))
        return rc::nameTooLong;
    if (!putText(in.fromNode, image.fromNode)) return rc::nameTooLong;
    in.sourceDrive = image.source.driveLetter;
    in.destinationDrive = isFile ? u'X' : image.source.driveLetter;
    in.objectId = chosen.objectId;
    std::ranges::copy(chosen.objectInfo, in.objectInfo);
    in.objectInfoLength = chosen.objectInfoLength;
    in.one1 = in.one2 = 1;
    // The plug-in gets the object's address as a number, so the image must not move or go away
    // during the call.
    in.imageObject = reinterpret_cast<std::uintptr_t>(&image);
    in.bufferSize = imageBufferSize(TEST_IMGWRITESIZE);
    in.firstSize.set(chosen.firstSize.value());
    in.value = chosen.value;
    in.buildsVolumeTable = testFlag(TEST_IMGBUILDVOLUMETABLE);
    in.objectsToFile = testFlag(TEST_IMGOBFTOFILE);
    in.skipsBlocks = testFlag(TEST_IMGSKIPBLKONRESTORE);
    in.skippedBlocks =
        in.skipsBlocks ? static_cast<std::uint32_t>(testFlagNumber(TEST_IMGSKIPBLKONRESTORE)) : 0;
    in.objectSet = image.objectSet();
    in.fsID = image.source.fsID;
    in.isClusterNode = psUseClusterNodeName();
    // `folder` may fill its array to the last byte without a zero, which is why its length is
    // bounded by the array's size.
    const bool named =
        putText(in.origFsName, image.source.space->origFsName) &&
        putText(in.secondName,
                toUtf16(std::string_view(chosen.folder, strnlen(chosen.folder, sizeof chosen.folder))));
    return named ? rc::success : rc::nameTooLong;
}

// Tells what came of an image of which nothing came from the server.
Rc tellOf(restoreObj& restObj, const piImgQueryResp& chosen, const fileSpec_t& destination, RestoreNews news,
          Rc why = {}) {
    restNotifyInfo& info = restObj.notifyInfo;
    info.source = {textIn(chosen.fsName), textIn(chosen.hl), textIn(chosen.ll)};
    info.destination = {destination.fs.str(), destination.hl.str(), destination.ll.str()};
    info.hasDestination = true;
    // What report() answers is passed on, so it decides whether a failed image also ends the
    // request.
    return restObj.report(news, why);
}

// Out of a backup set, which is read from its beginning to its end.
Rc bringFromSet(restoreObj& restObj, restoreSpec& spec, const fileSpec_t& source) {
    // A fresh run for each image, since each one reads the set from its beginning again.
    spec.extras.get<StreamedRequest>().run = std::make_shared<StreamedRun>();
    const Rc rc = cuObjNoQryRestore(*restObj.sessP,
                                    {.spec = source, .setType = backupSetType, .objType = ObjType::image});
    return rc.ok() ? StreamAnswer(restObj, spec).receive() : rc;
}

// 0 to go on with the next image.
Rc imgRestorePick(restoreObj& restObj, restoreSpec& spec, FoundImages& found, const piImgQueryResp& chosen) {
    ImageObject& image = *found.image;
    // Without a destination of its own the request restores to its source, completed with the
    // names of the chosen image.
    fileSpec_t own = spec.srcFileSpec;
    own.hl = textIn(chosen.hl);
    own.ll = textIn(chosen.ll);
    const fileSpec_t& destination = spec.destFileSpec ? *spec.destFileSpec : own;
    const std::u16string name = fmGetRealFullName(destination);

    // Stays empty as long as the plug-in has not asked for data. That tells a refusal before the
    // transfer, which must be reported here, from a transfer whose own result counts.
    std::optional<Rc> listed;  // once the server had to do with it
    // process() takes the device's path from this descriptor, so one from the image before must
    // not remain.
    image.written = {};
    // This callback and `news` refer to locals of this function. They are good only during the
    // plug-in's call below, and the next image replaces them.
    image.fetching = [&](const BackupObject& object, const PluginTarget& target) {
        found.target = &target;
        found.result = {};
        found.written = false;
        listed =
            image.set ? bringFromSet(restObj, spec, image.source) : rpAddFileEntry(restObj, spec, object);
        if (listed->ok()) listed = rpProcessRestList(restObj, spec);
        // From here on placeOf() gives no place any more, as the plug-in's target is only lent for
        // the callback.
        found.target = nullptr;
        // A failure of the list goes first; if there is none, the plug-in's last answer counts, so
        // that it learns of its own refusal.
        return listed->failed() ? *listed : found.result;
    };
    image.news = [&](piImgCallbackMsg& message) {
        return tellOfRestore(restObj, message, !spec.notifyAtStart, found.toldOfWaiting);
    };
    // Over 11000 bytes, hence not on the stack. make_unique also sets it to zero, which the fields
    // that fillRecord() leaves out depend on.
    const auto in = std::make_unique<piImgGetIn>();
    Rc rc = fillRecord(*in, image, chosen, name);
    piImgGetOut out{};
    if (rc.ok()) rc = image.call<imageEntry::Get>(imageEntry::get, in.get(), &out, &ImageCallback);
    ZAR_TRACE(TR_IMAGE, "imgRestorePick(): '%s', rc = %d", name, rc);
    // Once the server was asked, the list's result replaces the plug-in's code, and neither the
    // retry nor the messages below apply.
    if (listed) return *listed;
    if (rc == rc::imageVolumeLocked) (void)errorLogWrite(nlMsgTextW(995, destination.fs));
    // An image that is in place already counts as restored, and the request goes on whatever the
    // report answers.
    if (rc == rc::imageThereAlready) {
        (void)tellOf(restObj, chosen, destination, RestoreNews::restored);
        return {};
    }
    // exchange() gives the old value, so the first retry passes and sets the flag, and a second
    // one falls through to the failure below. It stands last so that the one attempt is not used
    // up when LAN-free is off.
    if (rc == answer::retry && restObj.options->enableLanFree && !std::exchange(found.goesByNetwork, true)) {
        (void)image.imgClose();
        rc = CheckAndSwitchSession(*restObj.sessP, CheckFor::use, false);
        if (rc.ok()) rc = image.imgOpen();
        // Starts over after the image was closed, the session checked and the image opened again;
        // the record is filled anew because the handle may be another one.
        if (rc.ok()) return imgRestorePick(restObj, spec, found, chosen);
    }
    // For a member of a group the same refusal gets a code of its own.
    if (rc == rc::destinationTooSmall && image.group != 0) rc = rc::driveOfOtherSize;
    return rc.failed() ? tellOf(restObj, chosen, destination, RestoreNews::failed, rc) : rc::success;
}

// An image keeps its users as numbers.
bool comesToOthers(const piImgQueryResp& image, const restoreSpec& spec) {
    // The numbers are compared only if both are known: a 0 on either side says nothing and leads
    // on to the check of the destination.
    const std::uint32_t here = People().computer();
    if (image.computer && here && image.computer != here) return true;
    if (!spec.destFileSpec) return false;
    const std::u16string name = fmGetRealFullName(*spec.destFileSpec);
    // Looks at the folder, with its last backslash: "a\b" gives "a\". Without a backslash npos + 1
    // is 0, and the folder is empty.
    return !peopleOf(std::u16string_view(name).substr(0, name.rfind(u'\\') + 1)).people.areHere();
}

}  // namespace

Rc chooseImages(const restoreSpec& spec, std::vector<piImgQueryResp>& images) {
    // Both limits are included. The dates must be sorted out before the choice below, or a newer
    // image outside the range would displace the one that fits.
    std::erase_if(images, [&](const piImgQueryResp& image) {
        const dsDate date = dateIn(image.date);
        return (spec.fromDate && date < *spec.fromDate) || (spec.toDate && date > *spec.toDate);
    });
    const auto nameOf = [](const piImgQueryResp& image) { return textIn(image.hl) + textIn(image.ll); };
    // Within one name the higher object number comes first: 5 and 9 become 9, 5, and 9 is kept.
    std::ranges::stable_sort(images, [&](const piImgQueryResp& a, const piImgQueryResp& b) {
        const std::u16string first = nameOf(a), second = nameOf(b);
        return first == second ? a.objectId.value() > b.objectId.value() : first < second;
    });
    // unique() compares neighbours only and keeps the first of each run, so it relies on the order
    // made above. It does not shorten the vector; erase() does.
    const auto older = std::ranges::unique(images, {}, nameOf);
    images.erase(older.begin(), older.end());
    return images.empty() ? Rc(abortReason::noMatch) : Rc();
}

Rc ImageRestore::setUp(restoreObj&, restoreSpec& spec) {
    spec.filesOnly = true;  // the folder of a device is no part of it
    return {};
}

Rc ImageRestore::buildList(restoreObj& restObj, restoreSpec& spec) {
    FoundImages& found = spec.extras.get<FoundImages>();
    Rc rc;
    const std::optional<SetVolumes> set = spec.corrTable ? spec.corrTable->ctGetVolumes() : std::nullopt;
    found.image = new_ImageObject(*restObj.sessP, set ? ImageUse::query : ImageUse::all, 0, rc);
    if (!found.image) return rc;
    ImageObject& image = *found.image;
    image.source = spec.srcFileSpec;
    // For a backup set the file system's name comes from the request's copy, not from the source
    // specification.
    if (set) image.source.fs = spec.fsNameCopy;
    image.set = set;
    image.fromNode = spec.nodeName;
    image.state = restObj.objState == ObjState::active ? 1 : 255;
    image.pitDate = spec.pitDate;
    if (const auto* const grouped = spec.extras.find<GroupedImage>()) {
        // imgRestorePick() later tells by this number, if it is not 0, that the image belongs to a
        // group.
        image.group = grouped->leader;
        if (!grouped->component.empty()) restObj.tellText(nlMsgTextW(13057, grouped->component));
    }
    rc = image.imgOpen();
    if (rc.ok()) rc = image.imgQueryImageList(found.chosen);
    if (rc.ok()) rc = chooseImages(spec, found.chosen);
    // True only if at least one image is left, as chooseImages() fails on an empty list.
    spec.objectsAdded = rc.ok();
    return rc;
}

std::unique_ptr<ObjectPlace> ImageRestore::placeOf(const restListEntry& entry) {
    FoundImages* const found = entry.spec->extras.find<FoundImages>();
    // Null for entries of requests without images, and for entries that come while no plug-in
    // waits for data.
    return found && found->target
               ? std::make_unique<PluginPlace>(*found->target, found->result, found->written)
               : nullptr;
}

Rc ImageRestore::process(restoreObj& restObj, std::span<restoreSpec* const> unit) {
    bool any = false;
    for (restoreSpec* spec : unit) {
        FoundImages* const found = spec->extras.find<FoundImages>();
        if (!found) continue;
        for (const piImgQueryResp& image : found->chosen) {
            any = true;
            const FilesAfterImage* const files = spec->extras.find<FilesAfterImage>();
            const fileSpec_t& device = spec->destFileSpec ? *spec->destFileSpec : spec->srcFileSpec;
            // Checked before imgRestorePick(), so that a device is not overwritten when the files
            // could not follow the image.
            if (files && !*image.folder)
                return tellOf(restObj, image, device, RestoreNews::failed, rc::filesNotOfImage);
            // A failure here ends the whole unit, including the requests behind this one.
            if (const Rc rc = imgRestorePick(restObj, *spec, *found, image); rc.failed()) return rc;
            if (found->written && comesToOthers(image, *spec)) nlPrintf(24554, fmGetRealFullName(device));
            if (!files || !found->written) continue;
            const Descriptor& written = found->image->written;
            // An open descriptor's path goes before the request's name. The text is copied into a
            // string because the LinuxPath is a temporary and its view ends with this statement.
            const std::string volume =
                written.open() ? written.path() : std::string(LinuxPath(fmGetRealFullName(device)).view());
            const Rc rc = restoreFilesAfterImage(restObj, *spec, image, volume, *files);
            if (rc.failed()) return tellOf(restObj, image, device, RestoreNews::failed, rc);
        }
        found->image.reset();
    }
    return any ? rc::success : Rc(abortReason::noMatch);
}

}  // namespace zar
