// What a restored registry takes over from the live one before it replaces it: the keys and values that
// the live one names as not to be restored, below its "Control\BackupRestore\KeysNotToRestore".
#pragma once

#include <string>
#include <vector>

#include "platform/registry/registry.h"

enum class RegMergeAction : BYTE { copyValue = 0, copyBranch = 1, mergeKeys = 2 };
enum class RegCopyBranch : WORD {
    deleteAndCopy = 0,
    copyAndReplace = 1,
    deleteAndCopyNoSource = 2,  // also what the live registry has no longer
};

struct RegMergeEntry {
    RegMergeAction action = RegMergeAction::copyValue;
    std::u16string path;  // below the two keys; of a value with its name

    // How it went.
    DWORD error = 0;
    const char* function = "";
    bool warning = false;  // the live registry has nothing there
};

// Both are keys like HKEY_LOCAL_MACHINE\SYSTEM. An empty list is no failure.
BOOL RegBuildMergeList(HKEY live, std::vector<RegMergeEntry>& list, DWORD& error);
// Each entry by itself: one that fails does not keep the others from being merged.
void RegApplyRestoreMerge(HKEY live, HKEY restored, RegCopyBranch branches, std::vector<RegMergeEntry>& list);
