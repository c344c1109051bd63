// The audit of all objects of a drawing.
#pragma once

class KvDbAuditInfo;
class KvDbDatabase;

void kvdbAuditDrawing(KvDbDatabase* database, KvDbAuditInfo* auditInfo); // see KvDbDatabase::auditDatabase
