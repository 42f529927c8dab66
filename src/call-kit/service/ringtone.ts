import calleeTone from "../assets/ringtones/callee.mp3?inline";
import callerTone from "../assets/ringtones/caller.mp3?inline";
import { CallRole, CallStatus, LOG_PREFIX } from "../constants.ts";

interface BellProperties {
  readonly callRole?: CallRole;
  readonly callStatus?: CallStatus;
  readonly calleeBellFilePath?: string;
  readonly isMuteBell?: boolean;
}

/** Rings for whoever is called, and lets the caller hear that it rings. */
export class CallBell {
  private readonly player = new Audio();
  private callRole: CallRole = CallRole.UNKNOWN;
  private callStatus: CallStatus = CallStatus.IDLE;
  private calleeBellFilePath = "";
  private isMuted = false;

  constructor() {
    this.player.loop = true;
  }

  /** What is empty or missing stays as it was. */
  setBellProperties(properties: BellProperties): void {
    this.callRole = properties.callRole || this.callRole;
    this.callStatus = properties.callStatus || this.callStatus;
    this.calleeBellFilePath = properties.calleeBellFilePath || this.calleeBellFilePath;
    this.isMuted = properties.isMuteBell ?? this.isMuted;
  }

  /** Begins the tone anew. Muting silences the one who is called, not what a caller hears. */
  async play(): Promise<void> {
    if (this.callStatus !== CallStatus.CALLING || this.callRole === CallRole.UNKNOWN) return;

    const isCallee = this.callRole === CallRole.CALLEE;
    if (isCallee && this.isMuted) return;

    this.player.src = isCallee ? this.calleeBellFilePath || calleeTone : callerTone;
    try {
      await this.player.play();
    } catch (error) {
      const wasStopped = error instanceof DOMException && error.name === "AbortError";
      // Browsers keep a page silent until somebody has touched it.
      if (!wasStopped) console.warn(`${LOG_PREFIX}Failed to play audio file, `, error);
    }
  }

  stop(): void {
    this.player.pause();
  }

  setBellMute(isMuted: boolean): void {
    if (this.callStatus !== CallStatus.CALLING && this.callRole !== CallRole.CALLEE) return;

    if (isMuted) this.stop();
    else void this.play();
  }

  destroy(): void {
    this.stop();
    this.player.removeAttribute("src");
    this.callStatus = CallStatus.IDLE;
  }
}

/** Whether the address leads to a tone that browsers play. */
export async function checkRingtoneUrl(address: string): Promise<boolean> {
  if (!address) return false;

  try {
    const { status, headers } = await fetch(address, { method: "HEAD" });
    return status === 200 && headers.get("Content-Type") === "audio/mpeg";
  } catch (error) {
    console.warn(`${LOG_PREFIX}The ringtone can't be reached: ${address}`, error);
    return false;
  }
}
