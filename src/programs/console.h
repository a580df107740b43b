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

#include "base/codes.h"
#include "base/secret.h"
#include "platform/files/file_identity.h"
#include "platform/text/unicode.h"
#include "status/status_block.h"

namespace zar {

struct StoreState;

class Console {
public:
    virtual ~Console() = default;
    // Whether somebody is there to answer.
    virtual bool isAttended() const;
    // Asked now and then while a run goes on: false ends it.
    virtual bool goesOn(const QzcStatusBlock&) { return true; }
    virtual void ended(const QzcStatusBlock&) {}  // the run, which has counted all of this

    // A line for people; the progress line makes room for it.
    virtual void say(std::string_view text);
    void say(std::u16string_view text) { say(toUtf8(text)); }
    // One of many lines: into a pipe or a file they go together.
    void row(std::string_view text);
    // What went wrong: on the standard error, which cron mails also when nobody wants to read the rest.
    virtual void complain(std::string_view text);
    // A hint beside a list: nothing for scripts, which read it as well.
    void remark(std::string_view text);
    // For people who watch: nothing with -quiet.
    void inform(std::string_view text);
    // What was asked for and is not done, or is done elsewhere. Said in every run, also with -quiet, and
    // logged; exit status 4 at least. What changes no outcome is no warning.
    void warn(std::string_view text);
    // What went wrong with which object, and what to do. It is logged and raises the exit status.
    void fail(Rc rc, std::u16string_view name);
    void fail(std::string_view text);         // the same in words of the program
    void failMissing(std::string_view text);  // of something that was named: exit status 8
    // The same where it ends what was asked for. They answer why.
    Rc refuse(Rc why, std::u16string_view name);
    Rc refuse(Rc why, std::string_view text);
    Rc refuse(std::string_view text) { return refuse(rc::invalidParameter, text); }  // it was typed wrongly
    Rc refuseMissing(std::string_view text);
    Rc judge(const StoreState& state);  // of the backups that are meant: refuses them, or tells what is wrong
    void noteLeftOut();                 // something was not done: exit status 4
    void noteMissing();                 // something that was named is not there: exit status 8
    void noteUndone();                  // nothing of it could be done: exit status 12
    // How much a backup has stored before somebody stopped it.
    void noteKept(std::uint32_t objects) { kept_ = objects; }
    // What the command ended with. What was told for an object is not told again.
    void conclude(Rc rc);
    void noteTold(Rc rc) { told_.insert(rc.number()); }
    bool hasTold(Rc rc) const { return told_.contains(rc.number()); }
    virtual void noteFailure(Rc rc, const ObjectNames&) { noteTold(rc); }
    virtual bool tellsFailures() const { return true; }  // of single files, in words
    // The backups lie in this folder, and not with a server.
    void noteStore(std::string folder);
    // They are read from this backup set.
    void noteSet(std::string file) { set_ = std::move(file); }
    // After a failure that may come from there: whether the disk is gone. That is said once.
    bool isStoreLost(Rc rc);
    // What follows is told as if nothing had failed: another command in this process, say.
    void beginAnew();
    // Replaces the progress line. Nothing when the output is no terminal.
    virtual void progress(std::string_view text);
    virtual void endProgress();

    // One of the words that the question names, in small letters. Nothing when nobody is there to answer.
    std::optional<std::string> ask(std::string_view question);
    std::optional<std::string> askName(std::string_view question);  // as it is typed
    bool agrees(std::string_view question);                         // yes or no; who is not there says no
    std::optional<Secret> askSecret(std::string_view question);
    // Until it was typed the same twice.
    std::optional<Secret> askNewKey(std::string_view question);  // for what is encrypted
    std::optional<Secret> askNewSecret(std::string_view question, std::size_t most = std::size_t(-1));
    static std::string tooLongText(std::size_t most);

private:
    std::optional<std::string> readLine(bool echo);
    std::string adviceOn(Rc rc) const;

    std::recursive_mutex screen_;  // messages come from all threads
    bool shown_ = false;           // the progress line
    bool isRow_ = false;
    std::atomic<bool> failed_ = false;  // the program has said why
    std::uint32_t kept_ = 0;
    std::set<std::int32_t> told_;  // codes of objects that failed
    std::string store_;            // a folder
    FileIdentity storeIdentity_;   // others may take its place
    std::string set_;              // a backup set's file
    bool storeLost_ = false;
};

// What a night has to say mostly goes to a file in the home. Some room is kept there, as long as the disk has
// it, so that it can be said when the disk is full.
void keepHomeReserve(const std::string& home);

}  // namespace zar
