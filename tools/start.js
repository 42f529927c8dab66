/** npm start: builds page and service, then becomes the service, which prints its address. */
import "./check-node.js";

import { fork } from "node:child_process";
import { once } from "node:events";
import { join } from "node:path";

import { endWithParent } from "./end-with-parent.js";
import { installPackages } from "./install-packages.js";

const BUILT_SERVICE = "../dist/service/index.js";

endWithParent();
await installPackages();

// In a process of its own: here, the bundler's memory would stay for as long as the service runs.
const [exitCode] = await once(fork(join(import.meta.dirname, "build.js")), "exit");
if (exitCode !== 0) process.exit(1);

await import(BUILT_SERVICE);
