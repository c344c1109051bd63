// KvDwgLoader: reads a DWG file. Every record of the object map gets an id with a resolver; opening the id brings the
// object. A full load opens all that is owned at once; a partly opened drawing keeps its loader until closeInput.
#pragma once

#include "DrawingLoader.h"
#include "DwgFileStream.h"

class KvDwgRecovery;

class KvDwgLoader : public KvDrawingLoader {
public:
  KvDwgLoader();
  ~KvDwgLoader() override;

  // For the resolver of the record's id. Null for an object that has erased itself and, in a recovery, for a damaged
  // one.
  KvDbObjectPtr loadObjectAt(KvUInt64 offset) override;
  void loadPreviewImg(KvThumbnailImage* image) override;
  KvResult loadObject(KvDbObjectPtr& object, const KvRxObject* resolver, int thread) override; // the calling one only
  void endDbLoading() override;

private:
  friend KvDwgRecovery;

  void readHeader() override;
  void readObjects() override;
  KvHeaderCapacity headerCapacity() const override;

  // --- marked sections
  // `read` returns false or throws KvError_DwgObjectImproperlyRead if the content does not fit. In a recovery this
  // returns false for a damaged section; otherwise it throws.
  bool readMarkedSection(KvDwgSection section, const KvDwgMark& mark, const KvString& name,
                         const std::function<bool(KvDwgByteSpan content)>& read);
  bool readVariables(KvDwgByteSpan content);

  // --- objects
  void leaveOnDisk(const KvDwgObjectMap& map);
  void listRoots();
  void readAllOwned();
  std::optional<KvDwgRecordHead> headAt(KvUInt32 place);
  std::optional<KvDwgByteSpan> recordAt(KvUInt32 place, const KvDwgRecordHead& head); // none with a wrong CRC
  void renewBudget();
  KvDbObjectId readRecord(KvUInt32 place);
  bool canBeReadAgain(const KvDbObject* object) const;
  KvDbObjectPtr createObject(KvUInt16 type) const;
  void fill(KvDbObject* object, const KvDbObjectId& id, KvDwgFileReader& reader, KvUInt16 type);

  std::unique_ptr<KvDwgContainer> m_pContainer;
  std::unique_ptr<KvDwgRecovery> m_pRecovery; // only while a drawing is being recovered
  bool m_hasVariables = false;
  KvUInt64 m_lastHandle = 0;
  std::vector<std::unique_ptr<KvDwgFileReader>> m_readers; // by depth: reading an object may open others
  size_t m_depth = 0;
  std::vector<KvDbObjectId> m_owners; // that the objects read have named, to be checked for rings
  KvUInt64 m_budget = 0;              // bytes of long records that may still be looked at
  KvDbObjectId m_paperSpace;          // as it was when a partly opened drawing was opened
  bool m_readsAll = false, m_hasReadAll = false;
};
