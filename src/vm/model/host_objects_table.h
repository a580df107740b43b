// The objects that the host of virtual machines speaks in, a row for each type and property. Taken in several
// times, with other meanings of TYPE and HAS, by "vm/model/host_objects".
//
// A property is a value, a pointer to another object, a list, or Optional: then it points to a value that
// belongs to somebody else and is seen as it changes; null means that the object hasn't got it.
// clang-format off

TYPE(XsdString, HostObject,
     HAS(std::string, text))

TYPE(ManagedObjectReference, HostObject,  // what stands for one object of the inventory
     HAS(std::string, type)               // "VirtualMachine"
     HAS(std::string, value))

TYPE(OptionValue, HostObject,
     HAS(std::string, key)
     HAS(HostObject*, value))

TYPE(DynamicProperty, HostObject,
     HAS(std::string, name)
     HAS(const HostObject*, val))

TYPE(ObjectContent, HostObject,
     HAS(const ManagedObjectReference*, obj)
     HAS(std::vector<DynamicProperty*>, propSet))

TYPE(Description, HostObject,
     HAS(std::string, label)
     HAS(std::string, summary))

// --- The service ---

TYPE(AboutInfo, HostObject,
     HAS(std::string, name)
     HAS(std::string, apiType)  // "VirtualCenter": several hosts, folders and pools
     HAS(std::string, apiVersion)
     HAS(std::string, version))

TYPE(ServiceContent, HostObject,
     HAS(const ManagedObjectReference*, rootFolder)
     HAS(const ManagedObjectReference*, viewManager)
     HAS(AboutInfo*, about))

TYPE(TaskInfo, HostObject,
     HAS(std::string, key)
     HAS(const ManagedObjectReference*, task)
     HAS(std::string, descriptionId)
     HAS(std::int32_t, state)      // taskState
     HAS(bool, cancelled)
     HAS(Optional<std::int32_t>, progress)
     HAS(std::int64_t, queueTime)  // seconds since 1970, UTC
     HAS(Optional<std::int64_t>, startTime)
     HAS(Optional<std::int64_t>, completeTime))

TYPE(CustomFieldDef, HostObject,
     HAS(std::int32_t, key)
     HAS(std::string, name)
     HAS(std::string, type)
     HAS(Optional<std::string>, managedObjectType))

TYPE(CustomFieldStringValue, HostObject,
     HAS(std::int32_t, key)
     HAS(std::string, value))

TYPE(ArrayOfCustomFieldDef, HostObject,
     HAS(std::vector<CustomFieldDef*>, definitions))

TYPE(ArrayOfCustomFieldValue, HostObject,
     HAS(std::vector<CustomFieldStringValue*>, values))

TYPE(LicenseAssignment, HostObject)

// --- Devices ---

TYPE(SharesInfo, HostObject,
     HAS(std::int32_t, shares)
     HAS(std::int32_t, level))  // sharesLevel

TYPE(VirtualDeviceConnectInfo, HostObject,
     HAS(bool, startConnected)
     HAS(bool, allowGuestControl)
     HAS(bool, connected))

TYPE(VirtualDeviceBackingInfo, HostObject)

TYPE(VirtualDeviceDeviceBackingInfo, VirtualDeviceBackingInfo,  // a device of the host
     HAS(std::string, deviceName)
     HAS(Optional<bool>, useAutoDetect))

TYPE(VirtualDeviceRemoteDeviceBackingInfo, VirtualDeviceBackingInfo,  // one of the person who looks on
     HAS(std::string, deviceName)
     HAS(Optional<bool>, useAutoDetect))

TYPE(VirtualDeviceFileBackingInfo, VirtualDeviceBackingInfo,
     HAS(std::string, fileName)  // "[datastore] folder/file"
     HAS(const ManagedObjectReference*, datastore))

TYPE(VirtualDevicePipeBackingInfo, VirtualDeviceBackingInfo,
     HAS(std::string, pipeName))

TYPE(VirtualDevice, HostObject,
     HAS(std::int32_t, key)
     HAS(Description*, deviceInfo)
     HAS(VirtualDeviceBackingInfo*, backing)
     HAS(VirtualDeviceConnectInfo*, connectable)
     HAS(Optional<std::int32_t>, controllerKey)
     HAS(Optional<std::int32_t>, unitNumber))

