// What the server sends when it works through a restore by itself: each object with its names and
// attributes, in transactions that are confirmed once their objects stand.
//
//     StreamAnswer answer(restObj, spec);  // with its StreamedRequest
//     const Rc rc = answer.receive();  // after cuNoQryRestore
//
// What can't be settled on the way is on the restore list afterwards: an object that is put
// together when it is asked for by itself, or one that must be written by who can ask.
#pragma once

#include <atomic>
#include <deque>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "base/text/ds_date.h"
#include "restore/choosing/object_choice.h"
#include "restore/receiving/reading.h"
#include "restore/receiving/receiving.h"
#include "restore/receiving/set_groups.h"
#include "restore/writing/object_questions.h"
#include "restore/writing/restored_directories.h"

namespace zar {

// What the sessions of such a restore have in common.
struct StreamedRun {
    RestoredDirectories directories;
    std::atomic<int> sessions{0};
    std::atomic<std::uint64_t> parts{0};      // that stand
    std::atomic<bool> repeats{false};         // objects may come that were restored before
    bool goesOn = false;                      // with an interrupted one
    std::atomic<bool> hasDirectories{false};  // all of them: the server sends them first

    // For a session that was lost: false for the last one. Two that are lost at once don't both
    // leave the rest to the other.
    bool leaveToOthers() {
        int now = sessions;
        while (now > 1)
            if (sessions.compare_exchange_weak(now, now - 1)) return true;
        return false;
    }
};
struct StreamedRequest {
    std::shared_ptr<StreamedRun> run;
    dsDate timeStamp;  // the server's name for the restore
};

class StreamAnswer final : public ExpectedObjects {
public:
    StreamAnswer(restoreObj& restObj, restoreSpec& spec)
        : restObj_(restObj),
          spec_(spec),
          request_(spec.extras.get<StreamedRequest>()),
          run_(*request_.run),
          choice_(restObj, spec),
          set_(spec.corrTable ? spec.corrTable->ctGetVolumes() : std::nullopt) {}

    // 0 when the server has sent everything; its reason, or what ended the answer.
    Rc receive();

    Rc begin(const VerbView& verb, NextObject& next) override;
    Rc end(restListEntry& entry, const ObjectResult& result) override;
    Rc partStands() override;
    void takeId(std::uint64_t id) override;

private:
    // With its texts. It stays until it has ended and its id is known.
    struct Object : restListEntry {
        BackupObject stored;
        RestoredName place;
        bool ended = false, again = false;
        const SetGroups::Origin* origin = nullptr;  // of a group's member
    };

    template <class Verb>
    Rc objectBegins(const std::optional<Verb>& verb, NextObject& next);
    template <class Verb>
    Rc answerEnds(const std::optional<Verb>& verb, NextObject& next);
    Rc take(const auto& verb, BackupObject& object);
    bool isWanted(Object& object, Rc& told);
    bool isWantedFolder(Object& object, Rc& told);
    Rc fileSpaceBegins(const verb::ObjectInsNorm& entry);
    Rc takeOfSet(const verb::ObjectInsNorm& entry, Object& object, bool& isFile);
    void goBelow(std::u16string_view hlFilter);
    void deleteThere(const Object& object);
    bool asksForRights(Object& folder);
    static Rc checkSet(const std::optional<verb::ObjectSetInsNorm>& set);
    Rc nqrGetVolumeInfo(const VerbView& verb);
    Rc mediaMount(const VerbView& verb);
    Rc offer(const VerbView& verb);
    Rc judge(Object& object, const ObjectResult& result);
    Object& newObject();
    void forget(Object& object) { free_.push_back(&object); }

    restoreObj& restObj_;
    restoreSpec& spec_;
    StreamedRequest& request_;
    StreamedRun& run_;
    ObjectChoice choice_;
    std::optional<SetVolumes> set_;  // the objects come from a backup set: nothing can be asked for again

    std::deque<Object> objects_;
    std::vector<Object*> free_;
    Object* last_ = nullptr;  // began, and its id is still to come
    bool wanted_ = false;     // the last one that the server announced
    Rc partFailed_;
    Rc listed_;  // failed: the list has lost what is to be asked for again
    bool over_ = false;
    TakenPlaces places_;
    SetGroups groups_;
    std::optional<ReadRequest> rights_;  // of folders that stay as they are
    std::u16string staying_;             // the last one of them
    std::u16string skippedVolume_;       // nobody is asked again about it
};

}  // namespace zar
