/*
 * Keeps the list of sources and carries a change to three places in a fixed order: first the
 * mixer, then the own map, then the preview, so a source that the mixer refuses is not stored. The
 * public methods wait in one queue, and each builds its list from what the one before has settled.
 * What the user does in the preview comes back as designer events, which join the same queue as
 * updates and are also told to the callers. Binding the preview starts the mixer and yields the
 * track that startPublish hands on.
 */
import type { Emitter } from "#common";
import { deepClone, type MixerOptions, type MixerResult, type QVMR } from "#media";

import { ignoreAbort } from "../cloud/failures.ts";
import type { QVMRCloud } from "../cloud/qvmr-cloud.ts";
import {
  QVMRVideoFillMode,
  QVMRVideoMirrorType,
  QVMRVideoResolutionMode,
  QVMRVideoRotation,
} from "../types/enumerations.ts";
import type { MixingEvents, MixPublishParams, QVMRMediaSource } from "../types/mixing.ts";
import { QVMRRenderParams, QVMRVideoEncParam, type Rect } from "../types/records.ts";
import { QVMRVideoResolution } from "../types/video-resolution.ts";
import { type DesignerItem, QVMRMediaMixingDesigner } from "./layout-designer.ts";
import {
  getCanvas,
  getKind,
  getSize,
  type MixKind,
  scaleRect,
  toMixerItem,
  turnRect,
} from "./mixer-items.ts";

const MIXER = "VideoMixer";
const USUAL_PARAMS: MixPublishParams = {
  videoEncoderParams: new QVMRVideoEncParam(
    QVMRVideoResolution.QVMRVideoResolution_1280_720,
    QVMRVideoResolutionMode.QVMRVideoResolutionModeLandscape,
    15,
    1800,
  ),
  canvasColor: 0,
};

/** Knows the sources of the mix, and keeps the media client's mixer and the preview in step with them. */
export class MediaMixing {
  private readonly sources = new Map<string, QVMRMediaSource>();
  private selectedId: string | undefined;
  private params = USUAL_PARAMS;
  private designer: QVMRMediaMixingDesigner | undefined;
  private track: MediaStreamTrack | null = null;
  private lastOperation: Promise<unknown> = Promise.resolve();

  constructor(
    private readonly cloud: QVMRCloud,
    private readonly client: QVMR,
    /** Tells the callers what the user does. */
    private readonly events: Emitter<MixingEvents>,
  ) {}

  async bindPreviewArea(view: HTMLElement | null = null): Promise<void> {
    await this.inTurn(async () => {
      const { track } = (await this.client.startPlugin(MIXER, {
        view,
        canvasInfo: getCanvas(this.params),
        onScreenShareStop: (id: string) => this.handleScreenEnded(id),
      })) as MixerResult;
      // The mix has its track even without a view; only the designer needs one.
      this.track = track;
      if (view) this.designer = this.createDesigner(view);
    });
  }

  async addMediaSource(given: QVMRMediaSource): Promise<void> {
    await this.inTurn(async () => {
      const source = deepClone(given);
      const { id } = source;
      if (this.sources.has(id)) throw new Error("Media source already existed");
      const kind = getKind(source);
      if (!kind) throw new Error("Invalid media source");

      // The map gets the source only after this, so one that is refused leaves no trace and may be
      // added again.
      await this.send(kind, [...this.sources.values(), source], id, "Failed to add media source");
      if (source.isSelected) this.select(id);
      this.sources.set(id, source);
      // The frame goes to the new source even if isSelected is not set on it.
      this.designer?.addMedia({ ...toDesignerItem(source), isSelected: true });
    });
  }

  async updateMediaSource(source: QVMRMediaSource): Promise<void> {
    await this.inTurn(() => this.update(source));
  }

  async removeMediaSource({ id }: QVMRMediaSource): Promise<void> {
    await this.inTurn(async () => {
      const source = this.sources.get(id);
      if (!source) throw new Error("Not existing media source to remove");

      // Removing means sending the list of its kind without it.
      const others = [...this.sources.values()].filter((other) => other !== source);
      await this.send(getKind(source)!, others);
      this.forget(id);
    });
  }

