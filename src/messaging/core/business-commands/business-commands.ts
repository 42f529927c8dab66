/*
 * Sends the application's own commands to other services over the client's connection and hands
 * their pushes to the application. A command goes out only if its service is in a set of allowed
 * names. That set starts with the built-in services, grows with each cloud configuration that
 * names more, and shrinks back at the logout. `start` has to run once to connect the methods to
 * the calls and events that drive them.
 */
import { BUSINESS_SERVICES, type BusinessPush } from "../../protocol/index.ts";
import type { ChatResponse } from "../../records.ts";
import { toChatError } from "../errors/operation-failure.ts";
import { EVENT, InnerEvent, InnerEventSubType } from "../events/event-names.ts";
import type { PluginCore } from "../plugin-services.ts";
import { isArray, isString } from "../utils/value-kinds.ts";

const COMMAND_NOT_ALLOWED = 2995;
const DEFAULT_COMMAND = "qep_room_svr.*";
/**
 * A service named "room_engine_srv" is listed as "room_engine_srv.*", the form in which commands
 * are looked up.
 */
const BUILT_IN_COMMANDS = BUSINESS_SERVICES.map((service) => `${service}.*`);

interface BusinessCommand {
  readonly serviceCommand?: string;
  /** The body, or its JSON text. */
  readonly data?: unknown;
}

/** Lets the application's rooms and calls talk to services of their own over the client's connection. */
class CommandTransfer {
  /** A service's name with ".*" allows all of its commands. */
  private allowedCommands = new Set(BUILT_IN_COMMANDS);

  constructor(private readonly core: PluginCore) {}

  start(): void {
    const { notificationCenter, helper } = this.core;
    // Both names lead to the same method, so they share its checks and its default command.
    for (const name of ["sendQVMRCustomData", "sendRoomCustomData"]) {
      helper.registerExperimentalAPI(name, this, "transferBusinessCommand");
    }
    notificationCenter.subscribeInnerEvent(
      InnerEvent.CLOUD_CONFIG_UPDATE,
      this.handleCloudConfig,
      this,
    );
    notificationCenter.subscribeInnerEvent(
      InnerEvent.MESSAGE_PUSH,
      InnerEventSubType.BUSINESS_COMMAND,
      this.handleBusinessPush,
      this,
    );
    notificationCenter.subscribeInnerEvent(InnerEvent.LOGOUT, this.reset, this);
  }

  /** The answer goes to the caller as it came, errors of the other service included. */
  async transferBusinessCommand({
    serviceCommand = DEFAULT_COMMAND,
    data = {},
  }: BusinessCommand = {}): Promise<ChatResponse<unknown>> {
    const { helper, channel } = this.core;
    try {
      // Only the part before the first dot counts: "room_engine_srv.list" is looked up as
      // "room_engine_srv.*". The whole name is compared, so "room_engine_srv_too.list" needs an
      // entry of its own.
      const [service] = serviceCommand.split(".");
      if (!this.allowedCommands.has(`${service}.*`)) {
        // Thrown inside the try, so a refusal is logged and converted like a failure to send.
        throw new helper.ChatError({ code: COMMAND_NOT_ALLOWED, replacement1: serviceCommand });
      }

      const packet = helper.generateProtocolData({
        servcmd: serviceCommand,
        data: isString(data) ? parseBody(data) : data,
      });
      // With `shouldRejectOnError` off, an answer that carries an error code of the other service
      // still resolves and is returned under code 0.
      const answer = await channel.sendPacket(packet, {
        requestId: helper.getRequestId(packet.head),
        shouldRejectOnError: false,
      });
      return { code: 0, data: answer ?? {} };
    } catch (error) {
      console.warn(`The command ${serviceCommand} failed:`, error);
      throw toChatError("transferBusinessCommand", error, { data: {} });
    }
  }

  private handleBusinessPush({ MsgContent }: BusinessPush): void {
    const name = EVENT.ROOM_CUSTOM_DATA_RECEIVED;
    this.core.notificationCenter.emitOuterEvent(name, { name, data: MsgContent });
  }

  private handleCloudConfig({ rtc_cmd: text }: { readonly rtc_cmd?: unknown }): void {
    if (!isString(text)) return;

    try {
      const commands: unknown = JSON.parse(text);
      if (isArray(commands)) {
        // Entries are added and never taken away here, so a later configuration with a shorter
        // list withdraws nothing before the logout. Elements that are not strings are skipped.
        commands.filter(isString).forEach((command) => this.allowedCommands.add(command));
      }
    } catch (error) {
      console.warn("The allowed commands of the cloud configuration cannot be read:", error);
    }
  }

  private reset(): void {
    // A fresh set drops what the cloud configuration allowed during the session.
    this.allowedCommands = new Set(BUILT_IN_COMMANDS);
  }
}

export const BusinessCommandTransfer = {
  name: "BusinessCommandTransfer",

  install: (core: PluginCore): void => new CommandTransfer(core).start(),
};

function parseBody(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch (error) {
    console.warn("The data of a command is no JSON:", error);
    // The command is still sent, with an empty body, when its text cannot be parsed.
    return {};
  }
}
