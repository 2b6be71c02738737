import { useLayoutEffect, useRef, useState } from 'react';

type Functions<Names extends PropertyKey> = Record<Names, (...args: never[]) => void>;

/** The same functions at every drawing, which do what the latest ones do: a card that gets them is not drawn anew. */
export function useSteady<Given extends Functions<keyof Given>>(functions: Given): Given {
  const latest = useRef(functions);
  useLayoutEffect(() => {
    latest.current = functions;
  });
  const [steady] = useState(() => {
    const names = Object.keys(functions) as (keyof Given)[];
    return Object.fromEntries(names.map((name) => [name, (...args: never[]) => latest.current[name](...args)]));
  });
  return steady as Given;
}
