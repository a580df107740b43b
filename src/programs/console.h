// What the client program shows on the console, and asks there: one live line of
// progress on a terminal, plain lines elsewhere.
#pragma once

#include <atomic>
#include <cstdint>
#include <mutex>
#include <optional>
#include <set>
#include <string>
#include <string_view>
#include <utility>

#include "session/prompts.h"
#include "status/status_block.h"
#include "status/status_output.h"
#include "status/tasklet_messages.h"

namespace zar {

class Console {
public:
    virtual ~Console() = default;
    // Whether somebody is there to answer.
    virtual bool isAttended() const;
    // Asked now and then while a run goes on: false ends it.
    virtual bool goesOn(const TaskletCounters&) { return true; }

    // A line for people; the progress line makes room for it.
    virtual void say(std::string_view text);
    void say(std::u16string_view text);
    // What went wrong with which object, and what to do. It is logged and raises the exit status.
    void fail(Rc rc, std::u16string_view name);
    void fail(std::string_view text);         // the same in words of the program
    void failMissing(std::string_view text);  // of something that was named: exit status 8
    void noteLeftOut();                       // something was not done: exit status 4
    // How much a backup has stored before somebody stopped it.
    void noteKept(std::uint32_t objects) { kept_ = objects; }
    // What the command ended with. What was told for an object is not told again.
    void conclude(Rc rc);
    void noteTold(Rc rc) { told_.insert(rc.number()); }
    bool hasTold(Rc rc) const { return told_.contains(rc.number()); }
    virtual void noteFailure(Rc rc, const ObjectNames&) { noteTold(rc); }
    // The backups lie in this folder, and not with a server.
    void noteStore(std::string folder);
    // After a failure that may come from there: whether the disk is gone. That is said once.
    bool isStoreLost(Rc rc);
    // Another command follows in this process.
    void beginAnew();
    // Replaces the progress line. Nothing when the output is no terminal.
    virtual void progress(std::string_view text);
    virtual void endProgress();

    // Nothing when nobody is there to answer.
    std::optional<std::string> ask(std::string_view question);
    std::optional<Secret> askSecret(std::string_view question);
    // Until it was typed the same twice.
    std::optional<Secret> askNewSecret(std::string_view question);

private:
    std::optional<std::string> readLine(bool echo);

    std::recursive_mutex screen_;  // messages come from all threads
    bool shown_ = false;           // the progress line
    bool failed_ = false;          // the program has said why
    std::uint32_t kept_ = 0;
    std::set<std::int32_t> told_;  // codes of objects that failed
    std::string store_;            // a folder
    bool storeLost_ = false;
};

// How much a run tells: with QUIET problems only, with VERBOSE each object and all statistics.
enum class Detail : std::uint8_t { quiet, usual, verbose };
Detail wantedDetail();

// The news and questions of a run.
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
    void expectAll() { allNamed_ = true; }  // by a list of files

private:
    void tellFailure(Rc rc, const ObjectNames& names, RunKind run, std::uint32_t minutes);
    void tellReason(Rc rc, const std::string& path);
    Rc answerExisting(const QzcTaskletMsgFileError& question);
    Rc answerDenied(const QzcTaskletMsgFileError& question);
    Rc answerKey(QzcTaskletMsgKey& question);
    Rc answerPlain(const QzcTaskletMsg& question);

    void tellObject(const ObjectNames& names);
    void tellSent(const QzcTaskletMsgSent& sent);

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
    std::set<std::string> withoutRoom_;  // the first files for which the server had none
    std::atomic<bool> stopped_{false};
    bool noKey_ = false;  // the person has none, and is not asked again
    bool toldOfKey_ = false;
    bool toldOfReadable_ = false;
    int lostSessions_ = 0;
};

// The questions of sessions.
class SignOnPrompts : public SessionPrompts {
public:
    explicit SignOnPrompts(Console& console) : console_(console) {}

    Rc askPassword(SessionObject& session, const SignOnName& who, Secret& password) override;
    Rc askNewPassword(SessionObject& session, PasswordChange& change) override;
    Rc askRegistration(SessionObject& session, Registration& registration) override;
    Rc allowOlderServer(SessionObject& session) override;
    Rc meetServer(const ServerMeeting& meeting) override;
    void notice(SessionObject& session, SessionNotice notice) override;
    void signedOn(SessionObject& session, const SignedOnNotice& notice) override;
    void information(SessionObject& session, const SessionInformation& known) override;

    // Whoever only looks for backups that there must be registers nobody.
    enum class Registers : std::uint8_t { never, whenConfirmed, always };
    Registers registers = Registers::whenConfirmed;
    // Somebody named another machine: when the server does not know this one, that one is meant.
    bool mayBeOther = false;
    bool isUnknown = false;  // so it was

private:
    bool takesOption(Secret& password);
    Rc nobodyAnswers(std::string_view why);
    // 0 only when people say yes. `otherwise` is what else they can do when nobody is there.
    Rc confirm(const std::string& what, std::string_view question, std::string_view otherwise);

    Console& console_;
    bool optionTaken_ = false;
    std::u16string olderServer_;  // that may learn the password
};

}  // namespace zar
