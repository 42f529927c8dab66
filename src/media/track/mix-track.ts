/*
 * Composes one video picture out of cameras, screens, texts, images and videos, and gives it out
 * as a local video track. A source lives under its id in the map of its kind and as a node in the
 * shared graph, and the add, update and remove methods keep the two in step. Pictures flow from
 * the nodes through the mix to the graph's destination, whose video track becomes the output in
 * startMix. The pace of drawing comes from one chosen camera or screen, or from the destination's
 * timer. setFpsAuto chooses again when the captures change, until setFps fixes the pace.
 */
import { MediaType } from "../base/enums.ts";
import type { Size } from "../base/pictures.ts";
import { environment } from "../base/platform/environment.ts";
import { defaultBigVideoProfile, type VideoProfile } from "../base/profiles.ts";
import type { LocalVideoTrack } from "./camera-track.ts";
import { RecaptureMode } from "./capture-recovery.ts";
import { deviceDetector, type DeviceRecord } from "./devices.ts";
import { logDrawing } from "./graph/drawing-log.ts";
import type { ImageSourceNode } from "./graph/image-source.ts";
import { MixGraph, type MixSource } from "./graph/mix-graph.ts";
import type { MixLayout } from "./graph/mix-node.ts";
import type { FillMode } from "./graph/object-fit.ts";
import { createPictureSource } from "./graph/picture-source.ts";
import type { TextOptions, TextSourceNode } from "./graph/text-source.ts";
import type { VideoNode } from "./graph/video-node.ts";
import { LocalTrack } from "./local-track.ts";
import { VideoPlayer } from "./players/video-player.ts";
import type { LocalScreenTrack } from "./screen-track.ts";
import type { VideoManager } from "./video-manager.ts";

export interface TextSource extends TextOptions {
  id: string;
  layout: MixLayout;
}

/** A camera or a screen, with its picture in the mix. */
interface Capture extends MixSource<ImageSourceNode> {
  /**
   * Gives the frame rate by which the pace is chosen and the device id by which a loss is matched.
   * Removing the source closes it.
   */
  readonly track: LocalVideoTrack;
  /** Its device is gone, and with it its frames. */
  hasEnded: boolean;
  /** Ends the listening for a device that is back. */
  forget?: () => void;
}

/** A frame that was asked for at the old pace may still come for so long. */
const PACE_CHANGE_MS = 500;

/** One picture composed of cameras, screens, texts, images and videos. It is played and sent like a camera's. */
export class LocalMixVideoTrack extends LocalTrack {
  declare readonly player: VideoPlayer;
  declare readonly manager: VideoManager;

  /**
   * A copy, so that setting a field here does not change the default for other tracks.
   */
  profile: VideoProfile = { ...defaultBigVideoProfile };

  private readonly graph: MixGraph;
  /**
   * Ids are unique within one map only: a camera and a screen may share one.
   */
  private readonly cameras = new Map<string, Capture>();
  private readonly screens = new Map<string, Capture>();
  private readonly texts = new Map<string, MixSource<TextSourceNode>>();
  private readonly images = new Map<string, MixSource<ImageSourceNode>>();
  private readonly videos = new Map<string, MixSource<ImageSourceNode>>();
  /**
   * Is set by setFps and never cleared, so setFpsAuto has no effect from then on.
   */
  private hasFixedPace = false;
  /**
   * Ends the running log of drawing details, if there is one.
   */
  private endDetails: (() => void) | undefined;

  constructor(manager: VideoManager, mediaType: number = MediaType.BIG_VIDEO) {
    super({ mediaType, manager, PlayerClass: VideoPlayer });
    this.log.id += "mix";
    this.graph = new MixGraph(this.log);
    this.graph.destination.on("render", (picture) => this.emit("render", picture));
    // Registered with the same handler and context that close() passes to take it off again.
    deviceDetector.on("videoInputRemoved", this.handleCameraRemoved, this);
  }

  /**
   * A new map at each read: changing it does not change the mix.
   */
  get inputLocalVideoTracks(): ReadonlyMap<string, LocalVideoTrack> {
    return listTracks(this.cameras);
  }

  get inputLocalScreenTracks(): ReadonlyMap<string, LocalVideoTrack> {
    return listTracks(this.screens);
  }

