export type Rewriting = readonly [
  pattern: RegExp,
  replacement: string | ((match: string, ...groups: string[]) => string),
];

/** Each rewriting works on what the earlier ones have left. */
export const rewrite = (text: string, rewritings: readonly Rewriting[]): string =>
  rewritings.reduce(
    (all, [pattern, replacement]) =>
      typeof replacement === 'string'
        ? all.replaceAll(pattern, replacement)
        : all.replaceAll(pattern, replacement),
    text,
  );
