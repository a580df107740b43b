// Marks a guest as taken while a computer works in it, so that no other one disturbs it.
//
//     BackupMon MarkVMInUse           1 when another one has marked it within the last ten minutes
//     BackupMon UpdateVMStillInUse    every minute
//
// Behind both may stand "ForScan". The mark is the time of a file beside this program.
#include <stdio.h>
#include <wchar.h>
#include <windows.h>

static int fail(const char* what) {
    fprintf(stderr, "BackupMon: %s (%lu)\n", what, GetLastError());
    return 2;
}

static LONGLONG number(FILETIME time) {
    return (LONGLONG)((ULONGLONG)time.dwHighDateTime << 32 | time.dwLowDateTime);
}

int wmain(int count, wchar_t** words) {
    const LONGLONG old = 10 * 60 * 10000000LL;  // databases may have stood still for minutes, unmarked
    const wchar_t* const name = L"BackupHeartBeat.txt";
    wchar_t file[MAX_PATH];
    const int marks = count == 2 && wcsncmp(words[1], L"MarkVMInUse", 11) == 0;
    if (!marks && !(count == 2 && wcsncmp(words[1], L"UpdateVMStillInUse", 18) == 0)) {
        fputs("BackupMon: MarkVMInUse or UpdateVMStillInUse?\n", stderr);
        return 2;
    }

    const DWORD length = GetModuleFileNameW(NULL, file, MAX_PATH);
    wchar_t* const slash = length && length < MAX_PATH ? wcsrchr(file, L'\\') : NULL;
    if (!slash || (size_t)(slash + 1 - file) + wcslen(name) >= MAX_PATH)
        return fail("its folder has no name");
    wcscpy(slash + 1, name);

    // Nobody else can open it meanwhile: of two who come at once, one is first.
    const HANDLE mark =
        CreateFileW(file, GENERIC_READ | GENERIC_WRITE, 0, NULL, OPEN_ALWAYS, FILE_ATTRIBUTE_NORMAL, NULL);
    const DWORD error = GetLastError();
    if (mark == INVALID_HANDLE_VALUE)
        return error == ERROR_SHARING_VIOLATION ? 1 : fail("no mark can be made");
    FILETIME now, before;
    GetSystemTimeAsFileTime(&now);
    if (marks && error == ERROR_ALREADY_EXISTS) {
        if (!GetFileTime(mark, NULL, NULL, &before)) return fail("the mark can't be read");
        const LONGLONG age = number(now) - number(before);
        if (age > -old && age < old) {
            fputs("BackupMon: another computer is at work here\n", stderr);
            return 1;
        }
    }
    if (!SetFileTime(mark, NULL, NULL, &now)) return fail("the mark can't be renewed");
    CloseHandle(mark);
    return 0;
}
