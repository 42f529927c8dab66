/*
 * Holds the addresses a room has been given and picks the one that applies whenever it is asked.
 * The app's proxies and relay servers, the schedule's result and the servers from the join are
 * stored separately, and the getters go through them in a fixed order, so later changes show at
 * the next question. Proxies for the schedule and the logger aren't kept here but handed on to
 * their own modules.
 */
import { getTurnServer, type TurnServerOptions } from "../base/relay-servers.ts";
import { BASE_HOST, getEnv, getSocketScheme, setLoggerProxy } from "../base/settings.ts";
import type { ScheduleResult } from "../protocol/index.ts";
import { setScheduleProxy } from "./schedule.ts";

export interface ProxyOptions {
  websocketProxy?: string;
  webtransportProxy?: string;
  loggerProxy?: string;
  scheduleProxy?: string | [main: string, backup: string];
  unifiedProxy?: string;
}

/**
 * With null in each field, the getters pass on to their next source.
 */
const NO_SCHEDULE: Readonly<ScheduleResult> = {
  domains: null,
  iceServers: null,
  iceTransportPolicy: null,
  qvmrAutoConf: null,
};

/** Where a room connects to: what the app has set goes before what the schedule and the join have told. */
export class RoomAddresses {
  websocketProxy = "";
  /** Reported, but no transport uses it. */
  webtransportProxy = "";
  unifiedProxy = "";
  forceRelay = false;
  scheduleResult: ScheduleResult = NO_SCHEDULE;
  iceServersFromJoin: RTCIceServer[] = [];
  /**
   * Tells proxies set by the app from the empty fields of the beginning.
   */
  private hasProxies = false;
  private turnServers: RTCIceServer[] = [];
  private iceTransportPolicy: RTCIceTransportPolicy | undefined;

  constructor(private readonly ownTransportPolicy: RTCIceTransportPolicy | undefined) {
    // The policy given at the start is kept beside the current one, so that forgetting the proxies
    // can return to it.
    this.iceTransportPolicy = ownTransportPolicy;
  }

  /** Whether the room can do without asking the schedule service. */
  get isKnown(): boolean {
    // A unified proxy alone isn't enough: it is passed to the schedule as its proxy, and the
    // schedule is still asked.
    const { websocketProxy, webtransportProxy, scheduleResult } = this;
    return Boolean(websocketProxy || webtransportProxy || scheduleResult.domains || getEnv());
  }

  forgetSchedule(): void {
    this.scheduleResult = NO_SCHEDULE;
  }

  setProxies(proxy: string | ProxyOptions): void {
    this.hasProxies = true;
    // A lone address is sorted by its scheme and leaves the other fields as they are; one with
    // another scheme is ignored. An object, by contrast, sets all three fields and empties those
    // it doesn't name.
    if (typeof proxy === "string") {
      if (proxy.startsWith("wss://")) this.websocketProxy = proxy;
      else if (proxy.startsWith("https://")) this.webtransportProxy = proxy;
      return;
    }

    const { websocketProxy = "", webtransportProxy = "", unifiedProxy = "" } = proxy;
    Object.assign(this, { websocketProxy, webtransportProxy, unifiedProxy });
    // Takes over the logger and the schedule too, so separate proxies for them are ignored. The
    // same host serves as main and backup.
    if (unifiedProxy) {
      setScheduleProxy([unifiedProxy, unifiedProxy]);
      setLoggerProxy(`https://${unifiedProxy}`);
      return;
    }
    if (proxy.loggerProxy) setLoggerProxy(proxy.loggerProxy);
    if (proxy.scheduleProxy) setScheduleProxy(proxy.scheduleProxy);
  }

  /** For those that led nowhere, with all that came with them. */
  forgetProxies(): void {
    // Without this check, relay servers that were set without any proxy would be lost as well.
    if (!this.hasProxies) return;

    this.setProxies({});
    // Has to follow the call above, which sets the mark again.
    this.hasProxies = false;
    setScheduleProxy(["", ""]);
    setLoggerProxy("");
    this.turnServers = [];
    this.iceTransportPolicy = this.ownTransportPolicy;
  }

  setTurnServers(
    servers: TurnServerOptions | TurnServerOptions[],
    policy?: RTCIceTransportPolicy,
  ): void {
    // Takes one server or a list, and replaces the earlier ones. Without a policy the current one
    // stays.
    this.turnServers = [servers].flat().map(getTurnServer);
    if (policy) this.iceTransportPolicy = policy;
  }

  getIceServers(others: RTCIceServer[] = []): RTCIceServer[] {
    // The lists aren't merged: the first that has an entry wins, and those from the join come
    // last, even if they are empty.
    const lists = [this.turnServers, this.scheduleResult.iceServers ?? [], others];
    return lists.find((servers) => servers.length > 0) ?? this.iceServersFromJoin;
  }

  getIceTransportPolicy(): RTCIceTransportPolicy {
    // Goes before any policy, whether from the app or the schedule.
    if (this.forceRelay) return "relay";
    return this.iceTransportPolicy ?? this.scheduleResult.iceTransportPolicy ?? "all";
  }

  /** Of the signal channel, without path and query. */
  getSignalAddresses(): { mainUrl: string; backupUrl: string } {
    // A single address serves as its own backup, and with none at all both are empty.
    const [mainUrl = "", backupUrl = mainUrl] = this.listSignalAddresses();
    return { mainUrl, backupUrl };
  }

  /**
   * The first source that applies is the only one used. The websocket proxy already has its
   * scheme; the others are bare hosts and get one. Only the schedule can give more than one
   * address.
   */
  private listSignalAddresses(): string[] {
    const environment = getEnv();
    if (environment) return [toSocketAddress(`${environment}.${BASE_HOST}`)];
    if (this.websocketProxy) return [this.websocketProxy];
    if (this.unifiedProxy) return [toSocketAddress(this.unifiedProxy)];
    return (this.scheduleResult.domains ?? []).map(toSocketAddress);
  }
}

function toSocketAddress(host: string): string {
  return `${getSocketScheme(host)}://${host}`;
}
