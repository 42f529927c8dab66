import { isRecord, parseRecord } from "#common";
import { payloadOf, TYPES } from "#messaging";

export interface RobotAnswer {
  /** All that the robot has said so far. */
  readonly text: string;
  readonly isFinished: boolean;
  /** Holds a record that only the robot's own screens know. */
  readonly isCustom: boolean;
  /** Asks a robot to be quiet; nobody reads it. */
  readonly isBreak: boolean;
}

export const ROBOT_PLUGIN = 2;
export const BREAK_SOURCE = 22;

/** Nothing for messages that no robot has to do with. They are known by what they carry, whoever sends them. */
export function readRobotAnswer({
  type = "",
  payload = {},
}: {
  readonly type?: string;
  readonly payload?: object | null;
}): RobotAnswer | undefined {
  const data = parseRecord(payloadOf({ type, payload }, TYPES.MSG_CUSTOM)?.data);
  if (data?.chatbotPlugin !== ROBOT_PLUGIN) return undefined;

  return {
    text: textOf(data),
    isFinished: data.isFinished !== 0,
    isCustom: isRecord(data.chunks || data.content),
    isBreak: data.src === BREAK_SOURCE,
  };
}

function textOf({ chunks, content, text, errorInfo }: Record<string, unknown>): string {
  const said = [chunks, content, text].find((value) => value !== undefined && value !== "");
  return joinPieces(said) || joinPieces(errorInfo);
}

function joinPieces(pieces: unknown): string {
  const texts = Array.isArray(pieces) ? pieces : [pieces];
  return texts.filter((piece) => typeof piece === "string").join("");
}
