// Ends with an exit code that needs more than the 8 bits that the host keeps.
int main(void) { return -256; }
