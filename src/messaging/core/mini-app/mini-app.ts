import type { SocketBackend, SocketHandlers } from "../connection/sockets/socket-backend.ts";
import type { HostRequest } from "./host-api.ts";

export interface NetworkState {
  readonly isNetworkOnline: boolean;
  readonly networkType: string;
}

/** What a mini-app's host gives the client in place of a page's own means. */
export interface MiniApp {
  /** Some hosts close a connection that is silent for as long as pages bear. */
  readonly silenceBeforeHeartbeatMs?: number;
  getPlatformType(): string;
  getAccount(): { readonly appId?: string; readonly envVersion?: string };
  createSocket(onConnectFail: SocketHandlers["onError"]): SocketBackend;
  getStorage(key: string): unknown;
  setStorage(key: string, text: string): void;
  request(request: HostRequest): Promise<unknown>;
  /** False where the host says nothing of it. */
  watchActivity(tell: (isActive: boolean) => void): boolean;
  /** Answers how to stop. */
  watchNetwork(tell: (state: NetworkState) => void): () => void;
}

let miniApp: MiniApp | undefined;

export function setMiniApp(app: MiniApp): void {
  miniApp = app;
}

/** Undefined in a page, which never loads what a mini-app needs. */
export function getMiniApp(): MiniApp | undefined {
  return miniApp;
}
