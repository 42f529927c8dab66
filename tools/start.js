/** npm start: builds page and service, then becomes the service, which prints its address. */
import { endWithParent } from "./end-with-parent.js";
import { installPackages } from "./install-packages.js";

const BUILT_SERVICE = "../dist/service/index.js";

endWithParent();
await installPackages();

const { createBuilder } = await import("vite");
const builder = await createBuilder({ logLevel: "warn" });
await builder.buildApp();

await import(BUILT_SERVICE);
