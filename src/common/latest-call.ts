/** Of several calls only the latest counts: what an earlier one brings comes too late. */
export class LatestCall {
  private number = 0;

  /** From now on no earlier call counts. Answers how to ask later whether this one still does. */
  begin(): () => boolean {
    this.cancel();
    return this.join();
  }

  /** The same for what belongs to the latest call and takes nobody's place. */
  join(): () => boolean {
    const { number } = this;
    return () => number === this.number;
  }

  /** None of the calls so far counts any more. */
  cancel(): void {
    this.number += 1;
  }
}
