/**
 * One part of the chat's state. `Changes` names the keys whose update takes another form than the value
 * that is kept, such as a list of changes to a map.
 */
export class SubStore<State extends object, Changes extends object = object> {
  private values: State;

  /** Each call must make new lists, maps and records, so that a change never reaches the defaults. */
  constructor(private readonly makeDefaults: () => State) {
    this.values = makeDefaults();
  }

  update<Key extends keyof State>(key: Key, value: UpdateValue<State, Changes, Key>): void {
    this.values[key] = value as State[Key];
  }

  getData<Key extends keyof State>(key: Key): State[Key] {
    return this.values[key];
  }

  getKeys(): (keyof State & string)[] {
    return Object.keys(this.values) as (keyof State & string)[];
  }

  /** A key without a default, such as a screen's own, loses its value. */
  reset(keys: readonly (keyof State)[]): void {
    const defaults = this.makeDefaults();
    for (const key of keys) this.values[key] = defaults[key];
  }
}

export type UpdateValue<State, Changes, Key extends keyof State> = Key extends keyof Changes
  ? Changes[Key]
  : State[Key];
