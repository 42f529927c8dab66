/*
 * Sends the code of a used feature to the messaging client that the engine holds at the time of
 * the call.
 */
import { EngineServiceBase } from "./engine-reference.ts";

/** The features whose use is counted. */
export const ReportedFeature = {
  LANGUAGE: 201,
  CALL_BUTTON: 203,
  ROOM_BUTTON: 204,
  QUOTE: 205,
  ROBOT_MARKDOWN: 206,
  ROBOT_STREAM: 207,
  WEB_ADDRESS: 208,
} as const;

export class QEPReport extends EngineServiceBase {
  private static instance: QEPReport | undefined;

  static getInstance(): QEPReport {
    return (this.instance ??= new QEPReport());
  }

  /** Without a messaging client nothing is sent. */
  reportFeature(code: number, message?: string): unknown {
    // Code 205 with "reply" becomes "205-reply"; a missing or empty message leaves msg empty.
    const msg = message ? `${code}-${message}` : "";
    return this.getEngine().chat?.callExperimentalAPI("statQEPKeyFeatures", { code, msg });
  }
}
