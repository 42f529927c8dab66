import { networkError } from "../utils/http-request.ts";
import { AlipaySocket } from "./alipay-socket.ts";
import { findMiniAppHost, type FoundHost } from "./hosts.ts";
import { describeFiles } from "./mini-app-files.ts";
import { MiniAppSocket } from "./mini-app-socket.ts";
import { type MiniApp, setMiniApp } from "./mini-app.ts";

/**
 * Lets the client use the host of the mini-app that it runs in. A mini-app calls this before `create`;
 * a program that is a page as well may do so in both. Pages that don't call it don't load it.
 */
export function runInMiniApp(): void {
  const host = findMiniAppHost();
  if (host) setMiniApp(describeMiniApp(host));
}

function describeMiniApp(host: FoundHost): MiniApp {
  const { api, name } = host;
  return {
    global: api,
    platform: name === "pimlo" ? name : host.isNativeApp ? "app" : "",
    files: describeFiles(host),
    silenceBeforeHeartbeatMs: host.isNativeApp ? 5_000 : undefined,

    getPlatformType: () => api.getSystemInfoSync().platform?.toLowerCase() ?? "unknown",

    getAccount: () => api.getAccountInfoSync?.().miniProgram ?? {},

    createSocket: (onConnectFail) =>
      host.isAlipay ? new AlipaySocket(api) : new MiniAppSocket(api, onConnectFail),

    getStorage: (key) =>
      host.isAlipay
        ? (api.getStorageSync({ key }) as { data?: unknown }).data
        : api.getStorageSync(key),

    setStorage(key, data) {
      if (host.isAlipay) api.setStorageSync({ key, data });
      else api.setStorageSync(key, data);
    },

    request: (request) =>
      new Promise((resolve, reject) => {
        api.request({
          ...request,
          success: ({ data }) => resolve(data),
          fail: () => reject(networkError()),
        });
      }),

    /** Games have names of their own for these notices. No host takes a listener back. */
    watchActivity(tell) {
      if (host.isPlugin) return false;

      const handleShow = () => tell(true);
      const handleHide = () => tell(false);
      if (host.isGame) {
        api.onShow?.(handleShow);
        api.onHide?.(handleHide);
      } else {
        api.onAppShow?.(handleShow);
        api.onAppHide?.(handleHide);
      }
      return true;
    },

    watchNetwork(tell) {
      const handleChange: Parameters<typeof api.onNetworkStatusChange>[0] = (state) =>
        tell({ isNetworkOnline: state.isConnected, networkType: state.networkType });
      try {
        api.onNetworkStatusChange(handleChange);
      } catch (error) {
        console.error("The state of the network cannot be watched:", error);
      }
      return () => api.offNetworkStatusChange?.(handleChange);
    },
  };
}
