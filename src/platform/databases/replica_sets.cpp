/*
 * Answers questions about replicated folders from the texts named "replicas", which are read once
 * into an object behind the context handle. Enumeration hands out sets as plain numbers in the
 * shape of handles, and the later calls look such a number up in the same context. Destroying the
 * context can run the commands that belong to the sets, and afterwards the numbers lead nowhere.
 */
#include "platform/databases/replica_sets.h"

#include "platform/errors.h"
#include "platform/names/path_map.h"
#include "platform/processes/handles.h"
#include "platform/snapshots/commands.h"
#include "platform/text/buffers.h"

namespace zar {
namespace {

class ReplicaSets : public KernelObject {
public:
    explicit ReplicaSets(DWORD flags) : flags(flags) {
        for (const std::string& text : textsOf("replicas"))
            for (TextPart& part : readText(text, {})) sets.push_back(std::move(part));
    }

    const DWORD flags;
    std::vector<TextPart> sets;
};

// A set is known by its number, from 1.
const TextPart* setOf(HANDLE context, HANDLE set) {
    const auto* const all = objectOf<ReplicaSets>(context);
    const auto number = reinterpret_cast<std::uintptr_t>(set);
    // With two sets, 1 and 2 are found, while 0, 3 and an unknown context give null. The pointer
    // leads into the context's own vector, so it must not outlive the context.
    return all && number > 0 && number <= all->sets.size() ? &all->sets[number - 1] : nullptr;
}

}  // namespace
}  // namespace zar

using namespace zar;

DWORD NtFrsApiInitializeBackupRestore(DWORD (*)(const WCHAR*), DWORD flags, HANDLE* context) {
    *context = openHandle(std::make_shared<ReplicaSets>(flags));
    return *context ? 0 : GetLastError();
}

DWORD NtFrsApiDestroyBackupRestore(HANDLE* context, DWORD flags, void*, void*, void*) {
    const auto* const all = objectOf<ReplicaSets>(*context);
    if (!all) return ERROR_INVALID_HANDLE;
    DWORD error = 0;
    if (flags & replicaFlags::startService)
        for (const TextPart& set : all->sets) {
            // Only flags of exactly 0xCC count as primary; the same value with another bit added
            // gives "from others".
            const char* const how = all->flags == replicaFlags::primaryRestore ? "primary" : "from others";
            std::string said;
            // The first command that fails keeps the later ones from running, and its error
            // becomes the answer.
            if (!set.get("back").empty() && !error)
                error = runCommand({.line = set.get("back"), .variables = {{"HOW", how}}}, said);
        }
    // This comes after the loop, which reads the sets that the object holds. A failed command
    // doesn't keep the context open.
    CloseHandle(*context);
    *context = nullptr;
    return error;
}

DWORD NtFrsApiGetBackupRestoreSets(HANDLE context) {
    return objectOf<ReplicaSets>(context) ? 0 : ERROR_INVALID_HANDLE;
}

DWORD NtFrsApiEnumBackupRestoreSets(HANDLE context, DWORD index, HANDLE* set) {
    *set = reinterpret_cast<HANDLE>(std::uintptr_t{index} + 1);
    return setOf(context, *set) ? 0 : ERROR_NO_MORE_ITEMS;
}

DWORD NtFrsApiIsBackupRestoreSetASysvol(HANDLE context, HANDLE set, BOOL* isSysvol) {
    const TextPart* const one = setOf(context, set);
    if (one) *isSysvol = one->get("sysvol") == "yes";
    return one ? 0 : ERROR_INVALID_PARAMETER;
}

DWORD NtFrsApiGetBackupRestoreSetDirectory(HANDLE context, HANDLE set, DWORD* size, WCHAR* directory) {
    const TextPart* const one = setOf(context, set);
    if (!one) return ERROR_INVALID_PARAMETER;
    const std::u16string path = windowsPathOf(one->get("folder"));
    // Whole characters only: 7 bytes have room for 3. This is worked out before the needed size
    // replaces the caller's; a path of 10 characters asks for 22 bytes, with the closing zero.
    const DWORD room = *size / sizeof(WCHAR);
    *size = static_cast<DWORD>((path.size() + 1) * sizeof(WCHAR));
    return giveText(path, directory, room) == path.size() ? 0 : ERROR_INSUFFICIENT_BUFFER;
}

DWORD NtFrsApiRestoringDirectory(HANDLE context, HANDLE set, const WCHAR*) {
    return setOf(context, set) ? 0 : ERROR_INVALID_PARAMETER;
}
DWORD NtFrsApiFinishedRestoringDirectory(HANDLE context, HANDLE set, const WCHAR*, DWORD) {
    return setOf(context, set) ? 0 : ERROR_INVALID_PARAMETER;
}

namespace zar {

std::span<const LibraryFunction> replicaLibrary() {
// The exported name is the function's own, so renaming a function changes what callers must ask
// for.
#define FUNCTION(name) exported(#name, &name)
    static const LibraryFunction functions[] = {
        FUNCTION(NtFrsApiInitializeBackupRestore),   FUNCTION(NtFrsApiDestroyBackupRestore),
        FUNCTION(NtFrsApiGetBackupRestoreSets),      FUNCTION(NtFrsApiEnumBackupRestoreSets),
        FUNCTION(NtFrsApiIsBackupRestoreSetASysvol), FUNCTION(NtFrsApiGetBackupRestoreSetDirectory),
        FUNCTION(NtFrsApiRestoringDirectory),        FUNCTION(NtFrsApiFinishedRestoringDirectory),
    };
#undef FUNCTION
    return textsOf("replicas").empty() ? std::span<const LibraryFunction>() : functions;
}

}  // namespace zar
