/*
 * Polls a live group in a chain: a request is sent, its result goes to the manager, and a timer
 * starts the next request after a pause. The manager supplies the request and, after an answer,
 * the length of the pause, while a failure leads to a fixed one. The running flag is read again
 * after the wait, since stop() can be called meanwhile.
 */
import type { PluginCore } from "../../core/plugin-services.ts";
import type { AnswerBody, PollRequest } from "../../protocol/index.ts";

const PAUSE_AFTER_FAILURE_MS = 2000;

export interface PollingManager {
  getRequest(groupID: string): PollRequest;
  getCurrentPollingInterval(groupID: string): number;
  handleAnswer(
    groupID: string,
    answer: AnswerBody<"group_open_long_polling_http_svc.get_msg">,
  ): void;
  handleFailure(groupID: string, errorCode: number | undefined): void;
}

/** Asks for the new messages of one live group, again and again. */
export class Polling {
  private timer: ReturnType<typeof setTimeout> | undefined;
  private _isRunning = false;

  constructor(
    private readonly core: PluginCore,
    private readonly manager: PollingManager,
    private readonly groupID: string,
  ) {}

  isRunning(): boolean {
    return this._isRunning;
  }

  start(): void {
    this._isRunning = true;
    void this.ask();
  }

  /** An answer that is still under way changes nothing more. */
  stop(): void {
    this._isRunning = false;
    clearTimeout(this.timer);
  }

  private async ask(): Promise<void> {
    const { core, manager, groupID } = this;
    let pause: number;
    try {
      const answer = await core.common.buildAndSendPacket({
        servcmd: "group_open_long_polling_http_svc.get_msg",
        data: manager.getRequest(groupID),
      });
      if (this._isRunning) manager.handleAnswer(groupID, answer);
      // Read after handleAnswer, so that the pause can follow what the answer has changed in the
      // manager.
      pause = manager.getCurrentPollingInterval(groupID);
    } catch (error) {
      // Errors thrown by the manager's getRequest or handleAnswer land here too, and may carry no
      // errorCode.
      const { errorCode, message } = error as { errorCode?: number; message?: string };
      core.ssoLog.warn("polling", `groupID:${groupID} code:${errorCode} ${message ?? ""}`);
      if (this._isRunning) manager.handleFailure(groupID, errorCode);
      pause = PAUSE_AFTER_FAILURE_MS;
    }
    if (this._isRunning) this.timer = setTimeout(() => void this.ask(), pause);
  }
}
