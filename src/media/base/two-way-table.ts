/** A table that also finds the name of a number. */
export function twoWayTable<const Table extends Record<string, number>>(
  table: Table,
): Readonly<Table> & Readonly<Record<number, string | undefined>> {
  const names = Object.entries(table).map(([name, value]) => [value, name]);
  return Object.freeze({ ...table, ...Object.fromEntries(names) });
}
