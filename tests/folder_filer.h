// A file server for tests, with its plug-in: the folders in one folder are its file systems. It makes images
// of them and brings them back as the real ones do, by itself, while a server tells how far it is.
//
//     FolderFiler filer(machine.linuxPath("filer"));     volumes/NAME is "/NAME", images/1 its first image
//     const LibraryInPlace library(u"filer.dll", filer.functions());
#pragma once

#include <algorithm>
#include <cstring>
#include <filesystem>
#include <string>
#include <vector>

#include "image/nas/nas_images.h"
#include "platform/processes/libraries.h"
#include "system/plugins/plugin_description.h"

namespace zar {

// Plays a file server by copying folders: a backup copies volumes/NAME to a numbered folder under
// images, and a restore copies it back. The exported functions are static and reach the server
// through one static pointer, which the constructor sets and the destructor clears; so one server
// can live at a time, and the functions may be called only while it does. Requests are kept as
// they came, for a test to compare. A query gathers its answers at once in a shared list, which
// later calls empty one by one.
class FolderFiler {
public:
    explicit FolderFiler(std::filesystem::path folder) : folder_(std::move(folder)) { filer = this; }
    ~FolderFiler() { filer = nullptr; }
    FolderFiler(const FolderFiler&) = delete;
    FolderFiler& operator=(const FolderFiler&) = delete;

    std::uint64_t capacity = 1000, imageSize = 100;
    // Another value than 0 is what a backup returns, after its request is kept but before an image
    // is made or a number used up.
    std::int16_t refuses = 0;  // to begin

    // What it got last
    piNasInitBlock init{};
    piNasOpenIn open{};
    piNasSignOnAsAdminIn signOn{};
    piNasSendIn send{};
    piNasGetIn get{};
    piNasQueryIn query{};
    piNasDeleteIn erased{};
    piNasVerifierUpdateIn verifiers{};
    std::u16string file;  // the first that is wanted of an image
    int opened = 0;

    std::vector<LibraryFunction> functions() const {
        return {exported("piQueryApp", &describe),
                exported("piNasInit", &take<piNasInitBlock, piNasInitAnswer, &FolderFiler::init>),
                exported("piNasOpen", &begin),
                exported("piNasClose", &close),
                exported("piNasSignOnAsAdmin", &signsOn),
                exported("piNasSignOnAuthEx", &proves),
                exported("piNasSoAuthResult", &judges),
                exported("piNasBeginVerifierUpdate", &takesAdmin),
                exported("piNasVerifierUpdate",
                         &take<piNasVerifierUpdateIn, piNasShortAnswer, &FolderFiler::verifiers>),
                exported("piNasDelete", &take<piNasDeleteIn, piNasShortAnswer, &FolderFiler::erased>),
                exported("piNasLoadToc", &loads),
                exported("piNasBeginQuery", &asks),
                exported("piNasGetQueryResp", &answers),
                exported("piNasEndQuery", &endsQuery),
                exported("piNasSend", &backsUp),
                exported("piNasGet", &bringsBack)};
    }

private:
    static constexpr std::uint32_t handle = 7;
    // A query gives hasResponse with an answer and noMore without one: two entries make 4123,
    // 4123, 4122.
    static constexpr std::int16_t good = 0, badHandle = 109, hasResponse = 4123, noMore = 4122;
    inline static FolderFiler* filer = nullptr;

    // The field is a template argument, because what is exported must be the address of a plain
    // function that captures nothing. The answer is left as the caller made it.
    template <class In, class Out, In FolderFiler::*field>
    static std::int16_t take(const In* in, Out*) {
        filer->*field = *in;
        return good;
    }
    // Cuts the leading slash, so /vol1 becomes volumes/vol1 in the folder. With the slash the path
    // would be absolute, and joining it would replace the folder altogether. An empty name has no
    // character to cut and throws.
    std::filesystem::path volume(const char16_t* fsName) const {
        return folder_ / "volumes" / toUtf8(std::u16string_view(fsName)).substr(1);
    }
    std::filesystem::path image(std::uint64_t id) const { return folder_ / "images" / std::to_string(id); }
    static void copy(const std::filesystem::path& from, const std::filesystem::path& to) {
        // What is there goes first, since a recursive copy would leave files in place that the
        // source no longer has.
        std::filesystem::remove_all(to);
        std::filesystem::create_directories(to.parent_path());
        std::filesystem::copy(from, to, std::filesystem::copy_options::recursive);
    }

