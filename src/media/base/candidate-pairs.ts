/** What browsers tell of two addresses that were tried together; `selected` is Firefox's own. */
interface CandidatePairReport {
  type: string;
  nominated?: boolean;
  state?: string;
  selected?: boolean;
}

/** Whether media travel between these two addresses. */
export function isSelectedCandidatePair(report: CandidatePairReport): boolean {
  return (
    report.type === "candidate-pair" &&
    report.nominated === true &&
    (report.state === "in-progress" || report.state === "succeeded") &&
    report.selected !== false
  );
}
