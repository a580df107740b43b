// The folder in which a restore has last removed what killed ones had left there.
#pragma once

namespace zar {

class Folder;

// Notes this one, too. Each name of a list comes back by a run of its own, and the next one mostly lies in
// the same folder: for this that is read once, and not as often as it has files.
bool wasLastCleared(const Folder& folder);
// Another command begins, in a program that may live long: others may have been killed since.
void forgetLastCleared();

}  // namespace zar
