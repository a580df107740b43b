// Giving attributes back to objects: on restore, and after a backup that touched them.
// The root of a file space keeps its own.
#pragma once

#include <cstdint>

#include "base/rc.h"
#include "object/attributes.h"
#include "object/file_spec.h"
#include "platform/types.h"

namespace zar {

// The last write as the record's file system kept it: FAT has local time in steps of two seconds.
Rc lastWriteOf(const attrib_t& attrib, FILETIME& time);

Rc fioSetAttrib(const fileSpec_t& spec, std::uint32_t fileAttributes);
Rc fioSetNormalAttrib(const fileSpec_t& spec);  // so that it can be replaced
// A directory's times, then its attributes: of the one that `spec` holds open, where it does.
Rc fioSetDirAttrib(const fileSpec_t& spec, const attrib_t& attrib);
// One of the two, as the record says.
Rc FIOChgAttrib(const fileSpec_t& spec, const attrib_t& attrib);

// The last-access date of before the backup. False when it could not be set; a snapshot's
// objects are left alone.
bool fioResetBackupDate(const fileSpec_t& spec, const attrib_t& attrib);
// Takes the archive attribute away from a file that was backed up.
void fioResetArchiveAttribute(const fileSpec_t& spec, const attrib_t& attrib);

// The 8.3 name of the record, or none at all without one. False when nothing was changed.
bool fioSetFileShortName(const fileSpec_t& spec, const attrib_t* attrib);

// For the test flag FINDEFSFILES: notes encrypted files in "EFS.log" whose streams make
// them large.
void fioCheckEFSFile(const fileSpec_t& spec, const attrib_t& attrib);

}  // namespace zar
