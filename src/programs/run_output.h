// What people hear of a run, and are asked meanwhile.
#pragma once

#include <atomic>
#include <cstdint>
#include <set>
#include <string>
#include <utility>

#include "programs/console.h"
#include "status/status_output.h"
#include "status/tasklet_messages.h"

namespace zar {

// How much a run tells: with QUIET problems only, with VERBOSE each object and all statistics.
enum class Detail : std::uint8_t { quiet, usual, verbose };
Detail wantedDetail();

class RunOutput : public QzcStatusOutput {
public:
    // `store` is where the backups are, "in /srv/storage" or "on HOST"; `destination` where a
    // restore puts things, empty for their old places.
    RunOutput(Console& console, std::string store, std::string destination = {})
        : console_(console), store_(std::move(store)), destination_(std::move(destination)) {}

    Rc ccOutputMsg(const QzcStatusBlock& block, QzcTaskletMsg& message) override;
    Rc ccOutputProgress(const QzcStatusBlock& block) override;
    void ccOutputFinalStats(const QzcStatusBlock& block) override;

    void stop() { stopped_ = true; }  // from any thread: the run ends at its next news
    // What a person asked for by name: it is missed more than what a folder holds. Before the run.
    void expect(std::u16string_view path);
    void expectBytes(std::uint64_t all) { expected_ = all; }  // from any thread, where the run can't tell
    void expectAll() { allNamed_ = true; }                    // by a list of files
    void countFailed(std::uint32_t count = 1) { refused_ += count; }  // of what never came into the run
    std::uint32_t restored() const { return restored_; }              // or archived, in the end
    bool lackedKey() const { return toldOfKey_; }                     // for something that is enciphered

protected:
    std::string keyTypedFor_;  // a key that doesn't fit there is wrong; any other was not meant for it

private:
    void tellFailure(Rc rc, const ObjectNames& names, RunKind run, std::uint32_t minutes);
    void tellReason(Rc rc, const std::string& path);
    Rc answerExisting(const QzcTaskletMsgFileError& question);
    Rc answerDenied(const QzcTaskletMsgFileError& question);
    Rc answerKey(QzcTaskletMsgKey& question);
    Rc answerPlain(const QzcTaskletMsg& question);

    void tellObject(const ObjectNames& names);
    void tellSent(const QzcTaskletMsgSent& sent);
    void tellReopen(const QzcTaskletMsgReopen& news);

    Console& console_;
    const std::string store_, destination_;
    const Detail detail_ = wantedDetail();
    std::set<std::string> named_;  // see expect()
    bool allNamed_ = false;
    std::set<std::string> denied_;       // folders with a file that can't be read
    std::uint32_t alsoDenied_ = 0;       // the others in them
    std::set<std::string> told_;         // an object may fail twice, when it is read and when it is entered
    std::uint32_t vanished_ = 0;         // objects that were deleted before they could be read
    std::set<std::string> forced_;       // files whose own protection gave way to a restore
    std::set<std::string> withoutRoom_;  // files for which the server had none
    std::atomic<bool> stopped_{false};
    std::atomic<std::uint64_t> expected_{0};
    std::atomic<std::uint32_t> refused_{0};
    std::uint32_t restored_ = 0;
    bool noKey_ = false;  // the person has none, and is not asked again
    bool toldOfKey_ = false;
    bool toldOfReadable_ = false;
    int lostSessions_ = 0;
};

}  // namespace zar
