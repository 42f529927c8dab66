import { BASE_DOC_URL } from "../../base/settings.ts";

/** Gives every object of the class methods that say where the static ones are. */
export function guardStaticMethods(
  owner: { readonly name: string; readonly prototype: object },
  names: readonly string[],
): void {
  for (const name of names) {
    Object.defineProperty(owner.prototype, name, {
      configurable: true,
      value(this: { _log?: Pick<Console, "warn"> }) {
        const log = this._log ?? console;
        log.warn(
          `"${name}" is a static method. Use QVMR.${name}() instead. See: ${BASE_DOC_URL}/en/QVMR.html#.${name}`,
        );
      },
    });
  }
}