TYPE(VirtualDeviceConfigSpec, HostObject,        // a device that is added to a machine, or changed
     HAS(Optional<std::int32_t>, operation)      // deviceOperation
     HAS(Optional<std::int32_t>, fileOperation)  // fileOperation
     HAS(VirtualDevice*, device))

TYPE(ArrayOfVirtualDevice, HostObject,
     HAS(std::vector<VirtualDevice*>, devices))

TYPE(VirtualKeyboard, VirtualDevice)
TYPE(VirtualPointingDevice, VirtualDevice)
TYPE(VirtualMachineVMCIDevice, VirtualDevice)

TYPE(VirtualController, VirtualDevice,
     HAS(std::int32_t, busNumber))

TYPE(VirtualIDEController, VirtualController)
TYPE(VirtualPCIController, VirtualController)
TYPE(VirtualPS2Controller, VirtualController)
TYPE(VirtualSIOController, VirtualController)

TYPE(VirtualSCSIController, VirtualController,
     HAS(std::int32_t, sharedBus)
     HAS(Optional<bool>, hotAddRemove)
     HAS(Optional<std::int32_t>, scsiCtlrUnitNumber))
TYPE(ParaVirtualSCSIController, VirtualSCSIController)
TYPE(VirtualBusLogicController, VirtualSCSIController)
TYPE(VirtualLsiLogicController, VirtualSCSIController)
TYPE(VirtualLsiLogicSASController, VirtualSCSIController)

TYPE(VirtualSATAController, VirtualController)
TYPE(VirtualAHCIController, VirtualSATAController)

TYPE(VirtualUSBController, VirtualController,
     HAS(Optional<bool>, autoConnectDevices)
     HAS(Optional<bool>, ehciEnabled))
TYPE(VirtualUSBXHCIController, VirtualController,
     HAS(Optional<bool>, autoConnectDevices))

TYPE(VirtualDiskVFlashCacheConfigInfo, HostObject,
     HAS(Optional<std::string>, vFlashModule)
     HAS(Optional<std::int64_t>, reservationInMB)
     HAS(Optional<std::string>, cacheConsistencyType)
     HAS(Optional<std::string>, cacheMode)
     HAS(Optional<std::int64_t>, blockSizeInKB))

TYPE(VirtualDisk, VirtualDevice,
     HAS(std::int64_t, capacityInKB)
     HAS(Optional<std::int64_t>, capacityInBytes)
     HAS(SharesInfo*, shares)
     HAS(VirtualDiskVFlashCacheConfigInfo*, vFlashCacheConfigInfo))

TYPE(VirtualDiskFlatVer2BackingInfo, VirtualDeviceFileBackingInfo,
     HAS(std::string, diskMode)                     // "persistent"
     HAS(Optional<bool>, split)
     HAS(Optional<bool>, writeThrough)
     HAS(Optional<bool>, thinProvisioned)
     HAS(Optional<bool>, eagerlyScrub)
     HAS(Optional<bool>, digestEnabled)
     HAS(Optional<std::string>, uuid)
     HAS(VirtualDiskFlatVer2BackingInfo*, parent))  // what a delta lies upon

TYPE(VirtualDiskSeSparseBackingInfo, VirtualDeviceFileBackingInfo,
     HAS(std::string, diskMode))

TYPE(VirtualDiskRawDiskMappingVer1BackingInfo, VirtualDeviceFileBackingInfo,
     HAS(Optional<std::string>, deviceName)
     HAS(Optional<std::string>, diskMode)
     HAS(Optional<std::string>, compatibilityMode)
     HAS(Optional<std::string>, uuid)
     HAS(Optional<std::string>, lunUuid)
     HAS(Optional<std::string>, sharing)
     HAS(VirtualDiskRawDiskMappingVer1BackingInfo*, parent))

TYPE(VirtualCdrom, VirtualDevice)
TYPE(VirtualCdromIsoBackingInfo, VirtualDeviceFileBackingInfo)
TYPE(VirtualCdromAtapiBackingInfo, VirtualDeviceDeviceBackingInfo)
TYPE(VirtualCdromRemotePassthroughBackingInfo, VirtualDeviceRemoteDeviceBackingInfo,
     HAS(bool, exclusive))
