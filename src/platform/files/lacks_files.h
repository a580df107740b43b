// Why a call has failed that opens something.
#pragma once

#include <cerrno>

namespace zar {

// This process, or the system, may open no more files. What was asked for may be there, and in use.
inline bool lacksFiles(int reason) {
    return reason == EMFILE || reason == ENFILE;
}

}  // namespace zar
