// What image plug-ins get of the engine: records, services and news.
#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <memory>
#include <string>
#include <vector>

#include "base/codes.h"
#include "engine/test_engine.h"
#include "filespace/known_names.h"
#include "image/image_backup.h"
#include "image/image_callback.h"
#include "image/plugin/volume_stream.h"
#include "image/volume_names.h"
#include "options/codes.h"
#include "platform/names/path_map.h"
#include "platform/processes/libraries.h"
#include "runs.h"
#include "session/codes.h"
#include "session/session.h"
#include "session/session_check.h"
#include "settings/client_options.h"
#include "storage/test_server.h"
#include "system/codes.h"
#include "system/machine/sys_info.h"
#include "system/paths/operands.h"
#include "system/plugins/plugin_description.h"

namespace zar {
namespace {

// A plug-in that remembers what it got, and sends what it is told to.
struct Script {
    const ClientUtil* services = nullptr;
    piImgInitBlock init{};
    piImgOpenIn open{};
    std::vector<piImgSendIn> sends;
    std::string data, rest;
    std::size_t failsAt = std::string::npos;
    int refusals = 0;  // sendings that are to be tried again
    std::vector<std::u16string> listed;
} script;

void query(const PiQueryAppIn*, PiQueryAppOut* out) {
    out->type = static_cast<std::uint8_t>(PluginType::image);
}
std::int16_t init(const piImgInitBlock* in, piImgInitAnswer*) {
    script.init = *in;
    script.services = static_cast<const ClientUtil*>(in->services);
    return 0;
}
std::int16_t open(const piImgOpenIn* in, piImgOpenOut* out) {
    script.open = *in;
    out->handle = 7;
    return 0;
}
std::int16_t close(const piImgHandleIn* in, piImgShortAnswer*) {
    return in->handle == 7 ? 0 : 109;
}
std::int16_t beginQuery(const piImgQueryIn* in, piImgShortAnswer*) {
    script.listed.clear();
    return script.services->list(in->state, nullptr, [](void*, const PluginObject* object) {
        script.listed.push_back(std::u16string(object->hl) + object->ll);
    });
}
std::int16_t getQueryResp(const piImgNextIn*, piImgQueryResp* out) {
    if (script.listed.empty()) return imageEntry::noMore;
    putText(out->hl, script.listed.back());
    script.listed.pop_back();
    return imageEntry::hasResponse;
}
std::int16_t sendImage(const piImgSendIn* in, piImgSendOut*, piImgCallback*) {
    script.sends.push_back(*in);
    if (script.refusals > 0 && script.refusals--) return 143;
    static constexpr std::uint8_t facts[] = {1, 2, 3};
    const PluginSource source{.size = script.data.size(),
                              .objectInfo = facts,
                              .objectInfoLength = sizeof facts,
                              .context = nullptr,
                              .begin = [](void*) -> std::int16_t {
                                  script.rest = script.data;
                                  return 0;
                              },
                              .read =
                                  [](void*, std::uint8_t* room, std::size_t size, std::size_t* count) {
                                      const std::size_t at = script.data.size() - script.rest.size();
                                      *count = script.rest.copy(reinterpret_cast<char*>(room), size);
                                      script.rest.erase(0, *count);
                                      constexpr std::uint32_t deviceFailed = 1117;
                                      return at + *count >= script.failsAt
                                                 ? script.services->codeOf(deviceFailed)
                                                 : std::int16_t{0};
                                  }};
    return script.services->store(&source);
}

const LibraryFunction functions[] = {
    exported("piQueryApp", &query),
    exported("piImgInit", &init),
    exported("piImgOpen", &open),
    exported("piImgClose", &close),
    exported("piImgBeginQuery", &beginQuery),
    exported("piImgEndQuery", &close),
    exported("piImgSend", &sendImage),
    exported("piImgGetQueryResp", &getQueryResp),
};

class Images : public testing::Test {
protected:
    struct Failures : QzcStatusOutput {
        Rc ccOutputMsg(const QzcStatusBlock&, QzcTaskletMsg& message) override {
            if (message.msgID == TaskletMsgId::failed)
                last = static_cast<const QzcTaskletMsgFailed&>(message).failure;
            return rc::success;
        }
        Rc last;
    };

    Images() {
        script = {};
        script.data = "what is on the volume";
        engine.machine().write("data/volume", std::string(100000, 'v'));
        session = new_SessionObject();
        session->attr.password = Secret(TestStorageServer::password);
        EXPECT_EQ(checkSession(*session, CheckFor::options), Rc()) << engine.shown();
    }

