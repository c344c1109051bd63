/*
 * Defines the factory's destructor and a releaseObject that does nothing.
 */
#include "KvDbStub.h"

KvDbStubFactory::~KvDbStubFactory() = default;
void KvDbStubFactory::releaseObject(KvDbStub*) {}
