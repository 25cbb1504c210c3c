// The stack grows over the variables and beyond: the handler in firmware/support/start.c still tells where.

static int fill(int depth) {
  volatile char space[1000];
  space[0] = (char)depth;
  if (depth < 1000000) fill(depth + 1);
  return space[0];  // after the call, which so needs a frame of its own
}

int main(void) { return fill(1); }
