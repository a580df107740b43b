// Writers that a text describes:
//
//     writer    Shop                        its name
//     usage     data                        or "system", "service"
//     needs     /usr/bin/shopctl            no such file: nothing to do with this machine
//     runs      shopd                       no program of this name runs: nothing to do now
//     lies      cwd/parts/*                 links in the program's folder in /proc: it is asked only when one
//                                           leads to what is backed up
//     as        shop                        who runs its commands, but `stop`, `start` and the like
//     as        its owner                   whoever runs the program does all of it, and a component has
//                                           only files of theirs
//     service   shop                        the machine's service whose name begins so stops and starts it,
//                                           if one runs the PROCESS that is listed
//     component stock                       a part that begins one, "group/name" too
//     files     /srv/shop/stock             files or folders, as many lines as there are; in a folder also
//                                           a pattern: /srv/shop/logs/*.log
//     without   /srv/shop/stock/lock        files that are worth nothing in a backup, or a pattern
//     since     /srv/shop/stock/logs        of the files those that an incremental backup reads; the
//                                           others stay as the backup before has them
//     differs   /srv/shop/stock/logs        the same for a differential one
//     touched   /srv/shop/stock/state       files and folders that its program changes whenever it tries to
//                                           start: who has worked with the others has changed more
//     list      shopctl parts               or a command that prints the values of such parts, in lines as
//                                           here or with a zero byte at the end of each; PROCESSES has the
//                                           numbers of those that run
//     within    20                          seconds that it may take; 30 without a word
//     moment    enough                      it is sound as it was at any moment
//     hold      shopctl pause; echo; cat; shopctl go
//                                           says a line once the files are still, and lets go when its
//                                           input ends
//     copy      shopctl dump "$TO"          makes a copy that is sound
//     check     shopctl verify "$FILES"     says by its status whether what the backup will read is
//                                           good: FILES lie in the snapshot
//     saved     shopctl forget-logs         once after a backup: PARTS are the components that are safe now
//     stop      shopctl stop                before its files are restored; `start` goes on afterwards
//     start     shopctl start
//                                           OPTIONS, MORE, PART and AUTHORITATIVE tell what whoever restores
//                                           has said: more of the same backup follows, this state counts
//     moved     shopctl relocate            when they were restored to other places: from FILES to PLACES
//
// Commands stand in the text itself: what is listed is never one. They find each value of their component in
// a variable: "files" in FILES, a line each. Of other words that are listed only those reach them whose
// variable the text names. `copy` runs in an empty folder and makes the copies of the `files` there as "0",
// "1" and so on; TO is the path of the first.
//
// A program in a container has other names for its files: those are listed, with its number as "process". Its
// `copy` runs in the container, with what is installed and reached there. Only who has started a container
// can stop it.
#pragma once

#include <functional>

#include "platform/snapshots/commands.h"
#include "platform/snapshots/texts.h"
#include "platform/snapshots/writer.h"

namespace zar {

// In a component whose writer shares its name with others: the id of the text whose words are its own.
inline constexpr std::string_view ofText = "of-text";

class TextWriter : public Writer {
public:
    explicit TextWriter(std::string_view text);

    std::string id() const { return std::to_string(std::hash<std::string>()(text_)); }
    std::string_view name() const override { return head().get("writer"); }
    WriterUsage usage() const override;
    std::vector<Component> components(const Wanted& wanted) override;
    bool listsRunning() const override { return !head().get("runs").empty(); }
    bool isOneProgram() const override { return true; }
    bool startsPrograms() const override { return listsRunning() && !head().get("start").empty(); }
    bool isOfOwners() const override;
    bool mayHaveWorthless() const override { return helpsSnapshots(); }
    std::unique_ptr<Hold> hold(const Component& component, Deadline until) override;
    DWORD copy(const Component& component, const std::string& directory, Deadline until,
               std::vector<Copied>& copies, const std::stop_token& stop = {}) override;
    DWORD check(const Component& component, const std::vector<std::string>& files) override;
    DWORD stop(const Component& component, const std::stop_token& stop = {}) override {
        return runFor(component, "stop", stop);
    }
    DWORD start(const Component& component) override { return runFor(component, "start"); }
    DWORD moved(const std::vector<std::string>& from, const std::vector<std::string>& to) override;
    DWORD saved(const std::vector<std::string>& components) override;

    // It can keep something still, copy or check it, or knows what is worth nothing.
    bool helpsSnapshots() const;
    DWORD error() const override { return error_; }

private:
    // Who is asked what there is, and about which processes.
    struct Asked {
        std::string user;
        std::vector<std::string> processes;
    };

    const TextPart& head() const { return parts_.front(); }
    static uid_t userOfAsked(const Asked& asked);
    std::vector<Asked> whoToAsk(const Wanted& wanted) const;
    std::chrono::seconds timeToList() const;
    std::vector<DWORD> listAll(ProgramsNow& programs, const std::vector<Asked>& asked,
                               std::vector<std::vector<TextPart>>& lists) const;
    DWORD list(ProgramsNow& programs, const Asked& asked, std::chrono::seconds longest,
               std::vector<TextPart>& found) const;
    bool takeListed(ProgramsNow& programs, const TextPart& listed, const Asked& asked, TextPart& part) const;
    Component componentOf(const TextPart& part) const;
    void takeFiles(const TextPart& part, Component& component) const;
    // What the text itself says for a component.
    std::string_view wordOf(const Component& component, std::string_view word) const;
    std::string userOf(const Component& component) const;
    DWORD runFor(const Component& component, std::string_view word, const std::stop_token& stop = {}) const;
    DWORD runHead(std::string_view word, std::vector<NamedText> variables, const std::string& user = {},
                  const std::string& directory = "/") const;
    // When it fails, people hear what the command itself said. `of`: the component.
    DWORD run(std::string_view word, std::string_view of, const TextCommand& command, std::string& output,
              const std::stop_token& stop = {}) const;

    const std::string text_;
    const std::vector<TextPart> parts_;
    DWORD error_ = 0;
};

}  // namespace zar
