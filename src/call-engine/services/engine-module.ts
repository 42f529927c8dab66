import type { CallEngineModule } from "../module.ts";

let shared: CallEngineModule | undefined;

/** The services belong to the page's one engine: they find its module here. */
export function getEngineModule(): CallEngineModule {
  if (!shared) throw new Error("The call core has not been started");
  return shared;
}

export function setEngineModule(module: CallEngineModule): void {
  shared = module;
}
