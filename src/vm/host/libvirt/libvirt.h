// libvirt's objects, which go by themselves, and its failures.
//
//     Domain domain(virDomainLookupByName(connection, "web"));
//     if (!domain) return failure();
#pragma once

#include <libvirt/libvirt.h>
#include <libvirt/virterror.h>

#include <algorithm>
#include <cstdlib>
#include <memory>
#include <string>
#include <vector>

#include "base/rc.h"

namespace zar {

template <auto Free>
struct Freed {
    template <class T>
    void operator()(T* object) const {
        Free(object);
    }
};
using Domain = std::unique_ptr<virDomain, Freed<&virDomainFree>>;
using Checkpoint = std::unique_ptr<virDomainCheckpoint, Freed<&virDomainCheckpointFree>>;
using Snapshot = std::unique_ptr<virDomainSnapshot, Freed<&virDomainSnapshotFree>>;
using StoragePool = std::unique_ptr<virStoragePool, Freed<&virStoragePoolFree>>;
using StorageVolume = std::unique_ptr<virStorageVol, Freed<&virStorageVolFree>>;
using Network = std::unique_ptr<virNetwork, Freed<&virNetworkFree>>;
using LibvirtText = std::unique_ptr<char, Freed<&std::free>>;

std::string uuidOf(virDomain* machine);

// All that one of libvirt's functions lists: listed<Domain, virConnectListAllDomains>(connection).
template <class Object, auto List>
std::vector<Object> listed(auto* whose, unsigned wanted = 0, bool* isRefused = nullptr) {
    typename Object::pointer* found = nullptr;
    const int count = List(whose, &found, wanted);
    if (isRefused) *isRefused = count < 0;
    std::vector<Object> objects(found, found + std::max(count, 0));
    std::free(found);
    return objects;
}

// What libvirt has just refused on this thread. The text stays for visdkGetLastSOAPError.
Rc failure();
// The same for what we refuse ourselves.
Rc failure(Rc rc, std::string text);
const std::string& lastFailure();

}  // namespace zar
