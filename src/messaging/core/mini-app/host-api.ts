/**
 * Types the part of a mini-app host's API that the client calls; nothing here exists at run time.
 * Calls that take time report through `success` and `fail` callbacks in their options instead of
 * promises, and sockets and uploads hand back a task object to listen on. Optional methods have to
 * be tested for before a call, as `describeFiles` does for the file calls.
 */
export interface HostRequest {
  readonly url: string;
  readonly data?: unknown;
  readonly method?: string;
  readonly timeout?: number;
  readonly header?: Readonly<Record<string, string>>;
  readonly success?: (answer: { readonly data: unknown }) => void;
  readonly fail?: (error: unknown) => void;
  readonly complete?: () => void;
  readonly multiple?: boolean;
}

/** One open socket of a mini-app host. */
export interface HostSocketTask {
  send(options: { readonly data: unknown; readonly fail?: (error: unknown) => void }): void;
  close(options?: object): void;
  onOpen(listener: (event: unknown) => void): void;
  onMessage(listener: (event: { readonly data: unknown }) => void): void;
  /**
   * There is no counterpart that removes a listener, so whoever wants silence registers an empty
   * one in its place.
   */
  onClose(listener: (event: unknown) => void): void;
  onError(listener: (error: unknown) => void): void;
}

interface HostNetworkState {
  readonly isConnected: boolean;
  readonly networkType: string;
}

interface HostFileRequest {
  readonly filePath: string;
  /**
   * A host may succeed without a digest; `describeFiles` then answers with an empty text.
   */
  readonly success: (answer: { readonly digest?: string }) => void;
  readonly fail: (error: unknown) => void;
}

interface HostUploadTask {
  /**
   * `progress` counts in percent, from 0 to 100.
   */
  onProgressUpdate?(listener: (state: { readonly progress?: number }) => void): void;
}

/** What the client uses of the API object of a mini-app host. Hosts differ in what they offer. */
export interface MiniAppHost {
  getSystemInfoSync(): {
    readonly platform?: string;
    readonly system?: string;
    readonly uniRuntimeVersion?: string;
    /**
     * Numbers joined by dots, compared part by part; a host that leaves it out counts as older
     * than either file picker needs.
     */
    readonly SDKVersion?: string;
    readonly appName?: string;
  };
  connectSocket(options: HostRequest): HostSocketTask;
  request(options: HostRequest): unknown;
  uploadFile(options: {
    readonly url: string;
    readonly filePath: string;
    readonly formData: object;
    readonly success: (answer: object) => void;
    readonly fail: (answer: object) => void;
  }): HostUploadTask | undefined;
  getImageInfo(options: {
    readonly src: string;
    readonly success: (size: { readonly width: number; readonly height: number }) => void;
    readonly fail: () => void;
  }): void;
  /**
   * Hosts offer `getFileInfo` on this manager, directly on the API object, or not at all.
   */
  getFileSystemManager?(): { getFileInfo(options: HostFileRequest): void };
  getFileInfo?(options: HostFileRequest): void;
  getStorageSync(key: unknown): unknown;
  setStorageSync(key: unknown, value?: unknown): void;
  getAccountInfoSync?(): {
    readonly miniProgram: { readonly appId: string; readonly envVersion: string };
  };
  onShow?(listener: () => void): void;
  onHide?(listener: () => void): void;
  onAppShow?(listener: () => void): void;
  onAppHide?(listener: () => void): void;
  onNetworkStatusChange(listener: (state: HostNetworkState) => void): void;
  offNetworkStatusChange?(listener: (state: HostNetworkState) => void): void;
}
