// What of the last backup's objects the new one needs as well. They become its members, and travel no more.
#pragma once

#include "vm/tables/job_objects.h"
#include "vm/tables/volume_control.h"

namespace zar {

// Leaves in the list the tables that are the newest still, and the data objects that hold a block of the disk
// as the new tables tell it. rc::tablesDamaged when those tell of an object that is not there.
Rc VmFilterOutObsoleteItems(VolumeControl& tables, JobObjects& objects);

}  // namespace zar
