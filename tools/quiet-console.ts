/** For benchmarks that run a part of the app: imported first, it keeps the app's own lines from between the figures. */
const print = console.log;

Object.assign(console, { log: ignore, info: ignore, debug: ignore });

function ignore(): void {}

export { print };