    // Why it failed.
    Rc backUp(std::u16string_view name, const ImageRequest& how = {}) {
        fileSpec_t volume;
        EXPECT_EQ(parseBackOperand(name, volume), Rc());
        baSpec request = baInitSpec(volume, RequestType::image);
        request.extras.get<ImageRequest>() = how;
        Failures failures;
        (void)runBackup(session, request, failures);
        return failures.last;
    }
    std::size_t imagesAtServer() {
        Rc rc;
        const SessionLock lock(*session);
        const auto image = new_ImageObject(*session, ImageUse::query, 0, rc);
        if (!image) return 0;
        ServerCorrTable table;
        ServerFileSpaces fileSpaces(table, *session);
        EXPECT_EQ(parseRestOperand(u"C:\\data\\*", fileSpaces, image->source), Rc());
        image->state = 255;
        EXPECT_EQ(image->imgOpen(), Rc());
        std::vector<piImgQueryResp> images;
        EXPECT_EQ(image->imgQueryImageList(images), Rc());
        return images.size();
    }

    TestEngine engine{
        "COMMMETHOD TSMEM\nNODENAME TESTNODE\nCOMMRESTARTDURATION 1\nIMAGEGAPSIZE 64\n"
        "INCLUDE.IMAGE C:\\data\\kept SNAPSHOTPROVIDERIMAGE=VSS IMAGEGAPSIZE=8\n"
        "EXCLUDE.IMAGE C:\\data\\secret\n"};
    TestStorageServer server;
    const LibraryInPlace library{u"scripted.dll", functions};
    PluginTable table;
    const Present<PluginTable> present{table};
    std::shared_ptr<SessionObject> session;
};

TEST_F(Images, thePluginIsToldHowToReadAVolume) {
    ASSERT_TRUE(table.add(u"scripted.dll"));
    psSysInfoSetArgs({"test", "-name", "-description=my \"x\" \\ y", "-subdir=yes"});
    for (const char* name : {"data/kept", "data/secret"}) engine.machine().write(name, "v");
    ImageRequest asItIs, ofSnapshot;
    asItIs.dynamic = true;
    ofSnapshot.snapshotVolume = u"C:\\dev\\snapshot";
    ofSnapshot.name = u"D:";
    const struct {
        std::u16string name;
        ImageRequest how;
        std::uint32_t provider, isStatic, firstFlag, gap, hasSnapshot;
    } cases[] = {
        {u"volume", {}, 13, 1, 0, 64, 0},         {u"volume", asItIs, 13, 0, 0, 64, 0},
        {u"volume", ofSnapshot, 13, 0, 0, 64, 1}, {u"kept", {}, 3, 0, 1, 8, 0},
        {u"kept", asItIs, 13, 0, 0, 8, 0},
    };
    for (const auto& one : cases) {
        EXPECT_EQ(backUp(u"C:\\data\\" + one.name, one.how), Rc()) << engine.shown();
        ASSERT_FALSE(script.sends.empty());
        const piImgSendIn& in = script.sends.back();
        EXPECT_EQ(in.provider, one.provider);
        EXPECT_EQ(in.isStatic, one.isStatic);
        EXPECT_EQ(in.snapshotFlags[0], one.firstFlag);
        EXPECT_EQ(in.gapSize, one.gap);
        EXPECT_EQ(in.hasSnapshotVolume, one.hasSnapshot);
        EXPECT_EQ(textIn(in.imageName), one.how.name);
        EXPECT_EQ(textIn(in.hl), u"\\data\\" + one.name);
        EXPECT_EQ(in.handle, 7u);
        EXPECT_EQ(in.version, 5);
    }
    EXPECT_EQ(textIn(script.open.application), u"VUZEDI");
    const std::u16string options = textIn(script.open.options);
    EXPECT_TRUE(
        options.starts_with(u"-IGNOREFAIL=YES -FASTQUERYBACKUP=NO "
                            u"-description=\"my \\\"x\\\" \\\\ y\" -subdir=yes -TAPEPROMPT=NO"))
        << toUtf8(options);

    const std::size_t sent = script.sends.size();
    (void)backUp(u"C:\\data\\secret");  // people hear that it is excluded
    EXPECT_EQ(script.sends.size(), sent);
    EXPECT_EQ(imagesAtServer(), sent);  // all versions
}

TEST_F(Images, aDeviceThatFailsInTheMiddleLeavesNoImage) {
    ASSERT_TRUE(table.add(u"scripted.dll"));
    script.data.assign(5 << 20, 'x');
    script.failsAt = 3 << 20;
    EXPECT_NE(backUp(u"C:\\data\\volume"), Rc());
    EXPECT_EQ(imagesAtServer(), 0u);
    script.failsAt = std::string::npos;
    EXPECT_EQ(backUp(u"C:\\data\\volume"), Rc());
    EXPECT_EQ(imagesAtServer(), 1u);
}

TEST_F(Images, goOnceMoreTheLanFreeWayWhenThePluginWantsIt) {
    ASSERT_TRUE(table.add(u"scripted.dll"));
    const struct {
        bool lanFree;
        int refusals;
        Rc result;
        std::size_t sends, images;
    } cases[] = {{false, 1, Rc(143), 1, 0}, {true, 1, Rc(), 2, 1}, {true, 2, Rc(143), 2, 1}};
    for (const auto& one : cases) {
        clientOptions options = *session->options();
        options.enableLanFree = one.lanFree;
        session->optionSet->publish(options);
        script.sends.clear();
        script.refusals = one.refusals;
        EXPECT_EQ(backUp(u"C:\\data\\volume"), one.result) << engine.shown();
        EXPECT_EQ(script.sends.size(), one.sends);
        EXPECT_EQ(imagesAtServer(), one.images);
    }
}

TEST_F(Images, needAPluginAndAServerThatKnowsThem) {
    EXPECT_EQ(backUp(u"C:\\data\\volume"), rc::pluginMissing);
    ASSERT_TRUE(table.add(u"scripted.dll"));
    session->attr.serverFunctions = {};
    Rc rc;
    EXPECT_EQ(new_ImageObject(*session, ImageUse::all, 0, rc), nullptr);
    EXPECT_EQ(rc, rc::serverTooOld);
    EXPECT_NE(new_ImageObject(*session, ImageUse::query, 0, rc), nullptr);
}

TEST_F(Images, whoSaysStopIsHeardByThePlugin) {
    ASSERT_TRUE(table.add(u"scripted.dll"));
    Rc rc;
    const auto image = new_ImageObject(*session, ImageUse::query, 0, rc);
    ASSERT_TRUE(image);
    for (const Rc answer : {Rc(), Rc(rc::abortedByUser)}) {
        image->news = [&](piImgCallbackMsg&) { return answer; };
        piImgCallbackMsg message{};
        message.imageObject = reinterpret_cast<std::uintptr_t>(image.get());
        piImgCallbackResp response{};
        ImageCallback(&message, &response);
        EXPECT_EQ(response.version, 1);
        EXPECT_EQ(response.action, answer.failed() ? 1u : 0u);
    }
}

TEST_F(Images, aNameThatDoesNotFitIsRefused) {
    ASSERT_TRUE(table.add(u"scripted.dll"));
    Rc rc;
    const auto image = new_ImageObject(*session, ImageUse::query, 0, rc);
    ASSERT_TRUE(image);
    ASSERT_EQ(image->imgOpen(), Rc());
    image->source.fs = std::u16string(2500, u'f');
    EXPECT_EQ(image->imgBeginQuery(), rc::nameTooLong);
}

// What comes first is kept until the end: a prepared image would fill the memory with one place.
TEST(VolumeNames, ofAnotherNodeLeadToDevicesHere) {
    const TestEngine engine{"COMMMETHOD TSMEM\nASNODENAME ANNA\n"};
    fileSpec_t volume;
    ASSERT_EQ(parseBackOperand(u"C:\\dev\\sdz1", volume), rc::success);
    ASSERT_EQ(volume.fs, u"\\\\anna\\c$");
    EXPECT_EQ(deviceOfImages(volume), LinuxPath(u"C:\\dev\\sdz1").view());
}

TEST(VolumeWriter, takesEachPlaceOnce) {
    constexpr std::uint32_t size = 4096;
    constexpr DWORD damaged = 13;
    const VolumeStreamHead head{{'Z', 'A', 'R', 'I', 'M', 'A', 'G', 'E'}, 1, 0, 4 * size};
    const auto put = [](VolumeWriter& writer, const auto& value) {
        return writer.write({reinterpret_cast<const BYTE*>(&value), sizeof value});
    };
    for (const std::uint64_t next : {0u, size - 1, size}) {
        RawVolume volume;
        ASSERT_EQ(volume.create(testing::TempDir() + "each-place-once", 4 * size), DWORD{0});
        VolumeWriter writer(volume);
        EXPECT_EQ(writer.begin(), DWORD{0});
        EXPECT_EQ(put(writer, head), DWORD{0});
        EXPECT_EQ(put(writer, ImageRecord{0, size, ImageRecord::Kind::data}), DWORD{0});
        EXPECT_EQ(put(writer, std::array<BYTE, size>{}), DWORD{0});
        EXPECT_EQ(put(writer, ImageRecord{next, 0, ImageRecord::Kind::zeros}), next < size ? damaged : 0);
    }
}

}  // namespace
}  // namespace zar
