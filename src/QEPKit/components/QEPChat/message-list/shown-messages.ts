import type { MessageModel } from "#chat-engine";

/** One message in one state. A change of the message, or of what stands before it, gives a new record. */
export interface ShownMessage {
  readonly model: MessageModel;
  /** When the message before was written, in seconds; 0 for the first. */
  readonly previousTime: number;
}

/** A run of messages that is drawn, measured and left out of sight together. */
export interface MessageBlock {
  readonly key: number;
  readonly messages: readonly ShownMessage[];
}

const MOST_MESSAGES_PER_BLOCK = 64;

/**
 * Arranges the open conversation's messages for drawing. Blocks and messages that have not changed stay the
 * same records, so that a screen which compares them draws only what is new.
 */
export class ShownMessages {
  private blocks: readonly MessageBlock[] = [];
  /** Where each block ends in the list. */
  private ends: readonly number[] = [];
  /** The list at the last update. */
  private models: readonly MessageModel[] = [];

  /** By the message that a block begins with. It goes on beginning one, whatever is put in front of it. */
  private readonly blocksByFirst = new WeakMap<MessageModel, MessageBlock>();
  private readonly shown = new WeakMap<MessageModel, ShownMessage>();
  private lastKey = 0;

  /** Deleted messages are left out, and have no time that a later one could be compared with. */
  update(
    list: readonly MessageModel[],
    changed: ReadonlySet<MessageModel>,
  ): readonly MessageBlock[] {
    for (const model of changed) this.shown.delete(model);
    const unchangedCount = this.countUnchanged(list, changed);
    if (unchangedCount === list.length && unchangedCount === this.models.length) return this.blocks;

    // The last block before a change can take in what follows.
    const keptCount = this.ends.filter((end) => end < unchangedCount).length;
    const blocks = this.blocks.slice(0, keptCount);
    const ends = this.ends.slice(0, keptCount);
    let start = ends.at(-1) ?? 0;
    let previousTime = blocks.at(-1)?.messages.at(-1)?.model.time ?? 0;
    let keyOfDeleted: number | undefined;

    while (start < list.length) {
      const first = list[start];
      if (first.isDeleted) {
        // The message behind it begins the block from now on.
        keyOfDeleted = this.blocksByFirst.get(first)?.key ?? keyOfDeleted;
        this.blocksByFirst.delete(first);
        start += 1;
        continue;
      }
      const { block, end } = this.arrange(list, start, previousTime, keyOfDeleted);
      blocks.push(block);
      ends.push(end);
      start = end;
      previousTime = block.messages.at(-1)?.model.time ?? 0;
      keyOfDeleted = undefined;
    }

    this.models = [...list];
    this.blocks = blocks;
    this.ends = ends;
    return blocks;
  }

  /** At the beginning of the list. With thousands of messages a look into each one would take too long. */
  private countUnchanged(
    list: readonly MessageModel[],
    changed: ReadonlySet<MessageModel>,
  ): number {
    let count = 0;
    while (count < list.length && list[count] === this.models[count]) count += 1;
    for (const model of changed) {
      const index = list.lastIndexOf(model);
      if (index >= 0) count = Math.min(count, index);
    }
    return count;
  }

  private arrange(
    list: readonly MessageModel[],
    start: number,
    previousTime: number,
    keyOfDeleted: number | undefined,
  ) {
    const known = this.blocksByFirst.get(list[start]);
    const messages: ShownMessage[] = [];
    let end = start;
    let timeBefore = previousTime;
    do {
      const model = list[end];
      end += 1;
      if (model.isDeleted) continue;
      messages.push(this.take(model, timeBefore));
      timeBefore = model.time;
    } while (!this.isEnd(list, end, messages));

    const isSame =
      known?.messages.length === messages.length &&
      messages.every((shown, index) => shown === known.messages[index]);
    const key = known?.key ?? keyOfDeleted ?? ++this.lastKey;
    const block = isSame ? known : { key, messages };
    this.blocksByFirst.set(list[start], block);
    return { block, end };
  }

  private isEnd(
    list: readonly MessageModel[],
    end: number,
    messages: readonly ShownMessage[],
  ): boolean {
    const isFull = messages.length === MOST_MESSAGES_PER_BLOCK;
    return isFull || end === list.length || this.blocksByFirst.has(list[end]);
  }

  private take(model: MessageModel, previousTime: number): ShownMessage {
    const known = this.shown.get(model);
    if (known?.previousTime === previousTime) return known;

    const shown = { model, previousTime };
    this.shown.set(model, shown);
    return shown;
  }
}
