// A one-line field that shows a cell's text and knows whether the member has changed it.

/** Stands for a line break, which such a field would drop. */
const BREAK = '↵';

export type TextField = ReturnType<typeof textField>;

export function textField(input: HTMLInputElement) {
  let given = '';
  let shown = '';

  return {
    input,
    /** What the member has typed, or null while the field holds what it was given. */
    typed(): string | null {
      if (input.value === shown) return null;
      return given === shown ? input.value : input.value.replaceAll(BREAK, '\n');
    },
    /** Shows a text in place of whatever the field holds. Caret and selection stay. */
    show(text: string): void {
      if (text !== given) shown = text.replace(/\r\n?|\n/g, BREAK);
      given = text;
      const { value } = input;
      if (value === shown) return;
      if (input !== document.activeElement) {
        input.value = shown;
        return;
      }
      const { selectionStart, selectionEnd } = input;
      input.value = shown;
      // If the whole text was selected, the new text is selected too, so that typing still replaces
      // all of it.
      if (selectionStart === 0 && selectionEnd === value.length) input.select();
      else input.setSelectionRange(selectionStart, selectionEnd);
    },
  };
}
