// Lets the databases of this machine stand still for a snapshot of it: "ProxyBAClient PreConsistency 1". It
// stays until the backup is done, as they want to know whether that was good: "ProxyBAClient PostSnapshot 1".
// How far it is stands in KRV_VM_SNAP_STATE; what the databases are, in the folder "manifest".
#include "snapshot_signals.h"

#include <stdio.h>
#include <vss.h>

#include <vswriter.h>

#include <vsbackup.h>

// The ids by which the writers of SQL Server and Exchange are known. They decide whose files go
// into the manifest and whose failure spoils the snapshot; a failure of another writer is traced
// and no more.
DEFINE_GUID(sqlWriter, 0xa65faa63, 0x5ea8, 0x4ebc, 0x9d, 0xbd, 0xa0, 0xc4, 0xdb, 0x26, 0x91, 0x2a);
DEFINE_GUID(exchangeWriter, 0x76fe1ac4, 0x15f7, 0x4bcd, 0x98, 0x7e, 0x8e, 0x1a, 0xcb, 0x46, 0x2f, 0xb7);

#define STATE L"KRV_VM_SNAP_STATE"
enum { mostComponents = 4096, mostExcluded = 256, mostWaited = 24 * 60 * 60 * 1000 };

static wchar_t folder[MAX_PATH];  // of this program, with a backslash
static wchar_t excluded[mostExcluded][128], excludedDisks[mostExcluded][64];
static int excludedCount = 0, excludedDiskCount = 0;
static BOOL traces = FALSE;

static void tell(const wchar_t* state) {
    RegSetKeyValueW(HKEY_CURRENT_USER, L"Environment", STATE, REG_SZ, state,
                    (DWORD)((wcslen(state) + 1) * sizeof *state));
}

// Gives NULL when the file can't be opened, also when a folder in the name, such as "manifest",
// isn't there. Callers then go on without the file.
static FILE* fileHere(const wchar_t* name, const wchar_t* mode) {
    wchar_t path[MAX_PATH * 2];
    wcscpy(path, folder);
    wcscat(path, name);
    return _wfopen(path, mode);
}

