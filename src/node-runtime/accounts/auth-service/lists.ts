// Lists of records are exchanged and never changed, so a map made from one stays true for as long as
// the list is in use.

/** Finds the first row with a key. */
export function firstBy<Row>(keyOf: (row: Row) => string) {
  const maps = new WeakMap<readonly Row[], ReadonlyMap<string, Row>>();
  return (rows: readonly Row[], key: string): Row | undefined => {
    let map = maps.get(rows);
    if (!map) {
      const made = new Map<string, Row>();
      for (const row of rows) {
        const rowKey = keyOf(row);
        if (!made.has(rowKey)) made.set(rowKey, row);
      }
      maps.set(rows, made);
      map = made;
    }
    return map.get(key);
  };
}

/** Finds all rows with a key, in the order of the list. A row may have several keys. */
export function allBy<Row>(keysOf: (row: Row) => readonly string[]) {
  const maps = new WeakMap<readonly Row[], ReadonlyMap<string, readonly Row[]>>();
  return (rows: readonly Row[], key: string): readonly Row[] => {
    let map = maps.get(rows);
    if (!map) {
      const made = new Map<string, Row[]>();
      for (const row of rows) {
        for (const rowKey of new Set(keysOf(row))) {
          const group = made.get(rowKey);
          if (group) group.push(row);
          else made.set(rowKey, [row]);
        }
      }
      maps.set(rows, made);
      map = made;
    }
    return map.get(key) ?? [];
  };
}

/** The list with the same changes made to some of its rows. */
export const changeRows = <Row>(
  rows: readonly Row[],
  applies: (row: Row) => boolean,
  changes: Partial<Row>,
): readonly Row[] => rows.map((row) => (applies(row) ? { ...row, ...changes } : row));

export const changeRow = <Row>(
  rows: readonly Row[],
  row: Row,
  changes: Partial<Row>,
): readonly Row[] => changeRows(rows, (each) => each === row, changes);

/** Nobody needs so many. */
export const MOST_ALIKE = 1000;

/**
 * The list with one more row. Of the rows like it only the newest stay: all accounts are in one file, which
 * must fit into memory, and a script could add a hundred rows to it each second.
 */
export function addRow<Row>(
  rows: readonly Row[],
  row: Row,
  isAlike: (row: Row) => boolean,
): readonly Row[] {
  const alike = rows.filter(isAlike);
  const tooOld = new Set(alike.slice(0, Math.max(0, alike.length + 1 - MOST_ALIKE)));
  return [...(tooOld.size > 0 ? rows.filter((each) => !tooOld.has(each)) : rows), row];
}
