/*
 * Turns what the call screens ask for into named operations of the call core, and the core's
 * events into events for the page. Requests go out as JSON text through run(), which makes a
 * promise of the core's callbacks; events come in through handleCoreEvent(). Placing, answering,
 * joining and opening the camera first ask the browser, then check that the wish still stands,
 * because a call can end while the question is open. setModule() has to run before the first
 * createInstance(). Module, instance, login data and emitter are shared by the whole page.
 */
import {
  Emitter,
  hideSecrets,
  isRecord,
  type JsonRecord,
  LatestCall,
  parseRecord,
  readNumber,
} from "#common";
import {
  browserSupport,
  type QVMRCloud,
  type QVMRDeviceInfo,
  QVMRVideoFillMode,
} from "#media-cloud";
import type { ChatInstance } from "#messaging";

import { DEFAULT_TIMEOUT_SECONDS } from "./call-core/call-rules.ts";
import { type CallCoreEdge, decode } from "./call-core/edge.ts";
import { type CallEventContents, QEPCallEvent } from "./call-core/events.ts";
import type {
  CallOperations,
  CallRequest,
  InvitingOptions,
  OfflinePushInfo,
  PlacingOptions,
  RoomChoice,
} from "./call-core/operations.ts";
import {
  type CallMediaType,
  CameraChoice,
  QEPCallCameraPosition,
  QEPCallType,
  QEPErrorCode,
  QEPVideoQuality,
} from "./call-core/values.ts";
import { callEngineLogger } from "./console-logger.ts";
import { type DeviceUpdateInfo, EngineDevices } from "./devices.ts";
import { type BeautyLevels, EngineEffects } from "./effects.ts";
import { avoidRepeatedCall, forgetRunning } from "./errors/avoid-repeated-call.ts";
import { QEPCallEngineError } from "./errors/call-engine-error.ts";
import { CallEngineErrorCode } from "./errors/error-codes.ts";
import type { CallEngineModule, ReportLog } from "./module.ts";
import { DevicePermissions } from "./permissions.ts";

/**
 * A name that isn't listed, such as "4K", gives undefined, and setVideoQuality() then sends null.
 */
const VIDEO_ENCODER_MAP: Readonly<Record<string, QEPVideoQuality | undefined>> = {
  // There is none so small.
  "480p": QEPVideoQuality.kVideoQuality_540p,
  "720p": QEPVideoQuality.kVideoQuality_720p,
  "1080p": QEPVideoQuality.kVideoQuality_1080p,
};

/**
 * One value here is 0, so a lookup must fall back with ?? and not with ||, which would take that
 * mode for a missing one.
 */
const FILL_MODES: Readonly<Record<string, QVMRVideoFillMode | undefined>> = {
  cover: QVMRVideoFillMode.QVMRVideoFillMode_Fill,
  fill: QVMRVideoFillMode.QVMRVideoFillMode_Fill,
  contain: QVMRVideoFillMode.QVMRVideoFillMode_Fit,
};

const REPORT_PATH = "/v4/imopenstat/kweb_qvmrcalling_report";
const REPORT_TABLE = "kovweb-qvmrcalling";
export const ENGINE_VERSION = "1.0.0";
const LOGIN_ID_LENGTH = 6;
const LOGIN_ID_CHARACTERS = "ABCDEFGHJKMNPQRSTWXYZabcdefhijkmnprstwxyz2345678";

/** These come several times a second. */
const FREQUENT_EVENTS: readonly string[] = [
  QEPCallEvent.USER_VOICE_VOLUME,
  QEPCallEvent.ON_USER_NETWORK_QUALITY_CHANGED,
];
/**
 * Either of these makes handleCoreEvent() drop whatever still waits for the call.
 */
const END_EVENTS: readonly string[] = [
  QEPCallEvent.ON_CALL_NOT_CONNECTED,
  QEPCallEvent.CALLING_END,
];
/** Some events are known under older names too. */
const COPIES: Readonly<Record<string, readonly string[] | undefined>> = {
  [QEPCallEvent.ON_CALL_RECEIVED]: [QEPCallEvent.INVITED],
  [QEPCallEvent.ON_CALL_NOT_CONNECTED]: [
    QEPCallEvent.ON_CALL_CANCELED,
    QEPCallEvent.CALLING_CANCEL,
  ],
};

