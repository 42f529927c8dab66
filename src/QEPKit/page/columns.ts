/**
 * What the desktop's page has room for: the list of chats beside the open chat ("two"), pictures and names in its place
 * ("strip"), or one thing at a time, as on a phone ("one"). Styles ask for the word and know no widths:
 * `:root[data-columns="one"]`.
 */
type Columns = "two" | "strip" | "one";

/** Large letters need more, so this one counts in them. */
const ONE_COLUMN = "(max-width: 30em)";
const STRIP = "(max-width: 799px)";

export function followColumns(): void {
  const queries = [ONE_COLUMN, STRIP].map((query) => matchMedia(query));
  const update = (): void => {
    const [isOne, isStrip] = queries.map(({ matches }) => matches);
    const columns: Columns = isOne ? "one" : isStrip ? "strip" : "two";
    document.documentElement.dataset.columns = columns;
  };
  for (const query of queries) query.addEventListener("change", update);
  update();
}
