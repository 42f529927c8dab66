import { hideSecretField } from "#common";
import { QVMR } from "#media";

type LogTarget = Record<"debug" | "info" | "warn" | "error", (text: string) => void>;

interface LogUser {
  readonly userId: string;
  readonly sdkAppId: number;
}

/** Writes what its owner does into the log of the media client. Without an ID, the lines go to the console. */
export class QVMRCloudLogger {
  private target: LogTarget;

  constructor(private readonly id = "") {
    this.target = id ? QVMR._loggerManager.createLogger({ id }) : console;
  }

  /** From here on the lines belong to this user. */
  update({ userId, sdkAppId }: LogUser): void {
    const { id } = this;
    if (id) this.target = QVMR._loggerManager.createLogger({ id, userId, sdkAppId });
  }

  debug(...parts: unknown[]): void {
    this.target.debug(toLine(parts));
  }

  info(...parts: unknown[]): void {
    this.target.info(toLine(parts));
  }

  warn(...parts: unknown[]): void {
    this.target.warn(toLine(parts));
  }

  error(...parts: unknown[]): void {
    this.target.error(toLine(parts));
  }
}

function toLine(parts: readonly unknown[]): string {
  return parts.map(describe).join(" ");
}

/** What lies inside a record or list is a text of its own in there. */
function describe(value: unknown): unknown {
  if (typeof value !== "object" || value === null) return value;
  if (value instanceof Error) return String(value);
  if (value instanceof HTMLElement) return `${value.tagName.toLowerCase()}#${value.id}`;
  if (Array.isArray(value)) return JSON.stringify(value.map(describe));

  const fields = Object.entries(value).map(([name, field]) => [
    name,
    describe(hideSecretField(name, field)),
  ]);
  return JSON.stringify(Object.fromEntries(fields));
}
