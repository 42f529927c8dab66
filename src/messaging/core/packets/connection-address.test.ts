/*
 * Checks which address a connection gets first and at each reconnection, and what its query string
 * says. `readHosts` walks one `ConnectionAddress` and reduces the URLs to bare hosts, which the
 * tables compare. The instance in the store and the service settings decide the outcome, so both
 * are set before an address is asked for.
 */
import { beforeEach, expect, test, vi } from "vitest";

import { ChatCore } from "../client-hub.ts";
import { ConnectionAddress } from "./connection-address.ts";
import { getSiteAddresses, setServiceSites, type SiteAddresses } from "./service-sites.ts";

/**
 * `vi.mock` is moved above the imports, so the object that its factory reads must be hoisted too.
 */
const platform = vi.hoisted(() => ({ IN_BROWSER: true }));
vi.mock("../utils/platform.ts", async (load) => ({
  ...(await load<object>()),
  // A getter is read at each access, which lets a test switch the platform after the modules have
  // loaded.
  get IN_BROWSER() {
    return platform.IN_BROWSER;
  },
}));

const addresses: SiteAddresses = {
  DEFAULT: "ws://ws.default",
  INITIAL: "ws://ws*.initial",
  IPV6: "ws://ws.ipv6",
  BACKUP: "ws://ws.backup",
  BACKUP_WEB_ONLY: "ws://ws*.web",
};

beforeEach(() => {
  platform.IN_BROWSER = true;
  ChatCore.store.reset();
  ChatCore.store.set("instance", { sdkAppId: 1600000001, instanceId: "i" });
});

function readHosts(count: number): string[] {
  const address = new ConnectionAddress();
  // Drops the scheme and all from the path on. A backup host such as ws12345.web becomes wsN.web,
  // while ws1600000001.initial stays, because a dot must follow the fifth digit.
  return Array.from({ length: count }, (_, index) =>
    index === 0 ? address.getFirst(true) : address.getNext(true),
  ).map((url) => url.slice("ws://".length, url.indexOf("/binfo")).replace(/^ws1\d{4}\./, "wsN."));
}

// After anycast the position returns to `DEFAULT`, so the next step is ipv6 and the row runs
// again, this time without anycast. When the row ends at the web backup the position stays there,
// and each further call gives the default.
test.each<[string, Partial<SiteAddresses>, boolean, string]>([
  ["without further addresses", {}, true, "default ipv6 backup wsN.web default default"],
  [
    "with anycast, which is tried once",
    { ANYCAST: "ws://any" },
    true,
    "default ipv6 backup wsN.web any default ipv6 backup wsN.web default",
  ],
  [
    "with a second backup",
    { BACKUP_CN: "ws://ws.cn" },
    true,
    "default ipv6 backup wsN.web cn default ipv6",
  ],
  ["outside browsers", { ANYCAST: "ws://any" }, false, "default ipv6 backup default default"],
  ["a missing kind is the default", { IPV6: "" }, true, "default default backup"],
])("tries one address after the other: %s", (_case, further, isBrowser, hosts) => {
  platform.IN_BROWSER = isBrowser;
  setServiceSites({ addresses: { ...addresses, ...further } });
  const expected = hosts.split(" ").map((host) => (/^(ws|any)/.test(host) ? host : `ws.${host}`));
  expect(readHosts(expected.length + 1)).toEqual(["ws1600000001.initial", ...expected]);
});

// `testEnv` wins over a proxy, and either one fixes the address for reconnections too. The oversea
// site has only `DEFAULT`, so its missing `INITIAL` falls back to that.
test.each([
  [{ disableIndependentDomain: true }, ["ws.default", "ws.ipv6"]],
  [{ proxyServer: "ws://proxy" }, ["proxy", "proxy"]],
  [{ testEnv: true, proxyServer: "ws://proxy" }, ["ws.test", "ws.test"]],
  [{ oversea: true }, ["ws.oversea", "ws.oversea"]],
])("%j leads to %j", (options, hosts) => {
  ChatCore.store.set("instance", options);
  setServiceSites({
    addresses,
    testAddresses: { DEFAULT: "ws://ws.test" },
    sites: { OVERSEA: { DEFAULT: "ws://ws.oversea" } },
  });
  expect(readHosts(2)).toEqual(hosts);
  expect(getSiteAddresses("KOREA", false)).toBe(addresses);
});

test("says who connects, for text and for binary frames", () => {
  setServiceSites({ addresses });
  const query =
    "sdkappid=1600000001&instanceid=i&random=0\\.\\d+&platform=1&host=unknown&version=-1&sdkversion=1\\.6\\.18";
  const address = new ConnectionAddress();
  expect(address.getFirst(false)).toMatch(
    new RegExp(`^ws://ws1600000001\\.initial/info\\?${query}$`),
  );
  expect(address.getNext(true)).toMatch(
    new RegExp(`^ws://ws\\.default/binfo\\?${query}&compress=gzip$`),
  );
});
