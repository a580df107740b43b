/*
 * Scans the system objects one after another and prints for each its keyword, its title and the
 * files that the scan put into the job; a scan that fails ends the list after what is printed
 * already.
 */
#include "base/format.h"
#include "platform/path_map.h"
#include "platform/text.h"
#include "programs/client.h"
#include "programs/commands.h"
#include "sysstate/system_objects.h"

namespace zar {

Rc querySystemState(Client&, Console& console, const CommandLine&) {
    for (const SystemObject& object : systemObjects()) {
        SystemObjectJob job(object);
        if (const Rc rc = object.scan(job); rc.failed()) return rc;
        console.say(formatNarrow("%-12s %s", object.keyword, object.title));
        for (const VssFiledesc& file : job.files)
            console.say("    " + typedPathOf(file.recursive ? file.path : file.path + u'\\' + file.filespec));
    }
    return {};
}

}  // namespace zar
