import { GroupMessageReceiver } from "./group-receiver.ts";
import { C2CMessageReceiver } from "./one-to-one-receiver.ts";

/** Everything that the service pushes about messages comes in here. */
export class MessageReceiver {
  readonly c2cMessageReceiver = new C2CMessageReceiver();
  readonly groupMessageReceiver = new GroupMessageReceiver();

  init(): void {
    this.c2cMessageReceiver.init();
    this.groupMessageReceiver.init();
  }
}
