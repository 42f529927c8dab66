/** For operations whose signature is fixed and whose work is still to come. */
export function notBuiltYet(operation: string, ..._context: unknown[]): Error {
  return new Error(`${operation} is not built yet.`);
}