/**
 * The engine emits these three itself; the others come from the core under the core's names.
 */
export interface EngineEvents extends CallEventContents {
  readonly ready: undefined;
  readonly SDK_READY: { readonly name: string };
  readonly DEVICED_UPDATED: DeviceUpdateInfo;
}
type EngineEventName = keyof EngineEvents;
type EngineListener<Name extends EngineEventName> = (contents: EngineEvents[Name]) => unknown;

export interface EngineOptions {
  /**
   * Either spelling is accepted. If both are given, this one sets the application.
   */
  readonly SDKAppID?: number;
  readonly sdkAppID?: number;
  /** A messaging client that is there already. */
  readonly kov?: ChatInstance;
  /**
   * Handed to the core as it is made; left out, it counts as false.
   */
  readonly isSharedInstance?: boolean;
  readonly scene?: string;
  readonly callkitVersion?: string;
  readonly frameWork?: string;
  /** Where reports of use go, such as "https://reports.example". Without it: nowhere. */
  readonly reportAddress?: string;
}

interface InviteOptions {
  /** In seconds. */
  readonly timeout?: number;
  readonly offlinePushInfo?: OfflinePushInfo;
  readonly userData?: string;
}

export interface CallOptions extends InviteOptions {
  readonly type: CallMediaType;
  readonly roomID?: number;
  readonly strRoomID?: string;
}

/**
 * Stands for success only. A failed operation rejects with a QEPCallEngineError instead.
 */
export interface CoreResult {
  readonly code: 0;
  readonly message: "success";
  /** Operations that place or answer a call tell its room. */
  readonly data: {
    readonly callId?: string;
    readonly roomID?: number;
    readonly strRoomID?: string;
  };
}

/** One for the whole page: who listens stays when the engine is made anew. */
const emitter = new Emitter<{
  [Name in EngineEventName]: [contents: EngineEvents[Name]];
}>();

/** How the call screens place, answer and end calls. */
export class QEPCallEngine {
  static readonly className = "QEPCallEngine";
  /** Whether the core can run. It is plain TypeScript, whatever this name says. */
  static isWasmReady = false;
  /**
   * Undefined until setModule() has run, whatever the type says.
   */
  static Module: CallEngineModule;
  static instance: QEPCallEngine | null = null;
  static sdkAppId = 0;
  static userId = "";
  static userSig = "";

  /**
   * Takes arguments as JSON text and answers through callbacks, so most requests go through run().
   */
  private readonly core: CallCoreEdge<QVMRCloud>;
  private readonly qvmrCloud: QVMRCloud;
  private readonly isExternalKov: boolean;
  private readonly permissions: DevicePermissions;
  private readonly devices: EngineDevices;
  private readonly effects: EngineEffects;
  private uniqueLoginId = "";
  /**
   * 0 until a first call is placed, joined or received. It is read only for the report of
   * accept(), and the end of a call doesn't reset it.
   */
  private callMediaType: CallMediaType | 0 = 0;
  /**
   * Goes out with each setVideoQuality(). It becomes null when setVideoRenderParams() is called
   * for the own user without an objectFit.
   */
  private localFillMode: QVMRVideoFillMode | null = QVMRVideoFillMode.QVMRVideoFillMode_Fill;
  private remoteFillMode: QVMRVideoFillMode | null = QVMRVideoFillMode.QVMRVideoFillMode_Fill;
  /** What the user allows after the call has ended must not reach the next one. */
  private readonly presentCall = new LatestCall();
  /** A camera that was wanted until the user, or a switch to voice, has closed it doesn't open late. */
  private readonly cameraWishes = new LatestCall();
  /** While a call is being placed, only a hang-up ends it: any other end is that of somebody's invitation. */
  private readonly hangUps = new LatestCall();
  /** The question for the microphone to whoever places a call: until it is answered, there is none. */
  private openQuestion: Promise<void> | undefined;

