/*
 * Opens a dialog whose script is loaded on demand, and copies encoded video frames into the
 * recordings that are under way. Frames arrive by one of two routes: straight through processors
 * in the room's pipelines, or as "dump" events where frames are handled in a worker. Both end in
 * addFrame, which looks the stream up in two maps shared with the dialog. stop takes down the
 * dialog and both routes.
 */
import { MediaType, VideoCodecPipelineType } from "../../base/enums.ts";
import { IS_INSERTABLE_STREAM_SUPPORTED } from "../../base/platform/features.ts";
import { DownloadKVKey } from "../../base/reports/counter-keys.ts";
import { kvStatManager } from "../../base/reports/counters.ts";
import type { ScopedLogger } from "../../base/reports/logger.ts";
import type { DumpedFrame, EncodedFrame } from "../../room/transport/encoded-frames.ts";
import type { FrameProcessor } from "../../track/frame-pipelines.ts";
import type { RemoteTrack } from "../../track/remote-track.ts";
import type { Plugin, PluginCore } from "../plugin.ts";
import { scriptAddress } from "../run-time-modules/script-address.ts";
import { isDebuggingWanted } from "./debug-switch.ts";
import type { DebugDialog, DebugDialogClass, FrameDump } from "./dialog-contract.ts";
import { passFrameWithDump } from "./frame-dump.ts";

/**
 * Used for adding and for removing, so that stop clears the very place that open filled.
 */
const PLACE = { type: VideoCodecPipelineType.DUMP };

let count = 0;
/** Once for the page, whether it succeeds or not. */
let scriptReady: Promise<unknown> | undefined;

/** Shows a dialog for developers, and records the frames of the streams that it names. */
export class Debug implements Plugin {
  static readonly Name = "Debug";
  static readonly autoStart = true;

  private readonly log: ScopedLogger;
  /**
   * This class doesn't put anything into the two maps. The dialog gets the same objects, so they
   * must not be replaced by new ones. Keys here are "main" and "sub".
   */
  private readonly localDumps = new Map<string, FrameDump>();
  /**
   * Keys are the user and the stream type, such as "ben-main".
   */
  private readonly remoteDumps = new Map<string, FrameDump>();
  private dialog: DebugDialog | undefined;

  constructor(private readonly core: PluginCore) {
    this.log = core.log.createChild({ id: `dm${++count}` });
    this.log.info("created");
  }

  getName(): string {
    return Debug.Name;
  }

  getAlias(): string {
    return "dm";
  }

  getGroup(): string {
    return "dm";
  }

  getValidateRule(phase: "start" | "update" | "stop"): object {
    const names = { start: "Start", update: "Update", stop: "Stop" };
    return { name: `${names[phase]}DebugOptions`, required: false };
  }

  async start(): Promise<void> {
    // Without that wish, start does nothing: no script is loaded and no frame is touched. update
    // can still open the dialog later.
    if (isDebuggingWanted()) await this.open();
  }

  /**
   * A call without arguments counts as not visible and closes the dialog.
   */
  async update({ visible }: { visible?: boolean } = {}): Promise<void> {
    if (visible) await this.open();
    else this.stop();
  }

  stop(): void {
    this.dialog?.closeDialog();
    // openDialog returns early while this is set, so a closed dialog has to be forgotten before a
    // new one can open.
    this.dialog = undefined;
    const { room } = this.core;
    // Undoes both routes without asking which one open took. Function and context are the same as
    // in the call of on, so that the listener can be matched.
    room.off("dump", this.handleDumpedFrame, this);
    room.videoManager.removeEncodeProcessor(PLACE);
    room.videoManager.removeDecodeProcessor(PLACE);
  }

  destroy(): void {
    this.stop();
  }

