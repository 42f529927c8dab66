/*
 * Turns calls such as `warn("f", data)` into records and passes them to batches for up to two
 * services, each with its own format. A record is joined from what the registered providers say at
 * that moment and from the data of the call, then held against the blacklist. Batches are posted
 * later, in the background. A page being hidden takes a shorter way: its record goes straight to
 * the statistics service as a beacon.
 */
import { isRecord, type JsonRecord, parseRecord } from "#common";

import type { ReportLog } from "../module.ts";
import { formatESLog, formatVrkLog, type ReportRecord } from "./formats.ts";
import { askReportService, postReports, ReportBatches } from "./report-posting.ts";

/**
 * The order of the numbers matters, as `log` compares them with the lowest level; the number also
 * goes out in the record as `level`.
 */
export enum ReportLevel {
  DEBUG = 0,
  INFO = 1,
  WARING = 2,
  ERROR = 3,
}

export interface ReportAddresses {
  /** A log service. */
  readonly vrkConfig?: { readonly endpoint: string; readonly topicId: string };
  /** A service for statistics. */
  readonly esConfig?: StatisticsService;
  /** Lists the applications that report nothing. */
  readonly blacklistUrl?: string;
}

interface StatisticsService {
  readonly url: string;
  readonly table: string;
}

/** Both reports and what all of them say may have these, and then they are joined. */
const JOINED_FIELDS = ["metric", "context"];

/**
 * Reports how calls are used. Without addresses nothing leaves the page. Whoever reports something never hears of a
 * failure: the report is lost then.
 */
export class ReportLogger implements ReportLog {
  private lowestLevel = ReportLevel.INFO;
  /**
   * Asked anew for each record, in the order of registration, so a later one wins where two give
   * the same field.
   */
  private readonly providers: (() => unknown)[] = [];
  private readonly logService: ReportBatches<ReportRecord> | undefined;
  private statisticsService: ReportBatches<ReportRecord> | undefined;
  private esConfig: StatisticsService | undefined;
  private readonly blacklistUrl: string;
  /**
   * Empty until the list has been fetched, so reports made before that are not held back.
   */
  private blacklist: readonly string[] = [];

  constructor({ vrkConfig, esConfig, blacklistUrl = "" }: ReportAddresses = {}) {
    if (vrkConfig?.endpoint && vrkConfig.topicId) {
      const url = `${vrkConfig.endpoint}/tracklog?topic_id=${vrkConfig.topicId}`;
      this.logService = createBatches(url, formatVrkLog);
    }
    if (esConfig) this.updateEsConfig(esConfig);
    this.blacklistUrl = blacklistUrl;
    // Needs `blacklistUrl` to be set already. Nobody waits for it, and it catches its own
    // failures.
    void this.updateBlacklist();
    document.addEventListener("visibilitychange", () => {
      if (document.visibilityState === "hidden") this.reportHiddenPage();
    });
  }

  debug(method: string, data?: object): void {
    this.log(method, data, ReportLevel.DEBUG);
  }

  info(method: string, data?: object): void {
    this.log(method, data, ReportLevel.INFO);
  }

  warn(method: string, data?: object): void {
    this.log(method, data, ReportLevel.WARING);
  }

  error(method: string, data?: object): void {
    this.log(method, data, ReportLevel.ERROR);
  }

  setLogLevel(level: ReportLevel): void {
    this.lowestLevel = level;
  }

  updateEsConfig(config: StatisticsService): void {
    this.esConfig = config;
    const { url, table } = config;
    if (!url || !table) return;
    // The new batches start empty. Reports still waiting in the former ones go to the former
    // address when their timer ends.
    this.statisticsService = createBatches(url, (records) => formatESLog(table, records));
  }

  updateGetReportData(provider: () => object): void {
    this.providers.push(provider);
  }

  async updateBlacklist(): Promise<void> {
    if (!this.blacklistUrl) return;

    try {
      const answer = await askReportService(this.blacklistUrl);
      // The list is one text with commas: "6,7" becomes ["6", "7"]. With any other answer the list
      // known so far stays.
      const list = parseRecord(await answer.text())?.blackList;
      if (typeof list === "string") this.blacklist = list.split(",");
    } catch (error) {
      console.debug("update blacklist fail", error);
    }
  }

  private log(method: string, data: object | undefined, level: ReportLevel): void {
    // Nothing is gathered for nobody.
    if (level < this.lowestLevel || !(this.logService || this.statisticsService)) return;

    // `data` comes last, so a `level` or `method` in it replaces the one given here, though the
    // check above has used the argument.
    const record = this.createRecord({ level, method, ...data });
    if (!record) return;

    // Both services share one record, which works because the formatters build new objects and
    // leave it unchanged.
    this.logService?.add(record);
    this.statisticsService?.add(record);
  }

  private createRecord(data: JsonRecord): ReportRecord | undefined {
    try {
      // The data of the call is joined last and so wins over the providers. A provider that throws
      // costs this one report and doesn't disturb the caller.
      const record = [...this.providers.map((provider) => provider()), data].reduce(join, {});
      // The list holds texts, so an id given as the number 7 is compared as "7".
      return this.blacklist.includes(String(record.sdkappid)) ? undefined : record;
    } catch (error) {
      console.debug("No report was made:", error);
      return undefined;
    }
  }

  /** The page may never be seen again, so this one doesn't wait for others. */
  private reportHiddenPage(): void {
    // Only the statistics service hears of this, and the lowest level isn't consulted.
    const { url, table } = this.esConfig ?? {};
    if (!url || !table) return;

    const data = { level: ReportLevel.WARING, method: "PAGE_UNLOAD", type: "event" };
    const record = this.createRecord(data);
    if (!record) return;

    const type = "application/x-www-form-urlencoded";
    const body = JSON.stringify(formatESLog(table, [record]));
    // A browser still delivers a beacon when the page goes away, which an ordinary request can't
    // count on. The blob carries the content type, as `sendBeacon` takes no headers.
    navigator.sendBeacon(url, new Blob([body], { type }));
  }
}

function createBatches(
  url: string,
  format: (records: readonly ReportRecord[]) => object,
): ReportBatches<ReportRecord> {
  return new ReportBatches((records) => {
    // A failure arrives here only after the retries are used up.
    postReports(url, format(records)).catch((error: unknown) =>
      console.debug("Reports were lost:", error),
    );
  });
}

/**
 * Fields of `added` win, except that joined fields are merged: `{ page: 1 }` and `{ call: 2 }` as
 * `context` give `{ page: 1, call: 2 }`. Anything that isn't a record adds nothing.
 */
function join(record: JsonRecord, added: unknown): JsonRecord {
  if (!isRecord(added)) return record;

  const joined = { ...record, ...added };
  for (const field of JOINED_FIELDS) {
    const [before, after] = [record[field], added[field]];
    if (isRecord(before) && isRecord(after)) joined[field] = { ...before, ...after };
  }
  return joined;
}
