// To Windows this is somebody who makes snapshots. It makes none: while Windows believes that it does,
// nothing writes, and the computer below takes one of the whole machine.
#include "snapshot_signals.h"

#include <vss.h>

#include <vsprov.h>

#define UNUSED(value) (void)(value)
#define OPEN __declspec(dllexport)  // for Windows

// References to the factory, the provider and the empty list are counted together, as none of them
// is ever freed. The sum matters in one place: DllCanUnloadNow.
static LONG uses = 0;
static HMODULE library = NULL;

// One object has all interfaces, and lives as long as the library.
static HRESULT WINAPI query(IUnknown* self, REFIID id, void** found);
static ULONG WINAPI addRef(IUnknown* self) {
    UNUSED(self);
    return (ULONG)InterlockedIncrement(&uses);
}
static ULONG WINAPI release(IUnknown* self) {
    UNUSED(self);
    return (ULONG)InterlockedDecrement(&uses);
}
// The three calls that COM wants in each interface. The casts are needed because each table has
// its own type for self; query tells the objects apart by address, and the other two don't look at
// it.
#define OF_ALL .QueryInterface = (void*)query, .AddRef = (void*)addRef, .Release = (void*)release

// --- It has no snapshots ---

static HRESULT WINAPI next(IVssEnumObject* self, ULONG wanted, VSS_OBJECT_PROP* objects, ULONG* count) {
    UNUSED(self), UNUSED(wanted), UNUSED(objects);
    if (count) *count = 0;
    return S_FALSE;
}
static HRESULT WINAPI skip(IVssEnumObject* self, ULONG count) {
    UNUSED(self), UNUSED(count);
    return S_FALSE;
}
static HRESULT WINAPI reset(IVssEnumObject* self) {
    UNUSED(self);
    return S_OK;
}
static HRESULT WINAPI clone(IVssEnumObject* self, IVssEnumObject** copy) {
    // There is no position to copy, so the copy is the same object with one more reference. list()
    // uses this too, to hand out the empty list with its reference counted.
    addRef(NULL);
    *copy = self;
    return S_OK;
}
static IVssEnumObjectVtbl nothingCalls = {OF_ALL, .Next = next, .Skip = skip, .Reset = reset, .Clone = clone};
static IVssEnumObject nothing = {&nothingCalls};

static HRESULT WINAPI setContext(IVssSoftwareSnapshotProvider* self, LONG context) {
    UNUSED(self), UNUSED(context);
    return S_OK;
}
static HRESULT WINAPI properties(IVssSoftwareSnapshotProvider* self, VSS_ID id, VSS_SNAPSHOT_PROP* found) {
    UNUSED(self), UNUSED(id), UNUSED(found);
    return VSS_E_OBJECT_NOT_FOUND;
}
static HRESULT WINAPI list(IVssSoftwareSnapshotProvider* self, VSS_ID id, VSS_OBJECT_TYPE ofType,
                           VSS_OBJECT_TYPE wanted, IVssEnumObject** found) {
    UNUSED(self), UNUSED(id), UNUSED(ofType), UNUSED(wanted);
    return clone(&nothing, found);
}
static HRESULT WINAPI removeAll(IVssSoftwareSnapshotProvider* self, VSS_ID id, VSS_OBJECT_TYPE type,
                                WINBOOL force, LONG* removed, VSS_ID* left) {
    UNUSED(self), UNUSED(type), UNUSED(force);
    *removed = 0;
    *left = id;
    return S_OK;
}
static HRESULT WINAPI beginOne(IVssSoftwareSnapshotProvider* self, VSS_ID set, VSS_ID id, VSS_PWSZ volume,
                               LONG context) {
    // Accepts the volume without noting it, because commit holds the moment for the set as a
    // whole.
    UNUSED(self), UNUSED(set), UNUSED(id), UNUSED(volume), UNUSED(context);
    return S_OK;
}
// Only for the program that waits for it: other backups in this machine take the usual way.
static HRESULT WINAPI supports(IVssSoftwareSnapshotProvider* self, VSS_PWSZ volume, WINBOOL* isSupported) {
    UNUSED(self), UNUSED(volume);
    // The event has its name while freeze() in ProxyBAClient keeps it, from before volumes are
    // added until hold() has returned. Opening it is the whole test: a missing event isn't an
    // error but the answer FALSE.
    const HANDLE event = OpenEventW(SYNCHRONIZE, FALSE, FROZEN);
    *isSupported = event != NULL;
    if (event) CloseHandle(event);
    return S_OK;
}
static HRESULT WINAPI hasSnapshots(IVssSoftwareSnapshotProvider* self, VSS_PWSZ volume, WINBOOL* has,
                                   LONG* compatibility) {
    UNUSED(self), UNUSED(volume);
    *has = FALSE;
    *compatibility = 0;
    return S_OK;
}
static HRESULT WINAPI setProperty(IVssSoftwareSnapshotProvider* self, VSS_ID id,
                                  VSS_SNAPSHOT_PROPERTY_ID property, VARIANT value) {
    UNUSED(self), UNUSED(id), UNUSED(property), UNUSED(value);
    return E_NOTIMPL;
}
static HRESULT WINAPI revert(IVssSoftwareSnapshotProvider* self, VSS_ID id) {
    UNUSED(self), UNUSED(id);
    return E_NOTIMPL;
}
static HRESULT WINAPI revertState(IVssSoftwareSnapshotProvider* self, VSS_PWSZ volume, IVssAsync** state) {
    UNUSED(self), UNUSED(volume), UNUSED(state);
    return E_NOTIMPL;
}
static IVssSoftwareSnapshotProviderVtbl providerCalls = {OF_ALL,
                                                         .SetContext = setContext,
                                                         .GetSnapshotProperties = properties,
                                                         .Query = list,
                                                         .DeleteSnapshots = removeAll,
                                                         .BeginPrepareSnapshot = beginOne,
                                                         .IsVolumeSupported = supports,
                                                         .IsVolumeSnapshotted = hasSnapshots,
                                                         .SetSnapshotProperty = setProperty,
                                                         .RevertToSnapshot = revert,
                                                         .QueryRevertStatus = revertState};
