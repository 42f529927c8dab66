import { readFile } from "node:fs/promises";
import { createRequire } from "node:module";

import { addNormalization } from "./model-normalization.ts";

const { resolve } = createRequire(import.meta.url);

/** The vision engine comes without models, and takes these only once they say how to normalise pictures. */
export async function makePersonModel(): Promise<Uint8Array> {
  const model = await readFile(
    resolve("@mediapipe/selfie_segmentation/selfie_segmentation.tflite"),
  );
  return addNormalization(model, { mean: 0, deviation: 255 });
}

export async function makeFaceModel(): Promise<Uint8Array> {
  const model = await readFile(
    resolve("@mediapipe/face_detection/face_detection_short_range.tflite"),
  );
  return addNormalization(model, { mean: 127.5, deviation: 127.5 });
}
