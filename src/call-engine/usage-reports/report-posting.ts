import { retry, Semaphore } from "es-toolkit";

const BATCH_SIZE = 5;
const LONGEST_WAIT_MS = 1_000;
const RETRIES = 3;
const PAUSE_MS = 1_000;
const TIMEOUT_MS = 10_000;

/** Calls need the network more than reports do. */
const posts = new Semaphore(2);

/** Gathers reports into batches: one goes out with its fifth report, or once there was none for a second. */
export class ReportBatches<Report> {
  private waiting: Report[] = [];
  private timer: ReturnType<typeof setTimeout> | undefined;

  constructor(private readonly handleBatch: (reports: readonly Report[]) => void) {}

  add(report: Report): void {
    this.waiting.push(report);
    clearTimeout(this.timer);
    if (this.waiting.length >= BATCH_SIZE) this.end();
    else this.timer = setTimeout(() => this.end(), LONGEST_WAIT_MS);
  }

  private end(): void {
    const reports = this.waiting;
    this.waiting = [];
    this.handleBatch(reports);
  }
}

/** Fails when the service takes nothing, however often it is tried. */
export async function postReports(url: string, body: object): Promise<void> {
  const request: RequestInit = {
    method: "POST",
    headers: { "Content-type": "application/json" },
    body: JSON.stringify(body),
  };
  await retry(() => askReportService(url, request), { retries: RETRIES, delay: PAUSE_MS });
}

export async function askReportService(url: string, request: RequestInit = {}): Promise<Response> {
  await posts.acquire();
  try {
    const response = await fetch(url, { ...request, signal: AbortSignal.timeout(TIMEOUT_MS) });
    if (response.status !== 200) throw new Error(`The report service answers ${response.status}.`);
    return response;
  } finally {
    posts.release();
  }
}
