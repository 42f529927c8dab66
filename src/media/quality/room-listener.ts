import { INNER_EVENT, innerEmitter, type InnerEvents } from "../base/internal-events.ts";
import { loggerManager } from "../base/reports/logger.ts";
import type { Room } from "../room/room.ts";

/** What the event of that name tells. */
export type Contents<Name extends keyof typeof INNER_EVENT> =
  InnerEvents[(typeof INNER_EVENT)[Name]][0];

type EventName = {
  [Name in keyof InnerEvents]: InnerEvents[Name] extends [object] ? Name : never;
}[keyof InnerEvents];

type Handler<Name extends EventName> = (event: InnerEvents[Name][0]) => void;

/** Hears what the page's bus tells of one room. An error of the owner ends up in the log and nowhere else. */
export class RoomListener {
  private readonly removals: (() => void)[] = [];

  /** The handlers are methods of the owner. */
  constructor(private readonly owner: { readonly room: Room }) {}

  on<Name extends EventName>(event: Name, handler: Handler<Name>): this {
    return this.listen(event, handler, (contents) => findRoom(contents) === this.owner.room);
  }

  /** For tracks that belong to no room yet. */
  onAnyRoom<Name extends EventName>(event: Name, handler: Handler<Name>): this {
    return this.listen(event, handler, () => true);
  }

  close(): void {
    for (const remove of this.removals) remove();
    this.removals.length = 0;
  }

  private listen<Name extends EventName>(
    event: Name,
    handler: Handler<Name>,
    isWanted: (contents: object) => boolean,
  ): this {
    const listener = (...[contents]: InnerEvents[Name]) => {
      if (!isWanted(contents)) return;
      try {
        handler.call(this.owner, contents);
      } catch (error) {
        loggerManager.error(`${handler.name}() error observed`, error);
      }
    };
    innerEmitter.on(event, listener);
    this.removals.push(() => innerEmitter.off(event, listener));
    return this;
  }
}

function findRoom(contents: { room?: Room; track?: { room?: Room } }): Room | undefined {
  return contents.room ?? contents.track?.room;
}
