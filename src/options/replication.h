// The servers that take over when the node's own does not answer. The server
// names them at sign-on; the client keeps them in its options file.
#pragma once

#include "base/codes.h"
#include "options/table/option_engine.h"

namespace zar {

// Writes one entry to the trace.
void optPrintReplServer(const ReplServer& server);

// Marks the servers that MYREPLICATIONSERVER names, and switches the fail-over
// mode on when there is one.
void optMarkReplServers(clientOptions& options);

// Where it listens; one that names a single port has that for both.
std::int32_t optReplicaPort(const ReplServer& server, bool tls);

// True for a text that can stand in an options file as one word: without blanks,
// control characters and quotes. What a server sends must not add lines of its own.
bool optIsPlainWord(std::u16string_view text);

// Brings the user's options file in line with the options: the servers in use at
// its top, every other line as it was. The file is replaced whole; its readers
// find the old or the new one. Servers that are not in use leave the options.
// rc::readFailed when the file can't be read or locked, rc::writeFailed.
Rc optSaveReplConnInfo(clientOptions& options);

}  // namespace zar
