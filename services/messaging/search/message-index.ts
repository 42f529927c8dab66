import { Worker } from "node:worker_threads";
import { IN_MEMORY, type Database, type Statement } from "../../database/database.ts";
import { KEEP_LITTLE, SideConnection } from "../../database/side-connection.ts";
import { indexPathOf, isDamage, READ_PROGRESS, type Progress } from "./index-file.ts";
import { IndexUpkeep, type IndexNews, type IndexPaths } from "./index-upkeep.ts";
import { setTimeout, unattended } from "../../unattended.ts";

export type IndexCommand = "renew" | "stop";

const RESTART_DELAY_MS = 10_000;
const NOTHING_KNOWN: Progress = { after: 0, upTo: 0, change: 0 };

/** Whoever brings the index up to date. */
interface Runner {
  renew(): void;
  stop(): unknown;
}

/** What the index finds, as a JSON list of positions. */
export interface Hits {
  readonly positions: string;
  readonly count: number;
  readonly oldest: number;
}

const NO_HITS: Hits = { positions: "[]", count: 0, oldest: 0 };

/**
 * The index of messages as searches see it. It follows a moment later, in a thread and a file of its own, and may be
 * missing for a while: `progress` says what it knows.
 */
export class MessageIndex {
  private readonly paths: IndexPaths;
  private runner: Runner | undefined;
  private isReady = false;
  private reader: IndexReader | undefined;

  constructor(private readonly database: Database) {
    this.paths = { database: database.path, index: indexPathOf(database.path) };
    if (database.path === IN_MEMORY) return;

    this.start();
    database.beforeClosing(async () => {
      this.closeReader();
      await this.runner?.stop();
    });
  }

  /** Whatever is asked within `work` comes from one state. To look for a newer one takes time as well. */
  readTogether<Result>(work: () => Result): Result {
    const reader = this.read((opened) => opened);
    return reader ? reader.readTogether(work) : work();
  }

  /** Ask anew for each search. Later the index knows at least as much. */
  get progress(): Progress {
    return this.read((reader) => reader.progress()) ?? NOTHING_KNOWN;
  }

  /** The newest messages between two positions that meet a condition. */
  find(condition: string, after: number, before: number, maxCount: number): Hits {
    return this.read((reader) => reader.find(condition, after, before, maxCount)) ?? NO_HITS;
  }

  private read<Result>(use: (reader: IndexReader) => Result): Result | undefined {
    if (!this.isReady) return undefined;
    try {
      this.reader ??= new IndexReader(this.paths.index);
      return use(this.reader);
    } catch (error) {
      console.error("The index of messages can't be read:", error);
      if (isDamage(error)) this.handleNews("damaged");
      return undefined;
    }
  }

  /** Tests run the sources, of which no thread can be made. */
  private start(): void {
    this.runner = import.meta.env.PROD
      ? this.startThread()
      : new IndexUpkeep(this.paths, (news) => this.handleNews(news));
  }

  private startThread(): Runner {
    const thread = new Worker(new URL("./search-thread.js", import.meta.url), {
      workerData: this.paths,
      // What it reads is soon done with. Left to itself, it would fill ten times as much before it tidies up.
      resourceLimits: { maxYoungGenerationSizeMb: 4 },
    });
    thread.unref();
    thread.on(
      "message",
      unattended((news: IndexNews) => this.handleNews(news)),
    );
    thread.on("error", (error) => this.handleEnd(error));
    const ended = new Promise((resolve) => thread.once("exit", resolve));
    const send = (command: IndexCommand) => thread.postMessage(command);
    return {
      renew: () => send("renew"),
      // It finishes first: a thread that is ended in the middle of its work takes the whole process with it.
      stop() {
        thread.ref();
        send("stop");
        return ended;
      },
    };
  }

  private handleEnd(error: unknown): void {
    console.error("New messages are not indexed for now:", error);
    this.runner = undefined;
    setTimeout(() => {
      if (this.database.isOpen) this.start();
    }, RESTART_DELAY_MS).unref();
  }

  private handleNews(news: IndexNews): void {
    this.closeReader();
    if (!this.database.isOpen) return;

    this.isReady = news === "ready";
    // Opened now, it is ready for the first search.
    if (this.isReady) this.read(() => {});
    else this.runner?.renew();
  }

  private closeReader(): void {
    this.isReady = false;
    this.reader?.close();
    this.reader = undefined;
  }
}

class IndexReader {
  private readonly index: SideConnection;
  private readonly readProgress: Statement<Progress>;
  private readonly readHits: Statement<Hits>;

  constructor(path: string) {
    this.index = new SideConnection(path, { isReadOnly: true });
    this.index.execute(KEEP_LITTLE);
    this.readProgress = this.index.prepare(READ_PROGRESS);
    // One text takes less time than a thousand rows.
    this.readHits = this.index.prepare(
      `SELECT json_group_array(position) AS positions, count(*) AS count, min(position) AS oldest
       FROM (SELECT rowid AS position FROM words
         WHERE words MATCH ? AND rowid > ? AND rowid < ? ORDER BY rowid DESC LIMIT ?)`,
    );
  }

  /** Nothing until the first messages are in. */
  progress(): Progress | undefined {
    return this.readProgress.get();
  }

  find(condition: string, after: number, before: number, maxCount: number): Hits {
    return this.readHits.get(condition, after, before, maxCount)!;
  }

  readTogether<Result>(work: () => Result): Result {
    return this.index.read(work);
  }

  close(): void {
    this.index.close();
  }
}
