// One conversation with the image plug-in, which reads and writes volumes. The engine fills its records
// and hears of its progress.
//
//     Rc rc;
//     const auto image = new_ImageObject(session, ImageUse::query, 0, rc);
//     if (image) rc = image->imgOpen();
//     std::vector<piImgQueryResp> images;
//     if (rc.ok()) rc = image->imgQueryImageList(images);
//
// It belongs to one thread at a time, which holds the session's lock.
#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "base/text/ds_date.h"
#include "base/trace/trace_flags.h"
#include "image/image_records.h"
#include "image/plugin_start.h"
#include "object/file_spec.h"
#include "options/codes.h"
#include "platform/files/descriptor.h"
#include "system/plugins/plugins.h"
#include "verbs/backup_answers.h"
#include "verbs/object_sets.h"

namespace zar {

class SessionObject;

class ImageObject final : public PluginServer {
public:
    ImageObject(SessionObject& session, std::unique_ptr<PiObj> plugin, std::uint32_t objectSet);
    ~ImageObject() override;  // closes what is open

    // --- Set by the caller ---
    fileSpec_t source;       // the volume, or the image of one; patterns in questions
    std::uint8_t state = 1;  // of the images that are asked for: 1 active, 255 all
    std::optional<dsDate> pitDate;
    std::uint64_t group = 0;        // its images, in place of the source's
    std::uint64_t groupLeader = 0;  // that the image will belong to
    bool dedupDisabled = false;     // it was on, and the server refused what came of it
    std::optional<SetVolumes> set;  // the backup set that is asked for them
    std::u16string fromNode, fromOwner;
    piImgQueryResp info{};  // of the image that is restored
    Descriptor written;     // what has got it, to be opened again by its path(); closed: not known
    // Who sends what the plug-in reads, and brings what it writes.
    std::function<Rc(const PluginSource&)> storing;
    std::function<Rc(const BackupObject&, const PluginTarget&)> fetching;
    // Hears of the plug-in's work; a failure ends it.
    std::function<Rc(piImgCallbackMsg&)> news;

    Rc imgOpen();
    Rc imgClose();

    Rc imgBeginQuery();
    Rc imgGetNextResp(piImgQueryResp& answer);  // 4123 while there are more, 4122 at the end
    Rc imgEndQuery();
    Rc imgQueryImageList(std::vector<piImgQueryResp>& images);
    // Only those that the plug-in has marked, if `marked`.
    Rc imgQueryImageListFiltered(std::vector<piImgQueryResp>& images, bool marked);
    // The last one that there is.
    Rc imgGetImageInfo();
    // One disk for each call; a first cursor of 0 afterwards is the end.
    struct Disk {
        std::u16string name, kind;
        std::uint32_t value = 0;
    };
    Rc imgQueryDisk(std::uint64_t& firstCursor, std::uint64_t& secondCursor, Disk& disk);

    SessionObject& session() const { return session_; }
    std::uint32_t handle() const { return handle_; }
    std::uint32_t objectSet() const { return objectSet_; }
    template <class Entry, class... Records>
    Rc call(std::size_t slot, Records*... records) {
        return callPlugin(*this, plugin_->function<Entry>(slot), records...);
    }

    template <class In, class Out>
    Rc ask(std::size_t slot, const In& in, Out& out) {
        return call<PluginCall<In, Out>>(slot, &in, &out);
    }

private:
    Rc store(const PluginSource& data) override { return storing ? storing(data) : rc::notOffered; }
    Rc fetch(std::uint64_t id, const PluginTarget& target) override;
    Rc list(std::uint8_t state, const Take& take) override;
    void wroteTo(Descriptor file) override { written = std::move(file); }
    Rc listSet(const Take& take);
    void tell(const BackupObject& object, const Take& take);
    Rc begin(std::uint8_t state, std::u16string_view owner, bool withInfo);
    OptionString optionString() const;

    SessionObject& session_;
    const std::unique_ptr<PiObj> plugin_;
    const std::uint32_t objectSet_;
    std::uint32_t handle_ = 0;
    bool open_ = false;
    std::map<std::uint64_t, BackupObject> found_;  // that the plug-in was told of
};

// Questions can be asked of any server; to store and bring images it must know them.
enum class ImageUse : bool { query, all };
// Null with rc::serverTooOld when the server knows no images, rc::pluginMissing, or the plug-in's code.
std::unique_ptr<ImageObject> new_ImageObject(SessionObject& session, ImageUse use, std::uint32_t objectSet,
                                             Rc& rc);

// Asks for the images of its source, and closes it: rc::finished, or abortReason::noMatch for none.
Rc baRunImageQuery(ImageObject& image);

// What the plug-in calls with its news. The answer goes to the image object of the message.
void ImageCallback(piImgCallbackMsg* message, piImgCallbackResp* answer);

// Of the plug-in's buffer, as a test flag may want it.
std::uint32_t imageBufferSize(TestFlag flag);

// A volume as it is typed. rc::noMemory for what is no name.
Rc imgParseVolumeSpec(std::u16string_view volume, fileSpec_t& spec);
// What lies in the machine's folder for its recovery.
Rc imgNewDrFileSpec(std::u16string_view path, fileSpec_t& spec);

// False for file systems of clusters and pools, whose devices say nothing by themselves.
bool imgIsFsTypeSupported(std::uint32_t type);

}  // namespace zar