  /** The first call makes the engine. Later ones still set the application. */
  static createInstance(options: EngineOptions): QEPCallEngine {
    this.sdkAppId = options.SDKAppID ?? options.sdkAppID ?? 0;
    const { reportAddress } = options;
    const url = reportAddress ? `${reportAddress}${REPORT_PATH}?sdkappid=${this.sdkAppId}` : "";
    // The question mark matters before setModule(): without it a TypeError would come here, ahead
    // of the constructor's message about the ready event.
    this.Module?.logger.updateEsConfig({ url, table: REPORT_TABLE });
    // Options other than the application and the report address count only for the call that makes
    // the engine.
    return (this.instance ??= new QEPCallEngine(options));
  }

  /** Whoever waits for "ready" when it has been told already hears it at once. */
  static once<Name extends EngineEventName>(event: Name, handler: EngineListener<Name>): void {
    // Registered before the emit below, so that this handler hears it. The emitter is shared:
    // others still registered for "ready" hear it as well.
    emitter.once(event, handler);
    if (event === "ready" && this.isWasmReady) emitter.emit("ready", undefined);
  }

  static setModule(module: CallEngineModule): void {
    callEngineLogger.info("QEPCallEngineWASM ready!");
    this.Module = module;
    // Set before "ready" is told, so that a listener can make the engine at once.
    this.isWasmReady = true;
    emitter.emit("ready", undefined);
  }

  constructor(options: EngineOptions) {
    const module = QEPCallEngine.Module;
    // The flag is tested first, because reading a property of a module that isn't set would throw.
    if (!QEPCallEngine.isWasmReady || !module.QEPCallEngineWASM) {
      throw new QEPCallEngineError({
        code: QEPErrorCode.ERR_FAILED,
        message: "Please listen to the ready event and then execute the constructor method.",
      });
    }

    // The messaging client is taken out here, since the remaining options go into reports.
    const { kov, ...reported } = options;
    this.core = new module.QEPCallEngineWASM(options.isSharedInstance ?? false);
    this.qvmrCloud = this.core.getQVMRCloud();
    this.isExternalKov = kov !== undefined;
    // Without a client of its own, the engine leaves the one that the module may already hold.
    if (kov) module.kov = kov;
    this.permissions = new DevicePermissions(module.logger);
    this.devices = new EngineDevices(this.qvmrCloud, this.permissions, module.logger, (update) =>
      emitter.emit(QEPCallEvent.DEVICED_UPDATED, update),
    );
    this.effects = new EngineEffects(this.qvmrCloud, module.logger);
    // A function rather than a finished object: user and login ID change later, and each reading
    // finds those of the moment.
    module.logger.updateGetReportData(() => this.describeUse(reported));
    this.reportStart("constructor", reported);
    this.core.setObserver((event, text) => this.handleCoreEvent(event, text));
  }

  on<Name extends EngineEventName>(
    event: Name,
    handler: EngineListener<Name>,
    context: unknown = this,
  ): void {
    emitter.on(event, handler, context);
    const isAboutDevices = [QEPCallEvent.DEVICED_UPDATED, QEPCallEvent.onDeviceChange] as string[];
    // The watch begins with the first listener that cares for devices. off() doesn't end it;
    // destroyInstance() does.
    if (isAboutDevices.includes(event)) this.devices.watch();
  }

  off<Name extends EngineEventName>(event: Name, handler: EngineListener<Name>): void {
    emitter.off(event, handler);
  }

  init(user: { userID: string; userSig: string }): Promise<void> {
    return this.login(user);
  }

  async login({ userID, userSig }: { userID: string; userSig: string }): Promise<void> {
    // A new ID for each login, made first so that the report of the start already belongs to it.
    this.uniqueLoginId = createLoginId();
    // The signature is blanked by hand here, before the data reaches the report.
    this.reportStart("login", { userID, userSig: "" });
    // Set before the core answers, so reports about a login that fails name the user too.
    QEPCallEngine.userId = userID;
    QEPCallEngine.userSig = userSig;
    await this.run("login", QEPCallEngine.sdkAppId, userID, userSig);
    // Reached only when the core has accepted the login. A refusal rejects before it.
    emitter.emit(QEPCallEvent.SDK_READY, { name: "qs_im_ready" });
  }

