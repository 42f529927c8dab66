import type { MessageModel } from "#chat-engine";

/** One message in one state. A change of the message, or of what stands before it, gives a new record. */
export interface ShownMessage {
  readonly model: MessageModel;
  readonly revision: number;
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
  /** By the message that a block begins with. It goes on beginning one, whatever is put in front of it. */
  private readonly blocks = new WeakMap<MessageModel, MessageBlock>();
  private readonly shown = new WeakMap<MessageModel, ShownMessage>();
  private lastKey = 0;

  /** Deleted messages are left out, and have no time that a later one could be compared with. */
  update(list: readonly MessageModel[]): readonly MessageBlock[] {
    const blocks: MessageBlock[] = [];
    let start = 0;
    let previousTime = 0;
    let keyOfDeleted: number | undefined;

    while (start < list.length) {
      const first = list[start];
      if (first.isDeleted) {
        // The message behind it begins the block from now on.
        keyOfDeleted = this.blocks.get(first)?.key ?? keyOfDeleted;
        this.blocks.delete(first);
        start += 1;
        continue;
      }
      const { block, end } =
        this.findUnchanged(list, start, previousTime) ??
        this.arrange(list, start, previousTime, keyOfDeleted);
      blocks.push(block);
      start = end;
      previousTime = block.messages.at(-1)?.model.time ?? 0;
      keyOfDeleted = undefined;
    }
    return blocks;
  }

  /** With thousands of messages almost all blocks end here, so it makes nothing and looks nothing up. */
  private findUnchanged(list: readonly MessageModel[], start: number, previousTime: number) {
    const block = this.blocks.get(list[start]);
    if (!block || block.messages[0].previousTime !== previousTime) return undefined;

    let end = start;
    for (const { model, revision } of block.messages) {
      if (list[end] !== model || model.revision !== revision) return undefined;
      end += 1;
    }
    return this.isEnd(list, end, block.messages) ? { block, end } : undefined;
  }

  private arrange(
    list: readonly MessageModel[],
    start: number,
    previousTime: number,
    keyOfDeleted: number | undefined,
  ) {
    const known = this.blocks.get(list[start]);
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
    this.blocks.set(list[start], block);
    return { block, end };
  }

  private isEnd(
    list: readonly MessageModel[],
    end: number,
    messages: readonly ShownMessage[],
  ): boolean {
    const isFull = messages.length === MOST_MESSAGES_PER_BLOCK;
    return isFull || end === list.length || this.blocks.has(list[end]);
  }

  private take(model: MessageModel, previousTime: number): ShownMessage {
    const { revision } = model;
    const known = this.shown.get(model);
    if (known?.revision === revision && known.previousTime === previousTime) return known;

    const shown = { model, revision, previousTime };
    this.shown.set(model, shown);
    return shown;
  }
}
