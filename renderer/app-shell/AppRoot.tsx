/** The page: what it shows follows from its state. */
export function AppRoot() {
  return <div />;
}