TYPE(VirtualCdromRemoteAtapiBackingInfo, VirtualDeviceRemoteDeviceBackingInfo)

TYPE(VirtualFloppy, VirtualDevice)
TYPE(VirtualFloppyImageBackingInfo, VirtualDeviceFileBackingInfo)
TYPE(VirtualFloppyDeviceBackingInfo, VirtualDeviceDeviceBackingInfo)
TYPE(VirtualFloppyRemoteDeviceBackingInfo, VirtualDeviceRemoteDeviceBackingInfo)

TYPE(VirtualSCSIPassthrough, VirtualDevice)
TYPE(VirtualSCSIPassthroughDeviceBackingInfo, VirtualDeviceDeviceBackingInfo)

TYPE(VirtualParallelPort, VirtualDevice)
TYPE(VirtualParallelPortFileBackingInfo, VirtualDeviceFileBackingInfo)
TYPE(VirtualParallelPortDeviceBackingInfo, VirtualDeviceDeviceBackingInfo)

TYPE(VirtualSerialPort, VirtualDevice,
     HAS(bool, yieldOnPoll))
TYPE(VirtualSerialPortFileBackingInfo, VirtualDeviceFileBackingInfo)
TYPE(VirtualSerialPortDeviceBackingInfo, VirtualDeviceDeviceBackingInfo)
TYPE(VirtualSerialPortPipeBackingInfo, VirtualDevicePipeBackingInfo)

TYPE(VirtualSoundCard, VirtualDevice)
TYPE(VirtualEnsoniq1371, VirtualSoundCard)
TYPE(VirtualHdAudioCard, VirtualSoundCard)
TYPE(VirtualSoundBlaster16, VirtualSoundCard)
TYPE(VirtualSoundCardDeviceBackingInfo, VirtualDeviceDeviceBackingInfo)

TYPE(VirtualMachineVideoCard, VirtualDevice,
     HAS(Optional<std::int64_t>, videoRamSizeInKB)
     HAS(Optional<std::int32_t>, numDisplays)
     HAS(Optional<bool>, useAutoDetect)
     HAS(Optional<bool>, enable3DSupport)
     HAS(Optional<std::string>, use3dRenderer)
     HAS(Optional<std::int64_t>, graphicsMemorySizeInKB))

TYPE(VirtualEthernetCard, VirtualDevice,
     HAS(Optional<std::string>, addressType)
     HAS(Optional<std::string>, macAddress)
     HAS(Optional<bool>, wakeOnLanEnabled)
     HAS(Optional<bool>, uptCompatibilityEnabled))
TYPE(VirtualE1000, VirtualEthernetCard)
TYPE(VirtualE1000e, VirtualEthernetCard)
TYPE(VirtualPCNet32, VirtualEthernetCard)
TYPE(VirtualVmxnet, VirtualEthernetCard)
TYPE(VirtualVmxnet2, VirtualVmxnet)
TYPE(VirtualVmxnet3, VirtualVmxnet)
TYPE(VirtualEthernetCardNetworkBackingInfo, VirtualDeviceDeviceBackingInfo)  // deviceName: the network's
TYPE(DistributedVirtualSwitchPortConnection, HostObject,
     HAS(std::string, switchUuid)
     HAS(Optional<std::string>, portgroupKey)
     HAS(Optional<std::string>, portKey))
TYPE(VirtualEthernetCardDistributedVirtualPortBackingInfo, VirtualDeviceBackingInfo,
     HAS(DistributedVirtualSwitchPortConnection*, port))

TYPE(VirtualUSB, VirtualDevice,
     HAS(bool, connected)
     HAS(Optional<std::int32_t>, vendor)
     HAS(Optional<std::int32_t>, product))
TYPE(VirtualUSBUSBBackingInfo, VirtualDeviceDeviceBackingInfo)
TYPE(VirtualUSBRemoteHostBackingInfo, VirtualDeviceDeviceBackingInfo,
     HAS(std::string, hostname))
TYPE(VirtualUSBRemoteClientBackingInfo, VirtualDeviceRemoteDeviceBackingInfo,
     HAS(std::string, hostname))

// --- A machine's settings ---

