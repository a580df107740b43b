// Files of machines may lie in a folder that belongs to somebody else than who works with them. What is
// opened, made and removed here is what has the name there: no link of others leads elsewhere.
#pragma once

#include <fcntl.h>

#include <string>

namespace zar {

// To be written; with O_CREAT a new one that only its owner reads. -1 with errno set.
int openToChange(const std::string& file, int flags = 0);
bool removeFile(const std::string& file);

}  // namespace zar
