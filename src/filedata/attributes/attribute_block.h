// The Windows-dependent part of an attribute record as the server keeps it, behind the
// portable block of a verb:
//
//     0  attribVersion: 10            85  name flags: 2 x 1            114  bContainsSecurity: 1
//     1  securityCRC                  87  shareCRC                     115  totalBackupStreamSize: 8
//     5  SDSizes: 4 x 4               91  ShrSizes: 3 x 4              123  numberOfNamedStreams: 2
//    21  dwSecDescSize               103  sparseSDBSize                125  totalNamedStreamSize: 8
//    25  dwFileAttributes            107  bVolMountPoint: 1            133  objFileType, objDrive: 2 x 1
//    29  creation, last access,      108  repasrseSDBSize: 2           135  cAlternateFileName: 14
//        last write: 3 x 8           110  MSDfsSDBSize: 2              149  vorrelChangeTime: 8
//    53  DOW_wr_time, _date: 2 x 2   112  bMSDfsJunction: 1            157  hardLinksHash: 8
//    57  changeMark: 8               113  bNTBackupFormat: 1           165  parvexReparceCRC
//    65  AltStreamSizes: 5 x 4
//
// Numbers are big-endian, 4 bytes where nothing else is said. Earlier versions lack fields;
// below 7 they are little-endian and their flags have 4 bytes. All of them are read.
#pragma once

#include <cstddef>
#include <cstdint>
#include <vector>

#include "base/text/bytes.h"
#include "filedata/codes.h"
#include "object/attributes.h"

namespace zar {

inline constexpr std::size_t depAttribSize = 169;

// The block; `special` parts have blocks of other sizes.
std::vector<std::uint8_t> transCliAttribDep(const depAttrib_t& dep);

// Fills the dependent part and the flag legacyDependent. rc::attributesUndecodable for an
// unknown version and a block that is cut short; fioIsDepAttribUnusable tells so later on.
Rc transSrvAttribDep(ByteView block, attrib_t& attrib);

// The same for objects that two older systems stored (codes 13 and 14); rc::otherPlatform
// for any other. `level` is that of the object's format.
Rc psConvertLegacyDepAttrib(ByteView legacy, std::uint8_t os, std::uint8_t level, depAttrib_t& dep);

// Into the trace, with the test flag NTDEPATTRCHECK.
void psDumpDepAttrib(const depAttrib_t& dep);

}  // namespace zar
