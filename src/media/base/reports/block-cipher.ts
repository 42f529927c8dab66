/** The Tiny Encryption Algorithm with half its usual cycles, each block chained to those before it. */
const CYCLES = 16;
const DELTA = 0x9e3779b9;
const BLOCK_BYTES = 8;
const SALT_BYTES = 2;
const CLOSING_BYTES = 7;

type Block = readonly [number, number];

const EMPTY_BLOCK: Block = [0, 0];

/** The same data looks different each time: it begins with random bytes. */
export function encipher(data: Uint8Array, key: Uint8Array): Uint8Array<ArrayBuffer> {
  // The layout is one leading byte, padding, salt, data, closing zeros. Ten bytes of data give 1 +
  // 2 + 10 + 7 = 20, so 4 bytes of padding make 24, and the data starts at 7.
  const bareLength = 1 + SALT_BYTES + data.length + CLOSING_BYTES;
  // The outer remainder turns 8 into 0 when the length already fits.
  const padding = (BLOCK_BYTES - (bareLength % BLOCK_BYTES)) % BLOCK_BYTES;
  const bytes = new Uint8Array(bareLength + padding);
  const start = 1 + padding + SALT_BYTES;
  crypto.getRandomValues(bytes.subarray(0, start));
  // The low three bits hold the padding, 0 to 7, and the others stay random. This must follow the
  // random fill, which would overwrite it.
  bytes[0] = (bytes[0] & 0xf8) | padding;
  bytes.set(data, start);

  const keyWords = readWords(key);
  let previousInput = EMPTY_BLOCK;
  let previousCipher = EMPTY_BLOCK;
  forEachBlock(bytes, (plain) => {
    const input = xor(plain, previousCipher);
    // Each block is mixed with the previous cipher block before enciphering and with the previous
    // input after it. `decipher` undoes both in reverse.
    previousCipher = xor(encipherBlock(input, keyWords), previousInput);
    previousInput = input;
    return previousCipher;
  });
  return bytes;
}

export function decipher(data: Uint8Array, key: Uint8Array): Uint8Array<ArrayBuffer> {
  // A copy, because `forEachBlock` writes in place and the caller's data must stay as it was.
  const bytes = Uint8Array.from(data);
  const keyWords = readWords(key);
  let previousInput = EMPTY_BLOCK;
  let previousCipher = EMPTY_BLOCK;
  forEachBlock(bytes, (cipher) => {
    const input = decipherBlock(xor(cipher, previousInput), keyWords);
    const plain = xor(input, previousCipher);
    previousInput = input;
    previousCipher = cipher;
    return plain;
  });
  const padding = bytes[0] & 7;
  // With 24 bytes and a padding of 4, this cuts 7 at each end and leaves the 10 bytes of data.
  return bytes.slice(1 + padding + SALT_BYTES, -CLOSING_BYTES);
}

function forEachBlock(bytes: Uint8Array, change: (block: Block) => Block): void {
  const view = new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength);
  // The length must be a multiple of eight: reading a shorter last block throws a `RangeError`.
  for (let offset = 0; offset < bytes.length; offset += BLOCK_BYTES) {
    const [first, second] = change([view.getUint32(offset), view.getUint32(offset + 4)]);
    view.setUint32(offset, first);
    view.setUint32(offset + 4, second);
  }
}

function encipherBlock([first, second]: Block, key: readonly number[]): Block {
  let sum = 0;
  for (let cycle = 0; cycle < CYCLES; cycle++) {
    sum = (sum + DELTA) >>> 0;
    first = (first + mix(second, sum, key[0], key[1])) >>> 0;
    second = (second + mix(first, sum, key[2], key[3])) >>> 0;
  }
  return [first, second];
}

function decipherBlock([first, second]: Block, key: readonly number[]): Block {
  // The sum that `encipherBlock` ends with, from which the cycles count back to zero.
  let sum = (DELTA * CYCLES) >>> 0;
  for (let cycle = 0; cycle < CYCLES; cycle++) {
    // `second` goes first, because it was enciphered with the already changed `first`.
    second = (second - mix(first, sum, key[2], key[3])) >>> 0;
    first = (first - mix(second, sum, key[0], key[1])) >>> 0;
    sum = (sum - DELTA) >>> 0;
  }
  return [first, second];
}

function mix(word: number, sum: number, leftKey: number, rightKey: number): number {
  return (((word << 4) + leftKey) ^ (word + sum) ^ ((word >>> 5) + rightKey)) >>> 0;
}

function xor([first, second]: Block, [otherFirst, otherSecond]: Block): Block {
  // `^` gives a signed number, and `>>> 0` makes it an unsigned 32-bit word again.
  return [(first ^ otherFirst) >>> 0, (second ^ otherSecond) >>> 0];
}

function readWords(key: Uint8Array): number[] {
  const view = new DataView(key.buffer, key.byteOffset, key.byteLength);
  // The key needs at least 16 bytes, read as four words with the highest byte first. Bytes after
  // those are ignored.
  return [0, 4, 8, 12].map((offset) => view.getUint32(offset));
}
