const Bit = { AUDIO: 1, AUXILIARY: 2, VIDEO: 4, SMALL_VIDEO: 8 } as const;

/** What of a remote user is wanted, as bits and as switches. */
export class SubscribeMediaType {
  mediaType = 0;

  get audio(): boolean {
    return this.has(Bit.AUDIO);
  }

  set audio(isOn: boolean) {
    this.set(Bit.AUDIO, isOn);
  }

  get auxiliary(): boolean {
    return this.has(Bit.AUXILIARY);
  }

  set auxiliary(isOn: boolean) {
    this.set(Bit.AUXILIARY, isOn);
  }

  get video(): boolean {
    return this.has(Bit.VIDEO);
  }

  set video(isOn: boolean) {
    this.set(Bit.VIDEO, isOn);
  }

  get smallVideo(): boolean {
    return this.has(Bit.SMALL_VIDEO);
  }

  set smallVideo(isOn: boolean) {
    this.set(Bit.SMALL_VIDEO, isOn);
  }

  private has(bit: number): boolean {
    return (this.mediaType & bit) !== 0;
  }

  private set(bit: number, isOn: boolean): void {
    this.mediaType = isOn ? this.mediaType | bit : this.mediaType & ~bit;
  }
}
