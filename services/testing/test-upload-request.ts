/** Stands in for the browser's `XMLHttpRequest`, as far as uploads use it. */
export class UploadRequest extends EventTarget {
  readonly upload = new EventTarget();
  responseType = "";
  responseText = "";
  status = 0;

  private url = "";
  /**
   * Those of the answer; empty until put() has one.
   */
  private headers = new Headers();
  private readonly sentHeaders = new Headers();
  private readonly control = new AbortController();

  open(_method: string, url: string): void {
    this.url = url;
  }

  setRequestHeader(name: string, value: string): void {
    this.sentHeaders.set(name, value);
  }

  getResponseHeader(name: string): string | null {
    return this.headers.get(name);
  }

  /**
   * An answer with status 500 still ends in "load", because fetch() doesn't reject for a status.
   * When it does reject, the signal tells whether abort() was the cause.
   */
  send(file: Blob): void {
    const { signal } = this.control;
    void this.put(file).then(
      () => this.dispatchEvent(new Event("load")),
      () => this.dispatchEvent(new Event(signal.aborted ? "abort" : "error")),
    );
  }

  abort(): void {
    this.control.abort();
  }

  private async put(file: Blob): Promise<void> {
    const response = await fetch(this.url, {
      method: "PUT",
      headers: this.sentHeaders,
      body: file,
      signal: this.control.signal,
    });
    this.status = response.status;
    this.headers = response.headers;
    this.responseText = await response.text();
    // Progress comes once, after the whole answer has been read and before "load": a file of 300
    // bytes reports 300 of 300.
    const sizes = { loaded: file.size, total: file.size };
    this.upload.dispatchEvent(Object.assign(new Event("progress"), sizes));
  }
}
