/*
 * Plays restores that a server drives by itself. A test gives the peer a handler for the one
 * request, the handler sends verbs as a server would, and restoreData runs nqrNoQryRestore at the
 * other end of the line. What the callback hears, what the call returns and what lies on the disk
 * of the test machine are then compared. Two tests are about the notes of begun restores: how they
 * are found again and who may take them over. Variables that a handler fills are read after
 * restoreData has returned, in one test after a semaphore too.
 */
#include "restore/receiving/streamed_restore.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>
#include <functional>
#include <memory>
#include <semaphore>
#include <vector>

#include "base/answer.h"
#include "base/codes.h"
#include "restore/codes.h"
#include "restore/receiving/stream_answer.h"
#include "restore/writing/begun_restores.h"
#include "session/codes.h"
#include "system/paths/operands.h"
#include "verbs/network_attributes.h"
#include "verbs/test_conversation.h"
#include "wire/codes.h"

namespace zar {
namespace {

using Answer = std::function<Rc(RestoreNews, const restNotifyInfo&, Rc)>;

// The returned function holds a reference to the vector, which must therefore outlive it. It
// answers success to whatever it hears, so a failure that is told doesn't stop the restore and
// later ones are noted as well.
Answer noteFailures(std::vector<Rc>& failures) {
    return [&failures](RestoreNews news, const restNotifyInfo&, Rc why) {
        if (news == RestoreNews::failed) failures.push_back(why);
        return rc::success;
    };
}

// The end of what it sends.
Rc endRestore(TestPeer::Client& client, Rc rc) {
    // A failed rc from the caller skips both ends and comes back unchanged, so a handler can pass
    // in the result of its last send as it is.
    if (rc.ok()) rc = send(client.connection, verb::EndObjData());
    if (rc.ok()) rc = send(client.connection, verb::EndNoQueryRestore());
    return rc.ok() ? client.connection.flushVerbs() : rc;
}

// All of C:\data, to its place.
Rc restoreData(
    Conversation& line, const Answer& answer,
    const std::function<void(restoreSpec&)>& choose = [](restoreSpec&) {}) {
    restoreSpec spec;
    fileSpec_t source = fmNewFileSpec(u"C:", u"\\data", u"\\*");
    source.fsID = 1;
    SharedByRun shared;
    shared.globalData->tapePrompt = true;
    // Sharing with an empty pointer means owning nothing: this one points at the session of the
    // conversation and never deletes it. Like shared, it is declared before restObj and so
    // outlives it.
    const std::shared_ptr<SessionObject> session(std::shared_ptr<SessionObject>(), &line.session());
    restoreObj restObj(
        session, RestoreMode::restore,
        [&](RestoreNews news, restNotifyInfo& info, std::uint32_t rc, std::uint64_t, double, std::uint32_t) {
            // The code comes as an unsigned number. The cast gives it back its sign, so that it
            // compares equal to the Rc constants.
            return answer(news, info, Rc(static_cast<std::int32_t>(rc)));
        },
        shared);
    spec.initSpec(*session, source, std::nullopt, RestoreFunc::restore);
    spec.subdir = spec.noQryRestore = true;
    // Comes after the settings above, so that a test can change any of them.
    choose(spec);
    return nqrNoQryRestore(restObj, spec);
}

// A server whose data lies on volumes that somebody must put in.
TEST(StreamedRestore, asksForVolumes) {
    using namespace mountAnswer;
    // As an answer to the question for a volume, this value is expected to hold for that volume
    // alone. The first A is asked for and skipped, the second A is skipped without a question, and
    // B is asked for again: three responses from two questions.
    constexpr Rc skipVolume = answer::waitAlways;
    // The server wants A, A and B one after the other. An answer that holds for one mount gives
    // three questions, one that holds for the rest gives a single question and the same response
    // three times. After an abort the server sends no more, so one response is all there is, and
    // this is the one case in which the restore itself fails.
    const struct {
        const char* name;
        Rc answer;
        std::vector<std::uint8_t> responses;
        int questions;
        Rc result;
    } cases[] = {
        {"in", answer::askForVolume, {mounted, mounted, mounted}, 3, {}},
        {"wait", answer::waitForVolume, {dontAskAgain, dontAskAgain, dontAskAgain}, 1, {}},
        {"skip", answer::skipObject, {skip, skip, skip}, 3, {}},
        {"skip this volume", skipVolume, {skip, skip, skip}, 2, {}},
        {"skip all", answer::skipAll, {skip, skip, skip}, 1, {}},
        {"abort", rc::abortedByUser, {abort}, 1, rc::abortedByUser},
    };
    Conversation line;
    std::vector<std::uint8_t> responses;
    // Guards responses: the handler may still be busy when restoreData has returned. The list is
    // compared after the handler has released this, and cleared for the next case when no handler
    // is using it any more.
    std::binary_semaphore answered{0};
    line.peer.on<verb::NoQueryRestoreEnh>([&](TestPeer::Client& client, const ReceivedVerb&) {
        const auto tell = [&](void*) { answered.release(); };
        // Releases the semaphore on whichever way the handler is left, the early returns included,
        // else the test would wait for ever. The pointer is there because unique_ptr calls no
        // deleter for null. Nothing is deleted through it.
        const std::unique_ptr<void, decltype(tell)> atTheEnd(&responses, tell);
        for (const char16_t* volume : {u"A", u"A", u"B"}) {
            verb::MediaMount mount;
            mount.devClassName = std::u16string_view(u"TAPE");
            mount.volumeName = std::u16string_view(volume);
            Received<verb::MediaMountResp> response;
            if (const Rc rc = ask(client.connection, mount, response); rc.failed()) return rc;
            responses.push_back(response->resp);
            if (response->resp == abort) return rc::commEnded;
        }
        if (const Rc rc = send(client.connection, verb::EndNoQueryRestore()); rc.failed()) return rc;
        return client.connection.flushVerbs();
    });
    for (const auto& c : cases) {
        int questions = 0;
        const auto asked = [&](RestoreNews news, const restNotifyInfo&, Rc) {
            // Other news is let through with success and not counted, so that questions has mounts
            // alone.
            if (news != RestoreNews::mountVolume) return rc::success;
            ++questions;
            return c.answer;
        };
        responses.clear();
        EXPECT_EQ(restoreData(line, asked), c.result) << c.name;
        answered.acquire();
        EXPECT_EQ(responses, c.responses) << c.name;
        EXPECT_EQ(questions, c.questions) << c.name;
    }
}

// What the server lists later as interrupted is no proof of what was begun here.
TEST(StreamedRestore, isNotedBeforeItIsAskedFor) {
    Conversation line;
    std::vector<std::uint8_t> options;
    std::string noted;
    line.peer.on<verb::NoQueryRestoreEnh>([&](TestPeer::Client& client, const ReceivedVerb& verb) {
        verb::NoQueryRestoreEnh request;
        if (const Rc rc = verb.read(request); rc.failed()) return rc;
        options.assign(request.options.begin(), request.options.end());
        // Read while the restore still waits for its answer. If the note were written after the
        // request, there would be none to find here.
        noted = begunRestores().front().text;
        const Rc rc = send(client.connection, verb::EndNoQueryRestore());
        return rc.ok() ? client.connection.flushVerbs() : rc;
    });
    const auto hears = [](RestoreNews, const restNotifyInfo&, Rc) { return rc::success; };
    auto begun = std::make_shared<BegunRestore>("line zarc restore data\n");
    begun->begin();
    const auto choose = [&](restoreSpec& spec) {
        spec.fileRun = std::make_shared<RestoreRun>();
        // The restore gets at its note through the extras of the spec. The test keeps a second
        // owner, so the note outlasts the spec.
        spec.extras.get<std::shared_ptr<BegunRestore>>() = begun;
    };
    EXPECT_EQ(restoreData(line, hears, choose), Rc());
    EXPECT_TRUE(wasAskedFor(noted, options));
    std::vector<std::uint8_t> others = options;
    // One bit of difference in the options makes it another request, which the note must not be
    // taken for.
    others.back() ^= 1;
    EXPECT_FALSE(wasAskedFor(noted, others));

    begun->end({});
    EXPECT_TRUE(leftRestores().empty()) << "who has begun it lives";
    // With its last owner the object goes, but not the record on the disk: now it counts as left
    // by somebody.
    begun.reset();
    ASSERT_EQ(leftRestores().size(), 1u);
    // Two who found the same record. The first takeover wins and the second is refused, so an
    // interrupted restore can't be continued twice.
    BegunRestore again(leftRestores().front()), late(leftRestores().front());
    EXPECT_TRUE(again.takeOver());
    EXPECT_FALSE(late.takeOver());
    again.end({});
    EXPECT_TRUE(begunRestores().empty() && !again.isLeft());
    EXPECT_FALSE(std::filesystem::exists(line.process.machine.machine().file("interrupted")));
}

TEST(StreamedRestore, isKnownFromAnEarlierRelease) {
    const TestMachine machine;
    const std::vector<std::uint8_t> options{'a', 'b', 'c'};
    // This digest belongs to the three bytes of options above. Neither can be changed without the
    // other, as wasAskedFor compares them below.
    constexpr std::string_view digest = "ba7816bf8f01cfea414140de5dae2223b00361a396177a9cb410ff61f20015ad",
                               text = "line zarc restore data\nby server\n";
    std::filesystem::create_directories(machine.machine().file("interrupted"));
    // The stream is a temporary, closed at the end of the statement, so the file is complete
    // before anything looks for it.
    std::ofstream(machine.machine().file("interrupted/asked-") + std::string(digest)) << text;
    Debt killed;
    EXPECT_EQ(killed.begin("copies", '\n' + std::string(text)), 0u);
    // Lets go of the debt without settling it, which is how a process that was killed leaves one
    // behind.
    killed = {};
    ASSERT_EQ(leftRestores().size(), 1u);
    EXPECT_TRUE(wasAskedFor(leftRestores().front().text, options));
    EXPECT_TRUE(BegunRestore(leftRestores().front()).takeOver());
}

// What goes back to its place would else go wherever the server likes.
TEST(StreamedRestore, leavesOutWhatNobodyAskedFor) {
    Conversation line;
    line.peer.on<verb::NoQueryRestoreEnh>([](TestPeer::Client& client, const ReceivedVerb&) {
        std::vector<std::uint8_t> attributes;
        AttribToNet({}, attributes);
        verb::BackInsNormEnhanced object;
        object.version = 1;
        object.objType = ObjType::file;
        object.hl = std::u16string_view(u"\\home\\.ssh\\");
        object.ll = std::u16string_view(u"authorized_keys");
        object.objInfo = attributes;
        // The name lies outside of \data, which was asked for. The stream still ends in the
        // regular way, so what the test sees comes from the name alone.
        return endRestore(client, send(client.connection, object));
    });
    std::vector<Rc> failures;
    const Answer hears = noteFailures(failures);
    EXPECT_EQ(restoreData(line, hears), Rc());
    // The object is told as failed, once, while the restore as a whole succeeds.
    EXPECT_EQ(failures, std::vector<Rc>{rc::notAskedFor});
}

// Sets that other servers have written also tell what was deleted, and have states of machines.
TEST(StreamedRestore, knowsWhatSetsHaveBesideFiles) {
    Conversation line;
    line.peer.on<verb::NoQueryRestoreEnh>([](TestPeer::Client& client, const ReceivedVerb&) {
        std::vector<std::uint8_t> attributes;
        AttribToNet({}, attributes);
        verb::ObjectInsNorm entry;
        entry.objType = ObjType::filespace;
        entry.fsName = std::u16string_view(u"SYSTEM OBJECT");
        entry.fsType = std::u16string_view(u"SYSTEM");
        Rc rc = send(client.connection, entry);
        // The same entry is used again, so each field in which the file differs from the file
        // space before it has to be set anew.
        entry.objType = ObjType::file;
        entry.objState = ObjState::inactive;
        entry.fsName = std::u16string_view(u"C:");
        entry.fsType = std::u16string_view(u"NTFS");
        entry.hl = std::u16string_view(u"\\data\\");
        entry.ll = std::u16string_view(u"old");
        entry.objInfo = attributes;
        if (rc.ok()) rc = send(client.connection, entry);
        return endRestore(client, rc);
    });
    std::vector<Rc> failures;
    const Answer hears = noteFailures(failures);
    TestMachine& machine = line.process.machine;
    machine.write("then/data/old", "deleted since");
    // The order matters: the run that keeps the file has to come first, or the second would have
    // nothing to delete. \data\old below the destination C:\then is the file then/data/old.
    for (const bool deletes : {false, true}) {
        line.session().attr.names.proxy = deletes;
        EXPECT_EQ(restoreData(line, hears,
                              [&](restoreSpec& spec) {
                                  spec.destFileSpec = fmNewFileSpec(u"C:", u"\\then", u"");
                                  spec.fileRun = std::make_shared<RestoreRun>(u"C:\\then");
                                  spec.deletesInactive = deletes;
                              }),
                  Rc());
        EXPECT_EQ(machine.exists("then/data/old"), !deletes);
    }
    // Both runs are sent the entry for SYSTEM OBJECT, yet one failure is expected from the two
    // together.
    EXPECT_EQ(failures, std::vector<Rc>{rc::systemStateOfOthers});
}

}  // namespace
}  // namespace zar
