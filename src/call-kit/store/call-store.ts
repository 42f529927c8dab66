import { createTranslate, preferredLanguage } from "../languages/text-lookup.ts";
import { type CallState, type CallStoreKey, createCallState } from "./call-state.ts";

/** The call kit has this one store. */
type StoreName = "call";

export type CallWatchers = { readonly [Key in CallStoreKey]?: (value: CallState[Key]) => void };

interface WatchOptions {
  /** Who is called at once with the current value: this watcher alone, or all of the key. */
  readonly notifyRangeWhenWatch?: "myself" | "all";
}

type Watcher = (value: unknown) => void;

/**
 * The state of the call. The call service writes it, the call screens watch it.
 *
 * Watchers run before the update returns. Writing the same text, number or boolean again tells nobody;
 * records and lists are told each time.
 */
export class CallStore {
  private static instance: CallStore | undefined;

  private state = this.createDefaults();
  private readonly previous = this.createDefaults();
  private readonly watchers = new Map<string, Set<Watcher>>();

  static getInstance(): CallStore {
    return (this.instance ??= new CallStore());
  }

  update<Key extends CallStoreKey>(store: StoreName, key: Key, value: CallState[Key]): void {
    const isPlain = ["string", "number", "boolean"].includes(typeof value);
    if (isPlain && value === this.state[key]) return;

    if (key === "callTips") this.previous.callTips = this.state.callTips;
    this.state[key] = value;
    this.notify(store, key);
  }

  /** In the order of the record: watchers of earlier keys run before later keys are stored. */
  updateStore(changes: Partial<CallState>, store: StoreName = "call"): void {
    for (const [key, value] of Object.entries(changes)) {
      this.update(store, key as CallStoreKey, value as never);
    }
  }

  getData(store: StoreName): Readonly<CallState>;
  getData<Key extends CallStoreKey>(store: StoreName, key: Key): CallState[Key];
  getData(_store: StoreName, key?: CallStoreKey): unknown {
    return key ? this.state[key] : this.state;
  }

  /** Only tips have a previous value; other keys answer their default. */
  getPrevData(store: StoreName): Readonly<CallState>;
  getPrevData<Key extends CallStoreKey>(store: StoreName, key: Key): CallState[Key];
  getPrevData(_store: StoreName, key?: CallStoreKey): unknown {
    return key ? this.previous[key] : this.previous;
  }

  watch(store: StoreName, watchers: CallWatchers, { notifyRangeWhenWatch }: WatchOptions = {}) {
    for (const [key, watcher] of entriesOf(watchers)) {
      const known = this.watchers.get(key);
      if (known) known.add(watcher);
      else this.watchers.set(key, new Set([watcher]));

      if (notifyRangeWhenWatch === "myself") watcher(this.state[key]);
      if (notifyRangeWhenWatch === "all") this.notify(store, key);
    }
  }

  unwatch(_store: StoreName, watchers: CallWatchers): void {
    for (const [key, watcher] of entriesOf(watchers)) this.watchers.get(key)?.delete(watcher);
  }

  notify(_store: StoreName, key: CallStoreKey): void {
    for (const watcher of this.watchers.get(key) ?? []) watcher(this.state[key]);
  }

  /** Puts the keys, or all when none is named, back to their defaults. */
  reset(store: StoreName, keys: readonly CallStoreKey[] = [], shouldNotify = false): void {
    const defaults = this.createDefaults();
    const resetKeys = keys.length > 0 ? keys : (Object.keys(defaults) as CallStoreKey[]);
    const changes = Object.fromEntries(resetKeys.map((key) => [key, defaults[key]]));
    this.state = { ...this.state, ...changes };
    if (!shouldNotify) return;

    for (const key of resetKeys) this.notify(store, key);
  }

  private createDefaults(): CallState {
    return createCallState(
      preferredLanguage(),
      createTranslate(() => this.state.language),
    );
  }
}

function entriesOf(watchers: CallWatchers): [CallStoreKey, Watcher][] {
  return Object.entries(watchers) as [CallStoreKey, Watcher][];
}
