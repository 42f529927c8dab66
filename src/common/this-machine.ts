const NAMES = /^(localhost|127\.\d+\.\d+\.\d+|\[::1\]|.+\.localhost)$/;

/** Whether a host name, as the platform's `URL` writes it, leads nowhere but to this machine. */
export function isThisMachine(hostname: string): boolean {
  return NAMES.test(hostname);
}