  async startMix(): Promise<void> {
    const { context, destination } = this.graph;
    // Checked before anything starts, so a failed call leaves the graph as it was.
    if (!context.available || !destination.videoTrack)
      throw new Error("can't mix without necessary conditions");

    this.graph.start();
    if (environment.IS_SAFARI) this.player.setCanvas(context.canvas ?? null);
    this.setOutputMediaStreamTrack(destination.videoTrack);
  }

  /** Takes any fill style of a canvas. */
  setMixBackground(color: string): void {
    this.graph.mix.backgroundColor = color;
  }

  resizeMixCanvas(width: number, height: number): void {
    this.graph.mix.resize(width, height);
  }

  /** From now on no camera or screen sets the pace any more. */
  setFps(fps: number): void {
    const { context, destination } = this.graph;
    this.hasFixedPace = true;
    context.frameRate = fps;
    // No capture may go on setting the pace beside the fixed one.
    for (const { node } of this.captures) node.shouldUpdate = false;
    // The rate is read when the timer fires, not when it is set. After setFps(15) and, 200 ms
    // later, setFps(30), both timers start the destination at 30.
    setTimeout(() => {
      // The mix may have been closed during the wait.
      if (context.available) destination.start(context.frameRate);
    }, PACE_CHANGE_MS);
  }

  /** The fastest camera or screen has a frame drawn with each of its own; without any, a timer does. No fixed pace is changed. */
  setFpsAuto(): void {
    if (this.hasFixedPace) return;

    // Cleared on all captures first, so that at most one of them drives the drawing.
    for (const { node } of this.captures) node.shouldUpdate = false;
    // Ended captures give no frames and would stall the mix. The sort is stable and cameras are
    // listed first: a camera at 15 loses to a screen at 30, but at 30 each the camera wins.
    const [fastest] = this.captures
      .filter(({ hasEnded }) => !hasEnded)
      .toSorted((one, other) => other.track.profile.frameRate - one.track.profile.frameRate);
    if (fastest) {
      fastest.node.shouldUpdate = true;
      fastest.node.tryVideoFrameCallback();
      this.log.info(`set mix fps: ${fastest.track.profile.frameRate}`);
      return;
    }

    // Reached when there is no capture at all, or when each one has ended.
    const { context, destination } = this.graph;
    destination.start(context.frameRate);
    this.log.info(`fallback to timer, fps: ${context.frameRate}`);
  }

  /** Writes to the log how the mix is drawn, every so many milliseconds. */
  enablePrintDetail(interval?: number): void {
    // A second call replaces the running log instead of adding another.
    this.endDetails?.();
    this.endDetails = logDrawing(this.log, this.graph, interval);
  }

  /**
   * Throws for an ended mix, a taken id or a track without media, and does so before the map or
   * the track's settings are touched.
   */
  addCameraSource(id: string, track: LocalVideoTrack, layout: MixLayout): void {
    this.refuseUnfit(this.cameras, "camera", id);
    const camera = this.addCapture(track, layout, "cover");
    this.cameras.set(id, camera);
    track.recaptureMode = RecaptureMode.WAIT_CURRENT_DEVICE;
    this.manager.leaveToMix(track);
    // A recaptured camera brings a new media track, which needs a new node. The empty layout asks
    // for no new place.
    const handleRecaptured = () => {
      // Must come before the update, which ends in setFpsAuto: that would pass over a camera still
      // marked as ended.
      camera.hasEnded = false;
      this.updateCameraSource(id, {}, track.mediaTrack);
    };
    track.on("output-media-track-changed", handleRecaptured);
    // Keeps hold of this very function, since the listener can only be taken off with the one that
    // was put on.
    camera.forget = () => track.off("output-media-track-changed", handleRecaptured);
    this.setFpsAuto();
  }

  /**
   * An unknown id is ignored. A new track replaces the node, and a new size alone resizes the one
   * in place.
   */
  updateCameraSource(
    id: string,
    layout: MixLayout,
    newTrack?: MediaStreamTrack | null,
    newSize?: Size,
  ): void {
    const camera = this.cameras.get(id);
    if (!camera) return;

    if (newTrack) {
      this.graph.replaceNode(camera, this.createCaptureNode(newTrack, camera.track.settings));
    }
    // Comes after the replacement, so that the given size wins over the one from the track's
    // settings.
    if (newSize) camera.node.resize(newSize.width, newSize.height);
    // A new node starts with shouldUpdate off. Without a new choice, replacing the camera that set
    // the pace would leave no capture driving the mix.
    if (newTrack || newSize) this.setFpsAuto();
    this.graph.changeLayout(camera, layout);
  }

