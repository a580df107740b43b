// The functions of the library through which the engine reaches the host of virtual machines, in their order:
// FUNCTION(name, type), and FACTORY(Type) for "newType", which makes an empty object. Taken in several times
// by "vm/model/host_functions", and by the library itself.

// --- The service ---
FUNCTION(visdkInitDLL,
         Rc(Narrow installation, Narrow language, Narrow traceFile, Narrow traceFlags, Narrow errorLog,
            std::int32_t errorLogMax, Narrow pruneFile, std::int32_t retentionDays, char disposition,
            std::int32_t threadDataKey, const ClientUtil* services, std::int32_t dateFormat,
            std::int32_t timeFormat, std::int32_t numberFormat))
FUNCTION(visdkTermDLL, Rc())
FUNCTION(visdkGetCurrentSesion, Rc(VimBinding*, std::string& session))
FUNCTION(visdkGetVmMoRefUUID, Rc(VimBinding*, Reference vm, std::string& uuid))
FUNCTION(visdkGetMoRefName, Rc(VimBinding*, Reference, std::string& name))
FUNCTION(visdkGetServiceContent, Rc(VimBinding*, Wide server))
FUNCTION(visdkLogin, Rc(VimBinding*, Wide user, const Secret& password))
FUNCTION(visdkLogout, Rc(VimBinding*))
FUNCTION(visdkAllVmProperties, Rc(VimBinding*, std::vector<viEntry>& machines, std::int64_t largestDisk))
FUNCTION(visdkPowerOnVm, Rc(VimBinding*, Reference vm))
FUNCTION(visdkPowerOffVm, Rc(VimBinding*, Reference vm))
FUNCTION(visdkSuspendVm, Rc(VimBinding*, Reference vm))
// With the first argument after the object 0.
FUNCTION(visdkGetObjectProperties,
         Rc(VimBinding*, Reference, std::int32_t, const std::vector<std::string>& paths,
            host::Answer<host::ObjectContents>&))
FUNCTION(visdkFindVmByDnsSoap, Rc(VimBinding*, Narrow name, Reference& vm))
FUNCTION(visdkFindHostByDns, Rc(VimBinding*, Narrow name, Reference& host))
FUNCTION(visdkFindHostByDnsSoap, Rc(VimBinding*, Narrow name, Reference& host))
FUNCTION(visdkFindVmByDns, Rc(VimBinding*, Narrow name, Reference& vm))
FUNCTION(visdkFindVmByUuidSoap, Rc(VimBinding*, Wide uuid, Reference& vm, bool isInstanceUuid))
FUNCTION(visdkFindVmByUuid, Rc(VimBinding*, Wide uuid, Reference& vm, bool isInstanceUuid))
FUNCTION(visdkFindVmByIPSoap, Rc(VimBinding*, Narrow address, Reference& vm))
FUNCTION(visdkFindVmByIP, Rc(VimBinding*, Narrow address, Reference& vm))

// --- Snapshots and what has changed ---
// The guest may take so many seconds to stand still for it; with 0 it is left alone.
FUNCTION(visdkCreateUniqueVmSnapshotMoRef, Rc(VimBinding*, Narrow name, Narrow description, Reference vm,
                                              Reference& snapshot, std::int32_t quiesce, bool parallel))
FUNCTION(visdkCreateVmSnapshotMoRef, Rc(VimBinding*, Narrow name, Narrow description, Reference vm,
                                        Reference& snapshot, std::int32_t quiesce, bool parallel))
FUNCTION(visdkRemoveVmSnapshot, Rc(VimBinding*, Reference snapshot, bool wait))
FUNCTION(visdkRemoveAllSnapshots, Rc(VimBinding*, Narrow name, Reference vm, bool wait))
FUNCTION(visdkRevertToSnapshot, Rc(VimBinding*, Reference snapshot))
FUNCTION(visdkTraverseVmSnapshot, Rc(VimBinding*, Reference vm, std::vector<std::string>& names))
FUNCTION(visdkGetVmSnapshotMoRef,
         Reference(VimBinding*, Narrow name, Reference vm))  // null when there is none
