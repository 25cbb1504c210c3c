// Ends with a code that has more than the 8 bits that a host keeps.
int main(void) { return -256; }
