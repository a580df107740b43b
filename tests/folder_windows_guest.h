// A Windows guest for tests: a folder is its drive C:, and it answers the commands of its shell and the
// programs that application protection brings into it as those would.
//
//     WindowsGuest guest(folder);
//     tools.makeGuest = guest.maker();
#pragma once

#include <algorithm>
#include <chrono>
#include <condition_variable>
#include <filesystem>
#include <fstream>
#include <functional>
#include <map>
#include <mutex>
#include <sstream>
#include <string>
#include <vector>

#include "platform/names/path_map.h"
#include "platform/test_machine.h"
#include "vm/guest/acm.h"

namespace zar {

// What a computer has that protects the applications of such guests.
inline void writeGuestPrograms(const TestMachine& machine) {
    // Each file holds its own name, so a test can see which one arrived in the guest.
    for (const char* const name :
         {"BackupMon.exe", "DeleteACMFiles.bat", "DummyBAProxy.exe", "ProxyBAClient.exe", "ProxyBAServer.exe",
          "KrvVmwareDpVSS.dll", "KrvMSSqlLogTruncation.bat", "register_app.vbs", "CheckEnv.exe"})
        machine.write(std::string("programs/vmkrvvss/") + name, name);
    machine.write("programs/vmscan/DeleteVMScanFiles.bat", "");
}

inline void describeWindows(viEntry& machine, std::u16string_view name) {
    machine.vmName.put(name);
    machine.uuid.put(u"4d0e1d9e-0000-0000-0000-000000000001");
    machine.guestFullName.put(u"Microsoft Windows Server 2012 (64-bit)");
    machine.toolsRunningState.put(u"guestToolsRunning");
    machine.toolsVersionState.put(u"guestToolsCurrent");
    machine.vmPowerState = host::powerState::on;
}

// Keeps what a guest remembers between calls: its files in a folder, its variables, the exit codes
// of its programs and the list of what happened. maker gives the engine connections of type Way,
// which share this one state. Way passes programs to shell or program, which act out their effects
// and note them as steps. A test sets the public fields beforehand and uses steps, count or
// waitFor to see what came of it.
class WindowsGuest {
public:
    explicit WindowsGuest(std::filesystem::path drive) : drive_(std::move(drive)) {
        std::filesystem::create_directories(drive_ / "Temp");
    }

    MakeGuest maker() {
        // The function and the connections it makes refer to this guest, so it must outlive them.
        return [this](Reference, std::string user, const Secret& password) {
            return std::make_unique<Way>(*this, std::move(user), password);
        };
    }

    std::map<std::string, std::string> variables{{"OS", "Windows_NT"},
                                                 {"PROCESSOR_ARCHITECTURE", "AMD64"},
                                                 {"ProgramW6432", "C:\\Program Files"},
                                                 {"SystemDrive", "C:"},
                                                 {"TEMP", "C:\\Temp"}};
    std::string report = "OSmajor=6\nOSminor=1\nSQL=10,12\nVelmarguid=1234\n";  // of CheckEnv.exe
    std::string afterFreeze = "Freeze succeeded", afterThaw = "thaw successful";
    std::string afterCut = "All SQL logs truncated successfully";
    // By file name, written at PostSnapshot into the folder manifest beside the program, which
    // must exist by then.
    std::map<std::string, std::string> manifest;  // what the databases write down
    std::vector<std::string> namesInManifest;     // told beside the real ones
    // Runs while mutex_ is held, so it must not call steps, count, happens or waitFor, which would
    // lock it again.
    std::function<void()> whenFrozen = [] {};
    // What runs programs instead of the above, and tells their exit codes.
    std::function<std::int32_t(const std::string& command, const std::string& parameters)> runs;

