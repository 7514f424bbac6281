// One letter with accents can be written in several ways that look alike, and each keyboard has its own.
// A password is compared by its bytes, so one that was chosen on one device is refused from another.

/** The tones of Vietnamese. Windows writes them after their letter, which keeps its other accents. */
const TONES = /[\u0300\u0301\u0303\u0309\u0323]/g;

const withTonesApart = (text: string): string =>
  Array.from(text.normalize('NFC'), (letter) => {
    const marks = letter.normalize('NFD');
    return marks.replace(TONES, '').normalize('NFC') + (marks.match(TONES) ?? []).join('');
  }).join('');

/** The password as it was typed, and then in every other way of writing it. */
export const passwordForms = (typed: string): readonly string[] => [
  ...new Set([typed, typed.normalize('NFC'), withTonesApart(typed), typed.normalize('NFD')]),
];

/**
 * Tries a password in each of its forms, for as long as `isRefusal` says that the node refused the
 * password itself. A refusal of all of them fails like the first.
 */
export async function tryPasswordForms<Answer>(
  typed: string,
  attempt: (password: string) => Promise<Answer>,
  isRefusal: (error: unknown) => boolean,
): Promise<Answer> {
  const [, ...others] = passwordForms(typed);
  try {
    return await attempt(typed);
  } catch (error) {
    if (!isRefusal(error)) throw error;
    for (const form of others) {
      try {
        return await attempt(form);
      } catch (again) {
        if (!isRefusal(again)) throw again;
      }
    }
    throw error;
  }
}
