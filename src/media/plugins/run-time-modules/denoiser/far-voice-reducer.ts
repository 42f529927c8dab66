const FAR_VOICE_GAIN = 0.1;

/** Each for one frame of 10 ms. */
const NEAREST_LEVEL_DECAY = 0.9995;
const NEARNESS_DECAY = 0.97;
const GAIN_RISE = 0.5;
const GAIN_FALL = 0.05;

const LEAST_LEVEL = 1e-3;

/** Lowers what is said far from the microphone: it is more quiet than the nearest voice lately. */
export class FarVoiceReducer {
  isEnabled = false;
  /** 0 to 1, as a share of the nearest voice's level. */
  threshold = 0.5;

  private nearestLevel = LEAST_LEVEL;
  private nearness = 1;
  private gain = 1;

  process(frame: Float32Array, speechProbability: number): void {
    const level = speechProbability * getLevel(frame);
    this.nearestLevel = Math.max(level, this.nearestLevel * NEAREST_LEVEL_DECAY, LEAST_LEVEL);
    // Voices are quiet between their syllables too.
    this.nearness = Math.max(level / this.nearestLevel, this.nearness * NEARNESS_DECAY);

    const isFar = this.isEnabled && this.nearness < this.threshold;
    const wanted = isFar ? FAR_VOICE_GAIN : 1;
    const before = this.gain;
    this.gain += (wanted > before ? GAIN_RISE : GAIN_FALL) * (wanted - before);
    for (let index = 0; index < frame.length; index++)
      frame[index] *= before + ((this.gain - before) * index) / frame.length;
  }
}

function getLevel(frame: Float32Array): number {
  let squares = 0;
  for (let index = 0; index < frame.length; index++) squares += frame[index] ** 2;
  return Math.sqrt(squares / frame.length);
}