FUNCTION(visdkGetVmSnapshotBackupManifest, Rc(VimBinding*, Narrow name, Reference vm, std::string& path))
// Of a machine or a snapshot, without those that the list excludes or that are larger.
FUNCTION(visdkGetVMDKDiskpaths, Rc(VimBinding*, Reference, std::vector<std::string>& paths,
                                   const VmDisks* disks, bool productSnapshot, std::int64_t largestDisk))
FUNCTION(visdkGetVMDKDiskpathsAll, Rc(VimBinding*, Reference, std::vector<std::string>& paths))

// --- Properties ---
FUNCTION(visdkGetAnyTypeMoRefProp, Rc(VimBinding*, Reference, Narrow path, host::Answer<host::HostObject>&))
FUNCTION(visdkGetBoolTypeMoRefProp, Rc(VimBinding*, Reference, Narrow path, bool&))
FUNCTION(visdkGetStringTypeMoRefProp, Rc(VimBinding*, Reference, Narrow path, std::string&))
FUNCTION(visdkGetChangeTrackingSupported, Rc(VimBinding*, Reference vm, bool&))
FUNCTION(visdkGetChangeTrackingEnabled, Rc(VimBinding*, Reference vm, bool&))
FUNCTION(visdkSetChangeTrackingEnabled, Rc(VimBinding*, Reference vm, bool wanted))
FUNCTION(visdkCreateVM, Rc(VimBinding*, Reference folder, const host::VirtualMachineConfigSpec&,
                           Reference host, Reference pool, Reference& vm))
// What the machine that this thread has just made did not get, since it belongs to this computer.
FUNCTION(visdkGetLeftOut, Rc(VimBinding*, std::vector<std::string>& things))
FUNCTION(visdkReconfigVM, Rc(VimBinding*, Reference vm, const host::VirtualMachineConfigSpec&))
// Each disk of a machine or snapshot that the list has; of all without one.
FUNCTION(visdkGetVMDKHardwareDeviceInfo,
         Rc(VimBinding*, Reference, std::vector<VmDiskDevice>&, const VmDisks*))
FUNCTION(visdkQueryChangedDiskAreas,
         Rc(VimBinding*, Reference snapshot, std::int32_t deviceKey, Narrow changeId, std::vector<vmExtent>&))
FUNCTION(visdkFindByInventoryPath, Rc(VimBinding*, Narrow path, Reference&))
FUNCTION(visdkGetMoRefTypeMoRefProp, Rc(VimBinding*, Reference, Narrow path, Reference&))
FUNCTION(visdkQueryConfigTarget,
         Rc(VimBinding*, Reference browser, Reference host, host::Answer<host::ConfigTarget>&))
FUNCTION(visdkQueryConfigOption, Rc(VimBinding*, Reference browser, Reference host, Narrow key,
                                    host::Answer<host::VirtualMachineConfigOption>&))
// Fills the extents of each disk with what has changed since its change id.
FUNCTION(visdkCollectShapshotChangedDiskAreas,
         Rc(VimBinding*, Reference snapshot, std::vector<VmDiskDevice>&))
FUNCTION(visdkQueryAvailableDisksForVmfs, Rc(VimBinding*, Reference host, std::vector<std::string>& devices))
FUNCTION(visdkInitInstance, Rc(VimBinding**))
FUNCTION(visdkGetLastSOAPError, std::string())                                          // of this thread
FUNCTION(visdkGetVmPowerStateProp, Rc(VimBinding*, Reference vm, std::int32_t& state))  // host::powerState
FUNCTION(visdkVMHasIndependentORpRDMDisks,
         Rc(VimBinding*, Reference vm, bool& independent, bool& physicalMapping, const viEntry&,
            bool& tooLarge, std::int64_t largestDisk))
FUNCTION(visdkDestroy, Rc(VimBinding*, Reference vm))  // with its disks
// With these of its disks that nothing else uses; `kept` names the others. One that it had replaced is there
// again.
FUNCTION(visdkDestroyWithDisks,
         Rc(VimBinding*, Reference vm, const std::vector<std::string>& disks, std::vector<KeptFile>& kept))
