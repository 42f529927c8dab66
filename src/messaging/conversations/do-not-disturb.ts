/*
 * Sets, reads and announces the user's quiet time. Setting turns a time of day on the device's
 * clock into a start and an end in epoch seconds. The answer to a query and a change made
 * elsewhere go through the same reader, so the application gets one shape from both.
 */
import { TYPES } from "../core/constants/public-types.ts";
import { toChatError } from "../core/errors/operation-failure.ts";
import { EVENT } from "../core/events/event-names.ts";
import type { PluginCore } from "../core/plugin-services.ts";
import { toRemindType, toRemindTypeNumber } from "../core/shared/remind-types.ts";
import type { DoNotDisturb } from "../protocol/index.ts";
import type { ChatResponse } from "../records.ts";

interface QuietTimeOptions {
  readonly messageRemindType?: string;
  /** When the time begins today, on the device's clock. */
  readonly startHour?: number;
  readonly startMinute?: number;
  readonly startSecond?: number;
  /** Seconds. */
  readonly duration?: number;
  /** Every day. */
  readonly isRepeated?: boolean;
}

/**
 * The form handed to the application, both as the answer to a query and as the data of the update
 * event.
 */
export interface QuietTime {
  readonly messageRemindType: string;
  /** Seconds since the epoch, like the end. */
  readonly startTime: number;
  readonly endTime: number;
  readonly isRepeated: boolean;
}

const SECONDS_PER_DAY = 86_400;
/** "Only mentions" is for single groups. */
const TYPES_FOR_EVERYTHING: readonly string[] = [
  TYPES.MSG_REMIND_ACPT_AND_NOTE,
  TYPES.MSG_REMIND_DISCARD,
  TYPES.MSG_REMIND_ACPT_NOT_NOTE,
];

/** The time in which the user does not want to be disturbed by anybody. Only the service keeps it. */
export class ReceiveMessageOptions {
  constructor(private readonly core: PluginCore) {}

  /**
   * Without options the time begins at today's midnight and lasts 0 seconds, so start and end are
   * equal.
   */
  async setAllReceiveMessageOpt({
    messageRemindType = TYPES.MSG_REMIND_ACPT_NOT_NOTE,
    startHour = 0,
    startMinute = 0,
    startSecond = 0,
    duration = 0,
    isRepeated = true,
  }: QuietTimeOptions = {}): Promise<
    ChatResponse<{ readonly errorCode: number; readonly errorInfo?: string }>
  > {
    // The clock time is set on today's date, even if it has already passed, and milliseconds are
    // cut to whole seconds. With startHour 22 and a duration of 28,800 the end falls at 6:00 the
    // next morning, unless the clocks change that night. A duration of 100,000 is cut to 86,400 if
    // repeated and kept if not.
    const startTime = Math.floor(
      new Date().setHours(startHour, startMinute, startSecond, 0) / 1000,
    );
    // What comes again every day cannot last longer than one.
    const lasting = isRepeated ? Math.min(duration, SECONDS_PER_DAY) : duration;
    try {
      const { ErrorCode: errorCode, ErrorInfo: errorInfo } =
        await this.core.common.buildAndSendPacket({
          servcmd: "im_msg_db_logic.ws_set_do_not_disturb",
          data: {
            StartTime: startTime,
            EndTime: startTime + lasting,
            IsRepeated: isRepeated ? 1 : 0,
            Level: toRemindTypeNumber(messageRemindType) as number,
          },
        });
      // The code 0 here only says that the request was answered; the service's own result is in
      // errorCode.
      return { code: 0, data: { errorCode, errorInfo } };
    } catch (error) {
      throw toChatError("setAllReceiveMessageOpt", error);
    }
  }

  async getAllReceiveMessageOpt(): Promise<ChatResponse<QuietTime>> {
    const { buildAndSendPacket, getCurrentUserID } = this.core.common;
    try {
      const answer = await buildAndSendPacket({
        servcmd: "im_msg_db_logic.ws_get_do_not_disturb",
        data: { To_Account: getCurrentUserID() },
      });
      return { code: 0, data: readSetting(answer) };
    } catch (error) {
      throw toChatError("getAllReceiveMessageOpt", error);
    }
  }

  /**
   * Nothing is stored here: the pushed setting goes straight to the application's listeners.
   */
  handleChangeElsewhere(item: DoNotDisturb): void {
    const name = EVENT.ALL_RECEIVE_MESSAGE_OPT_UPDATED;
    this.core.notificationCenter.emitOuterEvent(name, { name, data: readSetting(item) });
  }
}

/**
 * A level whose type is not among those allowed for everything is reported as accept and notify,
 * so callers never see "only mentions" here.
 */
function readSetting(setting: DoNotDisturb): QuietTime {
  const remindType = toRemindType(setting.Level);
  return {
    messageRemindType: TYPES_FOR_EVERYTHING.includes(remindType)
      ? remindType
      : TYPES.MSG_REMIND_ACPT_AND_NOTE,
    startTime: setting.StartTime,
    endTime: setting.EndTime,
    isRepeated: setting.IsRepeated === 1,
  };
}
