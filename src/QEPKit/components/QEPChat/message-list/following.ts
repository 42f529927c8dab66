import type { JumpTarget, MessageModel } from "#chat-engine";

/** Decides whether the view goes to a new message. */
export class NewestMessage {
  private newest: MessageModel | undefined;

  /**
   * Whoever reads older messages stays there, unless the user writes something. A list that was empty opens at
   * its end. When the newest message is deleted, the one before it is no news.
   */
  handleUpdate(newest: MessageModel | undefined, isReadingOlder: boolean): boolean {
    const before = this.newest;
    this.newest = newest;
    if (!newest || newest === before) return false;
    if (!before) return true;

    return !before.isDeleted && (!isReadingOlder || newest.flow === "out");
  }
}

/** A message that the user wants to see, until the list holds it. */
export class PendingJump {
  private target: JumpTarget | undefined;
  /** The list has been emptied for the messages around the target. */
  private isListRenewed = false;

  get isPending(): boolean {
    return this.target !== undefined;
  }

  /** Answers the target when the list holds it already. */
  aimAt(
    target: JumpTarget | undefined,
    list: readonly MessageModel[] = [],
  ): MessageModel | undefined {
    const found = target && findShown(list, target);
    this.target = found ? undefined : target;
    this.isListRenewed = false;
    return found;
  }

  /** Answers the message once it is there. It may have been deleted: what was loaded around it then ends the jump. */
  handleUpdate(list: readonly MessageModel[]): MessageModel | undefined {
    const { target } = this;
    if (!target) return undefined;

    const found = findShown(list, target);
    if (found || (this.isListRenewed && list.length > 0)) this.aimAt(undefined);
    else if (list.length === 0) this.isListRenewed = true;
    return found;
  }
}

function findShown(
  list: readonly MessageModel[],
  target: Pick<JumpTarget, "ID">,
): MessageModel | undefined {
  return list.find(({ ID, isDeleted }) => ID === target.ID && !isDeleted);
}