    // What happened, in order: programs by name, with what they were asked for.
    std::vector<std::string> steps() const {
        const std::lock_guard lock(mutex_);
        return steps_;
    }
    std::size_t count(const std::string& step) const {
        const std::lock_guard lock(mutex_);
        return static_cast<std::size_t>(std::ranges::count(steps_, step));
    }
    void happens(const std::string& step) {
        const std::lock_guard lock(mutex_);
        note(step);
    }
    void waitFor(const std::string& step, std::size_t times) {
        std::unique_lock lock(mutex_);
        // Steps are never removed, so one that happened before the call counts too. There is no
        // time limit: a step that does not come blocks for good.
        changed_.wait(lock, [&] { return std::ranges::count(steps_, step) >= static_cast<long>(times); });
    }
    std::filesystem::path at(std::string_view path) const {
        // Cuts the three characters of C:\, so C:\Temp\a.txt is Temp/a.txt in the folder. The
        // letter is not looked at, and a shorter path such as C: gives the folder itself.
        std::string name(path.substr(std::min<std::size_t>(path.size(), 3)));
        std::ranges::replace(name, '\\', '/');
        return drive_ / name;
    }

private:
    // The words of a command as Windows' shell and programs take them.
    static std::vector<std::string> wordsOf(std::string_view text) {
        std::vector<std::string> words;
        bool quoted = false, inWord = false;
        for (const char c : text) {
            if (c == ' ' && !quoted) {
                inWord = false;
                continue;
            }
            // The word begins before its quote is looked at, so a pair of quotes with nothing
            // between gives an empty word.
            if (!inWord) words.emplace_back();
            inWord = true;
            c == '"' ? static_cast<void>(quoted = !quoted) : words.back().push_back(c);
        }
        return words;
    }
    static std::string lastPart(const std::string& path) { return path.substr(path.find_last_of('\\') + 1); }

    // The caller must hold mutex_; it cannot be locked here, because the callers already have it.
    void note(std::string step) {
        steps_.push_back(std::move(step));
        changed_.notify_all();
    }

    Rc shell(std::string text) {
        text = text.substr(text.find("/c ") + 3);
        // cmd.exe drops the first and the last quote when there are more than two: ""C:\a b\x.bat"
        // "y"" becomes "C:\a b\x.bat" "y". With just two they stay, and wordsOf keeps the path
        // together.
        if (text.starts_with('"') && std::ranges::count(text, '"') > 2)
            text = text.substr(1, text.rfind('"') - 1) + text.substr(text.rfind('"') + 1);
        const std::vector<std::string> words = wordsOf(text);
        if (words.at(0) == "mkdir") {
            for (std::size_t i = 1; i < words.size(); ++i) std::filesystem::create_directories(at(words[i]));
        } else if (words[0] == "rmdir") {  // also each further word that no quotes keep together
            for (std::size_t i = 3; i < words.size(); ++i) std::filesystem::remove_all(at(words[i]));
        } else if (words[0] == "REG") {
            // As in REG delete KEY /v NAME, where the name is the fifth word; a key with blanks
            // has to be quoted.
            variables.erase(words.at(4));
        } else if (words[0].ends_with(".bat")) {
            // A missing file ends here, before the step is noted.
            if (!std::filesystem::exists(at(words[0]))) return rc::notFound;
            if (words[0].ends_with("KrvMSSqlLogTruncation.bat"))
                variables["KRV_VM_SQL_LOG_TRUNC_STAT"] = afterCut;
        }
        note(lastPart(words[0]));
        return {};
    }

    Rc program(const std::string& path, const std::string& parameters, std::int32_t& exitCode) {
        const std::string name = lastPart(path);
        const std::vector<std::string> words = wordsOf(parameters);
        // A bare name such as cscript.exe counts as found by the search path; one with a folder
        // must exist on the drive.
        if (path.find('\\') != path.npos && !std::filesystem::exists(at(path))) return rc::notFound;
        if (name == "BackupMon.exe") {
            const std::filesystem::path beat = at(path).parent_path() / "BackupHeartBeat.txt";
            // The first call with Mark finds no file, gives 0 and writes it; the next gives 1
            // until the file is removed. A word that does not start with Mark gives 0 and writes
            // it again.
            exitCode = std::filesystem::exists(beat) && words[0].starts_with("Mark") ? 1 : 0;
            if (exitCode == 0) std::ofstream(beat) << "ours";
        }
        if (name == "CheckEnv.exe") std::ofstream(at(words.at(0))) << report;
        if (name == "ProxyBAClient.exe" && words[0] == "PreConsistency") {
            // Set before whenFrozen runs, so that it may put another state in its place.
            variables["KRV_VM_SNAP_STATE"] = afterFreeze;
            whenFrozen();
        }
        if (name == "ProxyBAClient.exe" && words[0] == "PostSnapshot")
            for (const auto& [file, content] : manifest)
                std::ofstream(at(path).parent_path() / "manifest" / file) << content;
        // ProxyBAClient.exe PreConsistency is a step of two words; CheckEnv.exe and cscript.exe
        // are noted by name alone, without their first parameter.
        note(words.empty() || name == "CheckEnv.exe" || name == "cscript.exe" ? name : name + ' ' + words[0]);
        return {};
    }

