/** Import it before everything else, which may fail for no reason that one could read on an older Node. */
import { readFileSync } from "node:fs";

const { engines } = JSON.parse(readFileSync(new URL("../package.json", import.meta.url), "utf8"));
const [neededMajor, neededMinor] = engines.node.match(/\d+/g).map(Number);
const [major, minor] = process.versions.node.split(".").map(Number);

if (major < neededMajor || (major === neededMajor && minor < neededMinor)) {
  console.error(
    `Zorvik needs Node ${neededMajor}.${neededMinor} or newer, but this is ${process.versions.node}.`,
  );
  process.exit(1);
}
