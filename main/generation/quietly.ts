/** Passes reports on to a listener. What is stored of a job never depends on whether the listener fails. */
export function quietly<Report>(listener: (report: Report) => void): (report: Report) => void {
  return (report) => {
    try {
      listener(report);
    } catch {
      // A closed page or a changed account.
    }
  };
}
