// Every kind of object. A file that needs one or two kinds includes their headers instead.
#pragma once

#include "coordsys/authority.h"
#include "coordsys/coordsys.h"
#include "coordsys/datum.h"
#include "coordsys/dispname.h"
#include "coordsys/geogcs.h"
#include "coordsys/geoxyzcs.h"
#include "coordsys/hvcoordsys.h"
#include "coordsys/metadata.h"
#include "coordsys/object.h"
#include "coordsys/parameter.h"
#include "coordsys/primem.h"
#include "coordsys/projcs.h"
#include "coordsys/projection.h"
#include "coordsys/spheroid.h"
#include "coordsys/units.h"
#include "coordsys/vertcs.h"
