// As built for an earlier version: it calls a function as that had it.
namespace sorel {
void* findConnection(void* simulation);
}

extern "C" void* GetKUInterface() { return sorel::findConnection(nullptr); }
