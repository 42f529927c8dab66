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

const MOST_MESSAGES_PER_BLOCK = 32;

/**
 * Arranges the open conversation's messages for drawing. Blocks and messages that have not changed stay the
 * same records, so that a screen which compares them draws only what is new.
 */
export class ShownMessages {
  private blocks: readonly MessageBlock[] = [];
  private readonly shown = new WeakMap<MessageModel, ShownMessage>();
  /** The messages that a block begins with. They keep it, whatever is put in front of them. */
  private readonly blockKeys = new WeakMap<MessageModel, number>();
  private lastBlockKey = 0;

  /** Deleted messages are left out, and have no time that a later one could be compared with. */
  update(list: readonly MessageModel[]): readonly MessageBlock[] {
    const blocks: { key: number; messages: ShownMessage[] }[] = [];
    let inheritedKey: number | undefined;
    let previousTime = 0;

    for (const model of list) {
      const key = this.blockKeys.get(model) ?? inheritedKey;
      if (model.isDeleted) {
        this.blockKeys.delete(model);
        inheritedKey = key;
        continue;
      }
      const block = blocks.at(-1);
      if (!block || key !== undefined || block.messages.length === MOST_MESSAGES_PER_BLOCK) {
        blocks.push(this.startBlock(model, key));
        inheritedKey = undefined;
      }
      blocks.at(-1)?.messages.push(this.take(model, previousTime));
      previousTime = model.time;
    }
    this.blocks = this.keepUnchanged(blocks);
    return this.blocks;
  }

  private startBlock(model: MessageModel, key = ++this.lastBlockKey) {
    this.blockKeys.set(model, key);
    return { key, messages: [] as ShownMessage[] };
  }

  private take(model: MessageModel, previousTime: number): ShownMessage {
    const { revision } = model;
    const known = this.shown.get(model);
    if (known?.revision === revision && known.previousTime === previousTime) return known;

    const shown = { model, revision, previousTime };
    this.shown.set(model, shown);
    return shown;
  }

  private keepUnchanged(blocks: readonly MessageBlock[]): readonly MessageBlock[] {
    const known = new Map(this.blocks.map((block) => [block.key, block]));
    return blocks.map((block) => {
      const before = known.get(block.key);
      return before && isSame(before.messages, block.messages) ? before : block;
    });
  }
}

function isSame(first: readonly ShownMessage[], second: readonly ShownMessage[]): boolean {
  return first.length === second.length && first.every((shown, index) => shown === second[index]);
}
