/** What follows from a part of a state. It is worked out anew only when that part has changed. */
export function createDerivation<State, Inputs extends unknown[], Value>(
  select: (state: State) => readonly [...Inputs],
  derive: (...inputs: Inputs) => Value,
): (state: State) => Value {
  let known: { inputs: readonly [...Inputs]; value: Value } | undefined;
  return (state) => {
    const inputs = select(state);
    if (!known || inputs.some((input, index) => !Object.is(input, known!.inputs[index]))) {
      known = { inputs, value: derive(...inputs) };
    }
    return known.value;
  };
}
