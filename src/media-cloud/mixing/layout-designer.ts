/*
 * Lays a frame over the chosen source in the preview of a mix and turns pointer input into events
 * for the owner. Sources are kept in canvas pixels, while the frame and the pointer use pixels of
 * the page; the scale and offset that arrange computes convert between them in both directions. A
 * drag is only emitted as a wish: the rect changes once the owner calls updateMedia with a new
 * one. The owner's calls mark a source silently, whereas a user's choice also emits
 * onSourceSelected.
 */
import { Emitter } from "#common";

import type { QVMRVideoResolutionMode } from "../types/enumerations.ts";
import type { QVMRMediaSource } from "../types/mixing.ts";
import type { Rect } from "../types/records.ts";
import {
  orientSize,
  type QVMRVideoResolution,
  sizeOfResolution,
} from "../types/video-resolution.ts";
import { Movable } from "./movable.ts";
import { followPointer, isDrag } from "./pointer-gestures.ts";
import { Resizable } from "./resizable.ts";

/** One source as it lies on the canvas. */
export interface DesignerItem {
  readonly id: string;
  /** In pixels of the canvas. */
  readonly rect: Rect;
  readonly isSelected: boolean;
  /**
   * Goes back to the owner with the item in each event, so it needn't look the source up.
   */
  readonly origin: QVMRMediaSource;
}

export interface CanvasOptions {
  readonly videoResolution: QVMRVideoResolution;
  readonly resMode: QVMRVideoResolutionMode;
}

interface DesignerOptions extends CanvasOptions {
  /** Where the mix is played. */
  readonly view: HTMLElement;
  readonly canExceedContainer?: boolean;
}

type DesignerEvents = {
  onSourceSelected: [item: DesignerItem | null];
  onSourceMoved: [item: DesignerItem, rect: Rect];
  onSourceResized: [item: DesignerItem, rect: Rect];
  onRightButtonClicked: [item: DesignerItem | undefined];
};

const USUAL_CANVAS = { width: 640, height: 360 };
/** A source that comes so close to a side of the canvas goes there, in pixels of the page. */
const SNAP_DISTANCE = 10;
const RIGHT_BUTTON = 2;

/**
 * Lets the user choose, move and resize the sources in the preview of a mix. It changes none of them: its owner
 * hears what the user wants, and tells it what came of that.
 */
export class QVMRMediaMixingDesigner extends Emitter<DesignerEvents> {
  /** The newest first: it lies on top for clicks. */
  private items: readonly DesignerItem[] = [];
  private selectedId: string | undefined;
  private canvas = USUAL_CANVAS;
  /** How the canvas lies in the view, which it covers. */
  private preview = { scale: 1, left: 0, top: 0 };

  private readonly view: HTMLElement;
  private readonly overlay = document.createElement("div");
  private readonly movable: Movable;
  private readonly resizable: Resizable;
  private readonly sizeObserver = new ResizeObserver(() => this.arrange());
  /**
   * Passed whole as listener options: addEventListener reads its signal, so one abort removes both
   * listeners.
   */
  private readonly listening = new AbortController();

  constructor({ view, canExceedContainer, ...canvas }: DesignerOptions) {
    super();
    this.view = view;
    Object.assign(view.style, { position: "relative", touchAction: "none", userSelect: "none" });
    view.append(this.overlay);
    const { overlay, listening } = this;
    this.movable = new Movable(overlay, view, { canExceedContainer });
    this.movable.on("move", (left, top) => this.handleMove(left, top));
    this.resizable = new Resizable(overlay, view, {
      canExceedContainer,
      keepRatio: true,
      stopPropagation: true,
    });
    this.resizable.on("resize", (...box) => this.handleResize(...box));

    this.updateOptions(canvas);
    this.sizeObserver.observe(view);
    // On the document, since a press outside the view has to clear the choice, too.
    document.addEventListener("pointerdown", (press) => this.handlePress(press), listening);
    view.addEventListener("contextmenu", (event) => this.handleContextMenu(event), listening);
  }

  addMedia(item: DesignerItem): void {
    this.items = [item, ...this.items];
    if (item.isSelected) this.mark(item.id);
  }

  updateMedia(item: DesignerItem): void {
    if (!this.items.some(({ id }) => id === item.id)) return;

    this.items = this.items.map((known) => (known.id === item.id ? item : known));
    // For the source already framed this redraws the frame at its new rect.
    if (item.isSelected) this.mark(item.id);
  }

  removeMedia(removedId: string): void {
    this.items = this.items.filter(({ id }) => id !== removedId);
    if (removedId === this.selectedId) this.mark(undefined);
  }

  updateOptions({ videoResolution, resMode }: CanvasOptions): void {
    const size = orientSize(sizeOfResolution(videoResolution), resMode);
    // arrange divides by this size, so one without a width falls back to the usual canvas.
    this.canvas = size.width > 0 ? size : USUAL_CANVAS;
    this.arrange();
  }

  destroy(): void {
    this.sizeObserver.disconnect();
    this.listening.abort();
    this.movable.destroy();
    this.resizable.destroy();
    this.overlay.remove();
    Object.assign(this.view.style, { touchAction: "", userSelect: "" });
    this.removeAllListeners();
  }

  /**
   * Looked up by id each time, because updateMedia replaces the items and a kept one would be
   * outdated.
   */
  private get selected(): DesignerItem | undefined {
    return this.items.find(({ id }) => id === this.selectedId);
  }

