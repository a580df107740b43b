// Writes down which databases and directories this Windows has: "CheckEnv REPORT". guest_report.h tells what
// the lines mean. The codes are those of the report, not always those of the products.
#include <stdio.h>
#include <string.h>
#include <wchar.h>
#include <windows.h>

static char report[4096];

static void line(const char* key, const char* value) {
    const size_t used = strlen(report);
    if (*value) snprintf(report + used, sizeof report - used, "%s%s\r\n", key, value);
}
static void add(char* list, const char* code) {
    if (strstr(list, code)) return;
    if (*list) strcat(list, ",");
    strcat(list, code);
}

// Programs of 32 bits have their own part of the registry.
static HKEY openKey(const wchar_t* path, REGSAM part) {
    HKEY key = NULL;
    return RegOpenKeyExW(HKEY_LOCAL_MACHINE, path, 0, KEY_READ | part, &key) == ERROR_SUCCESS ? key : NULL;
}
static DWORD read(const wchar_t* path, const wchar_t* name, DWORD type, void* value, DWORD size) {
    const HKEY key = openKey(path, KEY_WOW64_64KEY);
    DWORD found = 0;
    if (key && (RegQueryValueExW(key, name, NULL, &found, value, &size) != ERROR_SUCCESS || found != type))
        size = 0;
    if (key) RegCloseKey(key);
    return key ? size : 0;
}

static void findSystem(void) {
    // What Windows tells a program of its version depends on the program's age; this does not.
    typedef LONG WINAPI Tell(OSVERSIONINFOW*);
    Tell* const tell = (Tell*)(void*)GetProcAddress(GetModuleHandleW(L"ntdll.dll"), "RtlGetVersion");
    OSVERSIONINFOW version = {.dwOSVersionInfoSize = sizeof version};
    char text[16];
    if (!tell || tell(&version) != 0) return;
    snprintf(text, sizeof text, "%lu", version.dwMajorVersion);
    line("OSmajor=", text);
    snprintf(text, sizeof text, "%lu", version.dwMinorVersion);
    line("OSminor=", text);
}

// That by which servers know the machine, if a client of theirs has been here.
static void findGuid(void) {
    BYTE guid[16];
    char text[37] = "";
    if (read(L"SOFTWARE\\Velmar\\Guid", L"Velmarguid", REG_BINARY, guid, sizeof guid) != sizeof guid) return;
    for (int i = 0; i < 16; ++i)
        sprintf(text + strlen(text), i == 4 || i == 6 || i == 8 || i == 10 ? "-%02x" : "%02x", guid[i]);
    line("Velmarguid=", text);
}

static void findDirectory(void) {
    wchar_t kind[32] = L"";
    read(L"SYSTEM\\CurrentControlSet\\Control\\ProductOptions", L"ProductType", REG_SZ, kind,
         sizeof kind - 2);
    if (_wcsicmp(kind, L"LanmanNT") == 0) line("AD=", "1");
}

// Each instance has a folder, whose name begins with its version: "MSSQL11.SHOP".
static void findSql(void) {
    static const struct {
        const wchar_t* folder;
        const char* code;
    } versions[] = {{L"MSSQL10.", "10"}, {L"MSSQL10_50.", "13"}, {L"MSSQL11.", "11"}, {L"MSSQL12.", "12"}};
    static const REGSAM parts[] = {KEY_WOW64_64KEY, KEY_WOW64_32KEY};
    char codes[32] = "";
    for (int part = 0; part < 2; ++part) {
        const HKEY key =
            openKey(L"SOFTWARE\\Microsoft\\Microsoft SQL Server\\Instance Names\\SQL", parts[part]);
        for (DWORD i = 0; key; ++i) {
            wchar_t name[256], folder[256] = L"";
            DWORD length = 256, size = sizeof folder - 2, type = 0;
            const LONG error = RegEnumValueW(key, i, name, &length, NULL, &type, (BYTE*)folder, &size);
            if (error == ERROR_MORE_DATA) continue;
            if (error != ERROR_SUCCESS) break;
            for (size_t v = 0; type == REG_SZ && v < sizeof versions / sizeof *versions; ++v)
                if (_wcsnicmp(folder, versions[v].folder, wcslen(versions[v].folder)) == 0)
                    add(codes, versions[v].code);
        }
        if (key) RegCloseKey(key);
    }
    line("SQL=", codes);
}

// Its programs may be there without the server.
static void findExchange(void) {
    static const struct {
        const wchar_t* setup;
        DWORD major;
        const char* code;
    } versions[] = {{L"SOFTWARE\\Microsoft\\Exchange\\Setup", 8, "12"},
                    {L"SOFTWARE\\Microsoft\\ExchangeServer\\v14\\Setup", 14, "14"},
                    {L"SOFTWARE\\Microsoft\\ExchangeServer\\v15\\Setup", 15, "15"}};
    char codes[32] = "";
    const HKEY service = openKey(L"SYSTEM\\CurrentControlSet\\Services\\MSExchangeIS", KEY_WOW64_64KEY);
    if (!service) return;
    RegCloseKey(service);
    for (size_t v = 0; v < sizeof versions / sizeof *versions; ++v) {
        DWORD major = 0, minor = 0;
        read(versions[v].setup, L"MsiProductMajor", REG_DWORD, &major, sizeof major);
        read(versions[v].setup, L"MsiProductMinor", REG_DWORD, &minor, sizeof minor);
        // Those after 2013 are 15.1 and 15.2, and have no code.
        if (major == versions[v].major && (major < 15 || minor == 0)) add(codes, versions[v].code);
    }
    line("EXCHANGE=", codes);
}

int wmain(int count, wchar_t** words) {
    if (count < 2) {
        fputs("CheckEnv: where does the report go?\n", stderr);
        return 2;
    }
    line("checkEnv:", " what this machine has");
    findSystem();
    findGuid();
    findDirectory();
    findSql();
    findExchange();

    // Half a report would say that something is not there.
    const DWORD size = (DWORD)strlen(report);
    DWORD written = 0;
    const HANDLE file =
        CreateFileW(words[1], GENERIC_WRITE, 0, NULL, CREATE_ALWAYS, FILE_ATTRIBUTE_NORMAL, NULL);
    if (file != INVALID_HANDLE_VALUE) {
        const BOOL isWritten = WriteFile(file, report, size, &written, NULL) && written == size;
        const DWORD error = GetLastError();
        CloseHandle(file);
        if (isWritten) return 0;
        DeleteFileW(words[1]);
        SetLastError(error);
    }
    fprintf(stderr, "CheckEnv: the report can't be written (%lu)\n", GetLastError());
    return 1;
}
