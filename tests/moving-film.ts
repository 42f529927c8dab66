import { open } from "node:fs/promises";

const WIDTH = 640;
const HEIGHT = 480;
const FRAMES_PER_SECOND = 15;
const FRAME_COUNT = 45;
const NOISE = 12;

/** For a made-up camera: as busy a picture as a real one, which takes whatever rate it is given. The browser repeats it. */
export async function writeMovingFilm(path: string): Promise<void> {
  const file = await open(path, "w");
  const kind = "Ip A1:1 C420jpeg";
  await file.write(`YUV4MPEG2 W${WIDTH} H${HEIGHT} F${FRAMES_PER_SECOND}:1 ${kind}\n`);
  const light = Buffer.alloc(WIDTH * HEIGHT);
  const color = Buffer.alloc((WIDTH * HEIGHT) / 2, 128);
  for (let frame = 0; frame < FRAME_COUNT; frame += 1) {
    const shift = (2 * Math.PI * frame) / FRAME_COUNT;
    for (let index = 0; index < light.length; index += 1) {
      const [x, y] = [index % WIDTH, Math.floor(index / WIDTH)];
      const wave = Math.sin(x / 30 + shift) * Math.cos(y / 20 - 2 * shift);
      light[index] = 128 + 80 * wave + NOISE * (Math.random() - 0.5);
    }
    for (const part of ["FRAME\n", light, color]) await file.write(part as Buffer);
  }
  await file.close();
}
