#include "vm/machine/creation.h"

#include <algorithm>
#include <new>

#include "base/codes.h"
#include "base/messages/messages.h"
#include "base/trace/trace.h"
#include "vm/machine/codes.h"
#include "vm/machine/lookups.h"
#include "vm/machine/machine_order.h"
#include "vm/model/codes.h"
#include "vm/model/host_functions.h"

namespace zar {
namespace {

struct Home {
    Reference datacenter = nullptr, computer = nullptr, folder = nullptr;
    FoundPool pool;
    host::Answer<host::ConfigTarget> target;
};

Reference referenceOf(VimBinding* binding, Reference object, const char* property) {
    Reference found = nullptr;
    return visdk()->visdkGetMoRefTypeMoRefProp(binding, object, property, found).ok() ? found : nullptr;
}

// A computer that nobody knows here means this one.
Reference findComputer(VimBinding* binding, const std::string& name) {
    Reference computer = nullptr;
    if (!name.empty() && visdk()->visdkFindHostByDnsSoap(binding, name, computer).ok() && computer)
        return computer;
    host::Answer<host::ObjectContents> computers;
    const host::ServiceContent& service = *binding->serviceContent;
    if (visdk()
            ->visdkCreateSimpleContainerView(binding, service.viewManager, service.rootFolder, {"HostSystem"},
                                             "HostSystem", computers, true)
            .failed() ||
        !computers || computers->size() != 1)
        return nullptr;
    return computers->front()->obj;
}

Rc findHome(VimBinding* binding, visdkVmDeviceOptions& options, MachineOrderKind kind, Home& home) {
    if (const Rc rc = visdkFindVmDatacenter(binding, options, home.datacenter); rc.failed()) return rc;
    if (kind == MachineOrderKind::create) {
        Reference other = nullptr;
        if (visdkFindVmByName(binding, home.datacenter, options, other).ok() && other) return rc::vmNameInUse;
    }
    home.computer = findComputer(binding, options.hostName);
    if (!home.computer) return rc::hostMissing;
    if (const Rc rc = visdkVMHardwareTovSphereAPICheck(binding, options, home.computer); rc.failed())
        return rc;
    if (binding->serviceContent->about->apiType != "VirtualCenter") {
        std::string manager;
        (void)visdk()->visdkGetStringTypeMoRefProp(binding, home.computer, "summary.managementServerIp",
                                                   manager);
        options.hostManaged = !manager.empty();
        if (options.hostManaged) nlPrintf(14187, manager);
    }
    const Reference resource = referenceOf(binding, home.computer, "parent");
    if (!resource) return rc::refused;
    if (options.alternateLocation) {
        nlPrintf(2092, options.name);
    } else {
        home.pool = visdkFindVmResourcePool(binding, resource, options);
        home.folder = visdkFindVmFolder(binding, options);
    }
    if (!home.pool.pool) home.pool = {referenceOf(binding, resource, "resourcePool")};
    if (!home.folder) home.folder = referenceOf(binding, home.datacenter, "vmFolder");
    const Reference browser = referenceOf(binding, resource, "environmentBrowser");
    if (!home.pool.pool || !home.folder || !browser) return rc::refused;
    (void)visdk()->visdkQueryConfigTarget(binding, browser, home.computer, home.target);
    return home.target ? Rc() : rc::refused;
}

// The snapshot management product names its copies of datastores: "prod_" and ten letters.
std::string datastoreFor(visdkVmDeviceOptions& options) {
    if (!options.datastoreName.empty()) return options.datastoreName;
    std::string name(datastoreOf(options.vmPathName));
    if (!options.jqtVm) return name;
    if (name.size() > 11 && name.rfind('_') == name.size() - 11) name.resize(name.size() - 11);
    return options.datastoreName = name;
}

Rc tryToCreate(VimBinding* binding, visdkVmDeviceOptions& options, const Home& home, MachineOrder& order,
               const CreationWishes& wishes, Reference& vm) {
    const bool onlyLeast = testFlag(TEST_VMRESTORE_MIN_CONFIG);
    Rc rc;
    for (const bool most : {true, false}) {
        order.visdkLoadVMConfigSpecMaxOrMin(most && !onlyLeast);
        rc = home.pool.isVApp
                 ? visdk()->visdkCreateChildVM(binding, home.pool.pool, order.spec(), home.computer, vm)
                 : visdk()->visdkCreateVM(binding, home.folder, order.spec(), home.computer, home.pool.pool,
                                          vm);
        if (rc.ok() || onlyLeast || rc == rc::needsSecret || rc == rc::diskFull) break;
        Reference other = nullptr;  // which somebody has made since we looked
        if (visdkFindVmByName(binding, home.datacenter, options, other).ok() && other) return rc::vmNameInUse;
        if (wishes.onlyWhole) break;
        nlPrintf(2523, options.name, visdk()->visdkGetLastSOAPError());
    }
    return rc;
}

Rc createOrUpdate(VimBinding* binding, visdkVmDeviceOptions& options, Reference& vm, MachineOrderKind kind,
                  const CreationWishes& wishes) {
    Home home;
    if (const Rc rc = findHome(binding, options, kind, home); rc.failed()) return rc;
    const std::string datastore = datastoreFor(options);
    FoundDatastore found;
    (void)visdkFindVMDatastore(binding, home.datacenter, datastore, found);
    const bool hasDisks = std::ranges::any_of(options.devices, [](const visdkVirtualDevice& one) {
        return host::as<host::VirtualDisk>(one.device) != nullptr;
    });
    if (!found.isAccessible && (hasDisks || !datastore.empty())) {  // one without disks needs none
        options.inaccessibleDatastore = datastore;
        return rc::datastoreUnusable;
    }
    MachineOrder order(binding, options, *home.target, kind, wishes);
    order.begin(datastore);
    order.addControllers();
    host::Answer<host::HostObject> cache;
    if (visdk()
            ->visdkGetAnyTypeMoRefProp(binding, home.computer, "runtime.vFlashResourceRuntimeInfo", cache)
            .ok())
        if (const auto* info = host::as<host::HostVFlashResourceRunTimeInfo>(cache.get()))
            options.vFlashCapable = info->freeForVmCache > 0;
    Rc rc;
    if (kind == MachineOrderKind::update) {
        order.visdkLoadVMConfigSpecMaxOrMin(true);
        rc = visdk()->visdkReconfigVM(binding, vm, order.spec());
    } else {
        rc = order.addDisks(home.datacenter, home.computer);
        if (rc.ok()) rc = tryToCreate(binding, options, home, order, wishes, vm);
    }
    if (rc.ok() && binding->serviceContent->about->apiType == "VirtualCenter" && options.customAttributes)
        if (const Rc attributes = visdkSetCustomAttributes(binding, vm, *options.customAttributes);
            attributes.failed())
            ZAR_TRACE(TR_VMDEV, "Could not restore custom attributes, rc = %d\n", attributes);
    return rc;
}

}  // namespace

Rc visdkCreateOrUpdateVmWithDeviceOptions(VimBinding* binding, visdkVmDeviceOptions& options, Reference& vm,
                                          MachineOrderKind kind, const CreationWishes& wishes) {
    Rc rc;
    const TraceScope scope("visdkCreateOrUpdateVmWithDeviceOptions", &rc);
    if (options.name.empty() || !options.memoryMB || !options.numCPUs) {
        nlPrintf(3411, "visdkCreateOrUpdateVmWithDeviceOptions");
        return rc = rc::invalidParameter;
    }
    try {
        return rc = createOrUpdate(binding, options, vm, kind, wishes);
    } catch (const std::bad_alloc&) {
        nlPrintf(1075, "creation.cpp", 0);
        return rc = rc::noMemory;
    }
}

}  // namespace zar
