import type { MiniAppHost } from "./host-api.ts";

export interface FoundHost {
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
  const pimlo = findApi("pimlo");
  const alipay = findApi("my");
  /** Also the host of Feishu. */
  const tt = findApi("tt");
  const drubb = findApi("drubb");
  const otherHost = pimlo ?? drubb ?? alipay ?? findApi("swan") ?? findApi("jd") ?? tt;
  const api = otherHost ?? (isKnown("plus") ? findApi("uni") : undefined);
  if (!api) return undefined;

  const isGame = (api === pimlo || api === tt) && isKnown("GameGlobal");
  return {
    api,
    isAlipay: api === alipay,
    isGame,
    isPlugin: api === pimlo && !isGame && !isKnown("App"),
    isNativeApp: isKnown("plus") && findApi("uni") !== undefined,
    filePicker: api === pimlo ? PIMLO_FILE_PICKER : api === drubb ? DRUBB_FILE_PICKER : undefined,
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
