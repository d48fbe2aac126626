/// A thread with a small stack, which must also hold the libraries' thread-local storage.

#include <pthread.h>
#include <stdio.h>
#include <zeb/blas.h>
#include <zeb/serv.h>

enum { n = 300 };
// Static, because each array has 90,000 elements, far more than the 64 KB stack could hold.
static zeb_complex_double a[n * n], c[n * n];

static void* multiply(void* threads) {
  const int order = n;
  const zeb_complex_double one = 1;
  *(int*)threads = zeb_serv_get_max_threads();
  zeb_blas_zgemmt("U", "N", "N", &order, &order, &one, a, &order, a, &order, &one, c, &order);
  return NULL;
}

int main(void) {
  pthread_attr_t attributes;
  pthread_t thread;
  int threads = 0;
  pthread_attr_init(&attributes);
  pthread_attr_setstacksize(&attributes, 64 * 1024);
  // Creation fails if the stack cannot take the thread-local storage; the program then ends with 1
  // and prints nothing.
  if (pthread_create(&thread, &attributes, multiply, &threads) != 0) return 1;
  pthread_join(thread, NULL);
  puts(threads > 0 ? "started" : "wrong");
}
