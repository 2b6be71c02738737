/** What follows from a part of a state. It is worked out anew only when that part has changed. */
export function createDerivation<State, Inputs extends unknown[], Value>(
  select: (state: State) => readonly [...Inputs],
  derive: (...inputs: Inputs) => Value,
): (state: State) => Value {
  let known: { state: State; inputs: readonly [...Inputs]; value: Value } | undefined;
  return (state) => {
    // Every card asks, for the same state.
    if (known?.state === state) return known.value;
    const inputs = select(state);
    const isSame = known?.inputs.every((input, index) => Object.is(input, inputs[index]));
    known = { state, inputs, value: known && isSame ? known.value : derive(...inputs) };
    return known.value;
  };
}
