import { Semaphore } from "es-toolkit";

/** Node does slow work in four threads. Every message waits there for the disk, so some have to stay free. */
const SPARE_THREADS = 2;

const places = new Semaphore(SPARE_THREADS);

/** Runs work that keeps a thread busy for long, such as hashing and compressing, a little at a time. */
export async function useSpareThread<Result>(work: () => Promise<Result>): Promise<Result> {
  await places.acquire();
  try {
    return await work();
  } finally {
    places.release();
  }
}
