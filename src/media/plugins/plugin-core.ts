/*
 * Assembles the object through which a plug-in reaches its client, the room, the track classes and
 * the page's shared services. Most entries are passed on as they are; the audio context is looked
 * up at each read, and the check of the microphone is bound to the client's room. Two helpers
 * below do real work: one loads the vision tasks by script, the other refuses to go on where
 * Firefox can't deliver the microphone's sound.
 */
import ownAssetsPath from "virtual:run-time-modules";

import type { QVMR } from "../client/media-client.ts";
import { CoreErrorCode, ErrorCode, ErrorCodeDictionary } from "../base/errors/error-codes.ts";
import { RtcError } from "../base/errors/public-error.ts";
import { environment } from "../base/platform/environment.ts";
import { normalizeUrl } from "../base/text-forms.ts";
import type { Room } from "../room/room.ts";
import * as schedule from "../room/schedule.ts";
import { getAudioContext } from "../track/audio/audio-context.ts";
import { createAudioNode } from "../track/audio/audio-source.ts";
import { startGetPCM } from "../track/audio/pcm-tap.ts";
import { LocalVideoTrack } from "../track/camera-track.ts";
import { deviceDetector, getDevices } from "../track/devices.ts";
import { LocalMixVideoTrack } from "../track/mix-track.ts";
import { AudioPlayer } from "../track/players/audio-player.ts";
import { showAutoPlayDialog } from "../track/players/autoplay-dialog.ts";
import { LocalScreenTrack } from "../track/screen-track.ts";
import { fileDownloader } from "./file-downloader.ts";
import { pluginServices } from "./plugin-services.ts";
import type { Plugin, PluginCore } from "./plugin.ts";
import { scriptAddress } from "./run-time-modules/script-address.ts";

/**
 * What the loaded script leaves on the global object. Both are optional because they are absent
 * until it has run.
 */
interface VisionPage {
  VisionTaskRegistry?: {
    getInstance(assetsPath: string): Promise<VisionTasks> | VisionTasks;
  };
  VisionTaskType?: { readonly ImageSegmenter: unknown };
}

interface VisionTasks {
  preloadModels(types: unknown[]): Promise<void>;
}

/** What a plug-in gets of the client that installs it, and of the page. */
export function createPluginCore(
  client: QVMR,
  assetsPath: string | undefined,
  clearStarted: (plugin: Plugin, group?: string) => void,
): PluginCore {
  const { room } = client;
  // The shared services are spread first, so an entry below wins over a service of the same name.
  return {
    ...pluginServices,
    QVMR: client.constructor,
    LocalVideoTrack,
    LocalScreenTrack,
    LocalMixVideoTrack,
    room,
    // An empty one means the page's own files too.
    assetsPath: assetsPath || ownAssetsPath,
    fileDownloader,
    log: room.getLogger(),
    errorModule: { RtcError, ErrorCode, CoreErrorCode, ErrorCodeDictionary },
    qvmr: client,
    schedule,
    getDevices,
    initVisionTaskRegistry,
    // A getter, so that building the core doesn't ask for an audio context yet. Spreading or
    // copying the core would read it at once and fix the value.
    get audioContext() {
      return getAudioContext();
    },
    deviceDetector,
    AudioPlayer,
    showAutoPlayDialog,
    clearStarted,
    startGetPCM,
    createAudioNode,
    validateSourceNode: () => validateSourceNode(room),
  };
}

/** Loads what finds people in pictures, once for the page. */
async function initVisionTaskRegistry(
  assetsPath: string,
  name = "mediapipe/vision",
): Promise<void> {
  const page = globalThis as VisionPage;
  if (!page.VisionTaskRegistry) {
    await fileDownloader.loadScript(normalizeUrl(scriptAddress(assetsPath, name)));
  }
  // The script is expected to have set both globals by now; if it didn't, this throws and the
  // promise rejects. `await` takes a registry that answers at once as well as one that gives a
  // promise.
  const tasks = await page.VisionTaskRegistry!.getInstance(assetsPath);
  await tasks.preloadModels([page.VisionTaskType!.ImageSegmenter]);
}

/** Firefox gives no sound of a microphone to the page's audio context when their rates differ. */
function validateSourceNode({ audioManager }: Room): void {
  // Passes in Firefox only if the local track already has a source node. Without a local track the
  // chain gives `undefined`, so the error is thrown then too.
  if (!environment.IS_FIREFOX || audioManager.localAudioTrack?.pipeline.source.node) return;

  throw new RtcError({
    code: ErrorCode.DEVICE_ERROR,
    extraCode: ErrorCodeDictionary.NOT_SUPPORTED_MISMATCH_SAMPLE_RATE_IN_FIREFOX,
    message:
      "The audio processing plugin cannot be used due to the microphone's sampling rate is not 48KHz in Firefox. Please switch to another browser such as Chrome.",
  });
}
