import type { MiniAppHost } from "./host-api.ts";

/** By the names of their API objects, in the order in which they are looked for. "tt" is also that of Feishu. */
const HOST_NAMES = ["pimlo", "drubb", "my", "swan", "jd", "tt"] as const;

export interface FoundHost {
  readonly name: (typeof HOST_NAMES)[number] | "uni";
  readonly api: MiniAppHost;
  readonly isAlipay: boolean;
  readonly isGame: boolean;
  /** A plug-in inside somebody else's mini-app, which is not told when that is shown or hidden. */
  readonly isPlugin: boolean;
  /** The native app of the framework "uni". */
  readonly isNativeApp: boolean;
  /** What picks files of any kind, and the first version of the host that has it. */
  readonly filePicker?: { readonly name: string; readonly version: string };
}

const PIMLO_FILE_PICKER = { name: "PIMLOChooseMessageFile", version: "2.5.0" };
const DRUBB_FILE_PICKER = { name: "DRUBBChooseMessageFile", version: "1.18.0" };

/** Finds out in which mini-app the program runs; undefined in a page. */
export function findMiniAppHost(): FoundHost | undefined {
  const isNativeApp = isKnown("plus") && findApi("uni") !== undefined;
  const name = HOST_NAMES.find(findApi) ?? (isNativeApp ? "uni" : undefined);
  const api = name && findApi(name);
  if (!api) return undefined;

  const isPimlo = name === "pimlo";
  const isGame = (isPimlo || name === "tt") && isKnown("GameGlobal");
  return {
    name,
    api,
    isAlipay: name === "my",
    isGame,
    isPlugin: isPimlo && !isGame && !isKnown("App"),
    isNativeApp,
    filePicker: isPimlo ? PIMLO_FILE_PICKER : name === "drubb" ? DRUBB_FILE_PICKER : undefined,
  };
}

/** Other scripts may have a variable of the same short name: a host also answers for its system. */
function findApi(name: string): MiniAppHost | undefined {
  const api = (globalThis as Readonly<Record<string, unknown>>)[name] as
    | Partial<MiniAppHost>
    | undefined;
  return typeof api?.getSystemInfoSync === "function" ? (api as MiniAppHost) : undefined;
}

function isKnown(name: string): boolean {
  return name in globalThis;
}
