/*
 * Gives filters an implementation class that adds no data to KvDbObjectImpl.
 */
#pragma once

#include "Objects/DbObjectImpl.h"

class KvDbFilterImpl : public KvDbObjectImpl {};
