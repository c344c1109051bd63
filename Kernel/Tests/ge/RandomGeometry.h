// Random vectors, points and transforms from a fixed seed, for testing properties that all of them have.
#pragma once

#include "Ge/KvGeMatrix3d.h"
#include <numbers>
#include <random>

class RandomGeometry {
public:
  double number(double low, double high) { return std::uniform_real_distribution<double>(low, high)(m_source); }
  double angle() { return number(0, 2 * std::numbers::pi); }
  KvGeVector3d vector(double size = 1) { return {number(-size, size), number(-size, size), number(-size, size)}; }
  KvGePoint3d point(double size = 1000) { return vector(size).asPoint(); }
  KvGeMatrix3d rotation() { return KvGeMatrix3d::rotation(angle(), vector(), point()); }

private:
  std::mt19937 m_source{20};
};
