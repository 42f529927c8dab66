/*
 * Derives password hashes with scrypt and compares them. A stored hash carries its own cost
 * numbers and salt, so isRightPassword repeats the derivation from the text alone, and hashes made
 * with other constants can still be checked. Both ways go through deriveKey and thus
 * usePasswordThread.
 */
import { randomBytes, scrypt, timingSafeEqual, type ScryptOptions } from "node:crypto";
import { promisify } from "node:util";
import { usePasswordThread } from "../spare-threads.ts";

const SALT_BYTES = 16;
const HASH_BYTES = 32;
const COST = 16384;
const BLOCK_SIZE = 8;
const PARALLELIZATION = 1;

const runScrypt = promisify<string, Buffer, number, ScryptOptions, Buffer>(scrypt);

/** Answers "cost:block size:parallelization:salt:hash". */
export async function hashPassword(password: string): Promise<string> {
  const salt = randomBytes(SALT_BYTES);
  const hash = await deriveKey(password, salt, HASH_BYTES, {
    N: COST,
    r: BLOCK_SIZE,
    p: PARALLELIZATION,
  });
  return [COST, BLOCK_SIZE, PARALLELIZATION, salt.toString("hex"), hash.toString("hex")].join(":");
}

/** Takes as long for a user without a hash as for one with another password. */
export async function isRightPassword(
  password: string,
  storedHash: string | null | undefined,
): Promise<boolean> {
  const [N, r, p, salt, hash] = (storedHash ?? HASH_OF_NOBODY).split(":");
  const expected = Buffer.from(hash, "hex");
  const derived = await deriveKey(password, Buffer.from(salt, "hex"), expected.length, {
    N: Number(N),
    r: Number(r),
    p: Number(p),
  });
  // Both buffers have the same length, which timingSafeEqual demands, because the key was derived
  // with expected.length. The last condition refuses HASH_OF_NOBODY even if the bytes should
  // match.
  return timingSafeEqual(derived, expected) && Boolean(storedHash);
}

const HASH_OF_NOBODY = [
  COST,
  BLOCK_SIZE,
  PARALLELIZATION,
  "00".repeat(SALT_BYTES),
  "00".repeat(HASH_BYTES),
].join(":");

function deriveKey(password: string, salt: Buffer, length: number, cost: ScryptOptions) {
  return usePasswordThread(() => runScrypt(password, salt, length, cost));
}
