import { type ChildProcess, spawn } from "node:child_process";
import { once } from "node:events";
import { existsSync } from "node:fs";
import { type AddressInfo, createServer } from "node:net";
import { setTimeout as wait } from "node:timers/promises";

const SCREEN = "/usr/bin/Xvfb";
const DRIVER = "/usr/bin/WebKitWebDriver";
const USER_AGENT =
  "Mozilla/5.0 (iPhone; CPU iPhone OS 17_0 like Mac OS X) AppleWebKit/605.1.15 (KHTML, like Gecko) Version/17.0 Mobile/15E148 Safari/604.1";
/** The browser's window has a bar of its own, and makes itself somewhat wider. */
const PHONE_SIZE = { width: 390, height: 880 };
const RETRY_MS = 50;
const PATIENCE_MS = 15_000;
/** As WebDriver calls the one entry that stands for an element. */
const ELEMENT = "element-6066-11e4-a52e-4f735466cecf";

type FoundElement = Record<typeof ELEMENT, string>;

/**
 * The engine of all browsers on iPhones, under an iPhone's name and on a screen of its own that nobody sees. It knows
 * neither calls nor touches: a tap is a click.
 */
export class PhoneBrowser {
  /** Only Debian's packages bring this engine. */
  static readonly isInstalled = existsSync(SCREEN) && existsSync(DRIVER);

  static async launch(): Promise<PhoneBrowser> {
    const screen = spawn(SCREEN, ["-displayfd", "3", "-screen", "0", "480x880x24"], {
      stdio: ["ignore", "ignore", "ignore", "pipe"],
    });
    const [display] = (await once(screen.stdio[3]!, "data")) as [Buffer];
    const port = await findFreePort();
    const driver = spawn(DRIVER, [`--port=${port}`], {
      // A language that every machine has.
      env: { ...process.env, DISPLAY: `:${String(display).trim()}`, LC_ALL: "C.UTF-8" },
      stdio: "ignore",
    });
    const phone = new PhoneBrowser(`http://127.0.0.1:${port}`, [driver, screen]);
    process.once("exit", () => phone.endPrograms());
    await phone.start();
    return phone;
  }

  private session = "";

  private constructor(
    private readonly driverAddress: string,
    private readonly programs: readonly ChildProcess[],
  ) {}

  async open(address: string): Promise<void> {
    await this.command("POST", "/url", { url: address });
  }

  /** As if the page had it: the function knows nothing of what stands around it here. */
  evaluate<Parameters extends unknown[], Result>(
    act: (...parameters: Parameters) => Result,
    ...parameters: Parameters
  ): Promise<Awaited<Result>> {
    const script = `return (${act})(...arguments)`;
    return this.command("POST", "/execute/sync", { script, args: parameters });
  }

  /** Taps what people see under this name, once it is there. */
  async tap(name: string): Promise<void> {
    await untilDone(async () => {
      const element = await this.find(name);
      await this.command("POST", `/element/${element}/click`, {});
    });
  }

  /** Waits until people see something of this name. */
  async see(name: string): Promise<void> {
    await untilDone(() => this.find(name));
  }

  /** Types where the focus is. */
  async type(text: string): Promise<void> {
    const { [ELEMENT]: element } = await this.command<FoundElement>("GET", "/element/active");
    await this.command("POST", `/element/${element}/value`, { text });
  }

  /** The field that opens the choice of files may be hidden. */
  async chooseFile(selector: string, file: string): Promise<void> {
    const { [ELEMENT]: element } = await this.command<FoundElement>("POST", "/element", {
      using: "css selector",
      value: selector,
    });
    await this.command("POST", `/element/${element}/value`, { text: file });
  }

  async close(): Promise<void> {
    try {
      await this.command("DELETE", "");
    } finally {
      this.endPrograms();
    }
  }

  private async start(): Promise<void> {
    const options = { args: ["--automation", `--user-agent=${USER_AGENT}`] };
    const capabilities = { alwaysMatch: { "webkitgtk:browserOptions": options } };
    const { sessionId } = await untilDone(() =>
      this.request<{ sessionId: string }>("POST", "/session", { capabilities }),
    );
    this.session = `/session/${sessionId}`;
    await this.command("POST", "/window/rect", PHONE_SIZE);
  }

  private async find(name: string): Promise<string> {
    const element = await this.evaluate(findAtRest, name);
    if (!element) throw new Error(`Nothing on the page is named "${name}"`);
    return (element as unknown as FoundElement)[ELEMENT];
  }

  private command<Result = null>(method: string, path: string, body?: object): Promise<Result> {
    return this.request(method, this.session + path, body);
  }

  private async request<Result>(method: string, path: string, body?: object): Promise<Result> {
    const response = await fetch(this.driverAddress + path, { method, body: JSON.stringify(body) });
    const { value } = (await response.json()) as { value: Result };
    if (!response.ok) throw new Error(`${path} was refused: ${JSON.stringify(value)}`);
    return value;
  }

  /** The browser ends with its screen. */
  private endPrograms(): void {
    for (const program of this.programs) program.kill();
  }
}

/** Runs in the page. Of several the last is meant, because dialogs stand behind everything else. */
async function findAtRest(name: string): Promise<Element | undefined> {
  const element = [...document.body.querySelectorAll("*")].findLast((candidate) => {
    const texts = [...candidate.childNodes].map((node) => node instanceof Text && node.data.trim());
    const names = ["aria-label", "title", "alt"].map((key) => candidate.getAttribute(key));
    const isSeen =
      candidate.getClientRects().length > 0 && !candidate.closest("[aria-hidden=true]");
    return isSeen && [...names, ...texts].includes(name);
  });
  const places = [];
  for (let frame = 0; frame < 2; frame += 1) {
    await new Promise(requestAnimationFrame);
    places.push(JSON.stringify(element?.getBoundingClientRect()));
  }
  return places[0] === places[1] ? element : undefined;
}

async function findFreePort(): Promise<number> {
  const server = createServer().listen(0, "127.0.0.1");
  await once(server, "listening");
  const { port } = server.address() as AddressInfo;
  server.close();
  return port;
}

/** Pages take their time, and so do programs that start. */
async function untilDone<Result>(act: () => Promise<Result>): Promise<Result> {
  const giveUpAt = Date.now() + PATIENCE_MS;
  while (true) {
    try {
      return await act();
    } catch (error) {
      if (Date.now() > giveUpAt) throw error;
      await wait(RETRY_MS);
    }
  }
}
