// The stack grows over the variables and beyond: the handler in firmware/support/start.c still tells where.

static int fill(volatile int depth) {
  volatile char space[1000];
  space[0] = (char)depth;
  return depth ? fill(depth + 1) + space[0] : 0;
}

int main(void) { return fill(1); }
