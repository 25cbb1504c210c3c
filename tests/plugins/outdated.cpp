// Like a plug-in for an earlier version: it calls a function that has changed since.
namespace sorel {
void* findConnection(void* simulation);
}

extern "C" void* GetKUInterface() { return sorel::findConnection(nullptr); }
