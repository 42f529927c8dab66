import type { VideoProfile } from "../../base/profiles.ts";

/** With fewer bits for each point a moving picture turns to mud, and its key frames hold up a narrow line. */
const BITS_PER_POINT = 0.1;
const BITS_IN_KILOBIT = 1000;

/** Each change costs a key frame. */
const SCALES = [1, 1.5, 2, 3, 4] as const;
/** So a picture becomes larger only with so much to spare. */
const SPARE_PART = 1.25;

/** How many times smaller a picture is best sent with so many kbit/s, given how it is sent now. */
export function chooseLineScale(
  { width, height, frameRate }: VideoProfile,
  kilobits: number,
  present: number,
): number {
  const needed = (width * height * frameRate * BITS_PER_POINT) / BITS_IN_KILOBIT;
  const fits = (scale: number) => {
    const spare = scale < present ? SPARE_PART : 1;
    return (needed * spare) / scale ** 2 <= kilobits;
  };
  return SCALES.find(fits) ?? SCALES.at(-1)!;
}
