import { Semaphore } from "es-toolkit";

/**
 * Node does slow work in four threads. Every message waits there for the disk, so one always stays free of what takes
 * long.
 */
const filePlaces = new Semaphore(2);
const passwordPlaces = new Semaphore(1);
const readingPlaces = new Semaphore(2);

/** Runs work on files that keeps a thread busy for long, such as scaling and flushing, a little at a time. */
export function useSpareThread<Result>(work: () => Promise<Result>): Promise<Result> {
  return useOneOf(filePlaces, work);
}

/** Reads a piece of a file, which takes a moment. Of hundreds who download something, few are in front of a message. */
export function useReadingThread<Result>(work: () => Promise<Result>): Promise<Result> {
  return useOneOf(readingPlaces, work);
}

/** Hashes a password. Nobody who logs in waits behind the pictures of others. */
export function usePasswordThread<Result>(work: () => Promise<Result>): Promise<Result> {
  return useOneOf(passwordPlaces, work);
}

export async function useOneOf<Result>(
  places: Semaphore,
  work: () => Promise<Result>,
): Promise<Result> {
  await places.acquire();
  try {
    return await work();
  } finally {
    places.release();
  }
}
