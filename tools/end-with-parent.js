const CHECK_INTERVAL_MS = 500;

/** Ends this program with the one that started it: npm tells its shell to end, and the shell tells nobody. */
export function endWithParent() {
  const parent = process.ppid;
  setInterval(() => {
    if (process.ppid !== parent) process.kill(process.pid, "SIGTERM");
  }, CHECK_INTERVAL_MS).unref();
}
