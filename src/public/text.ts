// Small rules on text that pages and node share.

/**
 * The text of any value. A record's field may hold whatever a member's device once wrote there, so
 * no value may make this fail.
 */
export function textOf(value: unknown): string {
  switch (typeof value) {
    case 'string':
      return value;
    case 'number':
    case 'boolean':
    case 'bigint':
      return String(value);
    case 'object':
      return value === null ? '' : jsonOf(value);
    default:
      return '';
  }
}

function jsonOf(value: object): string {
  try {
    return JSON.stringify(value);
  } catch {
    // Parsing takes lists within lists of any depth, writing them doesn't.
    return '';
  }
}

/** The beginning of a text, at most so many UTF-16 units long and never ending in half a character. */
export function cutText(text: string, length: number): string {
  if (text.length <= length) return text;
  const lastUnit = text.charCodeAt(length - 1);
  const endsInHalf = lastUnit >= 0xd800 && lastUnit <= 0xdbff;
  return text.slice(0, endsInHalf ? length - 1 : length);
}

/** One collation everywhere: by their own, devices would order lists and settle ties differently. */
export const { compare: compareTexts } = new Intl.Collator('en');