static IVssSoftwareSnapshotProvider provider = {&providerCalls};

// --- The moment ---

static HRESULT WINAPI step(IVssProviderCreateSnapshotSet* self, VSS_ID set) {
    UNUSED(self), UNUSED(set);
    return S_OK;
}
static HRESULT WINAPI lastStep(IVssProviderCreateSnapshotSet* self, VSS_ID set, LONG count) {
    UNUSED(count);
    return step(self, set);
}
// The whole snapshot happens in this wait. Windows calls it when the writers stand still; setting
// FROZEN lets hold() in ProxyBAClient tell the outside, and returning lets the writers go on. So
// this must not return before THAW is set or mostFrozen has passed.
static HRESULT WINAPI commit(IVssProviderCreateSnapshotSet* self, VSS_ID set) {
    UNUSED(self), UNUSED(set);
    const HANDLE frozen = OpenEventW(EVENT_MODIFY_STATE, FALSE, FROZEN),
                 thaw = OpenEventW(SYNCHRONIZE, FALSE, THAW);
    // The order counts: with either event missing, && stops before SetEvent, so nobody is told of
    // a standstill that isn't held. A wait that runs out ends as a veto, and the snapshot set
    // fails instead of passing for good.
    const BOOL isHeld =
        frozen && thaw && SetEvent(frozen) && WaitForSingleObject(thaw, mostFrozen) == WAIT_OBJECT_0;
    if (frozen) CloseHandle(frozen);
    if (thaw) CloseHandle(thaw);
    return isHeld ? S_OK : VSS_E_PROVIDER_VETO;
}
// Apart from commit no step has work to do, as no copy exists. AbortSnapshots has nothing to undo
// either.
static IVssProviderCreateSnapshotSetVtbl stepCalls = {OF_ALL,
                                                      .EndPrepareSnapshots = step,
                                                      .PreCommitSnapshots = step,
                                                      .CommitSnapshots = commit,
                                                      .PostCommitSnapshots = lastStep,
                                                      .PreFinalCommitSnapshots = step,
                                                      .PostFinalCommitSnapshots = step,
                                                      .AbortSnapshots = step};
static IVssProviderCreateSnapshotSet steps = {&stepCalls};

static HRESULT WINAPI load(IVssProviderNotifications* self, IUnknown* caller) {
    UNUSED(self), UNUSED(caller);
    return S_OK;
}
static HRESULT WINAPI unload(IVssProviderNotifications* self, WINBOOL force) {
    UNUSED(self), UNUSED(force);
    return S_OK;
}
static IVssProviderNotificationsVtbl newsCalls = {OF_ALL, .OnLoad = load, .OnUnload = unload};
static IVssProviderNotifications news = {&newsCalls};

// --- How it is found ---

static HRESULT WINAPI make(IClassFactory* self, IUnknown* outer, REFIID id, void** made) {
    UNUSED(self);
    *made = NULL;
    // Makes nothing new: callers get the one static provider, and query counts the reference. An
    // outer object is refused, since query couldn't answer for it.
    return outer ? CLASS_E_NOAGGREGATION : query((IUnknown*)&provider, id, made);
}
static HRESULT WINAPI lock(IClassFactory* self, BOOL locks) {
    UNUSED(self);
    // A lock is counted like a reference, so the library stays loaded while either is left.
    locks ? addRef(NULL) : release(NULL);
    return S_OK;
}
static IClassFactoryVtbl factoryCalls = {OF_ALL, .CreateInstance = make, .LockServer = lock};
static IClassFactory factory = {&factoryCalls};

