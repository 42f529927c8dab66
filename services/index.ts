/** The local service: accounts, messaging, file storage and media on one machine. */
import { startService } from "./service.ts";
import { readSettings } from "./settings.ts";

const settings = readSettings(process.env);
const service = await startService(settings);
console.log(`Zorvik is ready: http://localhost:${service.port}`);

for (const signal of ["SIGINT", "SIGTERM"] as const) {
  process.once(signal, async () => {
    await service.stop();
    process.exit();
  });
}
