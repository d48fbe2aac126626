/// A thread with a small stack, which must also hold the libraries' thread-local storage.

#include <pthread.h>
#include <stdio.h>
#include <zeb/serv.h>

static void* ask(void* threads) {
  *(int*)threads = zeb_serv_get_max_threads();
  return NULL;
}

int main(void) {
  pthread_attr_t attributes;
  pthread_t thread;
  int threads = 0;
  pthread_attr_init(&attributes);
  pthread_attr_setstacksize(&attributes, 64 * 1024);
  if (pthread_create(&thread, &attributes, ask, &threads) != 0) return 1;
  pthread_join(thread, NULL);
  puts(threads > 0 ? "started" : "wrong");
}
