export function personName(first?: string | null, last?: string | null): string {
  return [first, last]
    .map((name) => name?.trim())
    .filter(Boolean)
    .join(' ');
}

/** Made with the first name: that takes longer than many a screen. */
let graphemes: Intl.Segmenter | undefined;

/** The first character as a person sees it, in upper case. */
export function initial(text: string): string {
  graphemes ??= new Intl.Segmenter('ru', { granularity: 'grapheme' });
  const [first] = graphemes.segment(text.trim());
  return first?.segment.toUpperCase() ?? '';
}

export function orDash(text: string | null | undefined): string {
  return text?.trim() || '—';
}