// Hands its result back unchanged, so it can stand around a call. Failures are written even when
// tracing is off, for example "addComponents: 8007000e" for lack of memory.
static HRESULT trace(const char* what, HRESULT result) {
    FILE* const file = traces || FAILED(result) ? fileHere(L"vmkrvvss_0.sf", L"a") : NULL;
    if (file) fprintf(file, "%s: %08lx\n", what, (unsigned long)result), fclose(file);
    return result;
}
// Leaves the function it stands in, so use it only where nothing is open or allocated that would
// have to be freed first. The call runs once; its text becomes the name in the trace.
#define DO(call)                                    \
    do {                                            \
        const HRESULT result_ = trace(#call, call); \
        if (FAILED(result_)) return result_;        \
    } while (0)

// "exclude:NAME " and "exclude.vmdisk:UUID ", one a line.
static void readSettings(void) {
    char line[512];
    FILE* const file = fileHere(L"vmkrvvss.ini", L"r");
    while (file && fgets(line, sizeof line, file)) {
        char* const value = strchr(line, ':');
        if (!value) continue;
        *value = 0;
        // value stands on the colon, now a zero, so value[length] is the last character of the
        // setting. For "exclude:NAME " and a line end, length is 6: value[6] and value[5] are cut
        // off, and the E in value[4] ends the loop.
        size_t length = strlen(value + 1);
        while (length && strchr(" \r\n", value[length])) value[length--] = 0;
        if (strcmp(line, "trace") == 0) traces = strcmp(value + 1, "yes") == 0;
        // The limit of 127 leaves the last of the 128 characters zero, so the name ends inside its
        // row. Names beyond mostExcluded are ignored.
        if (strcmp(line, "exclude") == 0 && excludedCount < mostExcluded)
            MultiByteToWideChar(CP_UTF8, 0, value + 1, -1, excluded[excludedCount++], 127);
        if (strcmp(line, "exclude.vmdisk") == 0 && excludedDiskCount < mostExcluded)
            MultiByteToWideChar(CP_UTF8, 0, value + 1, -1, excludedDisks[excludedDiskCount++], 63);
    }
    if (file) fclose(file);
}

// --- Waiting ---

static HRESULT waitFor(IVssAsync* step) {
    // Takes over step and releases it however the wait ends, so callers mustn't touch it
    // afterwards. Two things can fail: the waiting, and the work waited for, whose result is in
    // ended. A cancelled step has a success code; it is turned into E_ABORT, or DO would go on as
    // if the work were done.
    HRESULT ended = S_OK, result = IVssAsync_Wait(step, INFINITE);
    if (SUCCEEDED(result)) result = IVssAsync_QueryStatus(step, &ended, NULL);
    IVssAsync_Release(step);
    return FAILED(result) ? result : ended == VSS_S_ASYNC_CANCELLED ? E_ABORT : ended;
}

// --- The databases ---

struct Component {
    VSS_ID instance, writer;
    VSS_COMPONENT_TYPE type;
    BSTR path, name;
};
static struct Component components[mostComponents];
static int componentCount = 0;

static void element(FILE* file, const char* tag, const wchar_t* value) {
    char text[4096] = "";
    if (value) WideCharToMultiByte(CP_UTF8, 0, value, -1, text, sizeof text - 1, NULL, NULL);
    fprintf(file, "<%s>", tag);
    for (const char* c = text; *c; ++c)
        if (*c == '<')
            fputs("&lt;", file);
        else if (*c == '&')
            fputs("&amp;", file);
        else
            fputc(*c, file);
    fprintf(file, "</%s>", tag);
}

static BOOL isSame(const char* serial, const wchar_t* uuid) {  // dashes don't count
    // The serial sets the length: uuid may go on after it, but not end before it, as its zero then
    // differs. "6000c29a-11" and "6000C29A11FF" are the same with 10 characters. A serial that is
    // empty or has only 7 characters doesn't match, or it could exclude a disk by chance.
    size_t same = 0;
    for (; *serial; ++serial) {
        if (*serial == '-' || *serial == ' ') continue;
        while (*uuid == L'-') ++uuid;
        if (towlower(*uuid++) != (wchar_t)tolower((unsigned char)*serial)) return FALSE;
        ++same;
    }
    return same >= 8;
}

static BOOL isExcludedDisk(HANDLE disk) {
    union {
        STORAGE_DEVICE_DESCRIPTOR facts;
        char bytes[4096];
    } told = {0};
    STORAGE_PROPERTY_QUERY question = {.PropertyId = StorageDeviceProperty,
                                       .QueryType = PropertyStandardQuery};
    DWORD size = 0;
    // The last byte is kept out of the answer and stays zero, so the serial ends inside the
    // buffer. An offset of 0 means that the disk tells no serial; such a disk isn't excluded.
    if (!DeviceIoControl(disk, IOCTL_STORAGE_QUERY_PROPERTY, &question, sizeof question, &told,
                         sizeof told - 1, &size, NULL) ||
        !told.facts.SerialNumberOffset || told.facts.SerialNumberOffset >= sizeof told)
        return FALSE;
    for (int i = 0; i < excludedDiskCount; ++i)
        if (isSame(told.bytes + told.facts.SerialNumberOffset, excludedDisks[i])) return TRUE;
    return FALSE;
}

static void tellPlace(FILE* file, const wchar_t* path) {
    // Goes from a path to its disk in steps: D:\data\shop.mdf lies on the mount point D:\, that
    // has a volume name, and the volume's first extent has the disk number. When a step fails, the
    // disk type stays "Unknown" and the entry is still written, so that the file isn't missing
    // from the manifest.
    wchar_t mount[MAX_PATH] = L"", volume[64] = L"", name[64];
    VOLUME_DISK_EXTENTS extents[8] = {0};
    PARTITION_INFORMATION_EX part = {0};
    DWORD size = 0;
    const char *type = "Unknown", *style = "";
    BOOL isLeftOut = FALSE;
    if (GetVolumePathNameW(path, mount, MAX_PATH) && GetVolumeNameForVolumeMountPointW(mount, volume, 64)) {
        volume[wcslen(volume) - 1] = 0;  // with the backslash it would be its first folder
        const HANDLE opened =
            CreateFileW(volume, 0, FILE_SHARE_READ | FILE_SHARE_WRITE, NULL, OPEN_EXISTING, 0, NULL);
        if (DeviceIoControl(opened, IOCTL_VOLUME_GET_VOLUME_DISK_EXTENTS, NULL, 0, extents, sizeof extents,
                            &size, NULL) &&
            DeviceIoControl(opened, IOCTL_DISK_GET_PARTITION_INFO_EX, NULL, 0, &part, sizeof part, &size,
                            NULL)) {
            const BOOL isMbr = part.PartitionStyle == PARTITION_STYLE_MBR;
            const BOOL isDynamic =
                extents->NumberOfDiskExtents > 1 || (isMbr && part.Mbr.PartitionType == PARTITION_LDM);
            type = isDynamic ? "Dynamic" : "Basic";
            style = isMbr ? "MBR" : "GPT";
            swprintf(name, 64, L"\\\\.\\PhysicalDrive%lu", extents->Extents[0].DiskNumber);
            const HANDLE disk =
                CreateFileW(name, 0, FILE_SHARE_READ | FILE_SHARE_WRITE, NULL, OPEN_EXISTING, 0, NULL);
            isLeftOut = isExcludedDisk(disk);
            CloseHandle(disk);
        }
        CloseHandle(opened);
    }
    fprintf(file, "<dId>%lu</dId><pId>%lu</pId>", extents->Extents[0].DiskNumber, part.PartitionNumber);
    element(file, "mountPoint", *mount ? mount : L"Unknown");
    fprintf(file, "<diskType>%s</diskType><partStyle>%s</partStyle><excludedDisk>%d</excludedDisk>", type,
            style, isLeftOut);
}

// Takes over described and releases it even when nothing is written.
static void tellFile(FILE* file, IVssWMFiledesc* described) {
    BSTR place = NULL, name = NULL;
    wchar_t raw[MAX_PATH], path[MAX_PATH] = L"";
    // The 2 is for a backslash and the closing zero, so raw can hold what is put together below.
    // Longer paths are left out of the manifest.
    if (SUCCEEDED(IVssWMFiledesc_GetPath(described, &place)) &&
        SUCCEEDED(IVssWMFiledesc_GetFilespec(described, &name)) && place && name &&
        wcslen(place) + wcslen(name) + 2 < MAX_PATH) {
        wcscpy(raw, place);
        if (*place && place[wcslen(place) - 1] != L'\\') wcscat(raw, L"\\");
        wcscat(raw, name);
        // Writers may name folders by variables, such as %SystemRoot%; the size and the volume can
        // be asked for only with the real path.
        if (!ExpandEnvironmentStringsW(raw, path, MAX_PATH)) *path = 0;
        WIN32_FILE_ATTRIBUTE_DATA facts = {0};
        GetFileAttributesExW(path, GetFileExInfoStandard, &facts);
        fputs("<APPDB_PATH>", file);
        element(file, "path", path);
        element(file, "fileName", name);
        fprintf(file, "<size>%llu</size>", (ULONGLONG)facts.nFileSizeHigh << 32 | facts.nFileSizeLow);
        tellPlace(file, path);
        fputs("</APPDB_PATH>", file);
    }
    SysFreeString(place);
    SysFreeString(name);
    IVssWMFiledesc_Release(described);
}

// Those of a server follow each other: its name is their path.
static void tellDatabase(FILE* file, IVssWMComponent* component, PVSSCOMPONENTINFO facts, BSTR* server) {
    // server is the name of the element that is open now, kept by the caller between calls. A
    // component with another path closes that element and opens its own; the last one is closed by
    // addComponents. Paths SHOP, SHOP, STORE give two elements, but SHOP, STORE, SHOP would give
    // three.
    const wchar_t* const whose = facts->bstrLogicalPath ? facts->bstrLogicalPath : L"";
    if (!*server || wcscmp(*server, whose) != 0) {
        if (*server) fputs("</APPServerInstance>\n", file);
        SysFreeString(*server);
        *server = SysAllocString(whose);
        fputs("<APPServerInstance>", file);
        element(file, "name", whose);
    }
    fputs("\n<APPDB>", file);
    element(file, "name", facts->bstrComponentName);
    fputs("<state>0</state>", file);
    IVssWMFiledesc* described = NULL;
    for (UINT i = 0; i < facts->cDatabases; ++i)
        if (SUCCEEDED(IVssWMComponent_GetDatabaseFile(component, i, &described))) tellFile(file, described);
    for (UINT i = 0; i < facts->cLogFiles; ++i)
        if (SUCCEEDED(IVssWMComponent_GetDatabaseLogFile(component, i, &described)))
            tellFile(file, described);
    fputs("</APPDB>", file);
}

// A component's full name is its path, a backslash and its name. With SHOP as the path and Sales
// as the name of the one above, SHOP\Sales and SHOP\Sales\May are below it, but SHOP\Sales2 isn't,
// as the match must be followed by a backslash or the end. A path of NULL is below nothing.
static BOOL isBelow(const wchar_t* path, PVSSCOMPONENTINFO above) {
    const size_t length = above->bstrLogicalPath ? wcslen(above->bstrLogicalPath) : 0;
    if (!path) return FALSE;
    if (length && (wcsncmp(path, above->bstrLogicalPath, length) != 0 || path[length] != L'\\')) return FALSE;
    const wchar_t* const rest = path + (length ? length + 1 : 0);
    const size_t own = wcslen(above->bstrComponentName);
    return wcsncmp(rest, above->bstrComponentName, own) == 0 && (!rest[own] || rest[own] == L'\\');
}

// One that stands below another that can be chosen goes with that one.
static HRESULT addComponents(IVssBackupComponents* backup, IVssExamineWriterMetadata* writer, FILE* file) {
    VSS_ID instance, id;
    BSTR name = NULL, server = NULL;
    VSS_USAGE_TYPE usage;
    VSS_SOURCE_TYPE source;
    UINT included, left, count = 0;
    DO(IVssExamineWriterMetadata_GetIdentity(writer, &instance, &id, &name, &usage, &source));
    BOOL isExcluded = FALSE;
    for (int i = 0; i < excludedCount; ++i) isExcluded |= name && _wcsicmp(name, excluded[i]) == 0;
    SysFreeString(name);
    if (isExcluded)
        return trace("excluded", IVssBackupComponents_DisableWriterInstances(backup, &instance, 1));
    DO(IVssExamineWriterMetadata_GetFileCounts(writer, &included, &left, &count));
    const BOOL hasDatabases = IsEqualGUID(&id, &sqlWriter) || IsEqualGUID(&id, &exchangeWriter);
    // One more than needed, since calloc of nothing may give NULL, and a writer without components
    // would look like lack of memory. The zeros let the cleaning below tell which slots were
    // filled.
    IVssWMComponent** const all = calloc(count + 1, sizeof *all);
    PVSSCOMPONENTINFO* const facts = calloc(count + 1, sizeof *facts);
    HRESULT result = all && facts ? S_OK : E_OUTOFMEMORY;
    for (UINT i = 0; SUCCEEDED(result) && i < count; ++i) {
        result = IVssExamineWriterMetadata_GetComponent(writer, i, &all[i]);
        if (SUCCEEDED(result)) result = IVssWMComponent_GetComponentInfo(all[i], &facts[i]);
    }
    // A second pass, because a component may stand below one that comes later in the list.
    for (UINT i = 0; SUCCEEDED(result) && i < count; ++i) {
        BOOL goesAlong = FALSE;
        for (UINT k = 0; k < count; ++k)
            goesAlong |= k != i && facts[k]->bSelectable && isBelow(facts[i]->bstrLogicalPath, facts[k]);
        // Done before the component may be skipped, so that the manifest also has the databases
        // that go along with another.
        if (hasDatabases && facts[i]->cDatabases && file) tellDatabase(file, all[i], facts[i], &server);
        if (goesAlong) continue;
        if (componentCount == mostComponents) result = E_OUTOFMEMORY;
        if (SUCCEEDED(result))
            result = IVssBackupComponents_AddComponent(
                backup, instance, id, facts[i]->type, facts[i]->bstrLogicalPath, facts[i]->bstrComponentName);
        if (FAILED(result)) break;
        components[componentCount++] =
            (struct Component){instance, id, facts[i]->type, SysAllocString(facts[i]->bstrLogicalPath),
                               SysAllocString(facts[i]->bstrComponentName)};
    }
    if (server) fputs("</APPServerInstance>\n", file);
    SysFreeString(server);
    // The info goes first, as it is freed through its component. After an early failure the slots
    // that weren't reached are NULL.
    for (UINT i = 0; i < count && all && facts; ++i) {
        if (facts[i]) IVssWMComponent_FreeComponentInfo(all[i], facts[i]);
        if (all[i]) IVssWMComponent_Release(all[i]);
    }
    free(all);
    free(facts);
    return trace("addComponents", result);
}

static HRESULT addDatabases(IVssBackupComponents* backup) {
    UINT count = 0;
    wchar_t computer[MAX_COMPUTERNAME_LENGTH + 1] = L"";
    DWORD length = MAX_COMPUTERNAME_LENGTH + 1;
    GetComputerNameW(computer, &length);
    DO(IVssBackupComponents_GetWriterMetadataCount(backup, &count));
    FILE* const file = fileHere(L"manifest\\APPPROTECTIONDBINFO.XML", L"wb");
    if (file) fputs("<VMname>", file), element(file, "name", computer), fputc('\n', file);
    HRESULT result = S_OK;
    for (UINT i = 0; SUCCEEDED(result) && i < count; ++i) {
        VSS_ID instance;
        IVssExamineWriterMetadata* writer = NULL;
        result = IVssBackupComponents_GetWriterMetadata(backup, i, &instance, &writer);
        if (FAILED(result)) break;
        result = addComponents(backup, writer, file);
        BSTR document = NULL;
        wchar_t name[32];
        swprintf(name, 32, L"manifest\\writer%u.xml", i);
        FILE* const own = SUCCEEDED(IVssExamineWriterMetadata_SaveAsXML(writer, &document)) && document
                              ? fileHere(name, L"wb")
                              : NULL;
        if (own) fwrite(document, sizeof *document, wcslen(document), own), fclose(own);
        SysFreeString(document);
        IVssExamineWriterMetadata_Release(writer);
    }
    if (file) fputs("</VMname>\n", file), fclose(file);
    return result;
}

static HRESULT addVolumes(IVssBackupComponents* backup) {
    wchar_t volume[64];
    int count = 0;
    const HANDLE search = FindFirstVolumeW(volume, 64);
    if (search == INVALID_HANDLE_VALUE) return E_FAIL;
    do {
        BOOL isSupported = FALSE;
        VSS_ID id;
        // Asks our own provider, whose supports() says yes while FROZEN exists; freeze() must have
        // made it by now. A volume that is passed over still moves the loop on, as continue goes
        // to its condition.
        if (GetDriveTypeW(volume) != DRIVE_FIXED ||
            FAILED(IVssBackupComponents_IsVolumeSupported(backup, providerId, volume, &isSupported)) ||
            !isSupported)
            continue;
        if (SUCCEEDED(trace("AddToSnapshotSet",
                            IVssBackupComponents_AddToSnapshotSet(backup, volume, providerId, &id))))
            ++count;
    } while (FindNextVolumeW(search, volume, 64));
    FindVolumeClose(search);
    return count ? S_OK : E_FAIL;
}

// VSS wants this order: the state and the context before the metadata, the components before
// PrepareForBackup, and the set started before volumes are put in it. A failure returns at once,
// and freeze() aborts the backup.
static HRESULT prepare(IVssBackupComponents* backup) {
    IVssAsync* step = NULL;
    VSS_ID set;
    DO(IVssBackupComponents_InitializeForBackup(backup, NULL));
    DO(IVssBackupComponents_SetBackupState(backup, TRUE, TRUE, VSS_BT_FULL, FALSE));
    DO(IVssBackupComponents_SetContext(backup, VSS_CTX_BACKUP));
    DO(IVssBackupComponents_GatherWriterMetadata(backup, &step));
    DO(waitFor(step));
    DO(addDatabases(backup));
    DO(IVssBackupComponents_StartSnapshotSet(backup, &set));
    DO(addVolumes(backup));
    DO(IVssBackupComponents_PrepareForBackup(backup, &step));
    DO(waitFor(step));
    return S_OK;
}

// A database that could not stand still says so only when it is asked.
static HRESULT writersAreFine(IVssBackupComponents* backup) {
    IVssAsync* step = NULL;
    UINT count = 0;
    DO(IVssBackupComponents_GatherWriterStatus(backup, &step));
    DO(waitFor(step));
    DO(IVssBackupComponents_GetWriterStatusCount(backup, &count));
    HRESULT result = S_OK;
    for (UINT i = 0; i < count; ++i) {
        VSS_ID instance, writer;
        BSTR name = NULL;
        VSS_WRITER_STATE state;
        HRESULT failure = S_OK;
        if (FAILED(
                IVssBackupComponents_GetWriterStatus(backup, i, &instance, &writer, &name, &state, &failure)))
            continue;
        const BOOL isDatabase = IsEqualGUID(&writer, &sqlWriter) || IsEqualGUID(&writer, &exchangeWriter);
        // trace comes first, so that a failure of any writer is written down, while only that of a
        // database counts.
        if (FAILED(trace("writer", failure)) && isDatabase) result = failure;
        SysFreeString(name);
    }
    IVssBackupComponents_FreeWriterStatus(backup);
    return result;
}

// --- The moment ---

// Whether they stood still until DummyBAProxy.exe was ended.
static BOOL hold(IVssBackupComponents* backup, HANDLE proxy, HANDLE frozen, HANDLE thaw) {
    // DoSnapshotSet runs on its own while the provider, in another process, sits in commit. This
    // function has to see the freeze, wait for the proxy, and let commit go before it waits for
    // the step; the other way round, both would wait for each other until commit's time is up.
    IVssAsync* step = NULL;
    HRESULT state = VSS_S_ASYNC_PENDING;
    if (FAILED(trace("DoSnapshotSet", IVssBackupComponents_DoSnapshotSet(backup, &step)))) {
        tell(L"Freeze failed");
        return FALSE;
    }
    // Looks every 100 ms at the step as well, because one that has ended won't set FROZEN any
    // more. Even a success without a freeze counts as a failure and is traced as E_FAIL.
    while (WaitForSingleObject(frozen, 100) != WAIT_OBJECT_0)
        if (FAILED(IVssAsync_QueryStatus(step, &state, NULL)) || state != VSS_S_ASYNC_PENDING) {
            trace("frozen", FAILED(state) ? state : E_FAIL);
            tell(state == VSS_E_FLUSH_WRITES_TIMEOUT ? L"Freeze timeout" : L"Freeze failed");
            IVssAsync_Release(step);
            return FALSE;
        }
    tell(L"Freeze succeeded");
    // Ending DummyBAProxy.exe abandons its mutex, so the wait then gives WAIT_ABANDONED and not
    // WAIT_OBJECT_0. Hence the test is for the timeout alone.
    const BOOL isInTime = WaitForSingleObject(proxy, mostFrozen) != WAIT_TIMEOUT;
    SetEvent(thaw);
    const HRESULT ended = trace("thaw", waitFor(step));
    const BOOL isGood = isInTime && SUCCEEDED(ended) && SUCCEEDED(writersAreFine(backup));
    tell(isGood ? L"thaw successful" : !isInTime ? L"snapshot timeout" : L"thaw failed");
    return isGood;
}

// They cut their logs when the backup was good, and only then.
static HRESULT complete(IVssBackupComponents* backup) {
    IVssAsync* step = NULL;
    for (int i = 0; i < componentCount; ++i) {
        const struct Component* const one = &components[i];
        trace("SetBackupSucceeded",
              IVssBackupComponents_SetBackupSucceeded(backup, one->instance, one->writer, one->type,
                                                      one->path, one->name, TRUE));
    }
    DO(IVssBackupComponents_BackupComplete(backup, &step));
    DO(waitFor(step));
    return S_OK;
}

static int freeze(void) {
    typedef HRESULT WINAPI Make(IVssBackupComponents**);
    // The mutex is opened, not made: DummyBAProxy.exe must already run, or this fails. The events
    // are made before prepare(), as the provider looks for FROZEN when it is asked about volumes.
    // They stay set once set, so a signal given before the other side waits isn't lost.
    const HANDLE proxy = OpenMutexW(SYNCHRONIZE, FALSE, HOLD),
                 frozen = CreateEventW(NULL, TRUE, FALSE, FROZEN),
                 thaw = CreateEventW(NULL, TRUE, FALSE, THAW), good = CreateEventW(NULL, TRUE, FALSE, GOOD),
                 told = CreateEventW(NULL, TRUE, FALSE, TOLD);
    const HMODULE library = LoadLibraryW(L"vssapi.dll");
    Make* const make =
        library ? (Make*)(void*)GetProcAddress(library, "CreateVssBackupComponentsInternal") : NULL;
    IVssBackupComponents* backup = NULL;
    HRESULT result = proxy && frozen && thaw && good && told && make ? S_OK : E_FAIL;
    if (SUCCEEDED(result)) result = CoInitializeEx(NULL, COINIT_MULTITHREADED);
    if (SUCCEEDED(result))
        result = CoInitializeSecurity(NULL, -1, NULL, NULL, RPC_C_AUTHN_LEVEL_PKT_PRIVACY,
                                      RPC_C_IMP_LEVEL_IDENTIFY, NULL, EOAC_NONE, NULL);
    if (SUCCEEDED(result)) result = make(&backup);
    if (SUCCEEDED(trace("begin", result))) result = prepare(backup);
    if (FAILED(result)) {
        tell(L"Freeze failed");
        if (backup) IVssBackupComponents_AbortBackup(backup);
        return 1;
    }
    const BOOL isHeld = hold(backup, proxy, frozen, thaw);
    CloseHandle(frozen);  // other backups in this machine take the usual way again
    // Without the good word within mostWaited, which is a day, the backup is aborted, so the
    // databases aren't told to cut their logs.
    if (isHeld && WaitForSingleObject(good, mostWaited) == WAIT_OBJECT_0)
        result = complete(backup);
    else
        result = IVssBackupComponents_AbortBackup(backup);
    IVssBackupComponents_Release(backup);
    // Comes last, after the release, so that finish() returns when VSS is done. It says that this
    // is over, not how it went.
    SetEvent(told);
    return isHeld && SUCCEEDED(result) ? 0 : 1;
}

static int finish(void) {
    // Runs in a second process while the first waits in freeze(); if that one has gone, its events
    // have gone too and the answer is 1. told is opened before good is set, since the first
    // process may end soon after, and the handle here keeps the event alive.
    const HANDLE good = OpenEventW(EVENT_MODIFY_STATE, FALSE, GOOD),
                 told = OpenEventW(SYNCHRONIZE, FALSE, TOLD);
    return good && told && SetEvent(good) && WaitForSingleObject(told, 10 * mostFrozen) == WAIT_OBJECT_0 ? 0
                                                                                                         : 1;
}

int wmain(int count, wchar_t** words) {
    const DWORD length = GetModuleFileNameW(NULL, folder, MAX_PATH);
    wchar_t* const slash = length && length < MAX_PATH ? wcsrchr(folder, L'\\') : NULL;
    if (count < 2 || !slash) {
        fputs("ProxyBAClient: PreConsistency 1 or PostSnapshot 1?\n", stderr);
        return 2;
    }
    // The backslash stays, as fileHere() puts names straight behind it; this has to happen before
    // readSettings() opens the first file.
    slash[1] = 0;
    readSettings();
    if (wcscmp(words[1], L"PreConsistency") == 0) return freeze();
    if (wcscmp(words[1], L"PostSnapshot") == 0) return finish();
    return 2;
}
