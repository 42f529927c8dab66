/*
 * Shows a panel in which one stream of the call is chosen, recorded and saved. Recording works
 * through shared maps: the dialog puts an entry under the stream's key, other code fills its
 * `data` with frames, and the dialog takes it out again to make a file of them. A recording ends
 * by the button or by the entry's `onDumpEnd`, and both lead to `finishRecording`. The list of
 * streams is rebuilt whenever the room reports a change of what is published.
 */
import type { ScopedLogger } from "../../../base/reports/logger.ts";
import { saveFile } from "../../../base/save-file.ts";
import type { RemoteVideoTrack } from "../../../track/remote-video-track.ts";
import type { DebugDialog, FrameDump } from "../../debug/dialog-contract.ts";
import type { PluginCore } from "../../plugin.ts";
import styles from "./debug-dialog.css?inline";
import { makeVideoFile } from "./video-file.ts";

/** A stream that can be recorded. */
interface Stream {
  /**
   * Shown in the list, and used to find the chosen stream again after the list is rebuilt.
   */
  readonly name: string;
  readonly dumps: Map<string, FrameDump>;
  /**
   * The entry's place in `dumps`, and the saved file's name without its extension.
   */
  readonly key: string;
  /** None for what is sent. */
  readonly track?: RemoteVideoTrack;
}

const DEFAULT_SECONDS = 10;

/** Lets a developer record a stream of a call as it was sent or received, and keep it as a file. */
class QVMRDebugDialog implements DebugDialog {
  private readonly host = document.createElement("div");
  private readonly streamChoice = document.createElement("select");
  private readonly seconds = Object.assign(document.createElement("input"), {
    type: "number",
    min: "0",
    value: String(DEFAULT_SECONDS),
    title: "0 records until you stop",
  });
  private readonly recordButton = createButton("Record", () => this.toggleRecording());
  private readonly status = document.createElement("output");
  /**
   * In the same order as the options of `streamChoice`: the selected index is used to look up the
   * stream here, so both have to be replaced together.
   */
  private streams: readonly Stream[] = [];
  /**
   * Set while a recording runs. It is kept apart from the choice in the list, which may change
   * meanwhile.
   */
  private recorded: Stream | undefined;

  constructor(
    private readonly core: PluginCore,
    private readonly log: ScopedLogger,
    private readonly localDumps: Map<string, FrameDump>,
    private readonly remoteDumps: Map<string, FrameDump>,
  ) {
    const { room } = core;
    // `closeDialog` has to pass the same method and the same `this` to `off`, or the room would go
    // on calling a closed dialog.
    room.on("remote-publish-state-changed", this.showStreams, this);
    room.on("local-publish-flag-changed", this.showStreams, this);
    this.showStreams();
    this.build();
  }

  closeDialog(): void {
    const { room } = this.core;
    room.off("remote-publish-state-changed", this.showStreams, this);
    room.off("local-publish-flag-changed", this.showStreams, this);
    // Closing during a recording drops its frames without saving them.
    this.recorded?.dumps.delete(this.recorded.key);
    this.host.remove();
  }

  private build(): void {
    const root = this.host.attachShadow({ mode: "open" });
    const sheet = new CSSStyleSheet();
    sheet.replaceSync(styles);
    // The sheet belongs to the shadow root, so the dialog's styles don't touch the page, and the
    // page's selectors don't reach into the panel.
    root.adoptedStyleSheets = [sheet];

    const panel = document.createElement("section");
    panel.setAttribute("aria-label", "Call debugging");
    const header = document.createElement("header");
    const close = createButton("Close", () => {
      this.core.qvmr.updatePlugin("Debug", { visible: false }).catch((error: unknown) => {
        this.log.warn("the debug dialog can't be closed", error);
      });
    });
    header.append("Call debugging", close);
    panel.append(
      header,
      createLabel("Stream", this.streamChoice),
      createLabel("Seconds", this.seconds),
      this.recordButton,
      this.status,
    );
    root.append(panel);
    document.body.append(this.host);
  }

  private showStreams(): void {
    // Has to be read before the list is replaced, since the index only fits the old one. At the
    // first call nothing is selected, the index is -1 and the name `undefined`.
    const chosen = this.streams[this.streamChoice.selectedIndex]?.name;
    this.streams = this.listStreams();
    this.streamChoice.replaceChildren(...this.streams.map(({ name }) => new Option(name)));
    const index = this.streams.findIndex(({ name }) => name === chosen);
    // If the chosen stream is gone, `findIndex` gives -1 and the first entry is taken. There is
    // always one, as the own camera and screen are listed even when they aren't sent.
    this.streamChoice.selectedIndex = Math.max(0, index);
  }

