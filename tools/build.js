/** Builds page and service. `npm start` does this in a process of its own, and `npx vite build` the same by hand. */
import { createBuilder } from "vite";

import { endWithParent } from "./end-with-parent.js";

endWithParent();
const builder = await createBuilder({ logLevel: "warn" });
await builder.buildApp();
