/** Fails for text that is no JSON, and for objects that name a member twice, which the parser lets pass. */
export function assertNoDuplicateJsonObjectKeys(text: string): void {
  JSON.parse(text);
  const scopes: Set<string>[] = [];
  for (const [token] of text.matchAll(/"(?:[^"\\]|\\.)*"(?:\s*:)?|[{}[\]]/g)) {
    if (token === '{' || token === '[') scopes.push(new Set());
    else if (token === '}' || token === ']') scopes.pop();
    else if (token.endsWith(':')) {
      const name = JSON.parse(token.slice(0, -1)) as string; // an escape can hide the same name
      const scope = scopes.at(-1)!;
      if (scope.has(name)) throw new Error(`The member "${name}" stands twice.`);
      scope.add(name);
    }
  }
}
