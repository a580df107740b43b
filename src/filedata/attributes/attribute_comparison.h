// Whether an object has to be sent again: its attribute record as the server holds it
// against the one that was just read.
#pragma once

#include <cstdint>

#include "base/text/ds_date.h"
#include "object/attributes.h"

namespace zar {

enum class AttribChange : std::int8_t {
    update = -1,     // ATTRIBS_UPDATE: only the attributes; the new record is marked so
    equal = 0,       // ATTRIBS_EQUAL
    backup = 1,      // ATTRIBS_BACKUP: send the object
    aclIncompat = 2  // ATTRIBS_ACL_INCOMPAT: compare again after fioGetLegacyAcl
};

// `contentChanged` is set for AttribChange::backup: false when the data stayed the same.
AttribChange fioCmpAttribs(const attrib_t& stored, attrib_t& found, bool* contentChanged = nullptr);

// Whether a file is still the one that was read, with everything in it. Size and date don't tell: files of
// one archive that swap their names have the same.
bool fioIsStill(const attrib_t& read, const attrib_t& now);

// Who may do what with it is another matter by now.
bool fioHasOtherRights(const attrib_t& stored, const attrib_t& found);

// Another management class, or any difference.
bool fioIsNewerOrChanged(const attrib_t& stored, attrib_t found);
// Written after the date, in the two-second steps of DOS times.
bool fioIsNewer(const attrib_t& found, const dsDate& date);

}  // namespace zar
