// File functions of the Windows C run time that the engine still calls by name.
#pragma once

#include <cstdio>

#include "platform/types.h"

// Text mode unless the mode says "b": "\n" is written as CR LF and read back as
// "\n". Sets errno like fopen. Close it with fclose.
std::FILE* _wfopen(const WCHAR* name, const WCHAR* mode);

// Mode 0 exists, 2 may be written, 4 may be read, 6 both; -1 with errno otherwise.
int _waccess(const WCHAR* name, int mode);
