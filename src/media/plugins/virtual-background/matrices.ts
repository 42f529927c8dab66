import type { MatrixFunctions } from "../../track/graph/effect-contract.ts";

/** For matrices of 4 by 4 numbers, column by column. Each result goes into `out`, which may be the matrix itself. */
export const mat4: MatrixFunctions = {
  create: () => new Float32Array([1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1]),

  translate(out, matrix, [x, y, z]) {
    const moved = [0, 1, 2, 3].map(
      (row) => matrix[row] * x + matrix[4 + row] * y + matrix[8 + row] * z + matrix[12 + row],
    );
    out.set(matrix);
    out.set(moved, 12);
    return out;
  },

  scale(out, matrix, [x, y, z]) {
    out.set(matrix.map((value, index) => value * [x, y, z, 1][Math.floor(index / 4)]));
    return out;
  },
};
