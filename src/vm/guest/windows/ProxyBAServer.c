// Makes the component known to those who hold databases: "ProxyBAServer /RegServer", and "/UnRegServer".
#include "snapshot_signals.h"

#include <stdio.h>
#include <vss.h>

#include <vsadmin.h>

int wmain(int count, wchar_t** words) {
    // Exactly one word is taken, in capitals or not. The exit code is 2 for anything else, 1 when
    // COM or the service refuses, and 0 when it is done.
    const int adds = count == 2 && _wcsicmp(words[1], L"/RegServer") == 0;
    if (!adds && !(count == 2 && _wcsicmp(words[1], L"/UnRegServer") == 0)) {
        fputs("ProxyBAServer: /RegServer or /UnRegServer?\n", stderr);
        return 2;
    }
    IVssAdmin* service = NULL;
    HRESULT result = CoInitializeEx(NULL, COINIT_MULTITHREADED);
    if (SUCCEEDED(result))
        result = CoCreateInstance(&CLSID_VSSCoordinator, NULL, CLSCTX_ALL, &IID_IVssAdmin, (void**)&service);
    if (SUCCEEDED(result)) {
        wchar_t name[] = PROVIDER, version[] = L"1.0";
        // With /RegServer the result of this call is overwritten by the next one, so a first run
        // with nothing to remove still succeeds. With /UnRegServer it is the result of the whole
        // program.
        result = IVssAdmin_UnregisterProvider(service, providerId);  // also what an earlier run has left
        if (adds)
            result = IVssAdmin_RegisterProvider(service, providerId, providerClass, name, VSS_PROV_SOFTWARE,
                                                version, providerVersion);
        IVssAdmin_Release(service);
    }
    if (SUCCEEDED(result)) return 0;
    fprintf(stderr, "ProxyBAServer: %08lx\n", (unsigned long)result);
    return 1;
}
