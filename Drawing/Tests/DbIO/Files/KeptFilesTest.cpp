// One small file of each format and version, kept as the library wrote it once. Writer and reader cannot change
// together without these files showing it. If a change of the written form is intended, write them again, and look at
// the difference before it is committed:
//
//   KV_WRITE_KEPT_FILES=1 test_Drawing_DbIO_Files
#include "Db2dPolyline.h"
#include "DbAttribute.h"
#include "DbBlockReference.h"
#include "DbBlockTable.h"
#include "DbBlockTableRecord.h"
#include "DbCircle.h"
#include "DbDictionary.h"
#include "DbEntitiesModule.h"
#include "DbLayerTableRecord.h"
#include "DbLine.h"
#include "DbLinetypeTableRecord.h"
#include "DbPolyline.h"
#include "DbSummaryInfo.h"
#include "DbText.h"
#include "DbUtils.h"
#include "DbVersions.h"
#include "DbXrecord.h"
#include "Files.h"
#include "ResBuf.h"
#include "TestDrawing.h"
#include <filesystem>
#include <fstream>
#include <sstream>

namespace {

// Reads kept files and compares a text made from their content with the expected one. With
// KV_WRITE_KEPT_FILES set, draw() first fills the database and the files are written anew, but
// they are read and compared all the same. Something added to draw() is therefore checked only
// once contentOf() puts it out, the expected texts contain it, and the files are written again.
class KeptFiles : public TestDrawing {
protected:
  KeptFiles() : TestDrawing(KvDb::kMetric) { kvdbEntitiesModule(); }

  // Version and extension make up the name, so the DXF and the DWG file of one version lie side by
  // side.
  static std::filesystem::path pathOf(const KvDbWriteOptions& options) {
    const bool isDwg = options.type == KvDb::kDwg;
    return std::filesystem::path(KV_KEPT_FILES) /
           (std::string(KvDb::DwgVersionToStr(options.version)) + (isDwg ? ".dwg" : ".dxf"));
  }

  // Without a block the entity goes to the model space. It is still open for writing when it is
  // returned, so draw() can go on to set its values.
  template<class Entity> KvSmartPtr<Entity> add(const KvDbObjectId& block = {}) {
    const KvSmartPtr<Entity> entity = Entity::createObject();
    entity->setDatabaseDefaults(database);
    openAs<KvDbBlockTableRecord>(block.isNull() ? database->getModelSpaceId() : block)->appendKvDbEntity(entity);
    return entity;
  }

  // Follows the references: the linetype comes before the layer that uses it, the layer before the
  // line on it, and the block before its insertion, since each needs the id of the one before.
  void draw() {
    const KvDbObjectId dashes = addRecord<KvDbLinetypeTableRecord>(database->getLinetypeTableId(), L"Fence");
    const auto linetype = openAs<KvDbLinetypeTableRecord>(dashes);
    linetype->setNumDashes(2);
    linetype->setDashLengthAt(0, 0.5);
    linetype->setDashLengthAt(1, -0.25);
    // The dash of 0.5 and the gap of 0.25, which is stored as a negative length, add up to 0.75.
    linetype->setPatternLength(0.75);
    const KvDbObjectId walls = addRecord<KvDbLayerTableRecord>(database->getLayerTableId(), L"W\u00E4nde");
    const auto layer = openAs<KvDbLayerTableRecord>(walls);
    layer->setColorIndex(3);
    layer->setLinetypeObjectId(dashes);

    const KvDbObjectId door = addRecord<KvDbBlockTableRecord>(database->getBlockTableId(), L"Door");
    add<KvDbCircle>(door)->setRadius(0.75);
    const KvDbAttributeDefinitionPtr number = add<KvDbAttributeDefinition>(door);
    number->setTag(L"NUMBER");
    number->setTextString(L"D1");

    const KvDbLinePtr line = add<KvDbLine>();
    line->setStartPoint({1, 2, 3});
    // A fraction without an exact binary form and a large negative number; both must survive being
    // written as text and come back as 0.1 and -2e+07.
    line->setEndPoint({0.1, -2e7, 0});
    EXPECT_EQ(line->setLayer(walls), eOk);
    // The application name has to be registered before extended data can refer to it.
    database->newRegApp(L"SURVEY");
    const KvResBufPtr application = KvResBuf::newRb(1001, L"SURVEY"), measured = KvResBuf::newRb(1040, 2.5);
    // The chain is tied together from its end: 1001 with the application's name, then 1040, then
    // 1000. The name has to come first, as it tells whose data follows.
    measured->setNext(KvResBuf::newRb(1000, L"by hand"));
    application->setNext(measured);
    line->setXData(application);
    const KvDbTextPtr text = add<KvDbText>();
    // Cyrillic and Japanese letters in one text, which must come back alike from every version,
    // the oldest included.
    text->setTextString(L"\u041A\u0440\u044B\u0448\u0430 \u5C4B\u6839");
    text->setPosition({4, 5, 0});
    text->setHeight(2.5);
    EXPECT_EQ(text->setColorIndex(1), eOk);
    const KvDbPolylinePtr outline = add<KvDbPolyline>();
    // Behind the point come the bulge and the widths at start and end, so this vertex is expected
    // as (0 0 0 0.5 0.25). The bulge of 1 on the next one makes its segment a half circle.
    outline->addVertex({0, 0}, 0, 0.5, 0.25);
    outline->addVertex({10, 0}, 1);
    outline->addVertex({10, 4});
    outline->setClosed(true);
    const KvDbBlockReferencePtr entrance = add<KvDbBlockReference>();
    entrance->setBlockTableRecord(door);
    entrance->setPosition({7, 0, 0});
    entrance->setRotation(0.5);
    // Gives the insertion its own NUMBER attribute from the definition in the block, which must
    // have its tag and text by now. The expected text shows it as NUMBER=D1.
    KvDbUtils::appendAttributeToBlockRef(entrance, door);

    const KvDbXrecordPtr note = KvDbXrecord::createObject();
    openAs<KvDbDictionary>(database->getNamedObjectsDictionaryId())->setAt(L"NOTE", note);
    const KvResBufPtr values = KvResBuf::newRb(1, L"keep dry");
    // A reference to the layer. contentOf() compares it with the id of the layer that was read,
    // and so finds a reference that went astray.
    values->setNext(KvResBuf::newRb(330, walls));
    EXPECT_EQ(note->setFromRbChain(values), eOk);
    const KvDbDatabaseSummaryInfoPtr summary = kvdbGetSummaryInfo(database);
    summary->setText1(L"House");
    summary->addCustomProperty(L"Checked", L"twice");
    kvdbPutSummaryInfo(summary);
    database->setLTSCALE(2.5);
    for (const KvDbObjectId& id :
         {database->getVisualStyleDictionaryId(false), database->getMaterialDictionaryId(false)})
      EXPECT_EQ(openAs(id)->erase(), eOk); // they are larger than all the rest
  }