  async logout(): Promise<void> {
    this.reportStart("logout", { userID: QEPCallEngine.userId, kovExternal: this.isExternalKov });
    await this.run("logout");
  }

  /** A messaging client that was there before stays logged in. */
  async destroyInstance(): Promise<void> {
    // Cleared before any waiting, so that createInstance() can make a new engine while this one is
    // still leaving.
    QEPCallEngine.instance = null;
    try {
      if (this.isExternalKov) await this.logout();
    } finally {
      // Runs even when the logout fails: the cloud must not go on calling a discarded engine. The
      // failure still reaches the caller.
      this.devices.unwatch();
      this.core.delete();
    }
  }

  call(options: CallOptions & { readonly userID: string }): Promise<CoreResult> {
    const { userID, type } = options;
    // A request is the operation's name followed by its arguments in the core's order, here
    // ["call", "ben", 1, {...}] for a voice call to ben.
    return this.place(options, ["call", userID, type, toPlacingOptions(options)]);
  }

  groupCall(
    options: CallOptions & { readonly groupID: string; readonly userIDList: readonly string[] },
  ): Promise<CoreResult> {
    const { groupID, userIDList, type } = options;
    const placing = toPlacingOptions(options);
    return this.place(options, ["groupCall", groupID, userIDList, type, placing]);
  }

  calls(
    options: CallOptions & {
      readonly chatGroupID?: string;
      readonly userIDList: readonly string[];
    },
  ): Promise<CoreResult> {
    // The arguments are told apart by place alone, so a group that is left out needs an empty text
    // there.
    const { chatGroupID = "", userIDList, type } = options;
    const placing = toPlacingOptions(options);
    return this.place(options, ["calls", chatGroupID, userIDList, type, placing]);
  }

  accept(): Promise<CoreResult> {
    return avoidRepeatedCall(this, "accept", async () => {
      this.reportStart("accept", { callMediaType: this.callMediaType });
      // If this fails, the core gets a reject instead of an accept. If the call ends while the
      // browser asks, it gets nothing more.
      await this.askForMicrophone("accept");
      return this.run("accept");
    });
  }

  reject(): Promise<CoreResult> {
    return avoidRepeatedCall(this, "reject", () => {
      this.reportStart("reject");
      return this.run("reject");
    });
  }

  /** The others hear of it whatever camera and microphone do. */
  hangup(): Promise<CoreResult> {
    return avoidRepeatedCall(this, "hangup", () => {
      this.reportStart("hangup");
      // Read before the field is cleared: an open question means that the core hasn't been asked
      // to place this call yet.
      const isOnlyAsked = this.openQuestion !== undefined;
      this.openQuestion = undefined;
      // Makes a call that still waits in place() fail with a refusal when the user answers,
      // instead of being placed after all.
      this.hangUps.cancel();
      this.forgetCall();
      // Both closings start before the hang-up, and neither is waited for. Each needs its own
      // catch, or a refusal would become an unhandled rejection.
      for (const closing of [this.closeCamera(), this.closeMicrophone()]) {
        closing.catch((error: unknown) => callEngineLogger.warn("hangup:", error));
      }
      // With only a question open there is no call of one's own to end, and a hangup could decline
      // somebody who is ringing meanwhile.
      return this.run(isOnlyAsked ? "ringAgain" : "hangup");
    });
  }

  inviteUser(options: InviteOptions & { readonly userIDList: readonly string[] }): Promise<void> {
    return avoidRepeatedCall(this, "inviteUser", async () => {
      this.reportStart("inviteUser", options);
      // Missing options get the same defaults as when a call is placed.
      await this.run("inviteUser", options.userIDList, toInvitingOptions(options));
    });
  }

