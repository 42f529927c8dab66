import { environment } from "../../base/platform/environment.ts";
import { loggerManager } from "../../base/reports/logger.ts";
import { getAudioContext } from "./audio-context.ts";

export type AudioSource = MediaStreamTrack | HTMLMediaElement | AudioNode;

const nodes = new WeakMap<MediaStreamTrack | HTMLMediaElement, AudioNode>();

/** Always the same node for the same source: an element can have no second one. There is none without a context, and Firefox refuses some tracks. */
export function createAudioNode(source: AudioSource): AudioNode | undefined {
  if (source instanceof AudioNode) return source;

  const known = nodes.get(source);
  if (known) return known;

  const context = getAudioContext();
  if (!context) return undefined;

  try {
    const node =
      source instanceof HTMLMediaElement
        ? context.createMediaElementSource(source)
        : context.createMediaStreamSource(new MediaStream([source]));
    nodes.set(source, node);
    return node;
  } catch (error) {
    if (!environment.IS_FIREFOX || (error as Error).name !== "NotSupportedError") throw error;

    loggerManager.warn("createAudioNode failed: ", error);
    return undefined;
  }
}
