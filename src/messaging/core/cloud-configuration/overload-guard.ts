import type { OverloadBody } from "../../protocol/index.ts";
import type { ProtocolData } from "../packets/packet.ts";
import { ChatError } from "../errors/chat-error.ts";
import { InnerEvent } from "../events/event-names.ts";
import type { PluginCore } from "../plugin-services.ts";
import { getSteadyTime } from "../timing/steady-clock.ts";
import { readPositiveNumber } from "../utils/positive-number.ts";

/** Sends nothing of the kind for a while when the service says that a command is too much for it. */
export class ServerOverloadGuard {
  /** When each command, named by its last word, may be sent again. */
  private readonly busyUntil = new Map<string, number>();

  constructor(private readonly core: PluginCore) {}

  start(): void {
    const { notificationCenter, channel } = this.core;
    notificationCenter.subscribeInnerEvent(InnerEvent.OVERLOAD_PUSH, this.handleOverload, this);
    notificationCenter.subscribeInnerEvent(InnerEvent.LOGOUT, this.reset, this);
    channel.registerBeforeSendInterceptor(this.checkServerOverload, this);
  }

  private handleOverload({ body }: ProtocolData<OverloadBody>): void {
    const delayMs = readPositiveNumber(body.DelaySecs, 0) * 1_000;
    this.busyUntil.set(body.OverLoadServCmd, getSteadyTime() + delayMs);
  }

  private checkServerOverload(command: string): void {
    const busyUntil = this.busyUntil.get(command);
    if (busyUntil === undefined) return;
    if (getSteadyTime() <= busyUntil) {
      const message = "service is busy, please try again later";
      throw new ChatError({ functionName: command, message });
    }
    this.busyUntil.delete(command);
  }

  private reset(): void {
    this.busyUntil.clear();
  }
}