  join({ callId }: { readonly callId: string }): Promise<void> {
    return avoidRepeatedCall(this, "join", async () => {
      this.reportStart("join", { callId });
      // Fails before the core hears of the join when the microphone is refused or the call has
      // ended meanwhile.
      await this.askForMicrophone("join");
      await this.run("join", callId);
    });
  }

  joinInGroupCall(
    options: Pick<CallOptions, "roomID" | "strRoomID" | "type"> & { readonly groupID: string },
  ): Promise<void> {
    return avoidRepeatedCall(this, "joinInGroupCall", async () => {
      this.reportStart("joinInGroupCall", options);
      this.callMediaType = options.type;
      await this.askForMicrophone("joinInGroupCall");
      await this.run("joinInGroupCall", toRoomChoice(options), options.groupID, options.type);
    });
  }

  switchCallMediaType(type: CallMediaType): Promise<CoreResult> {
    this.reportStart("switchCallMediaType", { type });
    // Done before the core answers, so a camera question that is still open can't end in an open
    // camera during a voice call.
    if (type === QEPCallType.AUDIO_CALL) this.cameraWishes.cancel();
    return this.run("switchCallMediaType", type);
  }

  /** The core hears of a refused camera when it opens it. */
  async openCamera(viewID: string, isFrontCamera?: boolean): Promise<void> {
    this.reportStart("openCamera", { viewID, isFrontCamera });
    // Taken before the wait: a closeCamera() while the browser asks then turns isWanted() false.
    const isWanted = this.cameraWishes.join();
    await this.permissions.check({ video: true });
    if (!isWanted()) throw createRefusal("openCamera");
    await this.run("openCamera", toCameraChoice(isFrontCamera), viewID);
  }

  async closeCamera(): Promise<void> {
    this.reportStart("closeCamera");
    // Cancelled first and whatever the core answers, because the camera may still be waiting for
    // its permission.
    this.cameraWishes.cancel();
    await this.run("closeCamera");
  }

  async switchCamera(position: QEPCallCameraPosition): Promise<void> {
    this.reportStart("switchCamera", { position });
    // The comparison yields a boolean, so every position but FRONT chooses the back camera, never
    // CameraChoice.ANY.
    await this.run("switchCamera", toCameraChoice(position === QEPCallCameraPosition.FRONT));
  }

  async openMicrophone(): Promise<void> {
    this.reportStart("openMicrophone");
    await this.run("openMicrophone");
  }

  async closeMicrophone(): Promise<void> {
    this.reportStart("closeMicrophone");
    await this.run("closeMicrophone");
  }

  async startRemoteView({
    userID,
    videoViewDomID,
    options = {},
  }: {
    readonly userID: string;
    readonly videoViewDomID: string;
    readonly options?: { readonly objectFit?: string };
  }): Promise<void> {
    this.reportStart("startRemoteView", { userID, videoViewDomID, options });
    await new Promise<void>((resolve, reject) => {
      const args: CallOperations["startRemoteView"] = [userID, videoViewDomID];
      // Serves as both success callbacks. Whichever comes first settles the promise, and a second
      // one changes nothing.
      const handleStart = () => resolve();
      this.core.startRemoteView(JSON.stringify(args), handleStart, handleStart, (code, message) =>
        reject(this.fail("startRemoteView", code, message)),
      );
    });
    // A missing or unknown objectFit keeps the mode used last. That mode is one for all remote
    // users, not one for each.
    this.remoteFillMode = FILL_MODES[options.objectFit ?? ""] ?? this.remoteFillMode;
    // Sent only once the view has started: a failed start rejects above and leaves the mode
    // unchanged.
    await this.run("setVideoRenderParams", userID, this.remoteFillMode, 0);
  }

  async stopRemoteView({ userID }: { readonly userID: string }): Promise<void> {
    this.reportStart("stopRemoteView", { userID });
    await this.run("stopRemoteView", userID);
  }

  async setVideoQuality(quality: string): Promise<void> {
    this.reportStart("setVideoQuality", { quality });
    await this.run("setVideoEncoderParams", VIDEO_ENCODER_MAP[quality] ?? null, this.localFillMode);
  }