  removeCameraSource(id: string): void {
    this.removeCapture(this.cameras, id);
  }

  /**
   * Screens are fitted whole by default, while cameras fill their place and may be cropped.
   * Nothing here marks a screen as ended, so it competes for the pace until it is removed.
   */
  addScreenSource(id: string, track: LocalScreenTrack, layout: MixLayout): void {
    this.refuseUnfit(this.screens, "screen", id);
    this.screens.set(id, this.addCapture(track, layout, "contain"));
    this.setFpsAuto();
  }

  updateScreenSource(id: string, layout: MixLayout): void {
    this.changeLayout(this.screens, id, layout);
  }

  removeScreenSource(id: string): void {
    this.removeCapture(this.screens, id);
  }

  addTextSource({ id, layout, ...text }: TextSource): void {
    this.refuseUnfit(this.texts, "text", id);
    const node = this.graph.context.createTextSource(text);
    // A missing width or height counts as 0 here, whereas an update keeps the former value.
    node.resize(layout.width ?? 0, layout.height ?? 0);
    this.texts.set(id, this.graph.add(node, layout, "contain"));
  }

  updateTextSource({ id, layout, content, font, color }: TextSource): void {
    const node = this.texts.get(id)?.node;
    if (!node) return;

    // Only null and undefined keep the old value, so an empty string does clear the text.
    node.content = content ?? node.content;
    node.font = font ?? node.font;
    node.color = color ?? node.color;
    node.resize(layout.width ?? node.width, layout.height ?? node.height);
    this.changeLayout(this.texts, id, layout);
  }

  removeTextSource(id: string): void {
    this.removeSource(this.texts, id);
  }

  addImageSource(id: string, image: HTMLImageElement, layout: MixLayout): void {
    this.refuseUnfit(this.images, "image", id);
    // The image is passed twice: as the picture and, through its width and height, as the size.
    this.images.set(id, this.addElement(image, image, layout));
  }

  updateImageSource(id: string, layout: MixLayout, newImage?: HTMLImageElement): void {
    const node = this.images.get(id)?.node;
    if (node && newImage) {
      node.image = newImage;
      node.resize(newImage.width, newImage.height);
    }
    this.changeLayout(this.images, id, layout);
  }

  removeImageSource(id: string): void {
    this.removeSource(this.images, id);
  }

  /** The element plays already, and goes on until the source is removed. */
  addVideoSource(id: string, video: HTMLVideoElement, layout: MixLayout): void {
    this.refuseUnfit(this.videos, "video", id);
    const source = this.addElement(video, getVideoSize(video), layout);
    // Videos do not set the pace; their picture is taken when something else has the mix drawn.
    source.node.shouldUpdate = false;
    this.videos.set(id, source);
  }

  updateVideoSource(id: string, layout: MixLayout, newVideo?: HTMLVideoElement): void {
    const node = this.videos.get(id)?.node;
    if (node && newVideo) {
      // The old element must be stopped while the node still refers to it. The new one has to be a
      // different element, since stopping empties it.
      stopVideo(node);
      node.image = newVideo;
      node.resize(newVideo.videoWidth, newVideo.videoHeight);
    }
    this.changeLayout(this.videos, id, layout);
  }

  removeVideoSource(id: string): void {
    const source = this.videos.get(id);
    if (source) stopVideo(source.node);
    this.removeSource(this.videos, id);
  }

  /**
   * As an async method it rejects its promise and does not throw at the call. A mix has no device
   * of its own to open.
   */
  override async capture(): Promise<MediaStream> {
    throw new Error("Method not implemented.");
  }

  override async switchDevice(): Promise<void> {
    throw new Error("Method not implemented.");
  }

