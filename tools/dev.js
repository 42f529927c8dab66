/** npm run dev: the page with changes shown at once, beside a service that starts again when its code changes. */
import { spawn } from "node:child_process";

import { installPackages } from "./install-packages.js";

await installPackages();

const { createBuilder, createServer } = await import("vite");
const builder = await createBuilder({
  logLevel: "warn",
  environments: { service: { build: { watch: {} } } },
});
await builder.build(builder.environments.service);
const service = spawn(process.execPath, ["--watch", "dist/service/index.js"], { stdio: "inherit" });
process.on("exit", () => service.kill());

const server = await createServer();
await server.listen();
server.printUrls();