// A machine that gets the UUID of another replaces that one, which is kept until this is called.
FUNCTION(visdkForgetReplaced,
         Rc(VimBinding*, Reference vm, const std::vector<std::string>& disks, std::vector<KeptFile>& kept))
FUNCTION(visdkCreateSimpleContainerView,
         Rc(VimBinding*, Reference viewManager, Reference container, const std::vector<std::string>& types,
            Narrow type, host::Answer<host::ObjectContents>&, bool recursive))
FUNCTION(visdkVmHasSnapshots, bool(VimBinding*, Reference vm))
FUNCTION(visdkMarkAsTemplate, Rc(VimBinding*, Reference vm))
FUNCTION(visdkMarkAsVirtualMachine, Rc(VimBinding*, Reference vm, Reference pool, Reference host))
FUNCTION(visdkCreateChildVM, Rc(VimBinding*, Reference pool, const host::VirtualMachineConfigSpec&,
                                Reference host, Reference& vm))
// The kind: 0 folder, 1 resource pool, 2 vApp.
FUNCTION(visdkBuildVMInventoryPath,
         Rc(VimBinding*, Reference, std::uint8_t kind, std::string& path, std::int32_t& unused))

// --- Inside a guest ---
FUNCTION(visdkStartProgramInGuest,
         Rc(VimBinding*, Reference vm, Narrow user, const Secret& password, Narrow command, Narrow parameters,
            Narrow directory, bool wait, std::int64_t& process, std::int32_t timeout))
FUNCTION(visdkTerminateProcessInGuest, Rc(VimBinding*, Reference vm, Narrow user, const Secret& password,
                                          std::int64_t process, Narrow name))
FUNCTION(visdkCopyFileToGuestURL, Rc(VimBinding*, Reference vm, Narrow user, const Secret& password,
                                     Narrow to, std::int64_t size, std::string& url))
FUNCTION(visdkCopyFileFromGuestURL,
         Rc(VimBinding*, Reference vm, Narrow user, const Secret& password, Narrow from, std::string& url))
FUNCTION(visdkReadEnvironmentVariableInGuest,
         Rc(VimBinding*, Reference vm, Narrow user, const Secret& password, Narrow name, std::string& value))
FUNCTION(visdkListProcessesInGuest,
         Rc(VimBinding*, Reference vm, Narrow user, const Secret& password,
            const std::vector<std::int64_t>& processes, host::Answer<std::vector<host::GuestProcessInfo*>>&))
FUNCTION(visdkListFilesInGuest, Rc(VimBinding*, Reference vm, Narrow user, const Secret& password,
                                   Narrow path, host::Answer<std::vector<host::GuestFileInfo*>>&))

// Carries the one file that the address was made for: to the guest, or from there.
FUNCTION(visdkTransferGuestFile, Rc(VimBinding*, Narrow url, Wide file))

// --- The host's storage ---
FUNCTION(visdkRescanHba, Rc(VimBinding*, Reference storage, Narrow adapter))
FUNCTION(visdkAddInternetScsiSendTarget, Rc(VimBinding*, Reference storage, Narrow adapter, Narrow address))
FUNCTION(visdkRemoveInternetScsiStaticTarget,
         Rc(VimBinding*, Reference storage, Narrow adapter, Narrow address, Narrow name))
FUNCTION(visdkDeleteDatastoreFile, Rc(VimBinding*, Reference fileManager, Narrow path, Reference datacenter))
FUNCTION(visdkRelocateVM, Rc(VimBinding*, Reference vm, Reference datastore, Reference& task, bool thin))

// --- Tasks ---
FUNCTION(visdkGetTaskStatus, std::int32_t(VimBinding*, Reference task, host::Answer<host::TaskInfo>&, bool))
FUNCTION(visdkCancelTask, Rc(VimBinding*, Reference task))
FUNCTION(visdkNormalizeVMDKDiskLabel, Rc(Narrow label, std::u16string& normalized))
FUNCTION(visdkCreateTaskCollector, Rc(VimBinding*, std::int64_t since, Reference& collector))
FUNCTION(visdkReadNextTasks,
         Rc(VimBinding*, Reference collector, host::Answer<std::vector<host::TaskInfo*>>&))
