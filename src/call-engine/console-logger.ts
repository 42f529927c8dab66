/**
 * Filters lines by level, stamps them with the time, keeps them in memory and prints them on the
 * console. All five printing methods go through one private step, which drops a line below the
 * current level before it is either kept or shown. At the initial level 0 that holds for debug
 * lines alone; at 2, warnings and errors remain. Separately, named start times can be set and
 * later turned into durations.
 */
const LEVELS = { debug: -1, log: 0, info: 1, warn: 2, error: 3 } as const;
type Method = keyof typeof LEVELS;

const SILENT_LEVEL = 4;
const KEPT_LINES = 1000;
const DROPPED_LINES = 100;
const BADGE_STYLE = "padding: 1px 4px; border-radius: 3px; color: #fff; background: #444";

/** The call engine's lines on the console, which can also be read back. */
class CallEngineLogger {
  private level = 0;
  private readonly lines: string[] = [];
  private readonly startTimes = new Map<string, number>();

  debug(...parts: unknown[]): void {
    this.write("debug", parts);
  }

  log(...parts: unknown[]): void {
    this.write("log", parts);
  }

  info(...parts: unknown[]): void {
    this.write("info", parts);
  }

  warn(...parts: unknown[]): void {
    this.write("warn", parts);
  }

  error(...parts: unknown[]): void {
    this.write("error", parts);
  }

  /** The higher, the fewer lines; from 4 on there are none. */
  setLevel(level: number): void {
    if (level < SILENT_LEVEL) {
      console.log(`${timeStamp()}set level from ${this.level} to ${level}`);
    }
    this.level = level;
  }

  getLevel(): number {
    return this.level;
  }

  /**
   * The live list, not a copy: it goes on growing and loses its oldest lines.
   */
  getLog(): readonly string[] {
    return this.lines;
  }

  time(label: string): void {
    this.startTimes.set(label, Date.now());
  }

  /** In milliseconds. */
  timeEnd(label: string): number {
    const startedAt = this.startTimes.get(label);
    if (startedAt === undefined) {
      console.warn(`未找到对应label: ${label}, 请在调用 logger.timeEnd 前，调用 logger.time`);
      return 0;
    }

    this.startTimes.delete(label);
    return Date.now() - startedAt;
  }

  private write(method: Method, parts: readonly unknown[]): void {
    if (this.level > LEVELS[method]) return;

    const text =
      parts.length === 1 ? String(parts[0]) : parts.map((part) => `${toText(part)} `).join("");
    const line = `${timeStamp()} <${method.toUpperCase()}> ${text}`;
    // Trims in blocks rather than at each line: at 1100 lines the oldest 100 go, and the new one
    // makes 1001.
    if (this.lines.length >= KEPT_LINES + DROPPED_LINES) this.lines.splice(0, DROPPED_LINES);
    this.lines.push(`${line} [${method}] \n`);

    if (canShowBadge()) {
      console[method]("%cCallEngine%c%s", BADGE_STYLE, "display: inline", line);
    } else {
      console[method](line);
    }
  }
}

export const callEngineLogger = new CallEngineLogger();

function timeStamp(): string {
  const now = new Date();
  const time = now.toLocaleTimeString("en-US", { hourCycle: "h23" });
  return `[${time}.${String(now.getMilliseconds()).padStart(3, "0")}]`;
}

function toText(part: unknown): string {
  // JSON would turn an error into "{}", since its message isn't enumerable.
  return typeof part === "object" && !(part instanceof Error) ? JSON.stringify(part) : String(part);
}

function canShowBadge(): boolean {
  return !/headlesschrome/i.test(navigator.userAgent);
}
