/** Import it before everything else, which fails on an older Node without saying why. */
const [major, minor] = process.versions.node.split(".").map(Number);
const isNewEnough = major === 20 ? minor >= 20 : major > 22 || (major === 22 && minor >= 12);

if (!isNewEnough) {
  console.error(`Zorvik needs Node 20.20, 22.12 or newer, but this is ${process.versions.node}.`);
  process.exit(1);
}
