export interface RetrySettings {
  /** Further attempts after the first; `Infinity` for no end. */
  retries: number;
  /** The pause before each, in milliseconds. */
  timeout: number;
}

export interface FailedAttempt<Arguments extends unknown[]> {
  error: unknown;
  retry: () => void;
  reject: (error: unknown) => void;
  /** May be changed in place for the next attempt. */
  retryFuncArgs: Arguments;
  retriedCount: number;
}

export interface RetryOptions<Arguments extends unknown[], Result> {
  retryFunction: (...args: Arguments) => Promise<Result> | Result;
  settings?: RetrySettings;
  /** Decides after each failure; without it every failure is tried again. */
  onError?: (attempt: FailedAttempt<Arguments>) => void;
  /** Told right before each retry, counted from 1. After `stopRetry` there is no further attempt. */
  onRetrying?: (count: number, stopRetry: () => void) => void;
  onRetryFailed?: (error: unknown) => void;
  onRetrySuccess?: (count: number) => void;
}

const DEFAULT_SETTINGS: RetrySettings = { retries: 5, timeout: 2000 };

/** Answers a function that tries until it succeeds, gives up or is stopped; then it fails with the last error. */
export function runWithRetry<Arguments extends unknown[], Result>(
  options: RetryOptions<Arguments, Result>,
): (...args: Arguments) => Promise<Result> {
  return (...args) =>
    new Promise((resolve, reject) => new RetrySeries(options, args, resolve, reject).attempt());
}

class RetrySeries<Arguments extends unknown[], Result> {
  private retriedCount = 0;
  private isStopped = false;
  private abandonPause: (() => void) | undefined;

  constructor(
    private readonly options: RetryOptions<Arguments, Result>,
    private readonly args: Arguments,
    private readonly resolve: (result: Result) => void,
    private readonly reject: (error: unknown) => void,
  ) {}

  async attempt(): Promise<void> {
    const { retryFunction, onRetrySuccess } = this.options;
    let result: Result;
    try {
      result = await retryFunction(...this.args);
    } catch (error) {
      this.handleFailure(error);
      return;
    }
    if (this.retriedCount > 0) onRetrySuccess?.(this.retriedCount);
    this.resolve(result);
  }

  private handleFailure(error: unknown): void {
    if (this.isStopped) {
      this.reject(error);
      return;
    }

    const { reject, args: retryFuncArgs, retriedCount } = this;
    const retry = () => this.pause(error);
    const { onError = retry } = this.options;
    onError({ error, retry, reject, retryFuncArgs, retriedCount });
  }

  private pause(error: unknown): void {
    const { settings = DEFAULT_SETTINGS, onRetryFailed } = this.options;
    if (this.retriedCount >= settings.retries) {
      onRetryFailed?.(error);
      this.reject(error);
      return;
    }

    const timer = setTimeout(() => this.retry(error), settings.timeout);
    this.abandonPause = () => {
      clearTimeout(timer);
      this.reject(error);
    };
  }

  private retry(error: unknown): void {
    this.abandonPause = () => this.reject(error);
    this.retriedCount++;
    this.options.onRetrying?.(this.retriedCount, this.stop);
    this.abandonPause = undefined;
    if (!this.isStopped) void this.attempt();
  }

  private readonly stop = (): void => {
    this.isStopped = true;
    this.abandonPause?.();
  };
}
