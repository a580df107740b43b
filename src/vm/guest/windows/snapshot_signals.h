// What the programs around a snapshot tell each other. DummyBAProxy.exe runs until the snapshot is there;
// ProxyBAClient.exe asks Windows to let its databases stand still; KrvVmwareDpVSS.dll makes them wait.
#pragma once

#define COBJMACROS
#include <windows.h>
#include <winioctl.h>

#include <initguid.h>

// Held by DummyBAProxy.exe: whoever waits for it learns that the snapshot is there.
#define HOLD L"Global\\KRV_VM_HOLD"
// Set while nothing writes, and when all go on.
#define FROZEN L"Global\\KRV_VM_FROZEN"
#define THAW L"Global\\KRV_VM_THAW"
// The backup is good, and everybody has been told so.
#define GOOD L"Global\\KRV_VM_GOOD"
#define TOLD L"Global\\KRV_VM_TOLD"

enum { mostFrozen = 60000 };  // milliseconds: after that databases go on by themselves

#define PROVIDER L"KRV snapshot of the virtual machine"
DEFINE_GUID(providerId, 0x5c1f7a02, 0x3d1b, 0x4f0e, 0x9a, 0x64, 0x0e, 0x5d, 0x2b, 0x7c, 0x91, 0xa3);
DEFINE_GUID(providerVersion, 0x5c1f7a03, 0x3d1b, 0x4f0e, 0x9a, 0x64, 0x0e, 0x5d, 0x2b, 0x7c, 0x91, 0xa3);
DEFINE_GUID(providerClass, 0x5c1f7a04, 0x3d1b, 0x4f0e, 0x9a, 0x64, 0x0e, 0x5d, 0x2b, 0x7c, 0x91, 0xa3);
