// Lets KvAbstractViewPE work with graphics views.
#pragma once

class KvRxObject;

KvRxObject* kvgsViewPE(); // the extension for the class KvGsView