  async setVideoRenderParams({
    userID,
    objectFit,
    rotation = 0,
  }: {
    readonly userID: string;
    readonly objectFit?: string;
    readonly rotation?: number;
  }): Promise<void> {
    this.reportStart("setVideoRenderParams", { userID, objectFit, rotation });
    // Left out, the mode is null here, while an unknown name becomes Fit. startRemoteView() would
    // keep the former mode in both cases.
    const fillMode = objectFit === undefined ? null : toFillMode(objectFit);
    // The own picture and those of the others keep separate modes; the user ID of the login
    // decides which one changes.
    if (userID === QEPCallEngine.userId) this.localFillMode = fillMode;
    else this.remoteFillMode = fillMode;
    await this.run("setVideoRenderParams", userID, fillMode, rotation);
  }

  async setSelfInfo(profile: { readonly nickName: string; readonly avatar: string }) {
    this.reportStart("setSelfInfo", profile);
    await this.run("setSelfInfo", profile.nickName, profile.avatar);
  }

  async enableMultiDeviceAbility(isEnabled: boolean): Promise<void> {
    this.reportStart("enableMultiDeviceAbility", { isEnabled });
    // The promise resolves without waiting for the core, so a refusal shows only as a warning in
    // the console.
    this.runUnasked(["enableMultiDeviceAbility", isEnabled]);
  }

  async setLogLevel(level: number): Promise<void> {
    callEngineLogger.setLevel(level);
    this.runUnasked(["setLogLevel", level]);
  }

  async callExperimentalAPI(text: string): Promise<CoreResult | undefined> {
    // Text that isn't a JSON record with an api is dropped without an error, and the caller gets
    // undefined.
    if (!parseRecord(text)?.api) return undefined;

    // Reported as a record and not as text, so that hideSecrets() can look at its fields.
    this.report("callExperimentalAPI", parseRecord(text));
    // The core gets the text as one JSON string inside the list of arguments, so it is encoded
    // twice: {"api":"x"} travels as ["{\"api\":\"x\"}"].
    return this.run("callExperimentalAPI", text);
  }

  getDeviceList(device: string): Promise<readonly QVMRDeviceInfo[]> {
    return this.devices.list(device);
  }

  switchDevice(device: { readonly deviceType: string; readonly deviceId: string }) {
    return this.devices.switchTo(device.deviceType, device.deviceId);
  }

  /** 0 ends it. */
  async setBlurBackground(level: number): Promise<void> {
    this.reportStart("setBlurBackground", { level });
    await this.effects.setBackground({ enable: level !== 0, type: "blur", blurLevel: level });
  }

  /** An empty address ends it. */
  async setVirtualBackground(imagePath: string): Promise<void> {
    this.reportStart("setVirtualBackground", { imagePath });
    await this.effects.setBackground({ enable: imagePath !== "", type: "image", imagePath });
  }

  async setBeautyLevel(levels: BeautyLevels): Promise<void> {
    this.reportStart("setBeautyLevel", levels);
    await this.effects.setBeauty(levels);
  }

  getDevicePermission(): DevicePermissions["granted"] {
    return this.permissions.granted;
  }

  getQVMRCloudInstance(): QVMRCloud {
    return this.qvmrCloud;
  }

  getKov(): ChatInstance | undefined {
    return QEPCallEngine.Module.kov;
  }

  /**
   * Shared by call(), groupCall() and calls(). Each operation is guarded under its own name, so a
   * second calls() is rejected while the first still runs.
   */
  private place(options: CallOptions, request: CallRequest): Promise<CoreResult> {
    const [operation] = request;
    return avoidRepeatedCall(this, operation, async () => {
      this.reportStart(operation, options);
      this.callMediaType = options.type;
      // Joins hangUps instead of the default presentCall, so the end of another invitation doesn't
      // stop this call.
      const question = this.askForMicrophone(operation, this.hangUps.join());
      // Kept while the browser asks; hangup() reads it to choose between ringAgain and hangup.
      this.openQuestion = question;
      try {
        await question;
      } finally {
        // After a hang-up a new call may have put its own question here. Only the question of this
        // call may be cleared.
        if (this.openQuestion === question) this.openQuestion = undefined;
      }
      return this.run(...request);
    });
  }

