import type { SocketBackend, SocketHandlers } from "../connection/sockets/socket-backend.ts";
import type { HostRequest } from "./host-api.ts";

export interface NetworkState {
  readonly isNetworkOnline: boolean;
  readonly networkType: string;
}

/** A file that a mini-app knows by its path. */
export interface HostFile {
  readonly path: string;
  readonly name: string;
  readonly size: number;
  /** The extension of its name. */
  readonly type: string;
  readonly duration?: number;
  readonly width?: number;
  readonly height?: number;
}

export interface HostUpload {
  readonly file: HostFile;
  readonly uploadFileType: number;
  readonly url: string;
  readonly downloadUrl: string;
  readonly fileKey: string;
  readonly onProgress: (fraction: number) => void;
}

export interface UploadAnswer {
  /** 0 when none came. */
  readonly status: number;
  readonly text: string;
  readonly date: string | null;
}

export interface MiniAppFiles {
  isTemporary(address: string): boolean;
  /** The file out of what a picker or recorder of the host has answered. */
  take(input: unknown): HostFile | undefined;
  /** Throws where only pictures, videos and sounds can be picked. */
  checkFilePicker(): void;
  measure(address: string): Promise<{ width: number; height: number }>;
  /** Empty when the host can't tell. */
  digest(file: HostFile): Promise<string>;
  upload(upload: HostUpload): Promise<UploadAnswer>;
}

/** What a mini-app's host gives the client in place of a page's own means. */
export interface MiniApp {
  /** Some hosts close a connection that is silent for as long as pages bear. */
  readonly silenceBeforeHeartbeatMs?: number;
  /** The host's API object, which all programs of the mini-app share. */
  readonly global: object;
  /** Empty for the other hosts. */
  readonly platform: "pimlo" | "app" | "";
  readonly files: MiniAppFiles;
  getPlatformType(): string;
  getAccount(): { readonly appId?: string; readonly envVersion?: string };
  createSocket(onConnectFail: SocketHandlers["onError"]): SocketBackend;
  getStorage(key: string): unknown;
  setStorage(key: string, value: unknown): void;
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
