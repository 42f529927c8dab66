/** The local service: accounts, messaging, file storage and media on one machine. */
import { join } from "node:path";
import { startService } from "./service.ts";
import { areCallsCutOff, readSettings } from "./settings.ts";
import { StartProblem } from "./start-problem.ts";

try {
  // Built, this file lies in dist/service.
  const settings = readSettings(process.env, join(import.meta.dirname, "../.."));
  const service = await startService(settings);
  console.log(`Zorvik is ready: ${service.address}`);
  if (areCallsCutOff(settings)) {
    console.log(
      "Calls have sound and picture on this machine alone. MEDIA_HOST=0.0.0.0 lets others hear and see.",
    );
  }
  service.prepareCalls();

  let stopping: Promise<void> | undefined;
  for (const signal of ["SIGINT", "SIGTERM"] as const) {
    // A terminal and npm may both send one. The second must not cut off what the first began.
    process.on(signal, () => {
      stopping ??= service.stop().then(() => process.exit());
    });
  }
} catch (error) {
  console.error("Zorvik can't start.", error instanceof StartProblem ? error.message : error);
  process.exit(1);
}
