// A process that may open no more files can't get at the backups, though nothing is wrong with them.
#pragma once

namespace zar {

void tellTooManyOpen();  // in the log, and to whom disk_failures.h names

}  // namespace zar
