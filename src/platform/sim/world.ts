const KEY = 'range-world';

/**
 * The simulated range that this page belongs to, for the header "x-range-world". The address chooses it with
 * "?world=name", and the tab keeps it while it moves on to addresses without.
 */
export function chosenWorld(): string | undefined {
  const named = new URLSearchParams(location.search).get('world');
  if (named) sessionStorage.setItem(KEY, named);
  return named ?? sessionStorage.getItem(KEY) ?? undefined;
}
