/** The mean of what is measured again and again. */
export class Mean {
  private sum = 0;
  private samples = 0;

  get count(): number {
    return this.samples;
  }

  /** 0 without any sample. */
  get value(): number {
    return this.samples > 0 ? this.sum / this.samples : 0;
  }

  add(sample: number): void {
    this.sum += sample;
    this.samples++;
  }

  /** For measures that are 0 as long as nobody knows them. */
  addKnown(sample: number): void {
    if (sample) this.add(sample);
  }
}
