/*
 * Carries requests from the call core to the media cloud and the cloud's events back. A request
 * arrives as text, is decoded, has its view IDs replaced by elements, and is answered through a
 * callback that is released afterwards. Events go the other way: one table turns each event's
 * arguments into a data object, which the bound observer receives. The types of requests and
 * events are derived from the cloud's own types and from that table. A bridge listens from its
 * construction until it is destroyed, and works on the shared cloud or on a sub cloud of its own.
 */
import { hideSecrets, isRecord, parseRecord, readText } from "#common";
import type { QVMRCloud, QVMRCloudEvents } from "#media-cloud";

import { type CoreCallback, type CoreObserver, decode } from "../call-core/edge.ts";
import { getEngineModule } from "./engine-module.ts";
import { replaceViews } from "./views.ts";

const UNKNOWN_FAILURE = -1;
const ERROR_LEVEL = 2;

/**
 * Names of the cloud's methods that return a promise. The others map to never, which vanishes when
 * the union is formed.
 */
type CloudMethod = {
  [Name in keyof QVMRCloud]-?: QVMRCloud[Name] extends (...args: never) => Promise<unknown>
    ? Name
    : never;
}[keyof QVMRCloud];

/** What the core asks of the media cloud, each method with its arguments. Views travel as the IDs of their elements. */
export type CloudOperations = { [Name in CloudMethod]: Parameters<QVMRCloud[Name]> };

/** How the core hears each event. Where nothing else stands, its name stays. */
const RELAYS = {
  onError: (errCode, errMsg) => ({ errCode, errMsg }),
  // The extra information travels as JSON text of an object; when it is undefined the text is
  // "{}", because JSON leaves such a field out.
  onWarning: (warningCode, warningMsg?: string, extraInfo?: unknown) => ({
    warningCode,
    warningMsg,
    extraInfo: JSON.stringify({ extraInfo }),
  }),
  onEnterRoom: (result) => ({ result }),
  onExitRoom: (reason) => ({ reason }),
  onSwitchRole: (errorCode, errorMessage) => ({ errorCode, errorMessage }),
  onUserVideoAvailable: toAvailability,
  onUserSubStreamAvailable: toAvailability,
  onUserAudioAvailable: toAvailability,
  onScreenCaptureStopped: (reason) => ({ reason }),
  onFirstVideoFrame: (userId, streamType, width, height) => ({ userId, streamType, width, height }),
  onRemoteUserEnterRoom: (userId) => ({ userId }),
  onRemoteUserLeaveRoom: (userId) => ({ userId }),
  onUserVoiceVolume: (userVolumes, userVolumesCount) => ({ userVolumes, userVolumesCount }),
  onNetworkQuality: (localQuality, remoteQuality) => ({
    localQuality,
    remoteQuality,
    remoteQualityCount: remoteQuality.length,
  }),
  onStatistics: (statistics) => ({ statistics }),
  onMicDidReady: () => ({}),
  onCameraDidReady: () => ({}),
  onSendFirstLocalAudioFrame: () => ({}),
  onSendFirstLocalVideoFrame: (streamType) => ({ streamType }),
  onRecvSEIMsg: (userId, text) => ({ message: toSeiText(userId, text) }),
  onConnectionLost: () => ({}),
  onConnectionRecovery: () => ({}),
} satisfies {
  readonly [Name in keyof QVMRCloudEvents]?: (...args: QVMRCloudEvents[Name]) => object;
};
/**
 * The types take new names from here, but handleCloudEvent compares with the event's name itself,
 * so another entry needs a change there too.
 */
const RELAYED_AS = { onRecvSEIMsg: "onReceiveSEIMessage" } as const;

type Relays = typeof RELAYS;
type NewNames = typeof RELAYED_AS;
/** What the core hears of the media cloud: an event's name and its data. */
export type CloudNews = {
  [Name in keyof Relays]: [
    name: Name extends keyof NewNames ? NewNames[Name] : Name,
    data: ReturnType<Relays[Name]>,
  ];
}[keyof Relays];

type Listener = (...args: unknown[]) => void;

/** The call core's way to rooms, devices and remote views. */
export class JSQVMR {
  private readonly qvmrCloud: QVMRCloud | undefined;
  private nativeObserver: CoreObserver<CloudNews> | undefined;
  /**
   * Keeps the very functions that were handed to the cloud, since they can only be taken off by
   * the same reference.
   */
  private readonly relays = new Map<keyof Relays, Listener>();

  private constructor(private readonly isMainQVMRCloud: boolean) {
    const shared = getEngineModule().QVMRCloud.getQVMRShareInstance();
    this.qvmrCloud = isMainQVMRCloud ? shared : createSubCloud(shared);
    // Listening starts before an observer can be bound; events that come in between are described
    // and then dropped.
    this.bindQVMREvent();
  }

  static createQVMR(isMain: boolean): JSQVMR {
    return new JSQVMR(isMain);
  }

  static getSDKVersion(): string {
    return getEngineModule().QVMRCloud.getQVMRShareInstance().getSDKVersion();
  }

  static async callExperimentalAPI(text: string): Promise<void> {
    await getEngineModule().QVMRCloud.getQVMRShareInstance().callExperimentalAPI(text);
  }