TYPE(ResourceAllocationInfo, HostObject,
     HAS(Optional<std::int64_t>, reservation)
     HAS(Optional<bool>, expandableReservation)
     HAS(Optional<std::int64_t>, limit)
     HAS(SharesInfo*, shares)
     HAS(Optional<std::int64_t>, overheadLimit))

TYPE(VirtualMachineFlagInfo, HostObject,
     HAS(Optional<bool>, disableAcceleration)
     HAS(Optional<bool>, diskUuidEnabled)
     HAS(Optional<bool>, enableLogging)
     HAS(Optional<bool>, recordReplayEnabled)
     HAS(Optional<bool>, runWithDebugInfo)
     HAS(Optional<bool>, snapshotDisabled)
     HAS(Optional<bool>, snapshotLocked)
     HAS(Optional<bool>, useToe)
     HAS(Optional<std::string>, htSharing)
     HAS(Optional<std::string>, monitorType)
     HAS(Optional<std::string>, snapshotPowerOffBehavior)
     HAS(Optional<std::string>, virtualExecUsage)
     HAS(Optional<std::string>, virtualMmuUsage))

TYPE(VirtualMachineDefaultPowerOpInfo, HostObject,
     HAS(Optional<std::string>, powerOffType)
     HAS(Optional<std::string>, suspendType)
     HAS(Optional<std::string>, resetType)
     HAS(Optional<std::string>, defaultPowerOffType)
     HAS(Optional<std::string>, defaultSuspendType)
     HAS(Optional<std::string>, defaultResetType)
     HAS(Optional<std::string>, standbyAction))

TYPE(ToolsConfigInfo, HostObject,
     HAS(Optional<std::int32_t>, toolsVersion)
     HAS(Optional<bool>, afterPowerOn)
     HAS(Optional<bool>, afterResume)
     HAS(Optional<bool>, beforeGuestStandby)
     HAS(Optional<bool>, beforeGuestShutdown)
     HAS(Optional<bool>, beforeGuestReboot)
     HAS(Optional<std::string>, toolsUpgradePolicy)
     HAS(Optional<std::string>, pendingCustomization)
     HAS(Optional<bool>, syncTimeWithHost))

TYPE(HostCpuIdInfo, HostObject,
     HAS(std::int32_t, level)
     HAS(Optional<std::string>, vendor)
     HAS(Optional<std::string>, eax)
     HAS(Optional<std::string>, ebx)
     HAS(Optional<std::string>, ecx)
     HAS(Optional<std::string>, edx))

TYPE(VirtualMachineCpuIdInfoSpec, HostObject,
     HAS(Optional<std::int32_t>, operation)
     HAS(HostCpuIdInfo*, info))

TYPE(VirtualMachineAffinityInfo, HostObject,
     HAS(std::vector<std::int32_t>, affinitySet))

TYPE(ScheduledHardwareUpgradeInfo, HostObject,
     HAS(std::string, scheduledHardwareUpgradeStatus)
     HAS(std::string, upgradePolicy)
     HAS(std::string, versionKey))

TYPE(LatencySensitivity, HostObject,
     HAS(std::int32_t, level)
     HAS(std::int32_t, sensitivity))

TYPE(VirtualMachineBootOptionsBootableDevice, HostObject)
TYPE(VirtualMachineBootOptionsBootableDiskDevice, VirtualMachineBootOptionsBootableDevice,
     HAS(std::int32_t, deviceKey))
TYPE(VirtualMachineBootOptionsBootableEthernetDevice, VirtualMachineBootOptionsBootableDevice,
     HAS(std::int32_t, deviceKey))
TYPE(VirtualMachineBootOptionsBootableFloppyDevice, VirtualMachineBootOptionsBootableDevice)
TYPE(VirtualMachineBootOptionsBootableCdromDevice, VirtualMachineBootOptionsBootableDevice)

TYPE(VirtualMachineBootOptions, HostObject,
     HAS(Optional<std::int64_t>, bootDelay)
     HAS(Optional<bool>, enterBIOSSetup)
     HAS(Optional<bool>, bootRetryEnabled)
     HAS(Optional<std::int64_t>, bootRetryDelay)
     HAS(std::string, networkBootProtocol)
     HAS(std::vector<VirtualMachineBootOptionsBootableDevice*>, bootOrder))