  /**
   * Resolves when the microphone is allowed and the call is still wanted, and throws otherwise.
   * The default for isPresent is taken as the method is entered, before any waiting, so an end
   * during the question counts.
   */
  private async askForMicrophone(
    fnName: string,
    isPresent = this.presentCall.join(),
  ): Promise<void> {
    try {
      if (!browserSupport.isWebRTCSupported()) {
        throw new QEPCallEngineError({ code: CallEngineErrorCode.NOT_SUPPORT, fnName });
      }
      await this.permissions.check({ audio: true });
    } catch (error) {
      // Whoever is ringing this user would ring on, for somebody who sees no call: also one who was placing a call.
      const { code } = error as QEPCallEngineError;
      const refusal: CallRequest =
        code === CallEngineErrorCode.ERROR_HTTP ? ["reject", "insecurePage"] : ["reject"];
      // Nothing is declined once the call has ended, since the reject could then hit the next one.
      // Its own failure is swallowed so that the caller gets the error that came first.
      if (isPresent()) await this.run(...refusal).catch(() => {});
      throw error;
    }
    // The user said yes, but too late: the caller gets a refusal and doesn't go on to the core.
    if (!isPresent()) throw createRefusal(fnName);
  }

  /** The next call waits for nothing that the last one has left open. */
  private forgetCall(): void {
    // Leaves hangUps alone, because events from the core come through here too and must not stop a
    // call that is being placed.
    this.presentCall.cancel();
    this.cameraWishes.cancel();
    // Without this, an operation that still waits for the browser would block the same operation
    // for the next call.
    forgetRunning(this);
  }

  private runUnasked(request: CallRequest): void {
    this.run(...request).catch((error: unknown) => callEngineLogger.warn(request[0], error));
  }

  /**
   * The core's two callbacks become one promise. No arguments travel as "{}", others as a JSON
   * list, in which undefined turns into null: hangup gives "{}", closing remark ["ben"] is how one
   * user ID looks.
   */
  private run(...[operation, ...args]: CallRequest): Promise<CoreResult> {
    return new Promise((resolve, reject) => {
      this.core.callAPI(
        operation,
        args.length > 0 ? JSON.stringify(args) : "{}",
        (result) =>
          resolve({ code: 0, message: "success", data: decode(result) as CoreResult["data"] }),
        (code, message) => reject(this.fail(operation, code, message)),
      );
    });
  }

  /**
   * Only makes the error, after reporting it. The caller has to reject or throw it.
   */
  private fail(operation: string, code: number, message: string): QEPCallEngineError {
    this.report(`callEngine.${operation} fail.`, { code, message });
    return new QEPCallEngineError({ code, message, fnName: operation });
  }

  private handleCoreEvent(event: string, text: string): void {
    const decoded = decode(text);
    // Anything that doesn't decode to a record counts as empty, so the fields below can be read
    // without further checks.
    const contents: JsonRecord = isRecord(decoded) ? decoded : {};
    // Comes before the listeners are told: one that starts a new call at once would otherwise have
    // it cancelled here.
    if (END_EVENTS.includes(event)) this.forgetCall();
    if (
      event === QEPCallEvent.CALL_TYPE_CHANGED &&
      contents.newCallType === QEPCallType.AUDIO_CALL
    ) {
      this.cameraWishes.cancel();
    }
    // Without contents an event is told once, with undefined, and gets neither copies nor a log
    // entry.
    if (Object.keys(contents).length === 0) {
      tell(event);
      return;
    }

    tell(event, contents);
    if (event === QEPCallEvent.ON_CALL_RECEIVED) {
      // Everything except 2 counts as 1, a missing value too.
      this.callMediaType = readNumber(contents.callMediaType) === 2 ? 2 : 1;
    }
    // Older names get the same contents after the present one: ON_CALL_NOT_CONNECTED is told three
    // times in all.
    for (const copy of COPIES[event] ?? []) tell(copy, contents);
    // The listeners have been told by now. Leaving here only keeps these events out of the logs.
    if (FREQUENT_EVENTS.includes(event)) return;

    this.logger.info(event, { type: "api", text: { emitterData: contents } });
    callEngineLogger.info(`callEngine received event: [${event}] ${JSON.stringify(contents)}`);
  }