// The provider, its steps and its news are one object to COM: asked through any of the three,
// IUnknown gives &provider, which is how a caller can tell that they belong together. The factory
// and the empty list are separate objects and answer for IUnknown and their own interface, nothing
// more.
static HRESULT WINAPI query(IUnknown* self, REFIID id, void** found) {
    *found = NULL;
    if (self == (IUnknown*)&factory || self == (IUnknown*)&nothing) {
        const GUID* const own = self == (IUnknown*)&factory ? &IID_IClassFactory : &IID_IVssEnumObject;
        if (IsEqualGUID(id, &IID_IUnknown) || IsEqualGUID(id, own)) *found = self;
    } else if (IsEqualGUID(id, &IID_IUnknown) || IsEqualGUID(id, &IID_IVssSoftwareSnapshotProvider)) {
        *found = &provider;
    } else if (IsEqualGUID(id, &IID_IVssProviderCreateSnapshotSet)) {
        *found = &steps;
    } else if (IsEqualGUID(id, &IID_IVssProviderNotifications)) {
        *found = &news;
    }
    if (*found) addRef(NULL);
    return *found ? S_OK : E_NOINTERFACE;
}

OPEN HRESULT WINAPI DllGetClassObject(REFCLSID wanted, REFIID id, void** found) {
    *found = NULL;
    return IsEqualGUID(wanted, &providerClass) ? query((IUnknown*)&factory, id, found)
                                               : CLASS_E_CLASSNOTAVAILABLE;
}
OPEN HRESULT WINAPI DllCanUnloadNow(void) {
    return uses == 0 ? S_OK : S_FALSE;
}

// In a process of its own, which Windows makes: so "AppID" says.
static const wchar_t* const classKey = L"SOFTWARE\\Classes\\CLSID\\{5C1F7A04-3D1B-4F0E-9A64-0E5D2B7C91A3}";
static const wchar_t* const applicationKey =
    L"SOFTWARE\\Classes\\AppID\\{5C1F7A04-3D1B-4F0E-9A64-0E5D2B7C91A3}";

// Writes one text value below a key, making the key if it isn't there; a name of NULL is the key's
// default value. The lengths aren't checked, but the longest path made here, classKey with its
// InprocServer32, has 76 characters and a zero, and path has room for 256.
static LONG write(const wchar_t* key, const wchar_t* below, const wchar_t* name, const wchar_t* value) {
    wchar_t path[256];
    wcscpy(path, key);
    wcscat(path, below);
    return RegSetKeyValueW(HKEY_LOCAL_MACHINE, path, name, REG_SZ, value,
                           (DWORD)((wcslen(value) + 1) * sizeof *value));
}
OPEN HRESULT WINAPI DllUnregisterServer(void) {
    RegDeleteTreeW(HKEY_LOCAL_MACHINE, classKey);
    RegDeleteTreeW(HKEY_LOCAL_MACHINE, applicationKey);
    return S_OK;
}
OPEN HRESULT WINAPI DllRegisterServer(void) {
    wchar_t file[MAX_PATH];
    const DWORD length = GetModuleFileNameW(library, file, MAX_PATH);
    // A result of MAX_PATH means that the path was cut, and a cut path would register the wrong
    // file.
    if (!length || length >= MAX_PATH) return E_FAIL;
    // After the first failure the remaining writes are skipped and error keeps its code; then what
    // was written is removed, so that no half registration stays behind.
    LONG error = write(classKey, L"", NULL, PROVIDER);
    if (!error) error = write(classKey, L"", L"AppID", wcschr(applicationKey, L'{'));
    if (!error) error = write(classKey, L"\\InprocServer32", NULL, file);
    // "Both" lets COM call from any kind of thread without a go-between. That holds as long as the
    // calls share no changing state but uses, which is changed by interlocked steps.
    if (!error) error = write(classKey, L"\\InprocServer32", L"ThreadingModel", L"Both");
    if (!error) error = write(applicationKey, L"", NULL, L"XR_VSS");
    if (!error) error = write(applicationKey, L"", L"DllSurrogate", L"");
    if (error) DllUnregisterServer();
    return HRESULT_FROM_WIN32((DWORD)error);
}

// Keeps the library's own handle, because GetModuleFileNameW with NULL would give the program that
// loaded it, such as regsvr32.exe.
BOOL WINAPI DllMain(HINSTANCE self, DWORD why, void* unused) {
    UNUSED(unused);
    if (why == DLL_PROCESS_ATTACH) library = self;
    return TRUE;
}
