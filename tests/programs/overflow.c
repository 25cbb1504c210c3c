// Lets the stack grow over the variables and beyond. The handler in firmware/support/start.c still reports
// where.

static int fill(int depth) {
  volatile char space[1000];
  space[0] = (char)depth;
  if (depth < 1000000) fill(depth + 1);
  return space[0];  // used after the call, so that each call needs its own frame
}

int main(void) { return fill(1); }
