/** The local service: accounts, messaging, file storage and media on one machine. */
import { startService } from "./service.ts";
import { areCallsCutOff, readSettings } from "./settings.ts";
import { StartProblem } from "./start-problem.ts";

try {
  const settings = readSettings(process.env);
  const service = await startService(settings);
  console.log(`Zorvik is ready: http://localhost:${service.port}`);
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
