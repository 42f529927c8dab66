import { getMiniApp } from "../mini-app/mini-app.ts";

/** The client's own identity and options, set when it is created. */
interface InstanceInfo {
  sdkAppId: number;
  instanceId: string;
  testEnv: boolean;
  devMode: boolean;
  unlimitedAVChatRoom: boolean;
  disableIndependentDomain: boolean;
  scene: string;
  oversea: boolean;
  version: string;
  proxyServer: string;
  applicationID: number;
  appId: string;
  envVersion: string;
  href: string;
  fileDownloadProxy: string;
  fileUploadProxy: string;
}

/** Who is logged in. The signature and the keys never go into a log. */
interface LoginInfo {
  isReady: boolean;
  isLoggedIn: boolean;
  userId: string;
  userSig: string;
  a2Key: string;
  tinyID: string;
  statusInstanceId: number;
  authKey: string;
}

interface StoreRecords {
  instance: Partial<InstanceInfo>;
  login: Partial<LoginInfo>;
  cloudConfig: ReadonlyMap<string, string>;
  netWorkMonitor: { readonly isNetworkOnline?: boolean; readonly networkType?: string };
  activityMonitor: { readonly isActive?: boolean };
  webPush: { readonly userId?: string };
}

/** Named records that several modules read, and the way to the platform's lasting key-value storage. */
export class CoreStore {
  private readonly records = new Map<keyof StoreRecords, StoreRecords[keyof StoreRecords]>();

  get<Name extends keyof StoreRecords>(name: Name): StoreRecords[Name] | undefined {
    return this.records.get(name) as StoreRecords[Name] | undefined;
  }

  /** A map takes the place of the record; the fields of anything else are laid over the old ones. */
  set<Name extends keyof StoreRecords>(name: Name, value: StoreRecords[Name]): void {
    const record = value instanceof Map ? value : { ...this.records.get(name), ...value };
    this.records.set(name, record as StoreRecords[Name]);
  }

  /** With a name its record becomes empty, without one all records go. */
  clear(name?: keyof StoreRecords): void {
    if (name) this.records.set(name, {});
    else this.records.clear();
  }

  reset(): void {
    this.clear();
  }

  /** The text stored under a key; an empty record where nothing can be stored. */
  getStorage(key: string): unknown {
    const miniApp = getMiniApp();
    if (miniApp) return miniApp.getStorage(key);
    return hasLocalStorage() ? localStorage.getItem(key) : {};
  }

  /** With a key its text becomes empty, without one everything that the page has stored goes. */
  clearLocalStorage(key?: string): void {
    if (!hasLocalStorage()) return;

    if (key) localStorage.setItem(key, "");
    else localStorage.clear();
  }

  setStorage(key: string, value: unknown): void {
    const data = JSON.stringify(value);
    const miniApp = getMiniApp();
    if (miniApp) miniApp.setStorage(key, data);
    else if (hasLocalStorage()) localStorage.setItem(key, data);
  }
}

/** A browser without cookies refuses the mere look at its local storage. */
function hasLocalStorage(): boolean {
  return (
    typeof window !== "undefined" && navigator.cookieEnabled && typeof localStorage !== "undefined"
  );
}
