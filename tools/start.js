/** npm start: builds page and service, then becomes the service, which prints its address. */
import { installPackages } from "./install-packages.js";

await installPackages();

const { createBuilder } = await import("vite");
const builder = await createBuilder({ logLevel: "warn" });
await builder.buildApp();

await import("../dist/service/index.js");
