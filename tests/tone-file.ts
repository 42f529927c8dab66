const SOUND_RATE = 48_000;
const WAV_HEADER_BYTES = 44;

/** The content of a sound file. */
export function recordTone(hertz: number, seconds: number): Buffer {
  const sound = Buffer.alloc(WAV_HEADER_BYTES + seconds * SOUND_RATE * 2);
  sound.write("RIFF", 0);
  sound.writeUInt32LE(sound.length - 8, 4);
  sound.write("WAVEfmt ", 8);
  // 16 bytes of format: plain samples, one channel, their rate, bytes a second, bytes and bits a sample.
  sound.writeUInt32LE(16, 16);
  sound.writeUInt16LE(1, 20);
  sound.writeUInt16LE(1, 22);
  sound.writeUInt32LE(SOUND_RATE, 24);
  sound.writeUInt32LE(SOUND_RATE * 2, 28);
  sound.writeUInt16LE(2, 32);
  sound.writeUInt16LE(16, 34);
  sound.write("data", 36);
  sound.writeUInt32LE(sound.length - WAV_HEADER_BYTES, 40);
  for (let sample = 0; sample < seconds * SOUND_RATE; sample++) {
    const level = Math.sin((2 * Math.PI * hertz * sample) / SOUND_RATE) * 8_000;
    sound.writeInt16LE(Math.round(level), WAV_HEADER_BYTES + sample * 2);
  }
  return sound;
}