  private listStreams(): Stream[] {
    const { localDumps, remoteDumps: dumps } = this;
    const others = [...this.core.room.remotePublishedUserMap.values()].flatMap((user) => {
      const { userId, muteState, remoteVideoTrack, remoteAuxiliaryTrack } = user;
      const camera = { name: `${userId}: camera`, key: `${userId}-main`, track: remoteVideoTrack };
      const screen = {
        name: `${userId}: screen`,
        key: `${userId}-auxiliary`,
        track: remoteAuxiliaryTrack,
      };
      // A stream that isn't published becomes `false` and is filtered out: a user with a camera
      // but no shared screen gives one entry.
      return [muteState.hasVideo && camera, muteState.hasAuxiliary && screen]
        .filter((stream) => stream !== false)
        .map((stream) => ({ ...stream, dumps }));
    });
    return [
      { name: "Own camera", dumps: localDumps, key: "main" },
      { name: "Own screen", dumps: localDumps, key: "sub" },
      ...others,
    ];
  }

  private toggleRecording(): void {
    if (this.recorded) this.finishRecording(this.recorded);
    else this.startRecording(this.streams[this.streamChoice.selectedIndex]);
  }

  private startRecording(stream: Stream): void {
    this.recorded = stream;
    // The frames collect in this `data` array until `finishRecording` reads it under the same key.
    // An empty field for the seconds gives NaN, which `|| 0` turns into 0, for no time limit.
    stream.dumps.set(stream.key, {
      data: [],
      duration: this.seconds.valueAsNumber || 0,
      startTimestamp: Date.now(),
      // Holds on to the stream it was started with, whatever is selected when the time is up.
      onDumpEnd: () => this.finishRecording(stream),
    });
    this.recordButton.textContent = "Stop and save";
    this.status.textContent = `Recording ${stream.name}`;
    // Not awaited: the recording already runs, and goes on if the request fails.
    this.askForKeyFrame(stream).catch((error: unknown) => {
      this.log.warn("no key frame for the recording", error);
    });
  }

  /** Players can begin with a key frame only, and a call that goes well has few of them. */
  private async askForKeyFrame({ track }: Stream): Promise<void> {
    const { room } = this.core;
    // Subscribing anew makes the stream start over, which brings a key frame. The picture is
    // interrupted for that moment. A remote track that isn't subscribed is left alone.
    if (track?.isSubscribed) {
      await room.unsubscribe(track);
      await room.subscribe(track);
    }
    if (!track) {
      // Without an uplink the list is empty and nothing is asked for. Otherwise all video senders
      // are asked, not just the one being recorded.
      const senders = room.uplinkConnection?.getPeerConnection()?.getSenders() ?? [];
      await Promise.all(senders.map(encodeKeyFrame));
    }
  }

  private finishRecording(stream: Stream): void {
    const frames = stream.dumps.get(stream.key)?.data ?? [];
    // The entry and the state are cleared before the file is made, so a new recording can start
    // even when no file comes of this one.
    stream.dumps.delete(stream.key);
    this.recorded = undefined;
    this.recordButton.textContent = "Record";

    const file = makeVideoFile(frames);
    if (!file) {
      this.status.textContent = "No complete picture came";
      return;
    }
    saveFile(file.content, `${stream.key}.${file.extension}`);
    this.status.textContent = `Saved ${file.frameCount} frames`;
  }
}

// The module exports nothing, so whoever loads it as a script finds the class under this global
// name.
Object.assign(globalThis, { QVMRDebugDialog });

function createLabel(text: string, control: HTMLElement): HTMLLabelElement {
  const label = document.createElement("label");
  label.append(text, control);
  return label;
}

function createButton(text: string, handleClick: () => void): HTMLButtonElement {
  const button = Object.assign(document.createElement("button"), { type: "button" });
  button.textContent = text;
  button.addEventListener("click", handleClick);
  return button;
}

async function encodeKeyFrame(sender: RTCRtpSender): Promise<void> {
  if (sender.track?.kind !== "video") return;

  // `setParameters` accepts only the object that the latest `getParameters` returned, so nothing
  // may be awaited between the two.
  const parameters = sender.getParameters();
  // One entry for each encoding, as the lengths must match: a sender with three layers gets three.
  const encodingOptions = parameters.encodings.map(() => ({ keyFrame: true }));
  await sender.setParameters(parameters, { encodingOptions } as RTCSetParameterOptions);
}
