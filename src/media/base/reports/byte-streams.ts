/**
 * Builds and takes apart messages of raw bytes, numbers and runs that carry their own length. The
 * writer collects parts and joins them when `data` is read. The reader moves a single offset
 * forward, so reads must follow the order of the writes.
 */
const LENGTH_BYTES = 4;

/** Puts bytes and numbers together, the highest byte of a number first. */
export class ByteWriter {
  private readonly parts: Uint8Array[] = [];

  get data(): Uint8Array<ArrayBuffer> {
    const length = this.parts.reduce((sum, part) => sum + part.length, 0);
    const data = new Uint8Array(length);
    let offset = 0;
    for (const part of this.parts) {
      data.set(part, offset);
      offset += part.length;
    }
    return data;
  }

  writeBytes(bytes: Uint8Array): void {
    // Kept without a copy: changes made to `bytes` before `data` is read show up in it.
    this.parts.push(bytes);
  }

  writeUint8(number: number): void {
    this.parts.push(Uint8Array.of(number));
  }

  writeUint32(number: number): void {
    const bytes = new Uint8Array(4);
    new DataView(bytes.buffer).setUint32(0, number);
    this.parts.push(bytes);
  }

  /** Behind their length, which counts itself. */
  writeSized(...parts: Uint8Array[]): void {
    // Parts of 3 and 5 bytes get the length 12, as the sum starts from the 4 bytes of the length.
    this.writeUint32(parts.reduce((sum, part) => sum + part.length, LENGTH_BYTES));
    this.parts.push(...parts);
  }
}

/** Reads what a `ByteWriter` has written. Fails beyond the end. */
export class ByteReader {
  private offset = 0;

  constructor(private readonly bytes: Uint8Array) {}

  skip(length: number): void {
    this.read(length);
  }

  readUint8(): number {
    return this.read(1)[0];
  }

  readSized(): Uint8Array {
    const { buffer, byteOffset } = this.read(LENGTH_BYTES);
    // A stored 12 leaves 8 bytes to read. One below 4 gives a negative length, which `read`
    // refuses.
    return this.read(new DataView(buffer, byteOffset).getUint32(0) - LENGTH_BYTES);
  }

  readRest(): Uint8Array {
    return this.read(this.bytes.length - this.offset);
  }

  private read(length: number): Uint8Array {
    const end = this.offset + length;
    if (length < 0 || end > this.bytes.length) throw new RangeError("The bytes end too early.");

    // A view into the same memory, not a copy.
    const bytes = this.bytes.subarray(this.offset, end);
    this.offset = end;
    return bytes;
  }
}