  private arrange(): void {
    const { clientWidth, clientHeight } = this.view;
    const { width, height } = this.canvas;
    // The larger scale covers the view, and the rest overhangs evenly. A view of 400 by 360 with a
    // canvas of 1280 by 720 gives 0.3125 and 0.5; at 0.5 the canvas is 640 wide, so left is -120
    // and top 0.
    const scale = Math.max(clientWidth / width, clientHeight / height);
    this.preview = {
      scale,
      left: (clientWidth - width * scale) / 2,
      top: (clientHeight - height * scale) / 2,
    };
    this.drawOverlay();
  }

  /** Frames the selected item. */
  private drawOverlay(): void {
    const { style } = this.overlay;
    const { selected, preview } = this;
    style.display = selected ? "block" : "none";
    if (!selected) return;

    const { left, top, right, bottom } = selected.rect;
    // With a scale of 0.5 and an offset of -120, a left of 300 lands at 30px.
    style.left = `${left * preview.scale + preview.left}px`;
    style.top = `${top * preview.scale + preview.top}px`;
    style.width = `${(right - left) * preview.scale}px`;
    style.height = `${(bottom - top) * preview.scale}px`;
  }

  private mark(id: string | undefined): void {
    this.selectedId = id;
    this.drawOverlay();
  }

  private select(item: DesignerItem | undefined): void {
    this.mark(item?.id);
    this.emit("onSourceSelected", this.selected ?? null);
  }

  private handleMove(overlayLeft: number, overlayTop: number): void {
    const { selected, preview, canvas } = this;
    if (!selected) return;

    const { scale } = preview;
    const { rect } = selected;
    // Without the offset, positions count from the canvas corner but stay in page pixels, the unit
    // of the snap distance.
    const left = overlayLeft - preview.left;
    const top = overlayTop - preview.top;
    // The size is taken from the rect, as a move reports only a position.
    const [snappedLeft, right] = snap(
      [left, left + (rect.right - rect.left) * scale],
      canvas.width * scale,
    );
    const [snappedTop, bottom] = snap(
      [top, top + (rect.bottom - rect.top) * scale],
      canvas.height * scale,
    );
    const moved = { left: snappedLeft, top: snappedTop, right, bottom };
    this.emit("onSourceMoved", selected, toCanvasPixels(moved, scale));
  }

  private handleResize(
    overlayLeft: number,
    overlayTop: number,
    width: number,
    height: number,
  ): void {
    const { selected, preview } = this;
    if (!selected) return;

    const left = overlayLeft - preview.left;
    const top = overlayTop - preview.top;
    const resized = { left, top, right: left + width, bottom: top + height };
    this.emit("onSourceResized", selected, toCanvasPixels(resized, preview.scale));
  }

  /** Clicks go through the sources that lie over each other; whoever drags takes the topmost along at once. */
  private handlePress(press: PointerEvent): void {
    const hits = this.findItemsAt(press);
    const selectedIndex = hits.findIndex(({ id }) => id === this.selectedId);
    // Decided at the press: nothing under the pointer clears the choice, and a right press on
    // unselected sources takes the topmost, so that handleContextMenu finds it.
    if (hits.length === 0 || (selectedIndex === -1 && press.button === RIGHT_BUTTON)) {
      this.select(hits[0]);
      return;
    }

    let isClick = true;
    followPointer(
      press,
      (...distance) => {
        if (!isClick || !isDrag(...distance)) return;

        isClick = false;
        if (selectedIndex !== -1) return;
        this.select(hits[0]);
        // select has just put the frame over the source, so the same press can now drag it.
        this.movable.follow(press);
      },
      () => {
        if (!isClick) return;
        // A click on unselected sources takes the topmost. A left click on a selected one goes one
        // deeper and wraps around: with three hits and the last one selected, (2 + 1) % 3 is 0.
        // Other buttons leave it selected.
        if (selectedIndex === -1) this.select(hits[0]);
        else if (press.button === 0) this.select(hits[(selectedIndex + 1) % hits.length]);
      },
    );
  }

  private findItemsAt({ target, clientX, clientY }: PointerEvent): DesignerItem[] {
    const { view, preview } = this;
    if (!view.contains(target as Node)) return [];

    const { left, top } = view.getBoundingClientRect();
    // Undoes what drawOverlay does: a pointer 30 pixels into the view, with an offset of -120 and
    // a scale of 0.5, is at 300 on the canvas.
    const x = (clientX - left - preview.left) / preview.scale;
    const y = (clientY - top - preview.top) / preview.scale;
    return this.items.filter(
      ({ rect }) => x >= rect.left && x <= rect.right && y >= rect.top && y <= rect.bottom,
    );
  }

  private handleContextMenu(event: Event): void {
    event.preventDefault();
    this.emit("onRightButtonClicked", this.selected);
  }
}

type Span = readonly [start: number, end: number];

/** Where both ends are near, the far one wins. */
function snap([start, end]: Span, size: number): Span {
  // The span keeps its length: on a canvas of 640, 9 to 209 becomes 0 to 200, and 435 to 635
  // becomes 440 to 640. At a distance of exactly 10 nothing snaps.
  const span: Span = Math.abs(start) < SNAP_DISTANCE ? [0, end - start] : [start, end];
  return Math.abs(span[1] - size) < SNAP_DISTANCE ? [span[0] + size - span[1], size] : span;
}

function toCanvasPixels({ left, top, right, bottom }: Rect, scale: number): Rect {
  const toPixel = (length: number) => Math.round(length / scale);
  return {
    left: toPixel(left),
    top: toPixel(top),
    right: toPixel(right),
    bottom: toPixel(bottom),
  };
}
