export type Method<Owner, Arguments extends unknown[], Result = unknown> = (
  this: Owner,
  ...args: Arguments
) => Result;

/** Answers the method that takes the place of the given one and runs it in its own time. */
export type MethodWrapper<Owner, Arguments extends unknown[]> = (
  name: string,
  method: Method<Owner, Arguments>,
) => Method<Owner, Arguments>;

/** By the name of a method, what stands around it: the first sees a call first. */
export type WrapperTable<Owner> = {
  readonly [Name in keyof Owner]?: Owner[Name] extends (...args: infer Arguments) => unknown
    ? readonly MethodWrapper<Owner, Arguments>[]
    : never;
};

/** Wraps the methods of all objects with this prototype. */
export function wrapMethods<Owner extends object>(
  prototype: Owner,
  table: WrapperTable<Owner>,
): void {
  const entries = Object.entries(table) as [string, readonly MethodWrapper<Owner, unknown[]>[]][];
  for (const [name, wrappers] of entries) {
    const method = Reflect.get(prototype, name) as Method<Owner, unknown[]>;
    Object.defineProperty(prototype, name, {
      configurable: true,
      writable: true,
      value: wrappers.reduceRight((wrapped, wrap) => wrap(name, wrapped), method),
    });
  }
}
