#include "KvDbStub.h"

KvDbStubFactory::~KvDbStubFactory() = default;
