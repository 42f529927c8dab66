import { parseAddress, readText } from "#common";

import { ChatCore } from "../core/client-hub.ts";
import { getMiniApp } from "../core/mini-app/mini-app.ts";

/** Hosts that may ask who reads a file, beside those of the cloud setting "file_dn_list". */
const OWN_FILE_DOMAINS: readonly string[] = ["files.localhost"];

const WEB_ADDRESS = /^https?:\/\//i;
const SCHEME_AND_HOST = /^https?:\/\/[^/]*/i;
const SHOWN_ADDRESS = /^(https?:\/\/|blob:)/i;

/** The form in which an address is shown: encrypted, and for the own hosts through the proxy and with the key. */
export function addAuthToUrl(address = ""): string {
  if (getMiniApp()?.files.isTemporary(address)) return address;
  return processResourceUrl(address.replace(/^http:/i, "https:"));
}

export function processResourceUrl(address: string): string {
  const { fileDownloadProxy } = ChatCore.store.get("instance") ?? {};
  const reached =
    fileDownloadProxy && isOnFileDomain(address)
      ? address.replace(SCHEME_AND_HOST, () => fileDownloadProxy)
      : address;

  const { authKey } = ChatCore.store.get("login") ?? {};
  if (!authKey || reached.includes("authKey=") || !isOnFileDomain(reached)) return reached;
  return `${reached}${reached.includes("?") ? "&" : "?"}authKey=${authKey}`;
}

/** The form in which an address is sent. The key belongs to this user alone. */
export function removeAuthToUrl(address: string): string {
  const [path, ...rest] = address.split("?");
  if (rest.length === 0) return address;

  const parameters = rest
    .join("?")
    .split("&")
    .filter((parameter) => parameter.split("=", 1)[0] !== "authKey");
  return parameters.length > 0 ? `${path}?${parameters.join("&")}` : path;
}

/** Other people choose what stands here. Nothing but pages and files may become a link or a picture. */
export function readAddress(value: unknown): string {
  const address = readText(value);
  return SHOWN_ADDRESS.test(address) ? address : "";
}

/**
 * Where a picture lies that is loaded without a press. Where the service keeps all files itself, it is asked for this one
 * too, whatever host the message names: another would learn who has seen the message, and when.
 */
export function readPictureAddress(value: unknown): string {
  const address = readAddress(value);
  const { fileDownloadProxy } = ChatCore.store.get("instance") ?? {};
  return fileDownloadProxy
    ? address.replace(SCHEME_AND_HOST, `https://${OWN_FILE_DOMAINS[0]}`)
    : address;
}

export function getFileDNList(): readonly string[] {
  const setting = ChatCore.store.get("cloudConfig")?.get("file_dn_list");
  if (!setting) return OWN_FILE_DOMAINS;

  try {
    return [...new Set([...OWN_FILE_DOMAINS, ...(JSON.parse(setting) as string[])])];
  } catch (error) {
    console.warn("file_dn_list is not a list:", error);
    return OWN_FILE_DOMAINS;
  }
}

/** The key must reach no other host, however much its address looks like one of these. */
function isOnFileDomain(address: string): boolean {
  if (!WEB_ADDRESS.test(address)) return false;

  const { hostname = "" } = parseAddress(address) ?? {};
  return getFileDNList().some(
    (domain) => domain && (hostname === domain || hostname.endsWith(`.${domain}`)),
  );
}
