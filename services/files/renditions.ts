import { open } from "node:fs/promises";
import { join } from "node:path";
import { Semaphore } from "es-toolkit";
import sharp, { type Metadata, type Sharp } from "sharp";
import { useOneOf, useSpareThread } from "../spare-threads.ts";
import { RENDITION_PIXELS, renditionSize, type PixelSize } from "./rendition-sizes.ts";
import { WrongContent } from "./wrong-content.ts";

export const RENDITION_MEDIA_TYPE = "image/webp";

/** Scaling an animation takes seconds and seldom makes it smaller. */
const SCALABLE_FORMATS: readonly string[] = ["jpeg", "png", "webp"];

const BMP_HEADER_BYTES = 26;

const MAX_SECONDS = 20;

/** Of a picture that can't be read row by row. It takes up to 300 MB, so that one is scaled after the other. */
const MAX_WHOLE_POINTS = 50_000_000;
const wholePictures = new Semaphore(1);

// Whatever a file claims to be, nothing else is read: other formats can name further files, or take long.
sharp.block({ operation: ["VipsForeignLoad"] });
sharp.unblock({
  operation: [
    "VipsForeignLoadJpeg",
    "VipsForeignLoadPng",
    "VipsForeignLoadWebp",
    "VipsForeignLoadNsgif",
  ],
});
sharp.cache(false);
// Of the machine's cores most belong to the messages.
sharp.concurrency(1);

export interface PictureDetails extends PixelSize {
  readonly mediaType: string;
  readonly isScaled: boolean;
}

export function renditionPath(folder: string, pixels: number): string {
  return join(folder, `${pixels}.webp`);
}

/** Reads an uploaded picture and writes its smaller forms beside it. */
export async function preparePicture(path: string, folder: string): Promise<PictureDetails> {
  const bitmap = await readBitmapSize(path);
  if (bitmap) return { ...bitmap, mediaType: "image/bmp", isScaled: false };

  try {
    // Many cameras write files that deserve a warning.
    const picture = sharp(path, { failOn: "error" }).timeout({ seconds: MAX_SECONDS });
    const metadata = await picture.metadata();
    const { format, pages = 1, autoOrient } = metadata;
    const isScaled = SCALABLE_FORMATS.includes(format) && pages === 1;
    const details = { ...autoOrient, mediaType: `image/${format}`, isScaled };
    if (!isScaled) return details;

    const scale = () => useSpareThread(() => scalePicture(picture, details, folder));
    if (isReadByRow(metadata)) await scale();
    else if (pointsOf(metadata) <= MAX_WHOLE_POINTS) await useOneOf(wholePictures, scale);
    else throw new Error("It is too large to be read as a whole");
    return details;
  } catch (error) {
    throw new WrongContent("The picture can't be read", { cause: error });
  }
}

function isReadByRow({ format, isProgressive }: Metadata): boolean {
  return !isProgressive && format !== "webp";
}

/** One with finer colours counts as two. */
function pointsOf({ width, height, depth }: Metadata): number {
  return width * height * (depth === "ushort" ? 2 : 1);
}

async function scalePicture(picture: Sharp, size: PixelSize, folder: string): Promise<void> {
  for (const pixels of RENDITION_PIXELS) {
    await picture
      .clone()
      .autoOrient()
      .resize({ ...renditionSize(size, pixels), fit: "fill" })
      .webp({ effort: 2 })
      .toFile(renditionPath(folder, pixels));
  }
}

/** The library doesn't know this format; browsers show it. */
async function readBitmapSize(path: string): Promise<PixelSize | undefined> {
  const file = await open(path);
  try {
    const { buffer, bytesRead } = await file.read(Buffer.alloc(BMP_HEADER_BYTES));
    if (bytesRead < BMP_HEADER_BYTES || buffer.toString("latin1", 0, 2) !== "BM") return undefined;
    // Rows that are stored from top to bottom make the height negative.
    return { width: buffer.readInt32LE(18), height: Math.abs(buffer.readInt32LE(22)) };
  } finally {
    await file.close();
  }
}
