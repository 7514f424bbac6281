// Parts of the page that load when their button is pressed.

/**
 * Advises a reload, because a browser may keep failing to import a module until the page is
 * reloaded.
 */
export const NOT_LOADED =
  'This part of Wovent did not load. Check the connection and reload the page.';

/** Says so in place of the browser's own words, which nobody but a developer understands. */
export async function latePart<Module>(loading: Promise<Module>): Promise<Module> {
  try {
    return await loading;
  } catch (cause) {
    console.error(cause);
    throw new Error(NOT_LOADED, { cause });
  }
}