  private get logger(): ReportLog {
    // Looked up at each use, so a later setModule() counts here, while devices and effects keep
    // the logger they were made with.
    return QEPCallEngine.Module.logger;
  }

  private reportStart(fnName: string, data?: unknown): void {
    this.report(`${fnName}.start`, data);
  }

  private report(name: string, data: unknown): void {
    // The engine's own reports on operations pass through here, which makes it the one place where
    // their data is stripped of secrets.
    this.logger.info(name, { type: "api", text: { data: hideSecrets(data) } });
  }

  /** What every report says. */
  private describeUse({ SDKAppID, scene, callkitVersion, frameWork }: EngineOptions): object {
    const { userAgent, language, platform } = navigator;
    return {
      app: "QEPCallEngine-web",
      version: ENGINE_VERSION,
      useragent: { userAgent, language, platform },
      platform: scene ?? "web",
      sdkappid: SDKAppID,
      time: Date.now(),
      userid: QEPCallEngine.userId,
      uniqueloginid: this.uniqueLoginId,
      roomid: "",
      callinfo: {
        inviteid: "",
        callrole: "",
        groupid: "",
        calltype: "",
        handledInviteeList: [],
        unHandledInviteeList: [],
      },
      callkitversion: callkitVersion ?? "",
      framework: frameWork ?? "",
      isfromchat: String(this.isExternalKov),
    };
  }
}

/** The core names events, and says what they hold, in texts. */
function tell(event: string, contents?: JsonRecord): void {
  // The casts skip the check of names and contents: the types of EngineEvents hold only as far as
  // the core keeps to them.
  emitter.emit(event as EngineEventName, contents as never);
}

/**
 * The error for a wish that was overtaken while the browser asked. Callers see it as code -1203.
 */
function createRefusal(fnName: string): QEPCallEngineError {
  const code = CallEngineErrorCode.ERROR_REQUEST_REFUSED;
  return new QEPCallEngineError({ code, fnName, messageParams: { value: "idle" } });
}

function toCameraChoice(isFront: boolean | undefined): CameraChoice {
  // Left out is not the same as false: undefined leaves the choice open, false asks for the back
  // camera.
  if (isFront === undefined) return CameraChoice.ANY;
  return isFront ? CameraChoice.FRONT : CameraChoice.BACK;
}

function toPlacingOptions(options: CallOptions): PlacingOptions {
  // Without any options the core gets room 0 with an empty text, the default timeout and empty
  // user data.
  return { room_id: toRoomChoice(options), ...toInvitingOptions(options) };
}

function toRoomChoice({
  roomID = 0,
  strRoomID = "",
}: Pick<CallOptions, "roomID" | "strRoomID">): RoomChoice {
  return { int_room_id: roomID, str_room_id: strRoomID };
}

function toInvitingOptions({
  timeout,
  offlinePushInfo,
  userData = "",
}: InviteOptions): InvitingOptions {
  return {
    timeout: timeout || DEFAULT_TIMEOUT_SECONDS,
    offline_push_info: offlinePushInfo,
    user_data: userData,
  };
}

function toFillMode(objectFit: string): QVMRVideoFillMode {
  // Unlike the lookup in startRemoteView(), an unknown name doesn't keep the former mode but gives
  // Fit.
  return FILL_MODES[objectFit] ?? QVMRVideoFillMode.QVMRVideoFillMode_Fit;
}

function createLoginId(): string {
  // Math.random() stays below 1, so the index stays below the length: with 48 characters, 0.5
  // picks index 24, a "d".
  const pick = () => LOGIN_ID_CHARACTERS[Math.floor(Math.random() * LOGIN_ID_CHARACTERS.length)];
  return Array.from({ length: LOGIN_ID_LENGTH }, pick).join("");
}
