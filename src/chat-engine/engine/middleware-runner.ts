/** For programs that build on the engine: nothing in the app itself runs such a chain. */

type MiddlewareStep<Argument> = (argument: Argument, next: () => unknown) => unknown;

/** Runs a chain of steps, each of which decides whether the next one runs. */
export class MiddlewareRunner<Argument = unknown> {
  private readonly cache: MiddlewareStep<Argument>[] = [];

  /** Answers the runner, so that calls chain. */
  use(step: MiddlewareStep<Argument>): this {
    if (typeof step === "function") this.cache.push(step);
    else console.error("middleware must be a function");
    return this;
  }

  run(argument: Argument): unknown {
    const steps = this.cache.values();
    const next = (): unknown => steps.next().value?.(argument, next);
    return next();
  }
}
