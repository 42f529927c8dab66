/** The keys seen last, so that what arrives twice is told once. The oldest key goes first. */
export class RecentKeys {
  private readonly keys = new Set<string>();

  constructor(private readonly capacity: number) {}

  /** Answers whether the key is new. */
  add(key: string): boolean {
    if (this.keys.has(key)) return false;

    this.keys.add(key);
    if (this.keys.size > this.capacity) this.forgetOldest();
    return true;
  }

  private forgetOldest(): void {
    const [oldest] = this.keys;
    this.keys.delete(oldest);
  }
}