  /** Ends the cameras and screens that it was given, too. */
  override close(): void {
    super.close();
    deviceDetector.off("videoInputRemoved", this.handleCameraRemoved, this);
    for (const { node } of this.videos.values()) stopVideo(node);
    // The listeners go first, so that a track that changes while it closes cannot bring a new node
    // into the mix.
    for (const { track, forget } of this.captures) {
      forget?.();
      track.close();
    }
    this.graph.close();
    const { cameras, screens, texts, images, videos } = this;
    // Later updates and removals find no source and do nothing.
    for (const sources of [cameras, screens, texts, images, videos]) sources.clear();
    this.log.info("localMixVideoTrack close, stop mix");
  }

  private get captures(): Capture[] {
    return [...this.cameras.values(), ...this.screens.values()];
  }

  /** Cameras take time to open, and files to load: by then the mix may be over. */
  private refuseUnfit(sources: ReadonlyMap<string, unknown>, kind: string, id: string): void {
    if (!this.graph.isAvailable)
      throw new Error(`the mix has ended before its ${kind}Source ${id} was there`);
    // Overwriting the entry would leave the former node in the graph with no id to remove it by.
    if (sources.has(id))
      throw new Error(`There is already a ${kind}Source with the same ID: ${id}`);
  }

  /**
   * Adds the node to the graph but not to a map, which is left to the caller. Without a media
   * track it throws before the graph is changed.
   */
  private addCapture(track: LocalVideoTrack, layout: MixLayout, defaultFit: FillMode): Capture {
    if (!track.mediaTrack) throw new Error("no mediaTrack, add cameraSource failed");

    const node = this.createCaptureNode(track.mediaTrack, track.settings);
    return { ...this.graph.add(node, layout, defaultFit), track, hasEnded: false };
  }

  private createCaptureNode(track: MediaStreamTrack, { width, height }: Size): ImageSourceNode {
    const node = createPictureSource(this.graph.context, track, "mixNodeSource");
    // Only setFpsAuto turns this on, for the one capture that it picks.
    node.shouldUpdate = false;
    node.resize(width, height);
    return node;
  }

  private removeCapture(captures: Map<string, Capture>, id: string): void {
    const capture = captures.get(id);
    if (!capture) return;

    capture.forget?.();
    capture.track.close();
    this.removeSource(captures, id);
    // Runs after the capture has left the map, so that it cannot be picked again.
    this.setFpsAuto();
  }

  private addElement(
    image: HTMLImageElement | HTMLVideoElement,
    { width, height }: Size,
    layout: MixLayout,
  ): MixSource<ImageSourceNode> {
    // The size is set by hand below and in the update methods, so the node is told not to follow
    // the element.
    const node = this.graph.context.createVideoImageSource(image, { autoResize: false });
    node.resize(width, height);
    return this.graph.add(node, layout, "contain");
  }

  private changeLayout(sources: ReadonlyMap<string, MixSource>, id: string, layout: MixLayout) {
    const source = sources.get(id);
    if (source) this.graph.changeLayout(source, layout);
  }

  private removeSource(sources: Map<string, MixSource<VideoNode>>, id: string): void {
    const source = sources.get(id);
    if (source) this.graph.remove(source);
    sources.delete(id);
  }

  /**
   * The camera keeps its place in the mix and only loses its claim to the pace. With cameras at 30
   * and 15, losing the first lets the second set it; losing both brings in the timer. Several
   * sources may use the same device, so the loop goes through them all.
   */
  private handleCameraRemoved({ deviceId }: DeviceRecord): void {
    for (const camera of this.cameras.values())
      if (camera.track.deviceId === deviceId) camera.hasEnded = true;
    this.setFpsAuto();
  }
}

function listTracks(captures: ReadonlyMap<string, Capture>): ReadonlyMap<string, LocalVideoTrack> {
  return new Map([...captures].map(([id, { track }]) => [id, track]));
}

/**
 * Both values are 0 until the video's metadata has loaded, so the element must have come that far.
 */
function getVideoSize({ videoWidth, videoHeight }: HTMLVideoElement): Size {
  return { width: videoWidth, height: videoHeight };
}

/**
 * Lets go of both kinds of input, a URL in src and a stream in srcObject, and takes the element
 * out of the page. A node that holds no video is left alone.
 */
function stopVideo({ image: video }: ImageSourceNode): void {
  if (!(video instanceof HTMLVideoElement)) return;

  video.pause();
  video.removeAttribute("src");
  video.srcObject = null;
  video.remove();
}
