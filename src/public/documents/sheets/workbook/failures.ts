// Why a file can't be read, in words for the member who chose it.

/** Programs wrap a workbook with a password into a file of another kind. */
export const notAWorkbook = (): Error =>
  new Error('This file is not an XLSX workbook, or it has a password. Save it as XLSX without one');
export const damaged = (): Error => new Error('Workbook is damaged');
export const tooLarge = (): Error => new Error('Workbook is too large');
