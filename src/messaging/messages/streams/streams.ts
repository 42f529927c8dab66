/*
 * Connects streams with the rest of messaging. It registers their element class, has unfinished
 * texts followed when messages are received or fetched from the history, and offers the sending
 * functions as experimental APIs. The receiver and the sender are imported only when first needed.
 */
import { TYPES } from "../../core/constants/public-types.ts";
import { EVENT, InnerEvent } from "../../core/events/event-names.ts";
import type { PluginCore } from "../../core/plugin-services.ts";
import type { StreamContent } from "../../payloads.ts";
import type { ChatMessage } from "../chat-message.ts";
import { StreamElement } from "./stream-element.ts";
import type { StreamMessageReceiver } from "./stream-receiver.ts";

const RETRY_PAUSE_MS = 5_000;

export function installStreams(core: PluginCore): void {
  const { helper, message, notificationCenter } = core;
  message.messageFactory.registerElementClass(TYPES.MSG_STREAM, StreamElement);

  const follow = createFollowing(core);
  const take = (messages: readonly ChatMessage[]) => {
    for (const message of messages.filter(isStream)) {
      // The service gives a message its text when nothing more comes, and a forwarded one has it from the start.
      const content = message.payload as StreamContent;
      // Text or bytes that are there on arrival mean that nothing is left to wait for.
      if (content.markdown || content.binaryData.length > 0) content.isStreamEnded = true;
      else follow(message);
    }
  };
  notificationCenter.subscribeOuterEvent(EVENT.MESSAGE_RECEIVED, ({ data }) => take(data));
  notificationCenter.subscribeInnerEvent(InnerEvent.HISTORY_MESSAGE_FETCHED, take);

  for (const name of ["createStreamMessage", "sendStreamMessage", "appendStreamChunks"] as const) {
    helper.registerExperimentalAPI(name, {
      // `never` fits the parameter of all three methods, whose options differ. A sender is made
      // for each call, so it can keep nothing between calls.
      [name]: async (options: never) => {
        const { StreamMessageSender } = await import("./stream-sender.ts");
        return new StreamMessageSender(core)[name](options);
      },
    });
  }
}

/** The receiver comes with the first text that is still being written, and stays: it knows all of them. */
function createFollowing(core: PluginCore): (message: ChatMessage) => void {
  // Holds the promise, not the receiver, so messages that come during the import share one
  // instance. A second one would subscribe to the same pushes again.
  let receiver: Promise<StreamMessageReceiver> | undefined;
  const follow = (message: ChatMessage): void => {
    receiver ??= import("./stream-receiver.ts").then(
      ({ StreamMessageReceiver: Receiver }) => new Receiver(core),
    );
    receiver
      .then((loaded) => loaded.follow(message))
      .catch((error: unknown) => {
        // Otherwise `??=` would keep the rejected promise and no later message could be followed.
        receiver = undefined;
        core.ssoLog.error("followStream", `${message.ID} has no text yet: ${String(error)}`);
        // The task bears the message's ID, so several waiting messages have a task each.
        core.taskScheduler.addOnceTask({
          id: `follow-${message.ID}`,
          intervalMs: RETRY_PAUSE_MS,
          callback: () => follow(message),
        });
      });
  };
  return follow;
}

function isStream({ type, payload }: ChatMessage): boolean {
  return type === TYPES.MSG_STREAM && (payload as StreamContent).streamMessageID !== "";
}