  async startPublish(): Promise<void> {
    await this.inTurn(async () => {
      const { cloud } = this;
      await cloud.setLocalRenderParams(
        new QVMRRenderParams(
          QVMRVideoRotation.QVMRVideoRotation0,
          QVMRVideoFillMode.QVMRVideoFillMode_Fit,
          QVMRVideoMirrorType.QVMRVideoMirrorType_Disable,
        ),
      );
      await cloud._startPublishVideoTrack({ videoTrack: this.track ?? undefined });
    });
  }

  async stopPublish(): Promise<void> {
    await this.inTurn(() => this.cloud._stopPublishVideoTrack());
  }

  /** Another resolution takes all sources along. */
  async updatePublishParams(params: MixPublishParams): Promise<void> {
    await this.inTurn(async () => {
      const canvasInfo = getCanvas(params);
      const { client, cloud, events } = this;
      // Read before the params are replaced, as the sources are scaled from the old size to the
      // new one.
      const sizeBefore = getSize(this.params.videoEncoderParams.videoResolution);
      const size = getSize(params.videoEncoderParams.videoResolution);
      this.params = params;
      // Before the preview there is no canvas yet: it begins with these parameters.
      await ignoreAbort(client.updatePlugin(MIXER, { canvasInfo } satisfies MixerOptions));
      this.designer?.updateOptions(params.videoEncoderParams);
      // update writes to this map during the loop, but only under ids it already has; these keep
      // their place, so each source is visited once.
      for (const source of this.sources.values()) {
        if (!source.layout) continue;
        const rect = scaleRect(source.layout.rect, sizeBefore, size);
        const scaled = withRect(source, rect);
        // Not updateMediaSource: it would wait for its turn behind this very operation, which
        // waits for it, and neither would end.
        await this.update(scaled);
        events.emit("onSourceResized", scaled, rect);
      }
      await cloud.setVideoEncoderParam(params.videoEncoderParams);
    });
  }

  async destroy(): Promise<void> {
    await this.inTurn(async () => {
      const { track, cloud, client } = this;
      // Nobody shall look at what is left of it.
      const ends = [client.stopPlugin(MIXER)];
      // The mixer's stop has already been called; the order here is only that of the results.
      if (track) ends.unshift(cloud._stopPublishVideoTrack(track));
      // A failed end is logged and doesn't keep the track and the designer from being given up.
      for (const end of await Promise.allSettled(ends)) {
        if (end.status === "rejected") cloud._logger.error("the mix can't end:", end.reason);
      }
      this.track = null;
      this.designer?.destroy();
      this.designer = undefined;
    });
  }

  /** Each operation finds the sources as the one before has left them. */
  private async inTurn(operation: () => Promise<void>): Promise<void> {
    const previous = this.lastOperation;
    // allSettled also goes on after a failure, so a failed operation doesn't block the next, and
    // each caller gets only the error of its own.
    const turn = Promise.allSettled([previous]).then(operation);
    // Replaced before the first await, so operations run in the order of their calls.
    this.lastOperation = turn;
    await turn;
  }

  private async update(given: QVMRMediaSource): Promise<void> {
    const { id } = given;
    const known = this.sources.get(id);
    if (!known) throw new Error("Not existing media source to update");

    // Fields are replaced whole: a layout with nothing but a rect would drop the known rotation,
    // which is why withRect carries the other fields along.
    const source: QVMRMediaSource = { ...known, ...deepClone(given) };
    if (given.isSelected) this.select(id);
    else if (id === this.selectedId) this.selectedId = undefined;
    // Built after select, so the list already shows the previous choice as unselected.
    const sources = [...this.sources.values()].map((each) => (each.id === id ? source : each));
    await this.send(getKind(known)!, sources, id, "Failed to update media source");
    this.sources.set(id, source);
    this.designer?.updateMedia(toDesignerItem(source));
  }

