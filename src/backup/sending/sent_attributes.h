// An object's attribute record on its way to the server.
#pragma once

#include <cstdint>
#include <vector>

#include "backup/transactions/transaction_item.h"

namespace zar {

// Notes in the record how the object is sent: compressed, enciphered, deduplicated.
void markAttributes(TxnItem& item, bool inChunks);
// The same notes of what the server has, when only the record is sent.
void keepMarks(const attrib_t& stored, attrib_t& attrib);

// Of an object that goes, with the reason: who brings an image to a later day deletes what was deleted, not
// what backups leave out by now.
attrib_t asGone(attrib_t stored, std::uint32_t why);

// Reads the record again. What the producer decided about the object stays.
Rc rereadAttributes(const fileSpec_t& spec, attrib_t& attrib);

// The record as verbs carry it. Where names have no case of their own, the server gets them in
// upper case, and the block the maps that lead back.
std::vector<std::uint8_t> objInfoOf(const attrib_t& attrib, fileSpec_t& names);

}  // namespace zar
