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

// All linetypes but the three standard ones. One that could not be loaded again is left out, and the host warned: its
// shape has no name, or its text holds what ends a line, begins a comment or ends the text. Descriptions end there.
void kvDbSaveLineTypeFile(KvDbDatabase& database, KvStreamBuf& stream,
                          KvDb::TextFileEncoding encoding = KvDb::kTextFileEncodingDefault);
