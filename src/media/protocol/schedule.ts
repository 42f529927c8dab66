/** The client asks here, before every join, where to connect. */
export const SCHEDULE_PATH = "/api/v1/config";

export interface ScheduleAnswer {
  code: number;
  msg: string;
  data: ScheduleResult;
}

export interface ScheduleResult {
  /** Hosts of the signal socket, the main one first. */
  domains: string[] | null;
  iceServers: RTCIceServer[] | null;
  iceTransportPolicy: "all" | "relay" | null;
  qvmrAutoConf: Record<string, unknown> | null;
  config?: ScheduleConfig;
}

/** Switches of the service. Each is optional: a missing one leaves the client's default. */
export interface ScheduleConfig {
  /** One shared connection for the whole room. */
  singlePC?: boolean;
  /** Whether the answer may be used again for 48 hours. */
  scheduleCache?: boolean;
  /** Attempts until a lost connection is given up. */
  retryCount?: number;
  /** Seconds that a join may take. */
  enterRoomTimeout?: number;
  switchRoom?: boolean;
  autoSubscribeCount?: number;
  loggerDomain?: string;
  logLevelToUpload?: number;
  sso?: boolean;
  videoDecodeFallback?: string;
  smallMode?: "canvas" | "api";
  keepAliveClient?: number;
  useTurnTcpInfo?: { rttRatioThreshold: number; rttThreshold: number };
  remove264FromSDP?: boolean;
  priority?: RTCPriorityType;
  preferHW?: boolean;
  jitterDelay?: number;
  jitterDelayAux?: number;
  pingDomainInfo?: { domain: string[]; rttThreshold: number; interval: number };
  audioProcessor?: boolean;
}
