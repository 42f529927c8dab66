/**
 * What plug-ins load while the page runs, as files beside the page: sound processors, and what is too big for everybody.
 * A build makes them all, and `npm run dev` each one when it is asked for.
 *
 * To add a script, write it in a folder of its own in `src/media/plugins/run-time-modules` and give it a line in
 * `SCRIPTS`. With all that it imports it becomes one file without imports, that runs as a classic script and as a
 * worklet. What the page should find, it puts on `globalThis`. A plug-in gets its address from
 * `scriptAddress(core.assetsPath, "debug-dialog")`.
 *
 * To add a file that is only copied, such as a compiled module, give it a line in `FILES`; a function makes one that
 * has to be changed first. Its address is the name here, behind `core.assetsPath` and a slash.
 */
import { makeFaceModel, makePersonModel } from "./vision-models.ts";

/** By the name that plug-ins know: the script's source in that folder. */
export const SCRIPTS: Readonly<Record<string, string>> = {
  "audioProcessor-wasm": "echo-canceller/audio-processor.ts",
  "denoiser-wasm": "denoiser/denoiser.ts",
  // For browsers without the faster instructions, which the suppressor doesn't use anyway.
  "denoiser-wasm-nosimd": "denoiser/denoiser.ts",
  "debug-dialog": "debug-dialog/debug-dialog.ts",
  "mediapipe/vision": "vision/vision.ts",
};

/** By the name beside the scripts: where the file lies in the project, or what makes it. */
export const FILES: Readonly<Record<string, string | (() => Promise<Uint8Array>)>> = {
  "mediapipe/vision_wasm_internal.js":
    "node_modules/@mediapipe/tasks-vision/wasm/vision_wasm_internal.js",
  "mediapipe/vision_wasm_internal.wasm":
    "node_modules/@mediapipe/tasks-vision/wasm/vision_wasm_internal.wasm",
  "mediapipe/selfie_segmentation.tflite": makePersonModel,
  "mediapipe/face_detection_short_range.tflite": makeFaceModel,
};
