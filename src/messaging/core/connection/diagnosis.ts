import { ChatCore } from "../client-hub.ts";
import { getServiceSettings } from "../packets/service-sites.ts";
import { getSteadyTime } from "../timing/steady-clock.ts";
import { httpRequest } from "../utils/http-request.ts";

const PATH = "/v3/netcheck/getconninfo";
const SHORTEST_PAUSE_MS = 30_000;

/** The host names of the messaging service, which also answers these questions. */
const SOCKET_ADDRESS = /^ws(s?):\/\/(ws[^/]*)\/b?info\?(.*)$/;

/**
 * When requests get no answer, asks for connection information by plain HTTP. The answers are not read:
 * the service sees from the requests which ways still lead to it.
 */
export class ConnectionDiagnosis {
  private _lastDiagnoseAt = -Infinity;

  start(url: string): void {
    if (getSteadyTime() - this._lastDiagnoseAt < SHORTEST_PAUSE_MS) return;

    this._lastDiagnoseAt = getSteadyTime();
    const [, secure = "", host, query = ""] = SOCKET_ADDRESS.exec(url) ?? [];
    const path = `${PATH}?${query}&reqtime=${Date.now()}`;
    if (host) void ask("diagnoseBySSO", `http${secure}://${host}${path}`);

    const { diagnosisAddress } = getServiceSettings();
    if (diagnosisAddress) void ask("diagnoseByCDN", `${diagnosisAddress}${path}`);
  }
}

async function ask(method: string, url: string): Promise<void> {
  try {
    await httpRequest({ method: "GET", url });
  } catch (error) {
    ChatCore.ssoLog.warn(method, `${method} failed. error: ${(error as Error).message}`);
  }
}