TYPE(VirtualMachineFileInfo, HostObject,
     HAS(std::string, vmPathName)
     HAS(std::string, snapshotDirectory))

TYPE(VirtualHardware, HostObject,
     HAS(std::int32_t, numCPU)
     HAS(Optional<std::int32_t>, numCoresPerSocket)
     HAS(std::int32_t, memoryMB)
     HAS(Optional<bool>, virtualCH7MPresent)
     HAS(Optional<bool>, virtualSMCPresent)
     HAS(std::vector<VirtualDevice*>, device))

TYPE(VirtualMachineSettings, HostObject,  // that a machine has, and that an order for one names
     HAS(Optional<std::string>, instanceUuid)
     HAS(Optional<std::string>, annotation)
     HAS(ResourceAllocationInfo*, memoryAllocation)
     HAS(ResourceAllocationInfo*, cpuAllocation)
     HAS(VirtualMachineFlagInfo*, flags)
     HAS(ToolsConfigInfo*, tools)
     HAS(Optional<std::string>, npivWorldWideNameType)
     HAS(Optional<std::int16_t>, npivDesiredNodeWwns)
     HAS(Optional<std::int16_t>, npivDesiredPortWwns)
     HAS(Optional<bool>, npivTemporaryDisabled)
     HAS(Optional<bool>, npivOnNonRdmDisks)
     HAS(Optional<bool>, memoryHotAddEnabled)
     HAS(Optional<bool>, cpuHotAddEnabled)
     HAS(Optional<bool>, cpuHotRemoveEnabled)
     HAS(Optional<std::string>, swapPlacement)
     HAS(Optional<std::int32_t>, maxMksConnections)
     HAS(Optional<bool>, guestAutoLockEnabled)
     HAS(Optional<bool>, memoryReservationLockedToMax)
     HAS(Optional<bool>, nestedHVEnabled)
     HAS(Optional<bool>, vPMCEnabled)
     HAS(Optional<std::string>, firmware)
     HAS(std::vector<std::int64_t>, npivNodeWorldWideName)
     HAS(std::vector<std::int64_t>, npivPortWorldWideName)
     HAS(VirtualMachineAffinityInfo*, cpuAffinity)
     HAS(Optional<bool>, messageBusTunnelEnabled)
     HAS(ScheduledHardwareUpgradeInfo*, scheduledHardwareUpgradeInfo)
     HAS(LatencySensitivity*, latencySensitivity)
     HAS(VirtualMachineBootOptions*, bootOptions)
     HAS(std::vector<OptionValue*>, extraConfig)
     HAS(VirtualMachineFileInfo*, files))

TYPE(VirtualMachineConfigInfo, VirtualMachineSettings,
     HAS(std::string, name)
     HAS(std::string, guestFullName)
     HAS(std::string, guestId)
     HAS(std::string, version)  // of the virtual hardware: "pc-q35-7.2"
     HAS(std::string, uuid)
     HAS(VirtualMachineDefaultPowerOpInfo*, defaultPowerOps)
     HAS(std::string, alternateGuestName)
     HAS(std::vector<HostCpuIdInfo*>, cpuFeatureMask)
     HAS(VirtualHardware*, hardware)
     HAS(bool, template_)
     HAS(std::string, changeVersion))

TYPE(VirtualMachineConfigSummary, HostObject,
     HAS(std::string, name)
     HAS(Optional<std::int32_t>, memorySizeMB)
     HAS(Optional<std::int32_t>, numCpu)
     HAS(Optional<std::string>, guestId)
     HAS(std::string, vmPathName)
     HAS(Optional<std::string>, annotation))

TYPE(VirtualMachineRuntimeInfo, HostObject,
     HAS(const ManagedObjectReference*, host)
     HAS(std::string, connectionState)
     HAS(std::int32_t, powerState))  // powerState

TYPE(GuestInfo, HostObject,
     HAS(std::string, guestState)
     HAS(std::string, toolsRunningStatus)
     HAS(std::string, toolsVersionStatus)
     HAS(std::string, guestFullName)
     HAS(std::string, hostName)
     HAS(std::string, ipAddress))

