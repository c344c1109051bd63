// KvGiSubEntityTraits: the properties with which geometry is drawn. Here so far: those that drawings store as numbers.
#pragma once

class KvGiSubEntityTraits {
public:
  enum ShadowFlags : int { kCastsAndReceives = 0, kDoesNotCast = 1, kDoesNotReceive = 2, kNeither = 3 };
};
