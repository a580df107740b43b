// What earlier runs of an interrupted restore have left at its destination.
#pragma once

#include <string>

#include "base/rc.h"
#include "base/text/bytes.h"
#include "base/text/ds_date.h"
#include "restore/choosing/restore_list.h"
#include "restore/restore_object.h"
#include "restore/restore_spec.h"

namespace zar {

// What the run writes down of itself from now on. `name` is the server's for the restore, with none they are
// for this process alone. `begun`: when an earlier run did, by our clock.
// rc::onOtherDisk when that run has begun on a disk that is not mounted now.
Rc beginNotes(restoreSpec& spec, const dsDate& name, const dsDate& begun = {});
void forgetNotes(const dsDate& name);  // nobody goes on with it

// The server keeps restores that were interrupted, and could name others than were begun here. So what is
// asked of it is noted before: `options` are those of the request, which it gives back with its list.
// `typed` is for who goes on with it.
void noteAsked(ByteView options, const std::string& typed = {});
bool wasAsked(ByteView options);
std::string typedFor(ByteView options);
void forgetAsked(ByteView options);
bool wasTypedFor(const std::string& typed);  // for any of them

// What stands in the place of a file, by the notes of its restore.
enum class Standing {
    other,        // nothing, or what was there before
    whole,        // the file, as it has come
    unproven,     // the file, but it may never have reached the disk
    writtenSince  // something that somebody has written there since, or moved
};
Standing standingOf(const restListEntry& entry);

// Names of one file that different runs have written become names of one file again. Asks the
// server for all names: it does not send again what has arrived. Files that the options protect
// stay as they are. What a computer that has stopped may have lost comes once more.
Rc joinNamesOfRuns(restoreObj& restObj, restoreSpec& spec);

}  // namespace zar
