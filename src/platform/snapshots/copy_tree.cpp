/*
 * Copies a tree by running cp and makes one Win32 code and a list of failed lines out of its exit
 * status and messages.
 */
#include "platform/snapshots/copy_tree.h"

#include <unistd.h>

#include "platform/errors.h"
#include "platform/process.h"
#include "platform/text.h"

namespace zar {
namespace {

constexpr std::string_view vanished = ": No such file or directory", full = ": No space left on device";

// Paths through a descriptor of this process, as another one finds them.
std::u16string forOthers(std::string_view path) {
    // In cp, `self` would be cp itself. In process 100, `/proc/self/fd/5` becomes
    // `/proc/100/fd/5`.
    constexpr std::string_view own = "/proc/self/";
    const bool mine = path.starts_with(own);
    return toUtf16(mine ? "/proc/" + std::to_string(getpid()) + "/" + std::string(path.substr(own.size()))
                        : std::string(path));
}

}  // namespace

DWORD copyTree(std::string_view from, std::string_view to, TreeCopy how, std::string& problems) {
    // LC_ALL=C keeps the messages in the wording that is compared below. With -T an existing
    // target folder is filled, instead of getting the source as a subfolder.
    Program program{.arguments = {u"env", u"LC_ALL=C", u"cp", u"-a", u"-T"},
                    .output = Program::Output::capture};
    program.arguments.push_back(how.onlyShared ? u"--reflink=always" : u"--reflink=auto");
    if (how.onlyShared) program.arguments.push_back(u"--one-file-system");
    // A link that stands at a file's place would lead elsewhere.
    if (how.over == CopyOver::none)
        program.arguments.push_back(u"--no-clobber");
    else
        program.arguments.push_back(u"--remove-destination");
    if (how.over == CopyOver::older) program.arguments.push_back(u"--update");
    program.arguments.push_back(u"--");
    program.arguments.push_back(forOthers(from));
    program.arguments.push_back(forOthers(to));
    const std::optional<ProgramResult> result = run(program);
    if (!result) return GetLastError();
    if (result->status == 0) return 0;

    problems.clear();
    DWORD error = 0;
    for (std::string_view rest = result->output; !rest.empty();) {
        const std::string_view line = rest.substr(0, rest.find('\n'));
        rest.remove_prefix(std::min(line.size() + 1, rest.size()));
        // Only while the target exists: otherwise the source itself may be what is missing, and
        // that is a failure.
        if (line.ends_with(vanished) && access(std::string(to).c_str(), F_OK) == 0) continue;
        // The first line that counts decides the code.
        if (!error) error = line.ends_with(full) ? ERROR_DISK_FULL : ERROR_WRITE_FAULT;
        (problems += line) += '\n';
    }
    // Status 1 with nothing but vanished files gives 0. Any other status, such as 127 when cp is
    // not found, is a general failure.
    return result->status == 1 ? error : ERROR_GEN_FAILURE;
}

}  // namespace zar