  /** The mixer takes the whole list of a kind. It refuses single sources without failing. */
  private async send(
    kind: MixKind,
    sources: readonly QVMRMediaSource[],
    id?: string,
    failure?: string,
  ): Promise<void> {
    const items = sources.filter((source) => getKind(source) === kind).map(toMixerItem);
    const { result } = (await this.client.updatePlugin(MIXER, {
      [kind]: items,
    })) as MixerResult;
    // Only the source in question counts here; refusals of others in the same list are passed
    // over.
    const refusal = result.failedDetails.find((detail) => detail.id === id);
    if (refusal) throw new Error(failure, { cause: refusal.error });
  }

  private select(id: string): void {
    const previous = this.selectedId === undefined ? undefined : this.sources.get(this.selectedId);
    this.selectedId = id;
    // Choosing the same source again leaves nothing to unselect.
    if (!previous || previous.id === id) return;

    const unselected = { ...previous, isSelected: false };
    this.sources.set(previous.id, unselected);
    this.designer?.updateMedia(toDesignerItem(unselected));
  }

  private forget(id: string): void {
    this.sources.delete(id);
    if (id === this.selectedId) this.selectedId = undefined;
    this.designer?.removeMedia(id);
  }

  private createDesigner(view: HTMLElement): QVMRMediaMixingDesigner {
    const { videoEncoderParams } = this.params;
    const designer = new QVMRMediaMixingDesigner({
      ...videoEncoderParams,
      view,
      canExceedContainer: true,
    });
    designer.on("onSourceSelected", (item) => this.handleSelection(item));
    designer.on("onSourceMoved", ({ origin }, box) => {
      // The designer knows the box as it lies on the canvas, so the rotation is applied again on
      // the way back to the layout.
      const rect = turnRect(box, origin.layout?.rotation);
      this.follow(origin, rect);
      this.events.emit("onSourceMoved", origin, rect);
    });
    designer.on("onSourceResized", ({ origin }, box) => {
      this.follow(origin, turnRect(box, origin.layout?.rotation));
      this.events.emit("onSourceResized", origin, box);
    });
    designer.on("onRightButtonClicked", (item) =>
      this.events.emit("onRightButtonClicked", item?.origin),
    );
    return designer;
  }

  private async handleSelection(item: DesignerItem | null): Promise<void> {
    const { events } = this;
    if (item) {
      // A click where only the selected source lies chooses it again, as (0 + 1) % 1 is 0; that
      // needs no update.
      if (item.id === this.selectedId) return;
      // Not awaited: callers hear of the choice at once, while an unselection is told only after
      // its update has worked.
      this.updateLater({ ...item.origin, isSelected: true });
      events.emit("onSourceSelected", item.origin);
      return;
    }

    const selected = this.selectedId === undefined ? undefined : this.sources.get(this.selectedId);
    try {
      if (selected) await this.updateMediaSource({ ...selected, isSelected: false });
      events.emit("onSourceSelected", null);
    } catch (error) {
      this.cloud._logger.warn("can't unselect a source:", error);
    }
  }

  /** The source goes where the user has dragged it, and is as selected as before. */
  private follow(source: QVMRMediaSource, rect: Rect): void {
    this.updateLater({ ...withRect(source, rect), isSelected: source.id === this.selectedId });
  }

  /**
   * Nobody waits for these updates, so a failure ends here as a warning, such as when the source
   * was removed while its update was still queued.
   */
  private updateLater(source: QVMRMediaSource): void {
    this.updateMediaSource(source).catch((error: unknown) =>
      this.cloud._logger.warn("a source does not follow the preview:", error),
    );
  }

  /** The mixer has removed it already. */
  private handleScreenEnded(id: string): void {
    // Looked up first, since forget deletes it; callers get null for an unknown id.
    const source = this.sources.get(id) ?? null;
    this.forget(id);
    this.events.emit("onSourceDisconnected", source);
  }
}

function withRect(source: QVMRMediaSource, rect: Rect): QVMRMediaSource {
  // A source without a layout gets one that holds just the rect.
  return { ...source, layout: { ...source.layout, rect } };
}

function toDesignerItem(source: QVMRMediaSource): DesignerItem {
  // The preview gets the rect as the rotation lays it on the canvas; origin keeps the source's
  // own.
  const { id, layout, isSelected = false } = source;
  return { id, isSelected, rect: turnRect(layout?.rect, layout?.rotation), origin: source };
}
