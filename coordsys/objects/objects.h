// Every kind of object. A file that needs one or two kinds includes their headers instead.
#pragma once

#include "coordsys/objects/authority.h"
#include "coordsys/objects/coordsys.h"
#include "coordsys/objects/datum.h"
#include "coordsys/objects/dispname.h"
#include "coordsys/objects/geogcs.h"
#include "coordsys/objects/geoxyzcs.h"
#include "coordsys/objects/hvcoordsys.h"
#include "coordsys/objects/metadata.h"
#include "coordsys/objects/object.h"
#include "coordsys/objects/parameter.h"
#include "coordsys/objects/primem.h"
#include "coordsys/objects/projcs.h"
#include "coordsys/objects/projection.h"
#include "coordsys/objects/spheroid.h"
#include "coordsys/objects/units.h"
#include "coordsys/objects/vertcs.h"