  /** Takes a line of the core's log. The word "wasm" marks these lines for those who search logs; there is none. */
  static log(text: string): void {
    const line = parseRecord(text);
    if (!line) return;

    const { file, line: lineNumber, message, level } = line;
    // Lines of this level go to the engine's logger, the others only to the console. Text that
    // yields no record is dropped above.
    if (level === ERROR_LEVEL) {
      getEngineModule().logger.error(`[${file}: ${lineNumber}] ${message}`);
    } else {
      console.log(`[qepkit engine wasm] [${file}:${lineNumber}] ${message}`);
    }
  }

  getQVMRCloud(): QVMRCloud | undefined {
    return this.qvmrCloud;
  }

  bindObserver(observer: CoreObserver<CloudNews>): void {
    this.nativeObserver = observer;
  }

  unBindObserver(): void {
    // The observer is released here and not in destroyQVMR, so ending a bridge completely takes
    // both calls.
    this.nativeObserver?.delete();
    this.nativeObserver = undefined;
  }

  /**
   * Runs one request and reports its outcome through the callback. Text that can't be decoded
   * takes the same way as a failure of the cloud, so the core learns of both through onError.
   */
  async callJS(method: CloudMethod, text: string, callback: CoreCallback): Promise<void> {
    const { logger } = getEngineModule();
    try {
      const args = replaceViews(method, decode(text));
      // The arguments of enterRoom carry the user's signature, so they are logged only after
      // hideSecrets.
      logger.debug(`[qvmrCloud] ${method} params`, { text: hideSecrets(args), type: typeof args });
      // The await has to stay inside the try: without it a rejected call would count as a success
      // and miss the catch.
      const result = await this.callCloud(method, args);
      logger.info(`[qvmrCloud] ${method} success`);
      callback.onSuccess(result);
    } catch (error) {
      logger.warn(`[qvmrCloud] ${method} error`, error as object);
      const { code, message } = readFailure(method, error);
      callback.onError(code, message);
    } finally {
      callback.delete();
    }
  }

  /** The shared cloud outlives every bridge. */
  destroyQVMR(): void {
    // The listeners go first, as the shared cloud lives on and would keep calling this bridge.
    this.unbindQVMREvent();
    if (!this.isMainQVMRCloud) this.qvmrCloud?.destroy();
  }

  /** A list holds the arguments one by one. */
  private callCloud(method: CloudMethod, args: unknown): unknown {
    const cloud = this.qvmrCloud as unknown as Record<string, (...args: unknown[]) => unknown>;
    // The list [true, "front"] becomes two arguments, while a decoded object is passed as the only
    // one. The method is called on the cloud itself, which keeps its "this".
    return Array.isArray(args) ? cloud?.[method](...args) : cloud?.[method](args);
  }

  private bindQVMREvent(): void {
    for (const name of Object.keys(RELAYS) as (keyof Relays)[]) {
      // A listener gets only the event's arguments, so each name needs a function of its own that
      // remembers it.
      const relay: Listener = (...args) => this.handleCloudEvent(name, args);
      this.relays.set(name, relay);
      this.qvmrCloud?.on(name, relay);
    }
  }

  private unbindQVMREvent(): void {
    for (const [name, relay] of this.relays) this.qvmrCloud?.off(name, relay);
    this.relays.clear();
  }

  private handleCloudEvent(name: keyof Relays, args: unknown[]): void {
    const { logger } = getEngineModule();
    const toldName = name === "onRecvSEIMsg" ? RELAYED_AS[name] : name;
    // An event that can't be described, or an observer that throws, ends in a warning and doesn't
    // disturb the cloud that emitted it.
    try {
      const describe = RELAYS[name] as (...args: unknown[]) => object;
      const data = describe(...args);
      if (name === "onError") logger.warn("[qvmrCloud] onError", data);
      this.nativeObserver?.onJSEvent(...([toldName, data] as CloudNews));
    } catch (error) {
      logger.warn(`[qvmrCloud] ${toldName} error`, error as object);
    }
  }
}

function createSubCloud(shared: QVMRCloud): QVMRCloud | undefined {
  try {
    return shared.createSubCloud();
  } catch (error) {
    getEngineModule().logger.warn("createSubCloud error:", { text: String(error) });
    return undefined;
  }
}

function toAvailability(userId: string, isAvailable: boolean) {
  return { userId, available: Boolean(isAvailable) };
}

/**
 * From ben, '{"stringData":"hi"}' becomes '{"stringData":"hi","userId":"ben","data":"hi"}'. The
 * user ID is written after the message's own fields, so a sender can't replace it. JSON that is no
 * record gives just the user ID; text that is no JSON throws, and handleCloudEvent catches it.
 */
function toSeiText(userId: string, text: string): string {
  const message: unknown = JSON.parse(text);
  const fields = isRecord(message) ? message : {};
  return JSON.stringify({ ...fields, userId, data: fields.stringData });
}

interface CloudFailure {
  readonly code?: number;
  readonly extraCode?: number;
  readonly message?: string;
  readonly originError?: { readonly name?: string };
}

/** Why a screen isn't shared, only the browser's own error tells. */
function readFailure(method: CloudMethod, error: unknown): { code: number; message: string } {
  const { code, extraCode, message = "", originError } = error as CloudFailure;
  // With code 5300 and extraCode 5302, switchCamera reports 5300, and startScreenShare 5302 with
  // the browser error's name packed into the message. A missing code becomes -1.
  if (method !== "startScreenShare") return { code: code ?? UNKNOWN_FAILURE, message };

  return {
    code: extraCode ?? UNKNOWN_FAILURE,
    message: JSON.stringify({ name: readText(originError?.name), message }),
  };
}