    static void describe(const PiQueryAppIn*, PiQueryAppOut* out) {
        out->type = static_cast<std::uint8_t>(PluginType::nas);
    }
    static std::int16_t begin(const piNasOpenIn* in, piNasOpenOut* out) {
        filer->open = *in;
        out->handle = handle;
        ++filer->opened;
        return good;
    }
    static std::int16_t close(const piNasHandleIn* in, piNasShortAnswer*) {
        --filer->opened;
        return in->handle == handle ? good : badHandle;
    }
    // Gives a handle and counts it as opened although it returns 52 and not good, so it needs its
    // close too.
    static std::int16_t signsOn(const piNasSignOnAsAdminIn* in, piNasSignOnAsAdminOut* out) {
        filer->signOn = *in;
        out->handle = handle;
        out->authority = 5;
        ++filer->opened;
        return 52;
    }
    // Each answer is its challenge backwards.
    static std::int16_t proves(const piNasSignOnAuthExIn* in, piNasSignOnAuthExOut* out) {
        std::reverse_copy(in->challengeA.bytes, in->challengeA.bytes + in->challengeA.length, out->answerC);
        out->lengthC = in->challengeA.length;
        out->lengthD = in->firstOnly ? 0 : 65;  // longer than its field
        return good;
    }
    static std::int16_t judges(const piNasSignOnAuthExIn*, piNasSoAuthResultOut* out) {
        out->node = {1, 30, 0x10002, 4, 5};
        out->user = {0x30004, 7, 8};
        return good;
    }
    static std::int16_t takesAdmin(const piNasBeginVerifierUpdateIn* in, piNasShortAnswer*) {
        return in->admin[0] ? good : badHandle;
    }
    // The second number is the token plus one: a request with token 4 gets 5, which shows that it
    // was read.
    static std::int16_t loads(const piNasLoadTocIn* in, piNasLoadTocOut* out) {
        *out = {1, in->token + 1, 2, 0, 50, 10};
        return good;
    }

    static std::int16_t asks(const piNasQueryIn* in, piNasQueryOut*) {
        filer->query = *in;
        filer->answers_.clear();
        const bool images = in->kind == static_cast<std::uint32_t>(NasQuestion::images);
        // With an error code a missing folder gives an empty walk instead of an exception, so
        // asking for images before the first backup succeeds with no answers.
        std::error_code none;
        for (const auto& entry :
             std::filesystem::directory_iterator(filer->folder_ / (images ? "images" : "volumes"), none)) {
            nasQueryResp answer{};
            const std::string name = entry.path().filename();
            (void)putText(answer.fsName, images ? textIn(in->fsName) : toUtf16("/" + name));
            (void)putText(answer.qualifiedName, toUtf16("FILER/" + name));
            (void)putText(answer.fsType, u"WAFL");
            // Turns the folder's name back into the number that image() made it from, so images
            // must hold nothing but numbered entries.
            if (images) answer.objectId.set(std::stoull(name));
            answer.objectInfoLength = 4;
            std::memcpy(answer.objectInfo, "info", 4);
            answer.sizeEstimate.set(filer->imageSize);
            answer.occupancy.set(10);
            answer.capacity.set(filer->capacity);
            filer->answers_.push_back(answer);
        }
        return good;
    }
    static std::int16_t answers(const piNasHandleIn*, nasQueryResp* out) {
        if (filer->answers_.empty()) return noMore;
        // The version belongs to the caller; copying the whole answer over it would wipe it, so it
        // is put back.
        const std::uint16_t version = out->version;
        *out = filer->answers_.back();
        out->version = version;
        filer->answers_.pop_back();
        return hasResponse;
    }
    static std::int16_t endsQuery(const piNasHandleIn*, piNasShortAnswer*) { return good; }

    // The token repeats the process number, cut to a byte: image 1 gives 2, 1, 1 and image 300
    // gives 2, 44, 44.
    template <class Out>
    static void started(Out& out, std::uint32_t process) {
        out.processId = process;
        out.token[0] = 2;
        out.token[1] = out.token[2] = static_cast<std::uint8_t>(process);
        out.moverType = 1;
        out.size.set(filer->imageSize);
    }
    static std::int16_t backsUp(const piNasSendIn* in, piNasSendOut* out) {
        filer->send = *in;
        if (filer->refuses) return filer->refuses;
        // Counts before it copies, so the first image is 1, and that number also serves as the
        // process.
        copy(filer->volume(in->fsName), filer->image(++filer->images_));
        started(*out, filer->images_);
        return good;
    }
    static std::int16_t bringsBack(const piNasGetIn* in, piNasGetOut* out, nasEntry::Callback* callback) {
        filer->get = *in;
        if (in->fileList) filer->file = static_cast<const char16_t*>(in->fileList);
        copy(filer->image(in->objectId.value()), filer->volume(in->destination));
        piNasCallbackMsg message{};
        message.nasObject = in->nasObject;
        message.direction = 1;
        piImgCallbackResp answer{};
        // The copy is complete before the callback is asked, so a wish to stop changes the return
        // code to 101 but not the files.
        callback(&message, &answer);
        started(*out, 99);
        return answer.action ? std::int16_t{101} : good;
    }

    const std::filesystem::path folder_;
    std::vector<nasQueryResp> answers_;
    std::uint32_t images_ = 0;
};

}  // namespace zar
