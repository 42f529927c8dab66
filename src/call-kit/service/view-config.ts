import { CallButtonState, CallFeatureButton, type CallLayoutMode } from "../constants.ts";
import type { CustomUIConfig } from "../store/call-state.ts";
import { CallStore } from "../store/call-store.ts";

/** Stands for every remote user. */
const EVERYBODY = "*";
/** Holds the user's own background until the user is known. */
const UNKNOWN_LOCAL_USER = "_local_user_id";

/** How the host wants the call views to look: their buttons, their layout and the pictures behind people. */
export class CallViewConfig {
  private static instance: CallViewConfig | undefined;

  private localBackground: string | undefined;
  private readonly remoteBackgrounds = new Map<string, string>();

  static getInstance(): CallViewConfig {
    return (this.instance ??= new CallViewConfig());
  }

  constructor(private readonly store = CallStore.getInstance()) {}

  hideFeatureButton(name: CallFeatureButton): void {
    this.changeButton(name, { show: false });
  }

  setCameraDefaultState(isOpen: boolean): void {
    const state = isOpen ? CallButtonState.Open : CallButtonState.Close;
    this.changeButton(CallFeatureButton.Camera, { state });
  }

  setLayoutMode(layoutMode: CallLayoutMode): void {
    this.change({ layoutMode });
  }

  setLocalViewBackgroundImage(address: string): void {
    this.localBackground = address;
    this.applyBackgrounds();
  }

  /** A picture for everybody takes the place of those for single users. */
  setRemoteViewBackgroundImage(userID: string, address: string): void {
    if (userID === EVERYBODY) this.remoteBackgrounds.clear();
    this.remoteBackgrounds.set(userID, address);
    this.applyBackgrounds();
  }

  /** For those who have come since: the local user by logging in, remote users by entering the call. */
  updateViewBackgroundUserId(kind: "local" | "remote"): void {
    const forEverybody = this.remoteBackgrounds.get(EVERYBODY);
    if (kind === "remote" && forEverybody !== undefined) {
      for (const { userId } of this.store.getData("call", "remoteUserInfoList")) {
        if (!this.remoteBackgrounds.has(userId)) this.remoteBackgrounds.set(userId, forEverybody);
      }
    }
    this.applyBackgrounds();
  }

  private applyBackgrounds(): void {
    const localUserID = this.store.getData("call", "localUserInfo").userId;
    this.remoteBackgrounds.delete(localUserID);
    const backgrounds = new Map(this.remoteBackgrounds);
    if (this.localBackground !== undefined) {
      backgrounds.set(localUserID || UNKNOWN_LOCAL_USER, this.localBackground);
    }
    this.change({ viewBackground: backgrounds });
  }

  private changeButton(
    name: CallFeatureButton,
    changes: CustomUIConfig["button"][CallFeatureButton],
  ): void {
    const { button } = this.store.getData("call", "customUIConfig");
    this.change({ button: { ...button, [name]: { ...button[name], ...changes } } });
  }

  private change(changes: Partial<CustomUIConfig>): void {
    const config = this.store.getData("call", "customUIConfig");
    this.store.update("call", "customUIConfig", { ...config, ...changes });
  }
}