  private async open(): Promise<void> {
    // Doesn't throw when loading fails, so the processors below are added even then.
    await this.openDialog();
    const { room } = this.core;
    const { videoManager } = room;
    if (IS_INSERTABLE_STREAM_SUPPORTED) {
      videoManager.addEncodeProcessor({ ...PLACE, processor: this.dumpSentFrame });
      videoManager.addDecodeProcessor({ ...PLACE, processor: this.dumpReceivedFrame });
      return;
    }
    // Some browsers give frames to a worker only, which then sends a copy of each.
    const processor = passFrameWithDump as FrameProcessor;
    videoManager.addEncodeProcessor({ ...PLACE, processor });
    videoManager.addDecodeProcessor({ ...PLACE, processor });
    room.on("dump", this.handleDumpedFrame, this);
  }

  /** Without a dialog the plug-in goes on: whoever needs it sees the reason in the log. */
  private async openDialog(): Promise<void> {
    // Opening twice keeps the dialog that is there.
    if (this.dialog) return;

    const { assetsPath, fileDownloader } = this.core;
    try {
      scriptReady ??= fileDownloader.loadScript(scriptAddress(assetsPath, "debug-dialog"));
      await scriptReady;
      // The script leaves its class on the global object. If it isn't there, the new below throws
      // and is treated like a failed download.
      const { QVMRDebugDialog } = globalThis as unknown as { QVMRDebugDialog: DebugDialogClass };
      this.dialog = new QVMRDebugDialog(this.core, this.log, this.localDumps, this.remoteDumps);
      kvStatManager.addSuccessEvent({ key: DownloadKVKey.DEBUG_DIALOG });
    } catch (error) {
      kvStatManager.addFailedEvent({ key: DownloadKVKey.DEBUG_DIALOG, error });
      this.log.error("load debug dialog script failed: ", error);
    }
  }

  private readonly dumpSentFrame: FrameProcessor = ({ frame, mediaType }) => {
    // A frame without a media type can't be assigned to a stream and passes unrecorded. The frame
    // is returned in either case, since the pipeline sends on what it gets back.
    if (mediaType) addFrame(this.localDumps, getLocalKey(mediaType === MediaType.AUX_VIDEO), frame);
    return frame;
  };

  private readonly dumpReceivedFrame: FrameProcessor = ({ frame, track }) => {
    const { userId, streamType } = track as RemoteTrack;
    addFrame(this.remoteDumps, `${userId}-${streamType}`, frame);
    return frame;
  };

  /**
   * A plain method, unlike the two processors above, so on and off have to be given this as the
   * context.
   */
  private handleDumpedFrame({ isAudio, userId, streamType, data }: DumpedFrame): void {
    if (isAudio) return;
    // An event without a user id is about this device's own stream. There, each type but "main" is
    // filed under "sub".
    if (userId) addFrame(this.remoteDumps, `${userId}-${streamType}`, { data });
    else addFrame(this.localDumps, getLocalKey(streamType !== "main"), { data });
  }
}

/**
 * The processor and the event listener both get their keys here, so a recording is found whichever
 * route the frames take.
 */
function getLocalKey(isScreen: boolean): string {
  return isScreen ? "sub" : "main";
}

/** Copies only what is recorded. */
function addFrame(
  dumps: Map<string, FrameDump>,
  key: string,
  { data }: Pick<EncodedFrame, "data">,
): void {
  const dump = dumps.get(key);
  // Without a recording for the stream, the frame costs just this lookup.
  if (!dump) return;

  // slice(0) takes a copy, so the recording doesn't depend on what becomes of the frame's own
  // buffer further on.
  dump.data.push(data.slice(0));
  const { duration, startTimestamp, onDumpEnd } = dump;
  // The duration is in seconds, the clock in milliseconds: with 5, the first frame more than 5000
  // ms after the start is still stored and then ends the recording. The time is checked when a
  // frame arrives, so a silent stream doesn't end by itself. With 0 there is no limit here.
  if (duration > 0 && Date.now() - startTimestamp > duration * 1000) onDumpEnd();
}
