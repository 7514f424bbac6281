/**
 * Copies the text of a field. Where the browser refuses, the field shows with its text selected, and
 * the answer is false.
 */
export async function copyTextOf(field: HTMLTextAreaElement): Promise<boolean> {
  try {
    await navigator.clipboard.writeText(field.value);
    return true;
  } catch {
    field.hidden = false;
    field.focus();
    field.select();
    return false;
  }
}
