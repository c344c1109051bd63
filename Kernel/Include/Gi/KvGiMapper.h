// KvGiMapper: how an image or a texture is projected onto a surface. Materials have one for each map, and an entity may
// have one of its own. The enumerations can have values that are not named here, since files may contain them.
#pragma once

#include "Ge/KvGeMatrix3d.h"
#include "KvTypes.h"

class KvGiMapper {
public:
  enum Projection : KvInt32 { kInheritProjection, kPlanar, kBox, kCylinder, kSphere };
  enum Tiling : KvInt32 { kInheritTiling, kTile, kCrop, kClamp, kMirror };
  enum AutoTransform : KvInt32 { kInheritAutoTransform = 0, kNone = 1, kObject = 2, kModel = 4 };

  bool operator==(const KvGiMapper&) const = default;

  Projection projection() const { return m_projection; }
  void setProjection(Projection projection) { m_projection = projection; }
  Tiling uTiling() const { return m_uTiling; }
  void setUTiling(Tiling tiling) { m_uTiling = tiling; }
  Tiling vTiling() const { return m_vTiling; }
  void setVTiling(Tiling tiling) { m_vTiling = tiling; }
  AutoTransform autoTransform() const { return m_autoTransform; }
  void setAutoTransform(AutoTransform autoTransform) { m_autoTransform = autoTransform; }
  const KvGeMatrix3d& transform() const { return m_transform; }
  KvGeMatrix3d& transform() { return m_transform; }
  void setTransform(const KvGeMatrix3d& transform) { m_transform = transform; }

private:
  Projection m_projection = kPlanar;
  Tiling m_uTiling = kTile;
  Tiling m_vTiling = kTile;
  AutoTransform m_autoTransform = kNone;
  KvGeMatrix3d m_transform;
};
