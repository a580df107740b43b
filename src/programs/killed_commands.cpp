/*
 * Clears up after commands that were killed. Their restores and quiet times are ended first, then
 * staging and leftover files are deleted, and the console is told what came of it. The result is
 * true when a killed restore was ended or tellOfHalfStates() says so.
 */
#include "programs/killed_commands.h"

#include <chrono>
#include <filesystem>
#include <string>
#include <system_error>
#include <vector>

#include "platform/files/home.h"
#include "platform/network/pipes.h"
#include "platform/processes/sync.h"
#include "platform/snapshots/component_restore.h"
#include "programs/console.h"
#include "programs/state_run.h"
#include "snapshot/quiet_time.h"
#include "sysstate/system_objects.h"

namespace zar {
namespace {

// What killed processes have left in this home.
void clearHome() {
    removeLeftNames();
    removeLeftPipes();
    constexpr std::chrono::days longest(1);  // that somebody takes to write a file beside another one
    std::error_code error;
    for (std::filesystem::recursive_directory_iterator file(homeDirectory(), error), end;
         !error && file != end; file.increment(error)) {
        // Of the folders in the home only machine is entered, and in that only velk.sys, which is
        // walked to any depth.
        const std::string name = file->path().filename();
        // Backups, streams and the like are many, and others clear them up.
        if ((file.depth() == 0 && name != "machine") || (file.depth() == 1 && name != "velk.sys"))
            file.disable_recursion_pending();
        std::error_code gone;
        // The time is asked before gone is tested: on failure it is the earliest time there is,
        // which would pass for older than a day.
        if (name.starts_with("$KRV.") &&
            file->last_write_time(gone) + longest < std::filesystem::file_time_type::clock::now() && !gone)
            std::filesystem::remove(file->path(), gone);
    }
}

}  // namespace

bool clearUpAfterKilled(Console& console) {
    const std::vector<std::string> places = endKilledRestores();
    for (const std::string& place : places)
        console.say("A restore to " + place + " was killed. It has left nothing half done there now.");
    endQuietTimes([&](const std::string& command, int status) {
        const std::string what = "A backup was killed before its POSTSNAPSHOTCMD. That has run now";
        if (status == 0)
            console.say(what + ": " + command);
        else
            console.fail(what + ", and failed: " + command);
    });
    clearSystemStateStaging();
    clearHome();
    // tellOfHalfStates() stands first so that it runs even when places already decides the result.
    return tellOfHalfStates(console) || !places.empty();
}

}  // namespace zar
