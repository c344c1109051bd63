// Linetype definition files: a header line and a pattern line for each linetype.
//
//   *GAS_LINE,Gas line ----GAS----GAS----
//   A,.5,-.2,["GAS",Standard,s=.1,x=-.1,y=-.05],-.25
//
// KvDbDatabase::loadLineTypeFile reads them.
#pragma once

#include "DbTypes.h"

class KvDbDatabase;
class KvStreamBuf;

// Writes all linetypes except "ByBlock", "ByLayer", "Continuous" and those of xrefs. A linetype is left out with a
// warning if it could not be read again, because its shape has no name or its text contains a line break, ;; (which
// starts a comment) or ", (which ends a text). Descriptions are cut off at a line break or at ;;
void kvDbSaveLineTypeFile(KvDbDatabase& database, KvStreamBuf& stream,
                          KvDb::TextFileEncoding encoding = KvDb::kTextFileEncodingDefault);
