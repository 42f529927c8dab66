/**
 * What is to be seen and heard in a page. Each function stands for itself, so that tests can also have it evaluated in
 * pages that know nothing of it.
 */

/** From the left and from the top, in parts of a picture's width and height. */
export type Place = readonly [x: number, y: number];
export const MIDDLE: Place = [0.5, 0.5];

type Picture = HTMLVideoElement | HTMLCanvasElement | OffscreenCanvas;

/** The names that CSS has for the colours at these places. Nothing unless there is one picture. */
export function readColors(
  pictures: readonly (Element | OffscreenCanvas)[],
  places: readonly Place[],
): string[] | undefined {
  const [picture] = pictures as readonly Picture[];
  if (pictures.length !== 1) return undefined;

  const isVideo = picture instanceof HTMLVideoElement;
  const width = isVideo ? picture.videoWidth : picture.width;
  const height = isVideo ? picture.videoHeight : picture.height;
  if (width === 0) return undefined;

  const surface = new OffscreenCanvas(width, height).getContext("2d")!;
  surface.drawImage(picture, 0, 0);
  const names = ["black", "blue", "lime", "cyan", "red", "magenta", "yellow", "white"];
  return places.map(([x, y]) => {
    const [red, green, blue] = surface
      .getImageData(x * width, y * height, 1, 1)
      .data.map((value) => Number(value > 110));
    return names[4 * red + 2 * green + blue];
  });
}

/** How loud each tone is in all the sounds together, in decibels. */
export async function measureTones(
  sounds: readonly MediaStream[],
  tones: readonly number[],
): Promise<number[]> {
  const context = new AudioContext();
  const analyser = new AnalyserNode(context, { fftSize: 4096, smoothingTimeConstant: 0 });
  for (const sound of sounds) context.createMediaStreamSource(sound).connect(analyser);
  await new Promise((resolve) => setTimeout(resolve, 500));

  const levels = new Float32Array(analyser.frequencyBinCount);
  analyser.getFloatFrequencyData(levels);
  await context.close();
  const hertzPerBin = context.sampleRate / analyser.fftSize;
  // Nothing at all is -Infinity, which no calculation bears.
  return tones.map((tone) => Math.max(-200, levels[Math.round(tone / hertzPerBin)]));
}
