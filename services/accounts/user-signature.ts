/*
 * Makes and checks strings of the form "text.mark", where the text is JSON in base64url and the
 * mark is its HMAC-SHA256. Signatures aren't stored: check judges them by the key, the clock and
 * the times that expireAll has noted in memory. The key comes from readSignatureKey and must stay
 * the same between starts, or signatures made earlier are refused.
 */
import { createHmac, randomBytes, timingSafeEqual } from "node:crypto";
import { existsSync } from "node:fs";
import { readFile } from "node:fs/promises";
import { join } from "node:path";
import { parseRecord } from "#common";
import { writeWholeFile } from "../data-folder.ts";
import { MESSAGING_APP_ID } from "../settings.ts";
import { StartProblem } from "../start-problem.ts";

const KEY_FILE = "signature.key";
const KEY_BYTES = 32;

interface SignedFields {
  readonly v: 1;
  readonly app: number;
  readonly user: string;
  /** Milliseconds. */
  readonly iat: number;
  readonly exp: number;
}

export type SignatureCheck =
  | { readonly state: "valid"; readonly expiresAtMs: number }
  | { readonly state: "expired" | "refused" };

/** Signatures by which the messaging service knows that the account service let somebody in. */
export class UserSignatures {
  /** Signatures made before this time are over, whatever they say. */
  private readonly endedBefore = new Map<string, number>();

  constructor(
    private readonly key: Uint8Array,
    private readonly lifetimeMs: number,
  ) {}

  create(userId: string): string {
    const now = Date.now();
    const fields: SignedFields = {
      v: 1,
      app: MESSAGING_APP_ID,
      user: userId,
      iat: now,
      exp: now + this.lifetimeMs,
    };
    const text = Buffer.from(JSON.stringify(fields)).toString("base64url");
    // The mark covers the encoded text, so check can compare it without having to rebuild the same
    // JSON.
    return `${text}.${this.sign(text).toString("base64url")}`;
  }

  check(signature: string, userId: string, appId: number): SignatureCheck {
    const [text = "", mark = ""] = signature.split(".", 2);
    const given = Buffer.from(mark, "base64url");
    const expected = this.sign(text);
    // timingSafeEqual throws on different lengths, so these are compared first. A signature
    // without a dot has a mark of 0 bytes against 32 and is refused.
    if (given.length !== expected.length || !timingSafeEqual(given, expected)) {
      return { state: "refused" };
    }

    // Parsed only once the mark has matched, so the cast can rely on fields that create wrote.
    const fields = parseRecord(Buffer.from(text, "base64url").toString()) as
      | SignedFields
      | undefined;
    // A genuine signature of anna's is still refused when it is presented for ben or for another
    // app.
    if (fields?.user !== userId || fields.app !== appId) return { state: "refused" };
    // With an end noted at 1000, a signature made at 999 is over and one made at 1000 holds.
    if (fields.exp <= Date.now() || fields.iat < (this.endedBefore.get(userId) ?? 0)) {
      return { state: "expired" };
    }
    return { state: "valid", expiresAtMs: fields.exp };
  }

  /** Ends all signatures that a user has now. */
  expireAll(userId: string): void {
    this.endedBefore.set(userId, Date.now());
  }

  private sign(text: string): Buffer {
    return createHmac("sha256", this.key).update(text).digest();
  }
}

/** The key is made at the first start and never leaves the data folder. */
export async function readSignatureKey(dataFolder: string): Promise<Uint8Array> {
  const path = join(dataFolder, KEY_FILE);
  // An existing key is never replaced here, not even one of the wrong length; that one stops the
  // start below.
  if (!hasSignatureKey(dataFolder)) await writeWholeFile(path, randomBytes(KEY_BYTES));

  const key = await readFile(path);
  if (key.length !== KEY_BYTES) {
    throw new StartProblem(
      `${path} is damaged. Delete it: a new one is made, and people log in again.`,
    );
  }
  return key;
}

/**
 * Tells only that the file is there; its length is checked in readSignatureKey.
 */
export function hasSignatureKey(dataFolder: string): boolean {
  return existsSync(join(dataFolder, KEY_FILE));
}
