const TONE_HZ = 880;
const VOLUME = 0.08;
const DURATION_S = 0.12;
/** To the ear, such as that with a wireless headphone. */
const LONGEST_WAY_MS = 1000;
const VIBRATION_MS = [80, 40, 80];

/** Made for the first beep and kept. */
let audio: AudioContext | undefined;
let endTime = 0;

export function playAlertBeep(): void {
  try {
    audio ??= new AudioContext();
    resumeSound();
    // After a lost connection many messages come at once: their tones would add up to a roar.
    if (audio.currentTime < endTime) return;

    const tone = new OscillatorNode(audio, { type: "sine", frequency: TONE_HZ });
    tone.connect(new GainNode(audio, { gain: VOLUME })).connect(audio.destination);
    tone.addEventListener("ended", () => setTimeout(sleep, LONGEST_WAY_MS));
    endTime = audio.currentTime + DURATION_S;
    tone.start();
    tone.stop(endTime);
  } catch {
    // Without sound the message is still seen.
  }
}

/** Browsers keep a page silent until somebody has touched it. */
export function resumeSound(): void {
  audio?.resume().catch(() => {});
}

/** Running in silence, it would take battery. */
function sleep(): void {
  if (audio && audio.currentTime >= endTime) audio.suspend().catch(() => {});
}

export function vibrate(): void {
  navigator.vibrate?.(VIBRATION_MS);
}
