/*
 * Fetches an application's settings from the service, keeps them in the shared store and tells the
 * rest of the client about changes. A task that runs each second after the login asks again once
 * the expiry time has passed; answers and pushes both end in `takeConfig`, which sets the next
 * expiry and lets only new versions through. `applyConfig` then merges the settings, updates the
 * command limits and emits the events. The logout clears all of this, so that the next login
 * starts with a fetch.
 */
import { parseRecord } from "#common";

import type { ConfigurationAnswer } from "../../protocol/index.ts";
import type { ChatResponse } from "../../records.ts";
import type { ProtocolData } from "../packets/packet.ts";
import { EVENT, InnerEvent } from "../events/event-names.ts";
import { WORKFLOW_NAME, WORKFLOW_STEP } from "../workflows/workflow-table.ts";
import { safeStringify } from "../utils/safe-json.ts";
import type { PluginCore } from "../plugin-services.ts";
import { getSteadyTime } from "../timing/steady-clock.ts";
import { readPositiveNumber } from "../utils/positive-number.ts";
import { CommandLimits } from "./command-limits.ts";

const PUSH_COMMAND = "im_sdk_config_mgr.push_configv2";
const TASK_ID = "cloud-config";
const TASK_INTERVAL_MS = 1_000;
const EXPIRY_SECONDS = 3_600;
const PAUSE_AFTER_REFUSAL_SECONDS = 120;

/**
 * Keeps the settings that the service gives to an application. They are asked for after the login, again
 * whenever they have expired, and the service may push new ones at any time.
 */
export class CloudConfigSynchronizer {
  private readonly limits = new CommandLimits();
  /**
   * In milliseconds of the steady clock; 0 means that a fetch is due at once.
   */
  private expirationTime = 0;
  /**
   * The version last applied. It goes out with each fetch and is compared with that of each
   * answer.
   */
  private version: unknown = 0;
  private isFetching = false;

  constructor(private readonly core: PluginCore) {}

  start(): void {
    const { notificationCenter, helper, channel } = this.core;
    notificationCenter.subscribeInnerEvent(PUSH_COMMAND, this.handlePushedConfig, this);
    notificationCenter.subscribeInnerEvent(InnerEvent.LOGOUT, this.reset, this);
    helper.registerWorkflowStep(
      WORKFLOW_NAME.SYNC_SERVER_INFO_AFTER_LOGIN,
      WORKFLOW_STEP.CLOUD_CONFIG_SYNC,
      this.handleLoginSuccess,
      this,
    );
    helper.registerExperimentalAPI("getServerConfig", this);
    // The limits object is passed along because the check reads its own maps through `this`.
    channel.registerBeforeSendInterceptor(this.limits.checkMethodCallOverLimit, this.limits);
  }

  async getServerConfig(key?: string): Promise<ChatResponse<string>> {
    return { code: 0, data: this.core.store.get("cloudConfig")?.get(key ?? "") ?? "" };
  }

  private handleLoginSuccess(): Promise<void> {
    // The interval only sets how soon an expiry is noticed: most ticks end at the readiness check
    // without a request.
    this.core.taskScheduler.addTask({
      id: TASK_ID,
      intervalMs: TASK_INTERVAL_MS,
      callback: () => this.fetchIfReady("_fetchCloudConfigIfReady", "error"),
    });
    // The first fetch does not wait for a tick. Its failure is caught and logged, so it does not
    // fail the login step.
    return this.fetchIfReady("_fetchCloudConfigIfLogin", "debug");
  }

  private async fetchIfReady(method: string, failureLevel: "debug" | "error"): Promise<void> {
    const { store, common, ssoLog } = this.core;
    const isReady =
      store.get("login")?.isLoggedIn && !this.isFetching && getSteadyTime() >= this.expirationTime;
    if (!isReady) return;

    // Set before the first await, so that a tick during a slow request does not send a second one.
    this.isFetching = true;
    try {
      const answer = await common.buildAndSendPacket({
        servcmd: "im_sdk_config_mgr.fetch_config",
        data: {
          uint32_sdkappid: store.get("instance")?.sdkAppId ?? 0,
          uint64_version: this.version as number,
        },
      });
      ssoLog.info(method, safeStringify(answer));
      this.takeConfig(answer);
    } catch (error) {
      // The expiry time is left as it was, so after a failed request the next tick tries again.
      ssoLog[failureLevel](method, safeStringify(error));
    } finally {
      this.isFetching = false;
    }
  }

  private handlePushedConfig({ body }: ProtocolData<ConfigurationAnswer>): void {
    this.core.ssoLog.info("_handlePushedConfig", safeStringify(body));
    this.takeConfig(body);
  }

  private takeConfig(answer: Partial<ConfigurationAnswer> = {}): void {
    const { int32_error_code: errorCode, uint64_version: version } = answer;
    // A refusal pauses for 120 seconds. Otherwise the answer's own time counts, with 3,600 seconds
    // as the fallback.
    const expirySeconds = errorCode
      ? PAUSE_AFTER_REFUSAL_SECONDS
      : readPositiveNumber(answer.uint32_expired_time, EXPIRY_SECONDS);
    // This comes before the checks below, so an answer with nothing new also puts off the next
    // fetch.
    this.expirationTime = getSteadyTime() + expirySeconds * 1_000;
    // An answer without an error code is not applied either, since only 0 counts as success.
    if (errorCode !== 0 || version === this.version) return;

    const config = parseRecord(answer.str_json_config);
    if (!config) return;

    // Noted only once the text has been parsed: a broken configuration does not use up its version
    // number.
    this.version = version;
    this.applyConfig(config);
  }

  /** Settings that the new configuration lacks stay until the logout. */
  private applyConfig(config: Readonly<Record<string, unknown>>): void {
    const { store, notificationCenter } = this.core;
    // A copy, so that a map read from the store earlier does not change under its reader.
    const settings = new Map(store.get("cloudConfig"));
    for (const [key, value] of Object.entries(config)) {
      // Readers get text for every setting: { image: 20 } is kept as '{"image":20}'.
      settings.set(key, typeof value === "string" ? value : JSON.stringify(value));
    }
    store.set("cloudConfig", settings);
    this.limits.takeCloudLimits(settings.get("cmd_frequency_limit"));

    const name = EVENT.SERVER_CONFIG_UPDATED;
    // Listeners get only the settings that came now, not the merged ones, and by this time the
    // store already holds them.
    notificationCenter.emitInnerEvent(InnerEvent.CLOUD_CONFIG_UPDATE, config);
    notificationCenter.emitOuterEvent(name, { name, data: { config } });
  }

  private reset(): void {
    this.core.taskScheduler.removeTask(TASK_ID);
    this.core.store.set("cloudConfig", new Map());
    this.limits.reset();
    this.expirationTime = 0;
    this.version = 0;
    // Otherwise a request still under way at the logout would hold off the first fetch of the next
    // login.
    this.isFetching = false;
  }
}
