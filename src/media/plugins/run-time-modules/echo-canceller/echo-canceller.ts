import { BLOCK_LENGTH, EchoFilter } from "./echo-filter.ts";
import { ResidualSuppressor } from "./residual-suppressor.ts";

/** Takes out of captured sound what the far end said. Its sound comes 11 ms late. */
export class EchoCanceller {
  private readonly filter = new EchoFilter();
  private readonly suppressor = new ResidualSuppressor();
  private readonly captured = new Float32Array(BLOCK_LENGTH);
  private readonly reference = new Float32Array(BLOCK_LENGTH);
  private position = 0;

  /** How much is done against what the filter leaves: from 0, nothing, to 3. */
  setLevel(level: number): void {
    this.suppressor.setLevel(level);
  }

  /** All three have the same length, of which a block is a multiple. */
  process(captured: Float32Array, reference: Float32Array, output: Float32Array): void {
    const { filter, suppressor, position } = this;
    const end = position + captured.length;
    this.captured.set(captured, position);
    this.reference.set(reference, position);
    output.set(suppressor.output.subarray(position, end));
    this.position = end % BLOCK_LENGTH;
    if (this.position > 0) return;

    filter.process(this.captured, this.reference);
    suppressor.process(filter.remainder, filter.echo, filter.doubt);
  }
}
