/** npm run dev: the page with changes shown at once, beside a service that starts again when its code changes. */
import "./check-node.js";

import { spawn } from "node:child_process";
import { join } from "node:path";

import { endWithParent } from "./end-with-parent.js";
import { installPackages } from "./install-packages.js";

/** Apart from the one of `npm start` and `npm test`. */
const SERVICE_FOLDER = join(import.meta.dirname, "../dist/dev-service");

endWithParent();
await installPackages();

const { createBuilder, createServer } = await import("vite");
const builder = await createBuilder({
  logLevel: "warn",
  environments: { service: { build: { watch: {}, outDir: SERVICE_FOLDER } } },
});
const serviceBuild = await builder.build(builder.environments.service);
if ("on" in serviceBuild) await firstBuild(serviceBuild);

const service = spawn(process.execPath, ["--watch", `${SERVICE_FOLDER}/index.js`], {
  stdio: "inherit",
});
for (const signal of ["SIGINT", "SIGTERM"]) process.once(signal, () => process.exit());
process.on("exit", () => service.kill());

// The build of the service has set it to "production", in which changed components aren't exchanged in place.
process.env.NODE_ENV = "development";
const server = await createServer();
await server.listen();
server.printUrls();

/** @param {import("vite").Rolldown.RolldownWatcher} watcher */
function firstBuild(watcher) {
  return new Promise((resolve) => {
    watcher.on("event", ({ code }) => {
      if (code === "END") resolve(undefined);
    });
  });
}