  // Describes a drawing in lines that can be compared as one string. Coordinates have the stream's
  // usual six digits, so smaller differences do not show. Things that a version cannot hold, such
  // as the note or the summary, are left out without an error.
  static std::string contentOf(KvDbDatabase* drawing) {
    std::ostringstream out;
    const auto put = [&](const KvGePoint3d& point) {
      out << " (" << point.x << " " << point.y << " " << point.z << ")";
    };
    const auto putEntities = [&](const KvDbObjectId& block) {
      for (const KvDbEntityPtr entity : openAs<KvDbBlockTableRecord>(block, KvDb::kForRead)->entities()) {
        out << entity->isA()->dxfName().toUtf8() << " " << entity->layer().toUtf8() << " " << entity->colorIndex();
        if (const KvDbLinePtr line = KvDbLine::cast(entity); !line.isNull()) {
          put(line->startPoint());
          put(line->endPoint());
        } else if (const KvDbCirclePtr circle = KvDbCircle::cast(entity); !circle.isNull()) {
          // For a block's attribute definition the next branch applies, as it is a kind of text;
          // its height and text are put out, but not its tag.
          out << " " << circle->radius();
        } else if (const KvDbTextPtr text = KvDbText::cast(entity); !text.isNull()) {
          put(text->position());
          out << " " << text->height() << " " << text->textString().toUtf8();
        } else if (const KvDbPolylinePtr outline = KvDbPolyline::cast(entity); !outline.isNull()) {
          for (KvUInt32 i = 0; i < outline->numVertices(); ++i) {
            const KvGePoint2d point = outline->pointAt(i);
            out << " (" << point.x << " " << point.y << " " << outline->bulgeAt(i) << " " << outline->startWidthAt(i)
                << " " << outline->endWidthAt(i) << ")";
          }
          out << (outline->isClosed() ? " closed" : "");
        } else if (const KvDb2dPolylinePtr old = KvDb2dPolyline::cast(entity); !old.isNull()) {
          // The form in which the outline comes back from vAC12. Widths and closing are not put
          // out here, only the points, with the polyline's elevation as Z, and the bulges.
          for (const auto it = old->vertexIterator(); !it->done(); it->step()) {
            const KvDb2dVertexPtr vertex = it->entity();
            put({vertex->position().x, vertex->position().y, old->elevation()});
            out << " " << vertex->bulge();
          }
        } else if (const KvDbBlockReferencePtr reference = KvDbBlockReference::cast(entity); !reference.isNull()) {
          put(reference->position());
          out << " " << reference->rotation();
          for (const KvDbAttributePtr attribute : reference->attributes())
            out << " " << attribute->tag().toUtf8() << "=" << attribute->textString().toUtf8();
        }
        // The chain begins with the application's name, which is why SURVEY appears in the text.
        // The number goes through std::to_string, so 2.5 reads 2.500000.
        for (KvResBufPtr data = entity->xData(L"SURVEY"); !data.isNull(); data = data->next())
          out << (data->restype() == 1040 ? " " + std::to_string(data->getDouble()) : " " + data->getString().toUtf8());
        out << "\n";
      }
    };
    putEntities(drawing->getModelSpaceId());
    out << "Door:\n";
    putEntities(openAs<KvDbSymbolTable>(drawing->getBlockTableId())->getAt(L"Door"));
    // In vAC12 files the name comes back as WÄNDE, so this search relies on symbol tables ignoring
    // case, also beyond ASCII.
    const auto walls = openAs<KvDbLayerTableRecord>(
        openAs<KvDbSymbolTable>(drawing->getLayerTableId())->getAt(L"W\u00E4nde"), KvDb::kForRead);
    const auto linetype = openAs<KvDbLinetypeTableRecord>(walls->linetypeObjectId(), KvDb::kForRead);
    out << "layer " << walls->colorIndex() << " " << linetype->getName().toUtf8() << " " << linetype->dashLengthAt(0)
        << " " << linetype->dashLengthAt(1) << "\nLTSCALE " << drawing->getLTSCALE() << "\n";

    const auto objects = openAs<KvDbDictionary>(drawing->getNamedObjectsDictionaryId(), KvDb::kForRead);
    if (const KvDbXrecordPtr note = KvDbXrecord::cast(objects->getAt(L"NOTE").openObject()); !note.isNull()) {
      const KvResBufPtr values = note->rbChain(drawing);
      out << "NOTE " << values->getString().toUtf8()
          << (values->next()->getObjectId(drawing) == walls->objectId() ? ", for the layer\n" : "\n");
    }
    const KvDbDatabaseSummaryInfoPtr summary = kvdbGetSummaryInfo(drawing);
    if (KvString checked; summary->getCustomProperty(L"Checked", checked))
      out << summary->getText1().toUtf8() << " checked " << checked.toUtf8() << "\n";
    return out.str();
  }
};

TEST_F(KeptFiles, areReadAsTheyWereWritten) {
  const std::string common = "Door:\n"
                             "CIRCLE 0 256 0.75\n"
                             "ATTDEF 0 256 (0 0 0) 2.5 D1\n";
  // This version changes more than the format: the names of layer and linetype are in capitals,
  // the outline is a POLYLINE, and the note is gone. The colour 256 stands for "by layer".
  const std::string inAC1009 = "LINE WÄNDE 256 (1 2 3) (0.1 -2e+07 0) SURVEY 2.500000 by hand\n"
                               "TEXT 0 1 (4 5 0) 2.5 Крыша 屋根\n"
                               "POLYLINE 0 256 (0 0 0) 0 (10 0 0) 1 (10 4 0) 0\n"
                               "INSERT 0 256 (7 0 0) 0.5 NUMBER=D1\n" +
                               common +
                               "layer 3 FENCE 0.5 -0.25\n"
                               "LTSCALE 2.5\n";
  const std::string later = "LINE Wände 256 (1 2 3) (0.1 -2e+07 0) SURVEY 2.500000 by hand\n"
                            "TEXT 0 1 (4 5 0) 2.5 Крыша 屋根\n"
                            "LWPOLYLINE 0 256 (0 0 0 0.5 0.25) (10 0 1 0 0) (10 4 0 0 0) closed\n"
                            "INSERT 0 256 (7 0 0) 0.5 NUMBER=D1\n" +
                            common +
                            "layer 3 Fence 0.5 -0.25\n"
                            "LTSCALE 2.5\n"
                            "NOTE keep dry, for the layer\n";
  const std::string summary = "House checked twice\n";

  std::vector<KvDbWriteOptions> files;
  for (const KvDb::DwgVersion version : kDxfVersions) {
    files.push_back({KvDb::kDxf, version});
    // These two versions are kept as DXF only.
    if (version != KvDb::vAC12 && version != KvDb::vAC21) files.push_back({KvDb::kDwg, version});
  }
  if (std::getenv("KV_WRITE_KEPT_FILES")) {
    draw();
    for (const KvDbWriteOptions& options : files)
      std::ofstream(pathOf(options), std::ios::binary) << fileOf(database, options);
  }
  for (const KvDbWriteOptions& options : files) {
    SCOPED_TRACE(pathOf(options).filename().string());
    // Warnings of the file before must not be counted against this one, because below each of them
    // is a failure.
    services.warnings.clear();
    std::ifstream file(pathOf(options), std::ios::binary);
    const KvDbDatabasePtr drawing =
        services.readFile(streamOf(std::string(std::istreambuf_iterator<char>(file), {})).get());
    // The summary is expected in both formats, but only in versions after vAC15.
    const bool hasSummary = options.version > KvDb::vAC15;
    EXPECT_EQ(contentOf(drawing), (options.version == KvDb::vAC12 ? inAC1009 : later) + (hasSummary ? summary : ""));
    for (const auto& [group, text] : services.warnings) ADD_FAILURE() << text.toUtf8();
  }
}

} // namespace
