import { type Ref, watch } from "vue";

/** From seeing a row to pressing it. */
const AIMING_MS = 300;

interface FormerRows<Row> {
  readonly rows: readonly Row[];
  readonly goneAt: number;
}

/**
 * Rows change places when somebody writes. Answers which one a press on a place is meant for: the one that stood there
 * when it was aimed at.
 */
export function useAimedRows<Row>(rows: Readonly<Ref<readonly Row[]>>): (place: number) => Row {
  /** What was in sight a moment ago, the oldest first. */
  let former: readonly FormerRows<Row>[] = [];
  const forgetOld = (now: number) => former.filter(({ goneAt }) => now - goneAt < AIMING_MS);

  watch(
    rows,
    (_, before) => {
      const goneAt = performance.now();
      former = [...forgetOld(goneAt), { rows: before, goneAt }];
    },
    { flush: "post" },
  );
  return (place) => {
    const [seen] = forgetOld(performance.now());
    return seen?.rows[place] ?? rows.value[place];
  };
}
