// How an object is to be sent, decided once, when it is added to a transaction: compressed,
// enciphered and with which key, deduplicated, copied while it changes or not.
#pragma once

#include <cstdint>

#include "backup/transactions/transaction_item.h"
#include "options/policy/policy_set.h"
#include "settings/current_options.h"
#include "status/tasklet_status.h"

namespace zar {

class SessionObject;

// The copy group that holds for the object; null when its class has none, or it is unbound.
const CopyGroup* copyGroupOf(const attrib_t& attrib, AddCodeRow::Group group);

// It wants all objects each time, changed or not.
bool copiesAlways(const CopyGroup& group);

// Large objects with different decisions don't share a transaction. The smallest size that
// counts as large.
std::uint64_t largeObjectSize(const SessionObject& session);
// Where the server puts the object.
std::u16string_view storagePoolOf(const TxnItem& item);

// What the server says goes before the options.
bool wantsCompression(std::uint8_t serverSays, bool optionsSay);
bool mayCompress(const clientOptions& options, const TxnItem& item, std::uint64_t size);
Serialization serializationOf(const TxnItem& item);

// Before it leaves, as statements want it. An image is as soon as they encipher anything with a key of
// people, and as long as one is kept: it has all files of its volume, and may have those that keep the key.
bool isToBeEnciphered(const clientOptions& options, const fileSpec_t& fileSpec, const attrib_t& attrib);

// Includes what the server, the statements and the encryption of the object say to it.
bool IsIncludedDistDedup(const SessionObject& session, const clientOptions& options,
                         const fileSpec_t& fileSpec, const attrib_t& attrib, const CopyGroup* copyGroup,
                         std::uint64_t size);

// So large a file that nobody is to make digests of its holes, and with hardly anything else.
bool goesWithoutHoles(const fileSpec_t& fileSpec, const attrib_t& attrib);

// Fills the item's encryption; may ask the user for a key. A failure is the item's.
Rc FulfillKeyPasswordNeeds(SessionObject& session, const clientOptions& options, QzcTaskletStatus& tasklet,
                           TxnItem& item);

}  // namespace zar