    class Way final : public GuestOperations {
    public:
        Way(WindowsGuest& guest, std::string user, const Secret& password)
            : GuestOperations(std::move(user), password), guest_(guest) {}

        Rc TerminateProcess(const std::string&) override { return processMissing; }
        Rc TerminateProcess(std::int64_t process) override {
            const std::lock_guard lock(guest_.mutex_);
            // Noted even for process 0, which then gives processMissing and leaves the state as it
            // was.
            guest_.note("thaw");
            if (!process) return processMissing;
            guest_.variables["KRV_VM_SNAP_STATE"] = guest_.afterThaw;
            return {};
        }
        Rc StartProgram(const std::string& command, const std::string& parameters, const std::string&, bool,
                        std::int64_t& process) override {
            const std::lock_guard lock(guest_.mutex_);
            // Numbers are places in exitCodes_ plus one: the first program is 1, so 0 stands for
            // none. The program has finished when this returns, and its number is valid even when
            // it could not be found.
            process = static_cast<std::int64_t>(guest_.exitCodes_.size()) + 1;
            std::int32_t& exitCode = guest_.exitCodes_.emplace_back(0);
            if (guest_.runs) {
                // Takes over completely: nothing is noted as a step here, and it also runs under
                // the lock.
                exitCode = guest_.runs(command, parameters);
                return {};
            }
            return command == "cmd.exe" ? guest_.shell(parameters)
                                        : guest_.program(command, parameters, exitCode);
        }
        Rc CopyFileTo(std::u16string_view from, const std::string& to) override {
            return copy(linux(from), guest_.at(to));
        }
        Rc CopyFileFrom(const std::string& from, std::u16string_view to) override {
            return copy(guest_.at(from), linux(to));
        }
        Rc RCopyFilesFromDir(const std::string&, std::u16string_view) override { return rc::refused; }
        Rc ReadEnvironmentVariable(const std::string& name, std::string& value) override {
            const std::lock_guard lock(guest_.mutex_);
            const auto found = guest_.variables.find(name);
            // An unknown variable reads as empty and still succeeds, so one that REG has erased
            // looks the same as one that was set to nothing.
            value = found == guest_.variables.end() ? "" : found->second;
            return {};
        }
        Rc CheckSession() override { return {}; }
        Rc GetProcessExitCode(std::int64_t process, std::int32_t& exitCode) override {
            const std::lock_guard lock(guest_.mutex_);
            exitCode = guest_.exitCodes_.at(static_cast<std::size_t>(process) - 1);
            return {};
        }
        Rc DirectoryExists(const std::string& path, bool& exists) override {
            exists = std::filesystem::is_directory(guest_.at(path));
            return {};
        }
        Rc ListDirectory(const std::string& path, std::vector<std::string>& names) override {
            for (const auto& entry : std::filesystem::directory_iterator(guest_.at(path)))
                names.push_back(entry.path().filename());
            // Added to the listing of whichever folder is asked. They can also keep an empty
            // folder from being refused.
            names.insert(names.end(), guest_.namesInManifest.begin(), guest_.namesInManifest.end());
            return names.empty() ? rc::refused : rc::success;
        }
        Rc ListDirectoryEx(const std::string&, std::vector<std::string>&) override { return {}; }

    private:
        static std::filesystem::path linux(std::u16string_view path) {
            return std::string(LinuxPath(path).view());
        }
        static Rc copy(const std::filesystem::path& from, const std::filesystem::path& to) {
            std::error_code error;
            std::filesystem::copy_file(from, to, std::filesystem::copy_options::overwrite_existing, error);
            // A target whose folder is missing also comes out as notFound, since copy_file makes
            // no folders.
            return error ? rc::notFound : rc::success;
        }
        WindowsGuest& guest_;
    };

    static constexpr Rc processMissing{6504};
    const std::filesystem::path drive_;
    // Guards steps_, exitCodes_ and what Way does with variables. It is mutable because steps and
    // count are const.
    mutable std::mutex mutex_;
    std::condition_variable changed_;
    std::vector<std::string> steps_;
    std::vector<std::int32_t> exitCodes_;
};

}  // namespace zar