TYPE(VirtualMachineConfigSpec, VirtualMachineSettings,  // what a machine is to be
     HAS(Optional<std::string>, name)
     HAS(Optional<std::string>, version)
     HAS(Optional<std::string>, guestId)
     HAS(Optional<std::int64_t>, memoryMB)
     HAS(Optional<std::int32_t>, numCPUs)
     HAS(Optional<std::string>, uuid)
     HAS(std::vector<VirtualDeviceConfigSpec*>, deviceChange)
     HAS(VirtualMachineDefaultPowerOpInfo*, powerOpInfo)
     HAS(Optional<std::string>, alternateGuestName)
     HAS(std::vector<VirtualMachineCpuIdInfoSpec*>, cpuFeatureMask)
     HAS(Optional<std::int32_t>, numCoresPerSocket)
     HAS(Optional<bool>, virtualCH7MPresent)
     HAS(Optional<bool>, virtualSMCPresent))

// --- What a computer offers to its machines ---

TYPE(DatastoreSummary, HostObject,
     HAS(std::string, name)
     HAS(std::string, type)
     HAS(bool, accessible)
     HAS(std::int64_t, capacity)
     HAS(std::int64_t, freeSpace))

TYPE(DatastoreInfo, HostObject,
     HAS(std::string, name)
     HAS(std::string, url)
     HAS(std::int64_t, freeSpace))
TYPE(HostVmfsVolume, HostObject,
     HAS(std::int32_t, blockSizeMb))
TYPE(VmfsDatastoreInfo, DatastoreInfo,
     HAS(HostVmfsVolume*, vmfs))

TYPE(VirtualMachineDatastoreInfo, HostObject,
     HAS(DatastoreSummary*, datastore))

TYPE(VirtualMachineNetworkInfo, HostObject,
     HAS(std::string, name))

TYPE(DistributedVirtualPortgroupInfo, HostObject,
     HAS(std::string, switchName)
     HAS(std::string, switchUuid)
     HAS(std::string, portgroupName)
     HAS(std::string, portgroupKey))

TYPE(ScsiLun, HostObject,
     HAS(std::string, deviceName)
     HAS(std::string, uuid)
     HAS(Optional<std::string>, displayName))

TYPE(VirtualMachineScsiDiskDeviceInfo, HostObject,
     HAS(ScsiLun*, disk))

TYPE(ConfigTarget, HostObject,
     HAS(std::vector<VirtualMachineDatastoreInfo*>, datastore)
     HAS(std::vector<VirtualMachineNetworkInfo*>, network)
     HAS(std::vector<DistributedVirtualPortgroupInfo*>, distributedVirtualPortgroup)
     HAS(std::vector<VirtualMachineScsiDiskDeviceInfo*>, scsiDisk))

TYPE(VirtualMachineConfigOption, HostObject,
     HAS(std::string, version))

TYPE(HostTargetTransport, HostObject)
TYPE(HostInternetScsiTargetTransport, HostTargetTransport,
     HAS(std::string, iScsiName)
     HAS(std::vector<std::string>, address))

TYPE(HostMultipathInfoPath, HostObject,
     HAS(std::string, state)
     HAS(HostTargetTransport*, transport))
TYPE(HostMultipathInfoLogicalUnit, HostObject,
     HAS(std::string, id)
     HAS(std::string, lun)
     HAS(std::vector<HostMultipathInfoPath*>, path))
TYPE(HostMultipathInfo, HostObject,
     HAS(std::vector<HostMultipathInfoLogicalUnit*>, lun))

TYPE(HostStorageDeviceInfo, HostObject,
     HAS(std::vector<ScsiLun*>, scsiLun)
     HAS(HostMultipathInfo*, multipathInfo))

TYPE(HostConfigInfo, HostObject,
     HAS(HostStorageDeviceInfo*, storageDevice))

TYPE(HostVFlashResourceRunTimeInfo, HostObject,
     HAS(std::int64_t, freeForVmCache))

// --- Inside a guest ---

TYPE(GuestProcessInfo, HostObject,
     HAS(std::int64_t, pid)
     HAS(Optional<std::int32_t>, exitCode))

TYPE(GuestFileInfo, HostObject,
     HAS(std::string, path)
     HAS(std::string, type))
