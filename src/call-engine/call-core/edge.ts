import { CallFailure } from "./call-failure.ts";
import type { CallOperation } from "./operations.ts";

/** Gets the answer to one request. `delete` is called once, after the last use. */
export interface CoreCallback {
  onSuccess(result: unknown): void;
  onError(code: number, message: string): void;
  delete(): void;
}

/** Hears the events of a service until it is deleted. */
export interface CoreObserver<Event extends [name: string, data: unknown] = [string, unknown]> {
  onJSEvent(...event: Event): void;
  delete(): void;
}

/** The call core as the engine sees it. What crosses is JSON text: `CallOperations` tells what is in it. */
export interface CallCoreEdge<Cloud> {
  callAPI(
    operation: CallOperation,
    args: string,
    onSuccess: (result: string) => void,
    onError: (code: number, message: string) => void,
  ): void;
  startRemoteView(
    args: string,
    onPlaying: (result: string) => void,
    onLoading: (result: string) => void,
    onError: (code: number, message: string) => void,
  ): void;
  getQVMRCloud(): Cloud;
  setObserver(observer: (event: string, payload: string) => void): void;
  delete(): void;
}

interface Service<FunctionName> {
  callJS(functionName: FunctionName, text: string, callback: CoreCallback): unknown;
}

/** Asks a service for one thing. */
export function ask<FunctionName extends string>(
  service: Service<FunctionName>,
  functionName: FunctionName,
  args: unknown,
): Promise<unknown> {
  return new Promise((resolve, reject) => {
    service.callJS(functionName, JSON.stringify(args), {
      onSuccess: resolve,
      onError: (code, message) => reject(new CallFailure(code, message)),
      delete() {},
    });
  });
}

/** JSON gives its value, any other text itself. What is no text passes unchanged. */
export function decode(value: unknown): unknown {
  if (typeof value !== "string") return value;

  try {
    return JSON.parse(value);
  } catch {
    return value;
  }
}
