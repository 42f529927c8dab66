export interface CallableService {
  onCall(method: string, params?: unknown, callback?: ServiceCallback): unknown;
}

export type ServiceCallback = (...results: never[]) => unknown;

export interface ServiceCall {
  readonly serviceName: string;
  readonly method: string;
  readonly params?: unknown;
  /** Called by the service when it has a result. */
  readonly callback?: ServiceCallback;
}

/** Services by name. A plain value, such as 1, only marks that a part is present. */
export class QEPServiceManager {
  private readonly serviceMap = new Map<string, unknown>();

  /** The first service of a name stays. */
  registerService(name: string, service: unknown): void {
    if (this.serviceMap.has(name)) return;

    this.serviceMap.set(name, service);
    console.log(`QEPServiceManager.registerService serviceName:${name}`);
  }

  unregisterService(name: string): void {
    if (!this.serviceMap.has(name)) return;

    console.log(`QEPServiceManager.unregisterService serviceName:${name}`);
    this.serviceMap.delete(name);
  }

  getService(name: string): unknown {
    return this.serviceMap.get(name);
  }

  callService({ serviceName, method, params, callback }: ServiceCall): unknown {
    const service = this.serviceMap.get(serviceName);
    console.log(`QEPServiceManager.callService serviceName:${serviceName}, service:`, service);
    if (!service) return undefined;

    return (service as CallableService).onCall(method, params, callback);
  }
}