FUNCTION(visdkDestroyCollector, Rc(VimBinding*, Reference collector))
FUNCTION(visdkQueryAssignedLicenses, Rc(VimBinding*, Reference manager, Reference host,
                                        host::Answer<std::vector<host::LicenseAssignment*>>&))
FUNCTION(visdkCreateTask,
         Rc(VimBinding*, Reference object, Reference& task, Narrow type, Narrow initiator, bool cancelable))
FUNCTION(visdkSetTaskDescription, Rc(VimBinding*, Reference task, Narrow text))
FUNCTION(visdkSetTaskState, Rc(VimBinding*, Reference task, std::int32_t state))  // host::taskState
FUNCTION(visdkUpdateTaskProgress, Rc(VimBinding*, Reference task, std::int32_t percent))
FUNCTION(visdkPostEvent, Rc(VimBinding*, Reference task, Narrow type, Narrow argument, Narrow text))
FUNCTION(visdkConsolidateVmDisks, Rc(VimBinding*, Reference vm))
FUNCTION(visdkAddCustomAttribute,
         Rc(VimBinding*, host::Answer<host::CustomFieldDef>&, Narrow name, Narrow type))
FUNCTION(visdkSetCustomAttributeValue, Rc(VimBinding*, Reference vm, std::int32_t key, Narrow value))
// Seconds since 1970, or 0 when there is none of that name; and whether the guest stood still for it.
FUNCTION(visdkGetVmSnapshotCreateTime,
         Rc(VimBinding*, Narrow name, Reference vm, std::int64_t& time, bool& isQuiesced))

// --- Empty objects, one of each type ---
#define TYPE(name, ...) FACTORY(name)
#include "vm/model/host_objects_table.h"
#undef TYPE

// --- Disks ---
FUNCTION(vddksdkIsInitialized, bool())
FUNCTION(vddksdkInitInstance, Rc(Wide server, Wide user, const Secret& password, DiskLibrary**))
FUNCTION(vddksdkExitInstance, Rc(DiskLibrary*))
// To the disks of a snapshot, or of a machine when its value is empty. An empty transport leaves the choice.
FUNCTION(vddksdkConnectEx, Rc(Narrow vm, Narrow snapshot, Narrow transport, DiskConnection*&, bool readOnly))
FUNCTION(vddksdkDisconnect, Rc(DiskConnection*))
FUNCTION(vddksdkCleanup, Rc(DiskConnection*))  // the connection ends here
FUNCTION(vddksdkOpenDisks, Rc(DiskConnection*, std::uint32_t flags, const std::vector<std::string>& paths,
                              std::int32_t writable, Narrow transport))
FUNCTION(vddksdkCloseDisks, Rc(DiskConnection*))
FUNCTION(vddksdkOpen, Rc(DiskConnection*, Narrow path, std::uint32_t flags, Narrow transport, OpenDisk*&))
FUNCTION(vddksdkClose, Rc(OpenDisk*))
FUNCTION(vddksdkMountVolumes, Rc(DiskConnection*, std::int32_t flag))
FUNCTION(vddksdkUnmountVolumes, Rc(DiskConnection*))
FUNCTION(vddksdkTransportModeByDiskHandle, std::string(OpenDisk*))
// In sectors of 512 bytes. Several threads may read and write the same disk.
FUNCTION(vddksdkRead, Rc(OpenDisk*, std::uint64_t start, std::uint64_t count, void* bytes))
FUNCTION(vddksdkWrite, Rc(OpenDisk*, std::uint64_t start, std::uint64_t count, const void* bytes))
FUNCTION(vddksdkGetDiskInfo, Rc(OpenDisk*, OpenDiskInfo*&))
FUNCTION(vddksdkFreeDiskInfo, void(OpenDiskInfo*&))
FUNCTION(vddksdkPrepareForAccess, Rc(Narrow vm))
FUNCTION(vddksdkEndAccess, Rc(Narrow vm))

// --- Files on a datastore: "[datastore] folder/file" there, a path of this machine here ---
FUNCTION(visdkCopyFileFromDatastore, Rc(VimBinding*, Narrow datastorePath, Wide file))
FUNCTION(visdkCopyFileToDatastore, Rc(VimBinding*, Wide file, Narrow datastorePath))
